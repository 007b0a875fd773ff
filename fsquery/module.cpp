// Lists directory trees and asks for the state of many files at once, faster than Python code can.
#include <dirent.h>
#include <sys/stat.h>

#include <string>

#include "binding/binding.hpp"

using py::Object;

namespace {

py::Variable gModule;      // its attribute `stat` is read at every use: replacing it replaces what is called
py::Variable gSystemStat;  // what the attribute holds from the start, answered here without the call
bool gIsUtf8 = true;
const char* gEncoding = "utf-8";  // of the file system

// A path given as str or as bytes in UTF-8. Bytes that are no UTF-8 are reported and then read as well as they can be.
Object PathText(PyObject* path, const char* refusal) {
  if (PyUnicode_Check(path)) return Object::Share(path);
  if (!PyBytes_Check(path)) py::Raise(PyExc_TypeError, "%s", refusal);
  std::string_view bytes = py::ViewBytes(path);
  if (PyObject* text = PyUnicode_DecodeUTF8(bytes.data(), bytes.size(), nullptr)) return Object::Take(text);
  PyObject* stream = PySys_GetObject("stderr");
  if (stream && stream != Py_None) {
    PyErr_Print();
    Object line = Object::Take(PyUnicode_FromFormat("Input string is: %R\n", path));
    if (PyFile_WriteObject(line.get(), stream, Py_PRINT_RAW) < 0) PyErr_Clear();
  }
  PyErr_Clear();
  return py::MakeStr(bytes);
}

// The text as the system takes it. A NUL would end it early and name another file.
Object Encoded(PyObject* text) {
  Object bytes = Object::Take(PyUnicode_AsEncodedString(text, gEncoding, "strict"));
  if (py::ViewBytes(bytes.get()).find('\0') != std::string_view::npos)
    py::Raise(PyExc_ValueError, "embedded null byte");
  return bytes;
}

// ---- listing

// The entries of a directory, one behind the other: the type, the name and a NUL.
std::string ReadDirectory(const std::string& path) {
  DIR* directory = opendir(path.c_str());
  if (!directory) py::Raise(PyExc_OSError, "Cannot read directory: %s", path.c_str());
  std::string entries;
  while (dirent* entry = readdir(directory)) {
    std::string_view name = entry->d_name;
    if (name.empty() || name == "." || name == "..") continue;
    entries += char(entry->d_type);
    entries.append(name.data(), name.size() + 1);
  }
  closedir(directory);
  return entries;
}

bool IsDirectory(const std::string& path) {  // through links
  struct stat state;
  if (stat(path.c_str(), &state) == 0) return S_ISDIR(state.st_mode);
  if (errno != ENOENT)
    PySys_FormatStdout("failed stat in fsquery.IsDir: errno = %d, filename = %s\n", errno, path.c_str());
  return false;
}

bool IsLink(const std::string& path) {
  struct stat state;
  if (lstat(path.c_str(), &state) < 0) {
    PyErr_SetFromErrnoWithFilename(PyExc_OSError, path.c_str());
    throw py::Error{};
  }
  return S_ISLNK(state.st_mode);
}

// `path` ends in the slash that stands before the entries. Each directory is read whole before the first one below it
// is opened, so that depth costs no open files.
void List(std::string& path, const std::string& directory, PyObject* files, PyObject* directories, bool deep) {
  const size_t length = path.size();
  const std::string entries = ReadDirectory(directory);
  for (size_t at = 0; at < entries.size();) {
    const int type = entries[at];
    const std::string_view name = entries.data() + at + 1;
    at += name.size() + 2;
    path.resize(length);
    path += name;
    Object text = Object::Adopt(gIsUtf8 ? PyUnicode_DecodeUTF8(path.data(), path.size(), nullptr)
                                        : PyUnicode_Decode(path.data(), path.size(), gEncoding, "strict"));
    if (!text) {
      if (!PyErr_ExceptionMatches(PyExc_UnicodeDecodeError)) throw py::Error{};
      PyErr_Clear();  // a name that no str can hold is passed over
      continue;
    }
    bool is_directory = type == DT_DIR || (type != DT_REG && IsDirectory(path));
    py::Append(is_directory ? directories : files, text.get());
    if (deep && is_directory && (type == DT_DIR || (type != DT_LNK && !IsLink(path)))) {
      std::string below = path;
      path += '/';
      List(path, below, files, directories, deep);
    }
  }
}

PyObject* ListFilesAndDirs(PyObject*, PyObject* args) {
  PyObject *given, *ignored;
  int deep;
  if (!PyArg_ParseTuple(args, "Oi|OO:ListFilesAndDirs", &given, &deep, &ignored, &ignored)) return nullptr;
  return py::Guard<PyObject*>(nullptr, [&] {
    Object encoded = Encoded(PathText(given, "arg must be an unicode object or a utf8 encoded str object").get());
    Object files = py::MakeList(), directories = py::MakeList();
    std::string directory(py::ViewBytes(encoded.get())), path = directory + "/";
    List(path, directory, files.get(), directories.get(), deep);
    return py::MakeTuple(files, directories).release();
  });
}

// ---- states of files

constexpr int kModificationTime = 8;  // asked for by its number, given as a float

// What the interpreter's own stat result holds under the number; null for a number it does not have.
PyObject* Item(const struct stat& s, long number) {
  switch (number < 0 ? number + 10 : number) {
    case 0:
      return PyLong_FromUnsignedLong(s.st_mode);
    case 1:
      return PyLong_FromUnsignedLongLong(s.st_ino);
    case 2:
      return PyLong_FromUnsignedLongLong(s.st_dev);
    case 3:
      return PyLong_FromUnsignedLongLong(s.st_nlink);
    case 4:
      return PyLong_FromUnsignedLong(s.st_uid);
    case 5:
      return PyLong_FromUnsignedLong(s.st_gid);
    case 6:
      return PyLong_FromLongLong(s.st_size);
    case 7:
      return PyLong_FromLongLong(s.st_atim.tv_sec);
    case 8:
      if (number == kModificationTime) return PyFloat_FromDouble(s.st_mtim.tv_sec + 1e-9 * s.st_mtim.tv_nsec);
      return PyLong_FromLongLong(s.st_mtim.tv_sec);
    case 9:
      return PyLong_FromLongLong(s.st_ctim.tv_sec);
    default:
      py::Raise(PyExc_IndexError, "tuple index out of range");
  }
}
PyObject* Item(PyObject* result, long number) {
  if (number == kModificationTime) return PyObject_GetAttr(result, py::Name<"st_mtime">());
  return PyObject_GetItem(result, py::ToPython(Py_ssize_t(number)).get());
}

template <class State>
Object Select(const State& state, PyObject* wanted) {
  if (PyLong_Check(wanted)) {
    long number = PyLong_AsLong(wanted);
    if (number == -1 && PyErr_Occurred()) throw py::Error{};
    return Object::Take(Item(state, number));
  }
  if (!PyTuple_Check(wanted)) py::Raise(PyExc_TypeError, "Invalid return value specification");
  Object values = Object::Take(PyTuple_New(PyTuple_GET_SIZE(wanted)));
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(wanted); ++i)
    PyTuple_SET_ITEM(values.get(), i, Select(state, PyTuple_GET_ITEM(wanted, i)).release());
  return values;
}

