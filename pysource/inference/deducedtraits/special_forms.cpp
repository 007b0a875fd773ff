// What no stub says of four forms of typing: the values of a Literal, and the class that each of the four stands for.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

py::Object KeywordConstant(std::string_view text) {
  return py::Object::Share(text == "True" ? Py_True : text == "False" ? Py_False : text == "None" ? Py_None : nullptr);
}

py::Object ConstantOf(const Term& term) {  // empty when it is none
  try {
    return ObjectForConstantLiteral(term->name);
  } catch (const py::Error& error) {
    if (error.Is(NotAConstant.get())) return {};
    if (!error.Is(PyExc_SyntaxError)) throw;
    if (py::gAssertions) PySys_FormatStdout("SyntaxError in _GetLiteralValueListFromSpecialForm(): %R\n", term.get());
    return {};
  }
}

py::Ref<CScope> ClassOfValue(PyObject* value, CScope& builtins) {  // empty for what no Literal may hold
  if (auto* member = py::NativeOrNull<CFullyScopedName>(value)) return member->scope;
  const _CBuiltinTypeNames& names = BuiltinTypeNames();
  if (value == Py_None) return builtins.ChildScope(names.kNoneClass, true);
  if (PyUnicode_Check(value)) return builtins.ChildScope(names.kStrClass, true);
  if (PyBytes_Check(value)) return builtins.ChildScope(names.kBytesClass, true);
  if (PyBool_Check(value)) return builtins.ChildScope(names.kBoolClass, true);
  if (PyLong_Check(value)) return builtins.ChildScope(names.kIntClass, true);
  return {};
}

std::vector<BasePair> OnlyBase(const py::Ref<CClassDetails>& base) {
  if (!base) return {};
  return {{RemoveAllScopeIndicies(base->DefinedScope().name), base}};
}

}  // namespace

// ---- the values of a Literal

void _CDetailsStoreImpl::_InitializeLiteralDetails(CSpecialFormDetails& details, CInferContext& ctx) {
  py::Ref<CScope> builtins = details.IsLiteral() ? Places().GetBuiltinScope() : nullptr;
  if (!builtins) return;
  LiteralValues values = _GetLiteralValueListFromSpecialForm(py::Ref<CScope>(&details.DefinedScope()), ctx);
  Scopes classes;
  for (const py::Object& value : values)
    if (py::Ref<CScope> cls = ClassOfValue(value.OrNone(), *builtins)) classes.Add(std::move(cls));
  auto types = py::ListOf<Details>::New();
  for (const py::Ref<CScope>& cls : classes)
    if (Details type = GetClassDetails(cls, ctx)) types.Append(type);
  details._SetConstantDataAndTypes(values, types);
}

LiteralValues _CDetailsStoreImpl::_GetLiteralValueListFromSpecialForm(const py::Ref<CScope>& scope,
                                                                      CInferContext& ctx) {
  LiteralValues values;
  for (const Term& term : scope->LeafSubTermList()) {
    if (!term || term->name.empty()) continue;
    if (py::Object keyword = KeywordConstant(term->name)) values.push_back(std::move(keyword));
    else if (StartsWithName(term->name)) AddValuesOfName(term, values, ctx);
    else if (py::Object constant = ConstantOf(term)) values.push_back(std::move(constant));
  }
  return values;
}

// A name stands for another Literal, or for a member of the enum in whose scope it is read.
void _CDetailsStoreImpl::AddValuesOfName(const Term& term, LiteralValues& values, CInferContext& ctx) {
  Term hint = term->ReplaceTypeHint(true);
  py::Ref<CResolveResult> result = Engine().ResolveToResult(hint, ctx);
  bool names_a_literal = false;
  for (const Answer& single : Engine()._EnsureTypingReplaced(hint, result.For("resolved"), ctx)) {
    ScopeName form = Typing().IsSpecialFormReturnsName(single);
    if (SpecialFormNamed(form) != SpecialForm::kLiteral) continue;
    py::Ref<CScope> scope = NormalizedScope(single->loc(), form);
    auto nested = DetailsAs<CSpecialFormDetails>(_GetDetailsForScope(scope, ctx));
    if (!nested || !nested->IsLiteral()) continue;
    names_a_literal = true;
    for (py::Object& value : nested->GetAllConstantData()) values.push_back(std::move(value));
  }
  if (!names_a_literal && PyUnicode_IsIdentifier(term->name.get()) && GetClassDetailsIfEnumSubClass(term->scope, ctx))
    values.push_back(term);
}

// ---- bases. Without a value the form has those that its class statement names.

std::optional<_CDetailsStoreImpl::BaseList> _CDetailsStoreImpl::FindEffectiveBaseList(CSpecialFormDetails& details,
                                                                                      CInferContext& ctx) {
  switch (SpecialFormNamed(details.fSpecialFormName)) {
    case SpecialForm::kLiteral:
      return _FindEffectiveLiteralBaseList(details, ctx);
    case SpecialForm::kLiteralString:
      return _FindEffectiveLiteralStringBaseList(details, ctx);
    case SpecialForm::kNewType:
      return _FindEffectiveNewTypeBaseList(details, ctx);
    case SpecialForm::kTypedDict:
      return _FindEffectiveTypedDictBaseList(details, ctx);
    default:
      return {};
  }
}

_CDetailsStoreImpl::BaseList _CDetailsStoreImpl::_FindEffectiveLiteralBaseList(CSpecialFormDetails& details,
                                                                               CInferContext& ctx) {
  if (!details.IsLiteral()) return {};
  std::vector<Details> types;
  for (const Details& type : details.fTypeOfDetailsList) types.push_back(type);
  return OnlyBase(_GetCommonBaseDetails(types, ctx));
}

_CDetailsStoreImpl::BaseList _CDetailsStoreImpl::_FindEffectiveLiteralStringBaseList(CSpecialFormDetails& details,
                                                                                     CInferContext& ctx) {
  py::Ref<CScope> builtins = details.fSpecialFormName == "LiteralString" ? Places().GetBuiltinScope() : nullptr;
  return builtins ? OnlyBase(GetClassDetails(builtins->ChildScope(BuiltinTypeNames().kStrClass, true), ctx))
                  : BaseList();
}

_CDetailsStoreImpl::BaseList _CDetailsStoreImpl::_FindEffectiveNewTypeBaseList(CSpecialFormDetails& details,
                                                                               CInferContext& ctx) {
  if (details.fSpecialFormName != "NewType") return {};
  Terms arguments = details.DefinedScope().LeafSubTermList();  // its name, and its base
  if (arguments.size() < 2 || arguments[1]->name.empty()) return {};
  return OnlyBase(DetailsAs<CClassDetails>(FindSingleImmediateBase(arguments[1], ctx)));
}

_CDetailsStoreImpl::BaseList _CDetailsStoreImpl::_FindEffectiveTypedDictBaseList(CSpecialFormDetails& details,
                                                                                 CInferContext& ctx) {
  Location stub = details.fSpecialFormName == "TypedDict" ? Places().GetTypingPyiLoc() : Location();
  return stub ? OnlyBase(GetClassDetails(NormalizedScope(stub, ScopeName("_TypedDict|0|")), ctx)) : BaseList();
}
