#include "pysource/records/namefacts/fully_scoped_name.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

void CFullyScopedName::_Init(CScope* scope, py::Str name, bool type_hint) {
  if (!scope) py::NoneHasNo("loc");
  this->scope = py::Ref<CScope>(scope);
  loc = scope->loc;
  scope_name = scope->name;
  this->name = py::Object::ShareUnlessNone(name);
  this->type_hint = type_hint;
  _cached_hash_value = {};
}

Term CFullyScopedName::ReplaceTypeHint(bool type_hint) {
  return FullyScopedNameWithScope(scope.native(), name.OrNone(), type_hint);
}
Term CFullyScopedName::ReplaceName(py::Str name) { return FullyScopedNameWithScope(scope.native(), name, type_hint); }

Term CFullyScopedName::UnwrapAndPopPrefixes() {
  py::Object unwrapped = _DropParens(name.OrNone());
  if (unwrapped.get() != name.get() && scope.IsNone()) py::NoneHasNo("ExprIn");
  auto expr = unwrapped.get() == name.get() ? Term(this) : scope->ExprIn(unwrapped.get());

  std::string_view record = py::ViewStr(unwrapped.get());
  if (PyUnicode_GET_LENGTH(unwrapped.get()) < 3 || record[0] != ':' || record[1] == kArgKind) return expr;
  auto stash = GetLocCache();
  auto known = [&](const char* getter) -> CPlaceStash& {
    if (stash.IsNone()) py::NoneHasNo(getter);
    return *stash;
  };
  py::Object loc = this->loc, scope_name = this->scope_name;
  bool is_conditional = false;
  for (std::string_view prefix; !(prefix = TakePrefixRecord(record)).empty();) {
    switch (KindOf(prefix)) {
      case kSpecificUrlKind:
        loc = CreateFromUrl(prefix.substr(kPrefixLen));
        break;
      case kSpecificScopeKind:
        scope_name = py::MakeStr(prefix.substr(kPrefixLen));
        break;
      case kConditionalKind:
        is_conditional = true;
        break;
      case kBuiltinModuleKind:
        if (!stash.IsNone()) loc = stash->GetBuiltinLoc();
        scope_name = py::Object::Share(kModuleScopeName.get());
        break;
      case kTypingModuleKind:
        loc = known("GetTypingLoc").GetTypingLoc();
        scope_name = py::Object::Share(kModuleScopeName.get());
        break;
    }
  }
  py::Assert(!is_conditional);

  py::Object text = py::MakeStr(record);
  if (loc.IsNone()) {
    bool is_hint = record.starts_with(kTypeHintPrefix) || record.starts_with(kInferredTypeHintPrefix);
    if (is_hint && record.substr(kPrefixLen).starts_with(kTypingModuleSymbolDot)) {
      loc = known("GetTypingLoc").GetTypingLoc();
      text = StrConcat({record.substr(0, kPrefixLen), record.substr(kPrefixLen + kTypingModuleSymbolDot.size())});
      scope_name = py::Object::Share(kModuleScopeName.get());
    } else if (record.starts_with(kTypedLiteralPrefix)) {
      loc = known("GetBuiltinLoc").GetBuiltinLoc();
      scope_name = py::Object::Share(kModuleScopeName.get());
    }
  }
  return FullyScopedName(loc.OrNone(), scope_name.get(), text.get());
}

// ---- the form of the expression

py::Own<py::List> CFullyScopedName::GetOneTermParts() { return py::Own<py::List>(SplitTrailers(name.OrNone())); }
bool CFullyScopedName::IsOneTerm() { return !GetOneTermParts().IsNone(); }

py::Ref<CScope> CFullyScopedName::GetAsScope() {
  return IsSubscriptedName() ? scope.For("ChildScope").ChildScope(name.OrNone()) : nullptr;
}