Object ValueOf(PyObject* name, PyObject* wanted, PyObject* fallback) {
  Object path = Encoded(PathText(name, "every element of seq must be a string").get());
  struct stat state;
  const char* raw = PyBytes_AS_STRING(path.get());
  int failed;
  Py_BEGIN_ALLOW_THREADS;
  failed = stat(raw, &state);
  Py_END_ALLOW_THREADS;
  if (failed) return Object::Share(fallback);

  Object ask = py::GetAttr(gModule.get(), py::Name<"stat">()), value;
  if (ask.get() == gSystemStat.get()) value = Select(state, wanted);
  else {
    Object result = Object::Adopt(PyObject_CallOneArg(ask.get(), path.get()));
    if (!result) {
      if (!PyErr_ExceptionMatches(PyExc_OSError)) throw py::Error{};
      PyErr_Clear();
      return Object::Share(fallback);
    }
    value = Select(result.get(), wanted);
  }
  return value.IsNone() ? Object::Share(fallback) : value;
}

// Other threads, and a replaced `stat`, may change a list while it is walked: it is used in place only through its
// length at each step and an element that is held.
class Sequence {
 public:
  Sequence(PyObject* sequence, const char* name) {
    if (!PySequence_Check(sequence)) py::Raise(PyExc_TypeError, "%s must be a sequence", name);
    list_ = PyList_Check(sequence) ? Object::Share(sequence) : Object::Take(PySequence_List(sequence));
  }
  Object At(Py_ssize_t i) const {  // empty behind the end
    return i < PyList_GET_SIZE(list_.get()) ? Object::Share(PyList_GET_ITEM(list_.get(), i)) : Object();
  }

