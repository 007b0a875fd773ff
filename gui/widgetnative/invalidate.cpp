/*
 * Ties Python's wrapper to the life of its Qt object through a dynamic property that holds a
 * shared holder. When the object is destroyed, the property goes too, the holder's deleter runs,
 * and sip marks the wrapper as deleted. The property also shows that an object is covered, so a
 * second pass over the same tree adds nothing. The caller must hold the interpreter's lock.
 */
#include "gui/widgetnative/invalidate.hpp"

#include <QSet>
#include <QSharedPointer>
#include <QVariant>

#include "sip.h"

static const sipAPIDef* Sip() {  // the module's start-up has imported it
  static auto* api = static_cast<const sipAPIDef*>(PyCapsule_Import("PyQt6.sip._C_API", 0));
  return api;
}

struct CInvalidateWrapperOnDel {
  QObject* object;
  const sipTypeDef* wrapper_type;
};
Q_DECLARE_METATYPE(QSharedPointer<CInvalidateWrapperOnDel>)

static void InvalidatSipWrapper(const CInvalidateWrapperOnDel& holder) {
  if (!Py_IsInitialized()) return;
  PythonLock lock;
  // An object can die while an exception is passing through Python code. It is set aside, because
  // PrintError would otherwise print and clear it, and is put back at the end.
  PyObject* pending = PyErr_GetRaisedException();
  if (PyObject* wrapper = Sip()->api_get_pyobject(holder.object, holder.wrapper_type)) {
    py::Object held = py::Object::Share(wrapper);
    PySys_FormatStdout("Calling InvalidatSipWrapper on %s\n", Py_TYPE(wrapper)->tp_name);
    static PyObject* set_deleted = nullptr;
    if (!set_deleted)
      if (PyObject* sip = PyImport_ImportModule("PyQt6.sip")) {
        set_deleted = PyObject_GetAttrString(sip, "setdeleted");
        Py_DECREF(sip);
      }
    if (set_deleted) py::Object::Adopt(PyObject_CallOneArg(set_deleted, wrapper));
    PrintError();
  }
  PyErr_SetRaisedException(pending);
}

static const sipTypeDef* ObjectType() {
  static const sipTypeDef* type = Sip()->api_find_type("QObject");
  return type;
}

// The holder dies with its object, being the value of one of its properties.
static void AttachInvalidator(QObject* object) {
  constexpr const char* kProperty = "VEXA_ENSURE_WRAPPER_INVALIDATION";
  if (object->property(kProperty).isValid()) return;
  // Copies of the QVariant share one holder, so the deleter runs once, with the last copy. The
  // pointer then serves just as the key by which sip finds the wrapper.
  QSharedPointer<CInvalidateWrapperOnDel> holder(new CInvalidateWrapperOnDel{object, ObjectType()},
                                                 [](CInvalidateWrapperOnDel* ending) {
                                                   InvalidatSipWrapper(*ending);
                                                   delete ending;
                                                 });
  object->setProperty(kProperty, QVariant::fromValue(holder));
}

// Covers what lies below the object, each before its own children, and hands each on.
static bool ForDescendants(QObject* parent, QSet<QObject*>& visited, auto&& visit) {
  const QObjectList children = parent->children();
  for (QObject* child : children) {
    if (visited.contains(child)) continue;
    visited.insert(child);
    AttachInvalidator(child);
    if (!visit(child) || !ForDescendants(child, visited, visit)) return false;
  }
  return true;
}

PyObject* GetWrappedDescendents(QObject* o) {
  py::Object list = py::Object::Adopt(PyList_New(0));
  QSet<QObject*> visited;
  bool complete = list && (!o || ForDescendants(o, visited, [&](QObject* child) {
                    // The lookup lends a reference and makes no wrapper, so a child without one is
                    // passed over. A failed append ends the whole walk and leaves Python's
                    // exception set.
                    PyObject* wrapper = Sip()->api_get_pyobject(child, ObjectType());
                    return !wrapper || PyList_Append(list.get(), wrapper) == 0;
                  }));
  return complete ? list.release() : nullptr;
}

void EnsureInvalidateOnDelete(QObject* o, bool descendants) {
  if (!o) return;
  AttachInvalidator(o);
  QSet<QObject*> visited = {o};
  if (descendants) ForDescendants(o, visited, [](QObject*) { return true; });
}
