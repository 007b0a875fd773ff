// Choosing records by kind, and the names of the builtin classes.
#include "pysource/records/namefacts/resolved_info.hpp"

// Packs the prefixes as bytes, so that Init takes them as they are and doesn't read them as
// integer codes.
CKindFilter::CKindFilter(std::initializer_list<std::string_view> prefixes) {
  py::Object tuple = py::Object::Take(PyTuple_New(prefixes.size()));
  Py_ssize_t i = 0;
  for (std::string_view prefix : prefixes) PyTuple_SET_ITEM(tuple.get(), i++, py::MakeBytes(prefix).release());
  Init({tuple});
}

// The first item decides for all: either each is a whole prefix in bytes, or each is an integer
// code. Mixing them fails in the conversions below.
void CKindFilter::Init(py::Rest kinds) {
  Py_ssize_t count = PyTuple_GET_SIZE(kinds.get());
  py::Object prefixes = kinds.tuple;
  if (count && !PyBytes_Check(PyTuple_GET_ITEM(kinds.get(), 0))) {
    prefixes = py::Object::Take(PyTuple_New(count));
    // Raises for a code outside 0 to 255. Code 67, for example, is the byte C and becomes the
    // prefix ":C".
    py::Object codes = py::Object::Take(PyBytes_FromObject(kinds.get()));
    for (Py_ssize_t i = 0; i < count; ++i) {
      const char prefix[] = {':', py::ViewBytes(codes.get())[i]};
      PyTuple_SET_ITEM(prefixes.get(), i, py::MakeBytes({prefix, sizeof prefix}).release());
    }
  }
  fValidKinds = py::TupleOf<InfoBytes>(prefixes);
  // Both are cleared first, because the loop only ever adds marks.
  fIncludesPlainEquiv = false;
  std::ranges::fill(matches_kind_, false);
  for (Py_ssize_t i = 0; i < count; ++i) {
    std::string_view prefix = py::Convert<Record>::From(PyTuple_GET_ITEM(prefixes.get(), i), "kind");
    py::Assert(prefix.size() == kPrefixLen);
    if (prefix.size() < kPrefixLen) continue;
    // A plain char may be signed, and a byte above 127 would then index in front of the table.
    matches_kind_[static_cast<unsigned char>(prefix[1])] = true;
    fIncludesPlainEquiv |= prefix == kPlainEquivSpec;
  }
}

py::Variable builtintypenames;

// The module text is joined on as it stands, so any separator must come with it. The instance name
// is derived from the finished class name.
void _CBuiltinTypeNames::Init() {
  auto fill = [](ScopeName& cls, ScopeName& instance, const char* module, const char* name) {
    cls = ScopeName(StrConcat({module, EnsureScopeNameIndicies(name)}));
    instance = GetInstanceNameForClass(cls);
  };
#define TYPE(field, module, name) fill(k##field##Class, k##field##Instance, module, name);
  BUILTIN_TYPES(TYPE)
#undef TYPE
}
