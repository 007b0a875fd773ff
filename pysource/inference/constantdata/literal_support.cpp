#include "pysource/inference/constantdata/literal_support.hpp"

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

void CLiteralSupport::Init(CDeduceCore& engine) {
  _fEngine = py::Ref<CDeduceCore>(&engine);
  _fLocCache = engine._fLocCache;
  _fToTextNoIncludes = py::New<CNodeToTextConverter>(false, false, false);
  _LogF = py::New<CLogger>("Literals", true);
}

CDeduceCore& CLiteralSupport::Engine() const { return _fEngine.For("ResolveToResult"); }
CPlaceStash& CLiteralSupport::LocCache() const { return _fLocCache.For("GetBuiltinLoc"); }

std::string_view CLiteralSupport::_ClassNameForLiteral(std::string_view literal, int initial_tok_type) const {
  const _CBuiltinTypeNames& names = BuiltinTypeNames();
  if (literal == "None") return names.kNoneClass;
  switch (initial_tok_type == -1 ? FirstTokenType(literal) : initial_tok_type) {
    case kTokenId_STRING:
      return ClassOfString(literal);
    case kTokenId_NUMBER:
      return ClassOfNumber(literal);
    case kTokenId_LBRACE:
      if (!literal.ends_with('}')) return {};
      return IsDictLiteral(literal) ? names.kDictClass : names.kSetClass;
    case kTokenId_LSQB:
      return names.kListClass;
    case kTokenId_LPAR:
      return names.kTupleClass;
    case kTokenId_NAME:
      return literal == "True" || literal == "False" ? names.kBoolClass.view() : std::string_view();
    default:
      return {};
  }
}

std::string_view CLiteralSupport::ClassOfString(std::string_view literal) const {
  const _CBuiltinTypeNames& names = BuiltinTypeNames();
  std::string_view prefix = literal.substr(0, literal.find_first_of("'\""));
  auto has = [&](const char* letters) { return prefix.find_first_of(letters) != prefix.npos; };
  if (prefix.empty()) return names.kStrClass;
  if (_fLocCache && _fLocCache->GetPythonMajorVersion() == 2) return has("uU") ? names.kUnicodeClass : names.kStrClass;
  return has("tT") ? names.kTemplateClass : has("bB") ? names.kBytesClass : names.kStrClass;
}

void CLiteralSupport::_AddResolvedsForLiteral(Answers& resolved, std::string_view cls_name, std::string_view literal,
                                              CScope* scope, CInferContext& ctx) {
  py::Ref<CScope> builtins = LocCache().GetBuiltinScope();
  if (!builtins) return;
  if (cls_name.empty()) cls_name = _ClassNameForLiteral(literal);
  if (cls_name.empty()) return;
  ScopeName cls = EnsureScopeNameIndicies(cls_name);

  if (cls == BuiltinTypeNames().kTupleClass) {
    if (Answer specialized = _SpecializedTupleSingle(literal, scope, ctx)) {
      resolved.Add(specialized);
      return;
    }
  } else if (cls == BuiltinTypeNames().kDictClass) {
    if (Answer hint = _InferredHintForDict(literal)) resolved.Add(hint);
  }
  resolved.Add(SingleResolvedInfoWithScope(BuildLiteralInfo(GetInstanceNameForClass(cls), literal), builtins));
}

void CLiteralSupport::_AddResolvedsForLiteralSingle(Answers& resolved, const Answer& single, CInferContext& ctx) {
  CPlaceStash& places = LocCache();
  auto [instance_name, literal] = PackedOps().UnpackTypedLiteral(single->Text());
  if (!places.GetBuiltinLoc() || !places.FetchSingleResolveds()) return;

  bool has_value = resolved.size() > 1 || (resolved.size() == 1 && resolved.front() != places.fNoneInstanceSingle);
  if (has_value && !single->ClassNameMatches("None")) {
    _ReplaceTypedLiteralSingles(resolved, ctx);
    if (Answer instance = _GetInstanceSingleForTypedLiteralSingle(single, ctx)) resolved.Add(instance);
    return;
  }

  // It moves to the builtins, where the names among its elements can't be read any more.
  Answer joining = single;
  if (BuiltinTypeNames().kTupleInstance == instance_name)
    if (String subscripts = _GetLiteralTupleSubscripts(literal, single->scope.native(), ctx))
      joining = single->ReplaceInfoBytes(BuildLiteralInfo(GetInstanceNameForClass(TupleClass(subscripts)), literal));
  if (!places.IsBuiltinLoc(joining->loc()) || !joining->scope->IsTopLevelModule())
    joining = joining->ReplaceScope(places.GetBuiltinScope());
  resolved.Add(joining);
}

Answer CLiteralSupport::_GetInstanceSingleForTypedLiteralSingle(const Answer& typed_literal, CInferContext& ctx) {
  CPlaceStash& places = LocCache();
  if (typed_literal->ClassNameMatches("None"))
    return places.FetchSingleResolveds() ? places.fNoneInstanceSingle : nullptr;
  auto [instance_name, literal] = PackedOps().UnpackTypedLiteral(typed_literal->Text());
  ScopeName cls = GetClassForInstanceName(instance_name);
  if (cls == BuiltinTypeNames().kTupleClass)
    if (Answer specialized = _SpecializedTupleSingle(literal, typed_literal->scope.native(), ctx)) return specialized;
  py::Ref<CScope> cls_scope = places.GetBuiltinLoc() ? typed_literal->GetClassScope() : nullptr;
  return cls_scope ? CreateSingleResolvedForInstance(cls_scope) : nullptr;
}

void CLiteralSupport::_ReplaceTypedLiteralSingles(Answers& resolved, CInferContext& ctx) {
  if (std::ranges::none_of(resolved, [](const Answer& single) { return single->IsLiteral(); })) return;
  Answers replaced;
  for (const Answer& single : resolved) {
    Answer instance = single->IsLiteral() ? _GetInstanceSingleForTypedLiteralSingle(single, ctx) : single;
    py::Assert(bool(instance));
    replaced.Add(instance ? instance : single);
  }
  resolved = std::move(replaced);
}

String CLiteralSupport::TextForNodeWithoutNested(CNode& node, bool dotted_name_only) {
  std::string text;
  TextOptions options = {.dotted_name_only = dotted_name_only, .discard_simple_parens = false};
  return _fToTextNoIncludes.For("TextForNode").WriteNode(text, &node, options) ? String(text) : String();
}
