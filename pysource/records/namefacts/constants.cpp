/*
 * Makes the Python objects for the shared constants and adds them to the module under their C++
 * names. The object of each text is also kept in its C++ constant, so RegisterConstants has to run
 * before code that reads .object, as the export table does.
 */
#include "pysource/records/namefacts/constants.hpp"

#include "pysource/records/namefacts/faces.hpp"

py::Variable kEmptyFrozenSet;

void RegisterConstants(py::Module& m) {
  auto add_bytes = [&](const char* name, SharedText& text) { m.Add(name, text.object = py::MakeBytes(text)); };
  auto add_str = [&](const char* name, SharedText& text) {
    // Interned, so equal interned strings elsewhere are this very object.
    m.Add(name, text.object = py::Object::Take(PyUnicode_InternFromString(text.data())));
  };

#define KIND(name, text)                          \
  add_bytes("k" #name "Prefix", k##name##Prefix); \
  m.Add("k" #name "Kind", py::ToPython(int(k##name##Kind)));
  RECORD_KINDS(KIND)
#undef KIND
  add_bytes("kPlainEquivSpec", kPlainEquivSpec);
  m.Add("kPlainEquivKind", py::ToPython(int(kPlainEquivKind)));
  m.Add("kPrefixLen", py::ToPython(kPrefixLen));
  m.Add("kUnknownLogicalIndex", py::ToPython(kUnknownLogicalIndex));

#define TEXT(name, text) add_str(#name, name);
  STR_CONSTANTS(TEXT)
#undef TEXT
#define TEXT(name, text) add_bytes(#name, name);
  BYTES_CONSTANTS(TEXT)
#undef TEXT
  m.Add("kEmptyFrozenSet", kEmptyFrozenSet = py::Object::Take(PyFrozenSet_New(nullptr)));
}