// Whether the parts are a name and trailers that begin with one of these characters.
static bool IsNameWithTrailers(const py::Object& parts, std::string_view allowed) {
  if (parts.IsNone() || PyList_GET_SIZE(parts.get()) == 0) return false;
  if (GetTokenType(PyList_GET_ITEM(parts.get(), 0)) != kTokenId_NAME) return false;
  for (Py_ssize_t i = 1; i < PyList_GET_SIZE(parts.get()); ++i) {
    std::string_view trailer = py::ViewStr(PyList_GET_ITEM(parts.get(), i));
    if (trailer.empty() || allowed.find(trailer[0]) == allowed.npos) return false;
  }
  return true;
}
bool CFullyScopedName::IsSubscriptedName(bool) {
  py::Object parts = GetOneTermParts();
  return IsNameWithTrailers(parts, "[") && PyList_GET_SIZE(parts.get()) <= 2;
}
bool CFullyScopedName::IsSubscriptedDottedName(bool, bool) { return IsNameWithTrailers(GetOneTermParts(), ".["); }

// ---- values

Py_hash_t CFullyScopedName::Hash() {
  return _cached_hash_value(
      [&] { return py::Hash(py::MakeTuple(loc, scope_name, name, py::ToPython(type_hint)).get()); });
}

py::Object CFullyScopedName::Compare(PyObject* other, int operation) const {
  if (operation != Py_EQ && operation != Py_NE && operation != Py_LT) return py::Object::Share(Py_NotImplemented);
  auto* expr = py::NativeOrNull<CFullyScopedName>(other);
  auto holds = [&](int operation) {
    return expr &&
           py::IsTrue(py::Object::Take(PyObject_RichCompare(loc.OrNone(), expr->loc.OrNone(), operation)).get()) &&
           py::IsTrue(py::Object::Take(PyObject_RichCompare(scope_name.OrNone(), expr->scope_name.OrNone(), operation))
                          .get()) &&
           py::IsTrue(py::Object::Take(PyObject_RichCompare(name.OrNone(), expr->name.OrNone(), operation)).get());
  };
  if (operation == Py_LT) return py::ToPython(holds(Py_LT) && !type_hint && expr->type_hint);  // no order to sort by
  return py::ToPython((holds(Py_EQ) && type_hint == expr->type_hint) == (operation == Py_EQ));
}

bool operator==(const Term& a, const Term& b) {
  if (a.get() == b.get()) return true;
  return a && b && a->scope == b->scope && a->type_hint == b->type_hint && String(a->name) == String(b->name);
}
size_t HashOf(const Term& term) { return term ? absl::HashOf(term->scope, String(term->name), term->type_hint) : 0; }
bool SortsBefore(const Term& a, const Term& b) {
  if (a->scope != b->scope) return SortsBefore(a->scope, b->scope);
  return String(a->name) != String(b->name) ? SortsBefore(String(a->name), String(b->name))
                                            : a->type_hint < b->type_hint;
}

py::Object CFullyScopedName::Repr() const {
  return py::Format("CFullyScopedName(%R, %R, type_hint=%s)", scope.OrNone(), name.OrNone(),
                    type_hint ? "True" : "False");
}

Term FullyScopedNameWithScope(CScope* scope, PyObject* name, bool type_hint) {
  auto made = py::New<CFullyScopedName>();
  made->CFullyScopedName::_Init(scope, AsStr(name).OrNone(), type_hint);
  return made;
}
Term FullyScopedName(PyObject* loc, PyObject* scope_name, PyObject* name, bool type_hint) {
  return FullyScopedNameWithScope(Scope(loc, AsStr(scope_name).OrNone()).native(), name, type_hint);
}
Term FullyScopedForScopeName(PyObject* loc, PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  if (name.empty()) return FullyScopedName(loc, kModuleScopeName.get(), kModuleScopeName.get());
  return FullyScopedName(loc, ParentScopeName(scope_name).get(), LeafScopeName(scope_name).get());
}
