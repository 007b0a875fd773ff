// Tells Python's wrapper of a Qt object when Qt deletes the object, so that later use raises instead of crashing.
#pragma once
#include <QObject>

#include "gui/widgetnative/python_lock.hpp"

PyObject* GetWrappedDescendents(QObject* o);
void EnsureInvalidateOnDelete(QObject* o, bool descendants);
