/*
 * Infers what a call of NamedTuple or namedtuple makes, what the fields of an instance hold, and
 * which names to offer for completion. A call is read into a definition, which ClassFor writes
 * into the name of a class placed in the stub of typing; later lookups and completions read it
 * back from that name. Classes with a body of their own go through _GetDefnFromSubclass and
 * InheritedDefn instead. Answers that are settled here go to consumed, or are taken out of
 * resolved for completions.
 */
#include "pysource/inference/deducequirks/named_tuples.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

constexpr std::string_view kCollectionsFunction = "namedtuple|";

// Fields are offered as names in an instance of the class, so defn.scope must be set.
void AddFields(const CNamedTupleDefn& defn, CompletionsTarget& builder) {
  for (const String& name : defn.field_name_list) builder.AddField(defn.scope->InstanceForClass()->ExprIn(name));
}

}  // namespace

// The flags choose between the bare name, which has to match whole, and a made class, whose name
// goes on with a bracket. The place is checked too, so a NamedTuple defined elsewhere doesn't
// pass.
bool _CNamedTupleSupport::_IsTypingNamedTuple(const Answer& single, bool generic_ok, bool specialized_ok) {
  if (single->kind() != kClassKind && single->kind() != kFunctionKind) return false;  // old sources have a def
  if (!Places().IsTypingLoc(single->loc())) return false;
  ScopeName name = single->GetDefinedScopeName();
  return (generic_ok && name == kGenericNamedTuple) || (specialized_ok && name.starts_with("NamedTuple|0|["));
}

bool _CNamedTupleSupport::_IsTypingNamedTupleInstance(const Answer& single) {
  return single->IsInstance() && Places().IsTypingLoc(single->loc()) && single->ClassNameMatches("NamedTuple");
}

// ---- calls

HandlerAnswer _CNamedTupleSupport::ResolveCall(const Answers& left_resolved, std::string_view trailer,
                                               CInferContext& ctx, Consumed& consumed) {
  HandlerAnswer answer;
  bool calls_generic = false;  // the source and the stub of typing both have it
  for (const Answer& single : left_resolved) {
    if (_IsTypingNamedTuple(single, /*generic_ok=*/true, /*specialized_ok=*/true)) {
      consumed.push_back(single);
      ScopeName name = single->GetDefinedScopeName();
      // Calling a made class gives an instance under the same name, so the list of fields travels
      // with it. The bare name only sets the flag: the trailer is read once after the loop, and
      // two answers for NamedTuple still give one class.
      if (name == kGenericNamedTuple) calls_generic = true;
      else if (single->IsClass()) AddTo(answer, {CreateSingleResolvedForInstance(single->loc(), name)});
    } else if (single->IsFunction() && AfterPrefix(single->Text()).starts_with(kCollectionsFunction)) {
      // The text only hints at the right function; an answer that fails the closer checks of this
      // call stays out of consumed.
      if (HandlerAnswer made = _ResolveCollectionsFunctionCall(single, trailer, ctx)) {
        consumed.push_back(single);
        AddTo(answer, *made);
      }
    }
  }
  // When the arguments can't be read there is no definition and nothing is added, though
  // NamedTuple itself is already consumed.
  if (NamedTupleDefn defn =
          calls_generic ? _GetDefnFromTypingNamedTupleTrailer(trailer, ctx.ScopeOfWholeExpr()) : nullptr)
    AddTo(answer, ClassFor(defn, ctx));
  return answer;
}

HandlerAnswer _CNamedTupleSupport::_ResolveCollectionsFunctionCall(const Answer& call_info, std::string_view trailer,
                                                                   CInferContext& ctx) {
  // The function has to stand at the top of its module, hence the empty scope name.
  if (!call_info->GetDefinedScopeName().starts_with(kCollectionsFunction) || !call_info->scope_name().empty())
    return {};
  // A project can have a module named collections as well, so the import name alone doesn't
  // decide: the place must also be in the standard library.
  if (!Places().IsStdlibModule(call_info->loc())) return {};
  String module = Places().GetImportNameForLoc(call_info->loc());
  if (module != "collections" && module != "collections.__init__") return {};
  return ClassFor(_GetDefnFromCollectionsFunctionCall(trailer, ctx), ctx);
}

// The class is put in the stub of typing wherever the call stands, because _IsTypingNamedTuple and
// _IsTypingNamedTupleInstance recognise it by that place. Without a stub there is no answer.
Answers _CNamedTupleSupport::ClassFor(const NamedTupleDefn& defn, CInferContext& ctx) {
  Location stub = Places().GetTypingPyiLoc();
  if (!defn || !stub) return {};
  return {CreateSingleResolvedForClass(stub, _GetSpecializedClassName(*defn, ctx))};
}

