// A def that is taken from an instance or a class. The bound record names its receiver as the first subscript of the
// def, unless that is the defining class: ":mShape|0|.clone|0|[(:s Circle)](self)".
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/namefacts.hpp"

namespace {

size_t EndOfDefName(std::string_view record) { return std::min<size_t>(FindNonNestedByte(record, '('), record.size()); }

bool HasLeafSubscripts(std::string_view record) {
  size_t end = EndOfDefName(record);
  return end > 1 && record[end - 1] == ']';
}

// "[,int]", which a call has bound, gets the receiver as its first.
String WithReceiver(std::string_view receiver, TextPiece subscripts) {
  std::string_view bound = subscripts.IsNone() ? std::string_view() : subscripts.substr(1, subscripts.size() - 2);
  Py_ssize_t comma = FindNonNestedByte(bound, ',');
  return String(StrConcat({"[", receiver, comma < 0 ? std::string_view() : bound.substr(comma), "]"}));
}

bool IsDefiningClass(CScope& receiver, const CDeducedTraits& cls) {
  if (receiver.loc != cls.fDefinedScope.For("loc").loc) return false;
  ScopeName name = receiver.IsInstance() ? GetClassForInstanceName(receiver.name) : receiver.name;
  CSingleResolvedInfo& definition = cls.fPrimarySingle.For("DefinedNameMatches");
  return definition.GetDefinedScopeName() == name ||
         definition.DefinedNameMatches(name, /*ignore_subscripts=*/false, /*ignore_indicies=*/true);
}

}  // namespace

Answer CCallableSupport::MakeBoundMethod(const Answer& single, CScope& before_scope, CInferContext& ctx) {
  py::Ref<CCallableDetails> def = Store().GetCallableDetails(single, ctx);
  if (!def || !def->fParentDetails || before_scope.IsTopLevelModule()) return single;
  if (!(def->fMethodFlags & kIsMethodFlag) || def->fMethodFlags & kIsStaticMethodFlag) return single;

  py::Ref<CScope> receiver(&before_scope);
  bool is_class_method = def->fMethodFlags & kIsClassMethodFlag;
  if (!is_class_method && !receiver->IsInstance()) return single;
  if (is_class_method && receiver->IsInstance()) receiver = receiver->ClassForInstance();
  return IsDefiningClass(*receiver, *def->fParentDetails) ? AsBoundMethod(single) : BindTo(*receiver, single);
}

Answer CCallableSupport::BindTo(CScope& receiver, const Answer& method) {
  std::string_view record = method->Text();
  String subscripts = WithReceiver(_GetTypeHintForScope(receiver, *method->scope),
                                   CutSuffixes(record.substr(0, EndOfDefName(record))).subscripts);
  if (HasLeafSubscripts(record)) return SpecializeDefSingle(AsBoundMethod(method), subscripts);
  return method->ReplaceInfoBytes(_BuildBoundMethodInfoBytes(record, subscripts));
}

InfoBytes CCallableSupport::_BuildBoundMethodInfoBytes(std::string_view unbound_ibytes, TextPiece leaf_subscripts) {
  if (py::gAssertions && !leaf_subscripts.IsNone() && HasLeafSubscripts(unbound_ibytes))
    py::Raise(PyExc_AssertionError, "UNIMPLEMENTED");
  size_t end = EndOfDefName(unbound_ibytes);
  std::string_view name = AfterPrefix(unbound_ibytes.substr(0, end));
  return InfoBytes(Utf8Concat({kMethodPrefix, name, leaf_subscripts, unbound_ibytes.substr(end)}));
}

Answer CCallableSupport::SpecializeDefSingle(const Answer& single, std::string_view leaf_subscripts) {
  std::string_view record = single->Text();
  size_t end = EndOfDefName(record), start = end;
  if (HasLeafSubscripts(record)) {
    start = FindLastNonNested(record, "[", 0, end);
    py::Assert(start != record.npos);
    if (start == record.npos || record.substr(start, end - start) == leaf_subscripts) return single;
  }
  return single->ReplaceInfoBytes(
      InfoBytes(Utf8Concat({record.substr(0, start), leaf_subscripts, record.substr(end)})));
}

// A value of hundreds of classes would have the same overloads matched with the same arguments for each.
Answer CCallableSupport::WithoutIdleReceiver(const Answer& method) {
  std::string_view record = method->Text();
  if (!method->IsBoundMethod() || !HasLeafSubscripts(record) || InfoContains(record, "Self")) return method;
  py::Ref<CDefInfo> def = GetUnpackedDefInfo(method);
  const auto& parameters = def->arg_info_list;
  const bool is_idle = def->return_hint && !parameters.empty() && !parameters[0]->type_hint;
  return is_idle ? SpecializeDefSingle(method, "") : method;
}

String CCallableSupport::_GetTypeHintForScope(CScope& type_as_scope, CScope& def_scope) {
  bool is_instance = type_as_scope.IsInstance();
  auto [parent, leaf] =
      ParentAndLeafScopeNames(is_instance ? GetClassForInstanceName(type_as_scope.name) : type_as_scope.name);
  String hint = RemoveAllScopeIndicies(leaf);
  if (!is_instance) hint = String(StrConcat({kTypingModuleSymbolDotStr, "Type[", hint, "]"}));
  if (type_as_scope.loc != def_scope.loc) return PrefixExprWithLocationAndScope(hint, type_as_scope.loc, parent);
  return parent == def_scope.name ? hint : PrefixExprWithLocationAndScope(hint, {}, parent);
}

MethodDecorator CCallableSupport::GetBuiltinMethodDecorator(const Answer& single, CInferContext& ctx) {
  if (!single->IsDef() || !InfoContains(single->Text(), "@")) return MethodDecorator::kNone;
  for (std::string_view name : SplitDecorators(SplitDefRecord(single->Text()).decorators)) {
    if (name != "staticmethod" && name != "classmethod") continue;
    if (Engine().IsNameBuiltin(single->GetDefinedScope()->Parent().For("ExprIn").ExprIn(name), ctx))
      return name == "staticmethod" ? MethodDecorator::kStaticMethod : MethodDecorator::kClassMethod;
  }
  return MethodDecorator::kNone;
}

std::optional<Answers> CCallableSupport::_ResolveBoundSelfValue(const Answer& def_single, CInferContext& ctx) {
  if (!def_single.For("kind").IsBoundMethod()) return {};
  auto def = DetailsAs<CDetailsWithSelfVar>(Store().GetDetails(def_single, ctx));
  Term self_value = def ? def->GetSelfTypeVarValue() : nullptr;
  if (!self_value) return {};
  return Engine().Resolve(self_value->ReplaceTypeHint(true), ctx);
}
