// The layer between the modules and the interpreter. A module includes this and nothing of the interpreter's own.
#pragma once
#include "binding/call.hpp"
#include "binding/containers.hpp"
#include "binding/convert.hpp"
#include "binding/face.hpp"
#include "binding/object.hpp"
#include "binding/type.hpp"