// ---- fields

HandlerAnswer _CNamedTupleSupport::ResolveFields(const Answers& left_resolved, std::string_view trailer,
                                                 CInferContext& ctx, Consumed& consumed) {
  HandlerAnswer answer;
  for (const Answer& single : left_resolved) {
    if (!single->IsInstance()) continue;
    NamedTupleDefn defn = _IsTypingNamedTupleInstance(single) ? _GetDefnFromSpecializedClsSingle(single)
                                                              : _GetDefnFromSubclass(single, ctx);
    if (!defn) continue;
    if (defn->FindField(trailer)) {
      consumed.push_back(single);
    } else {  // the engine goes on: it finds methods, and names in the bodies of bases
      // A position such as [0] has no name that the engine could look up in a body, so for it
      // every inherited definition will do. The answer isn't consumed on this path, even if a
      // value is found.
      defn = InheritedDefn(single, /*only_from_call=*/trailer.starts_with('.'), ctx);
    }
    // The definition may have been replaced above, and a position holds only for the list it was
    // found in, so the field is looked up again. A field without a hint adds nothing.
    std::optional<Py_ssize_t> field = defn ? defn->FindField(trailer) : std::nullopt;
    if (Answer value = field ? defn->ValueAt(*field) : nullptr) AddTo(answer, {value});
  }
  return answer;
}

// With the fields x and y, both ".y" and "[1]" give 1, while ".z", "[2]" and "[-1]" give nothing.
std::optional<Py_ssize_t> CNamedTupleDefn::FindField(std::string_view trailer) const {
  if (trailer.starts_with('.')) {
    for (Py_ssize_t i = 0; i < field_name_list.size(); ++i)
      if (field_name_list[i] == trailer.substr(1)) return i;
  } else if (trailer.starts_with('[') && trailer.ends_with(']')) {
    std::optional<Py_ssize_t> i = AsInt(InsideBrackets(trailer));
    // A name that was no string literal is held as None, and its position finds nothing even when
    // it is in range.
    if (i && *i >= 0 && *i < field_name_list.size() && field_name_list[*i]) return i;
  }
  return {};
}

py::Object CNamedTupleDefn::HintAt(Py_ssize_t i) const {
  return i < field_hint_list.size() ? py::Object::ShareUnlessNone(field_hint_list[i].get()) : nullptr;
}

Answer CNamedTupleDefn::ValueAt(Py_ssize_t i) const {
  py::Object hint = HintAt(i);
  // The str "None" counts as no hint; the type is checked first because hints can also be bytes.
  if (!hint || (PyUnicode_Check(hint.get()) && py::ViewStr(hint.get()) == "None")) return {};
  // A hint means something only in the place where it was written. A class made by a call stands
  // in the stub, so hint_scope goes before the scope of the class.
  const py::Ref<CScope>& place = hint_scope ? hint_scope : scope;
  if (!place) py::NoneHasNo("loc");
  return SingleResolvedInfoWithScope(Utf8Concat({kInferredTypeHintPrefix, hint}), place);
}

// ---- completions

void _CNamedTupleSupport::AddCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) {
  Consumed made_by_call;  // they have no scopes in which the builder could find more
  for (const Answer& single : resolved) {
    bool is_instance = _IsTypingNamedTupleInstance(single);
    if (is_instance || _IsTypingNamedTuple(single, /*generic_ok=*/false, /*specialized_ok=*/true)) {
      NamedTupleDefn defn = _GetDefnFromSpecializedClsSingle(single);
      if (!defn) continue;
      made_by_call.push_back(single);
      // The made class itself gets only the common members; its fields are offered on instances.
      if (is_instance) AddFields(*defn, builder);
      AddCommonMembers(builder, ctx);
    } else if (single->IsInstance()) {
      if (NamedTupleDefn defn = InheritedDefn(single, /*only_from_call=*/true, ctx)) AddFields(*defn, builder);
    } else if (single->IsClass() && builder.IsForAttribute() && _GetDefnFromSubclass(single, ctx)) {
      // Here it matters only that a definition exists; its fields aren't added.
      AddCommonMembers(builder, ctx);
    }
  }
  // Done after the loop, since removing answers while going over them would upset the iteration.
  for (const Answer& single : made_by_call) resolved.Remove(single);
}

// An instance of the bare NamedTuple in the stub stands for what named tuples have in common, so
// its names serve for whichever class asked.
void _CNamedTupleSupport::AddCommonMembers(CompletionsTarget& builder, CInferContext& ctx) {
  if (Location stub = Places().GetTypingPyiLoc())
    builder.AddAllNamesOf(CreateSingleResolvedForInstance(stub, ScopeName(kGenericNamedTuple)), ctx);
}
