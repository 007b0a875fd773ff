#include "pysource/text/compiledkit/compiledkit.hpp"

static bool SameText(const py::Object& a, const py::Object& b) {
  return a.get() == b.get() || (a && b && PyUnicode_Equal(a.get(), b.get()));
}

static void CheckArgValue(PyObject* value) {
  if (py::gAssertions && value && value != Py_None && PyUnicode_GET_LENGTH(value) &&
      PyUnicode_READ_CHAR(value, 0) == '*')
    py::Raise(PyExc_AssertionError, "value=%R", value);
}
void CArgTextInfo::CheckValue() const { CheckArgValue(value.get()); }

void CArgTextInfo::InitWith(py::Str name, Py_ssize_t pos_index, py::Str prefix, py::Str type_hint, py::Str value,
                            bool pos_only, bool kw_only, py::Str pre_walrus, py::Str slice_value) {
  CheckArgValue(value);
  this->name = String(py::Object::Share(name));
  this->pos_index = pos_index;
  this->prefix = String(py::Object::Share(prefix));
  this->type_hint = String(py::Object::Share(type_hint));
  this->value = String(py::Object::Share(value));
  this->pos_only = pos_only;
  this->kw_only = kw_only;
  this->pre_walrus = String(py::Object::Share(pre_walrus));
  this->slice_value = String(py::Object::Share(slice_value));
  _hash_value = {};
}

py::Ref<CArgTextInfo> CArgTextInfo::_replace_pos_only(bool pos_only) {
  if (pos_only == this->pos_only) return py::Ref<CArgTextInfo>(this);
  auto copy = py::New<CArgTextInfo>(*this);
  copy->pos_only = pos_only;
  return copy;
}

py::Ref<CArgTextInfo> CArgTextInfo::_replace_pos_index(Py_ssize_t pos_index) {
  if (pos_index == this->pos_index) return py::Ref<CArgTextInfo>(this);
  auto copy = py::New<CArgTextInfo>(*this);
  copy->pos_index = pos_index;
  return copy;
}

py::Object CArgTextInfo::ToDeclString() const {
  if (!name) return prefix;
  auto text = [](const py::Object& part) { return part ? part.get() : py::Name<"">(); };
  return py::Format("%U%U%s%U%s%U", text(prefix), name.get(), type_hint ? ": " : "", text(type_hint), value ? "=" : "",
                    text(value));
}

py::Object CArgTextInfo::Repr() const {
  py::Object parts = py::Format("%R", name.OrNone());
  auto add = [&](const char* field, PyObject* value) { parts = py::Format("%U, %s=%R", parts.get(), field, value); };
  auto add_text = [&](const char* field, const py::Object& value) {
    if (value) add(field, value.get());
  };
  if (pos_index != -1) add("pos_index", py::ToPython(pos_index).get());
  add_text("prefix", prefix);
  add_text("type_hint", type_hint);
  add_text("value", value);
  add_text("pre_walrus", pre_walrus);
  add_text("slice_value", slice_value);
  if (pos_only) add("pos_only", Py_True);
  if (kw_only) add("kw_only", Py_True);
  return py::Format("CArgTextInfo(%U)", parts.get());
}

Py_hash_t CArgTextInfo::Hash() {
  return _hash_value([&] {
    return py::Hash(
        py::ToPython(std::tuple(name, pos_index, prefix, type_hint, value, pos_only, kw_only, pre_walrus, slice_value))
            .get());
  });
}

bool CArgTextInfo::operator==(const CArgTextInfo& other) const {
  return SameText(name, other.name) && pos_index == other.pos_index && SameText(prefix, other.prefix) &&
         SameText(type_hint, other.type_hint) && SameText(value, other.value) && pos_only == other.pos_only &&
         kw_only == other.kw_only && SameText(pre_walrus, other.pre_walrus) && SameText(slice_value, other.slice_value);
}
