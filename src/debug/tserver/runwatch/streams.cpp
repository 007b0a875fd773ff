#include "streams.h"

#include <stdlib.h>
#include <string.h>

#include "core.h"

int GetFileBufferCount(FILE* stream) {
#if defined(__GLIBC__)
  return int(stream->_IO_read_end - stream->_IO_read_ptr);
#elif defined(__APPLE__)
  return stream->_r;
#else
  return -1;
#endif
}

int* CreateFDArray(PyObject* file_list) {
  if (!file_list || FieldAt<PyTypeObject*>(file_list, py.pyobject_offsets.type) != py.PyList_Type_ptr) {
    py._PyErr_BadInternalCall("ioops", 59);
    return nullptr;
  }
  Py_ssize_t count = py.PyList_Size(file_list);
  int* descriptors = static_cast<int*>(malloc(sizeof(int) * (count ? count : 1)));
  if (!descriptors) {
    py.PyErr_SetString(py.PyExc_MemoryError, "Out of memory");
    return nullptr;
  }
  descriptors[0] = -1;
  for (Py_ssize_t i = 0; i < count; ++i) {
    // A file's own fileno() may shorten the list.
    Owned file = Owned::Share(py.PyList_GetItem(file_list, i));
    Owned number(file ? py.PyObject_CallMethod(file, "fileno", nullptr) : nullptr);
    Py_ssize_t descriptor = number ? int_value(number) : -1;
    if (py.PyErr_Occurred()) {
      free(descriptors);
      return nullptr;
    }
    descriptors[i] = int(descriptor);
  }
  return descriptors;
}

int buffer_count_of_file_object(PyObject* file) {
  DPRINTF(kLogCore, "Entering WrapGetFileBufferCount\n");
  if (py.major_version > 2) return -1;
  static auto* as_file = reinterpret_cast<FILE* (*)(PyObject*)>(lookup_python_function("PyFile_AsFile"));
  FILE* stream = as_file ? as_file(file) : nullptr;
  if (!stream) {
    py.PyErr_Clear();
    return -1;
  }
  int count = GetFileBufferCount(stream);
  DPRINTF(kLogCore, "Current file buffer count = %d\n", count);
  return count;
}

namespace {

// The interpreter's Py_buffer begins with these; what follows differs between versions and is smaller than this.
struct Buffer {
  char* data;
  PyObject* owner;
  Py_ssize_t length;
  void* rest[16];

  ~Buffer() {
    static auto* release = reinterpret_cast<void (*)(Buffer*)>(lookup_python_function("PyBuffer_Release"));
    if (owner && release) release(this);
  }
};

}  // namespace

static PyObject* copy(char* buffer, Py_ssize_t size, int offset, const char* data, Py_ssize_t length) {
  if (offset < 0 || offset > size) {
    py.PyErr_SetString(py.PyExc_ValueError, "offset lies outside the buffer");
    return nullptr;
  }
  if (length > size - offset) length = size - offset;
  memcpy(buffer + offset, data, length);
  return int_object(length);
}

PyObject* copy_into_buffer(PyObject* args) {
  int offset;
  if (py.major_version == 2) {
    char *buffer, *data;
    int size, length;
    if (!py.PyArg_ParseTuple(args, "w#is#", &buffer, &size, &offset, &data, &length)) return nullptr;
    return copy(buffer, size, offset, data, length);
  }
  Buffer buffer = {}, data = {};
  if (!py.PyArg_ParseTuple(args, "w*iy*", &buffer, &offset, &data)) return nullptr;
  return copy(buffer.data, buffer.length, offset, data.data, data.length);
}