 private:
  Object list_;
};

PyObject* StatFileSeq(PyObject*, PyObject* args) {
  PyObject *given, *wanted, *fallback;
  if (!PyArg_ParseTuple(args, "OOO:StatFileSeq", &given, &wanted, &fallback)) return nullptr;
  return py::Guard<PyObject*>(nullptr, [&] {
    Sequence names(given, "file_seq");
    Object values = py::MakeList();
    for (Py_ssize_t i = 0; Object name = names.At(i); ++i)
      py::Append(values.get(), ValueOf(name.get(), wanted, fallback).get());
    return values.release();
  });
}

PyObject* StatAndCompareFileSeq(PyObject*, PyObject* args) {
  PyObject *given, *wanted, *fallback, *given_before;
  if (!PyArg_ParseTuple(args, "OOOO:StatAndCompareFileSeq", &given, &wanted, &fallback, &given_before)) return nullptr;
  return py::Guard<PyObject*>(nullptr, [&] {
    Sequence names(given, "file_seq"), before(given_before, "old_val_seq");
    Object changes = py::MakeList();
    for (Py_ssize_t i = 0; Object name = names.At(i); ++i) {
      Object now = ValueOf(name.get(), wanted, fallback), old = before.At(i);
      if (!old) old = Object::Share(fallback);
      int differs = PyObject_RichCompareBool(now.get(), old.get(), Py_NE);
      py::Check(differs);
      if (differs) py::Append(changes.get(), py::MakeTuple(name, now, old).get());
    }
    return changes.release();
  });
}

PyMethodDef functions[] = {
    {"ListFilesAndDirs", ListFilesAndDirs, METH_VARARGS,
     "Recursively list all files in directory.  Does not follow symlinks"},
    {"StatFileSeq", StatFileSeq, METH_VARARGS,
     "Calls stat for each file in sequence and return list of values for each where value is the index_to_return'd "
     "element of the stat value for the file or default_value if the stat failed.  Signature is: "
     "statFileSeq(file_seq, index_to_return, default_value) -> [] "},
    {"StatAndCompareFileSeq", StatAndCompareFileSeq, METH_VARARGS, nullptr},
    {}};

void Start(py::Module& m) {
  py::Check(PyModule_AddFunctions(m.get(), functions));
  Object os = py::Import("os");
  gModule = Object::Share(m.get());
  gSystemStat = py::GetAttr(os.get(), py::Name<"stat">());
  m.Add("stat", gSystemStat);
  m.Add("lstat", py::GetAttr(os.get(), py::Name<"lstat">()));
  Object encoding = py::Call(PySys_GetObject("getfilesystemencoding"));
  gIsUtf8 = py::ViewStr(encoding.get()) == "utf-8";
  gEncoding = PyUnicode_AsUTF8(PyUnicode_InternFromString(py::ViewStr(encoding.get()).data()));
}

}  // namespace

PY_MODULE(fsquery, fsquery, Start)
