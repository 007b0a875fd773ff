// The ways to the fields of a named tuple: from a class body, from a call, and from the name of the class that a call
// made.
#include "binding/by_name.hpp"
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deducequirks/argument_nodes.hpp"
#include "pysource/inference/deducequirks/named_tuples.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

using Names = CNamedTupleDefn::Names;
using Hints = CNamedTupleDefn::Hints;

bool Opens(std::string_view text) { return text.starts_with('(') || text.starts_with('['); }
bool IsBracketed(std::string_view text) { return Opens(text) && (text.ends_with(')') || text.ends_with(']')); }
// Splits only at commas outside nested brackets: "[('x', int), ('y', str)]" gives two items, not
// four.
TextPieces ItemsOf(std::string_view bracketed) { return NonNestedSplit(InsideBrackets(bracketed), ',', true); }

// Python's repr, so P becomes 'P' and quotes inside the name are escaped; NameInQuotes reads it
// back.
String Quoted(const String& name) { return String(py::Format("%R", name.OrNone())); }

String NameInQuotes(std::string_view literal) {  // empty for any other text
  py::Object value = ValueOfStringLiteral(literal);
  return value && PyUnicode_Check(value.get()) ? String(value) : String();
}

// Of a name that a call gives. No scope begins with "1a".
bool MayNameClass(const String& name) { return name && (name.empty() || StartsWithName(name)); }

// The arguments of the call in a hint such as ().NamedTuple('P', [...]).
String ArgumentsInHint(std::string_view hint) {
  if (hint.starts_with(kTypingModuleSymbolDot)) hint.remove_prefix(kTypingModuleSymbolDot.size());
  std::optional<Trailers> parts = SplitTrailers(hint);
  // Starts at 1 because each step looks at a part together with the one before it: the call must
  // directly follow NamedTuple. Any other trailer there gives no arguments.
  for (size_t i = 1; parts && i < parts->size(); ++i) {
    std::string_view trailer = (*parts)[i];
    if ((*parts)[i - 1].starts_with("NamedTuple"))
      return trailer.starts_with('(') && trailer.ends_with(')') ? String(trailer) : String();
  }
  return {};
}

}  // namespace

// ---- from a class body

py::Ref<CClassDetails> _CNamedTupleSupport::DerivedClassOf(const Answer& single, CInferContext& ctx) {
  py::Ref<CScope> cls = single->GetClassScope();
  if (!cls || Places().IsBuiltinLoc(cls->loc)) return {};  // each tuple[...] would need details, and all its bases
  py::Ref<CClassDetails> details = Engine().Details().GetClassDetails(cls, ctx);
  return details && details->derives_from_named_tuple ? details : nullptr;
}

NamedTupleDefn _CNamedTupleSupport::_GetDefnFromSubclass(const Answer& single, CInferContext& ctx) {
  py::Ref<CScope> cls = single->GetClassScope();
  Facts body = DerivedClassOf(single, ctx) ? Engine().GetBlockFacts(*cls, ctx) : nullptr;
  if (!body) return {};

  std::vector<std::pair<String, Annotation>> fields;
  // A name needs both a hint and a line to be a field; the sort below dereferences the line
  // without checking.
  for (auto [name, records] : body->type_equivs)
    if (Annotation annotation = FindAnnotation(*body, records, ctx); annotation.hint && annotation.logical_index)
      fields.emplace_back(name, std::move(annotation));
  std::ranges::stable_sort(fields, {}, [](const auto& field) { return *field.second.logical_index; });

  // Names and hints are parallel lists, so each name must be appended together with its hint.
  NamedTupleDefn defn = py::New<CNamedTupleDefn>(cls, Names::New(), Hints::New());
  for (const auto& [name, annotation] : fields) {
    defn->field_name_list.Append(name);
    defn->field_hint_list.Append(annotation.hint);
  }
  return defn;
}

// Of the base that made the tuple, as in class Point(namedtuple("Point", "x y")).
NamedTupleDefn _CNamedTupleSupport::InheritedDefn(const Answer& single, bool only_from_call, CInferContext& ctx) {
  py::Ref<CClassDetails> cls = DerivedClassOf(single, ctx);
  if (!cls) return {};
  // The last definition found in a class body so far. Reaching the named tuple base ends the walk:
  // a definition in its call wins, otherwise this one is returned. If that base is never reached,
  // the result is empty even when a body was found.
  NamedTupleDefn farthest;
  for (const Details& base : cls->fAllBaseDetailsList) {
    Answer instance = CreateSingleResolvedForInstance(base.For("fDefinedScope").fDefinedScope);
    if (_IsTypingNamedTupleInstance(instance)) {
      NamedTupleDefn from_call = _GetDefnFromSpecializedClsSingle(instance);
      return from_call ? from_call : farthest;
    }
    if (NamedTupleDefn from_body = only_from_call ? nullptr : _GetDefnFromSubclass(instance, ctx)) farthest = from_body;
  }
  return {};
}

// ---- from a call

NamedTupleDefn _CNamedTupleSupport::_GetDefnFromTypingNamedTupleTrailer(std::string_view trailer, CScope& scope) {
  TextPieces arguments = IsBracketed(trailer) ? ItemsOf(trailer) : TextPieces();
  // The first argument is the class name and the second begins the fields, so both are needed.
  if (arguments.size() < 2) return {};
  Names names = Names::New();
  Hints hints = Hints::New();
  // The second argument decides the form for all of them. For "('P', x=int, y=str)" the names
  // become x and y, the hints int and str; an argument that does not split in two is skipped.
  if (FindNonNestedByte(arguments[1], '=') >= 0) {  // x=int, y=str
    for (std::string_view argument : std::span(arguments).subspan(1))
      if (TextPieces sides = NonNestedSplit(argument, '=', true); sides.size() == 2) {
        names.Append(String(sides[0]));
        hints.Append(String(sides[1]));
      }
  } else {  // [('x', int), ('y', str)]
    if (!IsBracketed(arguments[1])) return {};
    for (std::string_view item : ItemsOf(arguments[1])) _AddFieldFromHintArg(item, names, hints);
  }
  // A null name marks an item whose first part was no string literal. One of these rejects the
  // whole definition, since dropping it would shift the positions of the later fields.
  for (const String& field : names)
    if (!field) return {};

  // The name may carry a location and a scope, as _GetSpecializedClassName writes it, so these are
  // taken off before the quotes are read.
  Term placed_name = Engine()._UnwrapTermAndPopPrefixes(scope.ExprIn(arguments[0]));
  String name = NameInQuotes(placed_name->name);
  return MayNameClass(name) ? py::New<CNamedTupleDefn>(placed_name->scope->ChildScope(name), names, hints) : nullptr;
}

void _CNamedTupleSupport::_AddFieldFromHintArg(std::string_view field_arg, const py::Object& names,
                                               const py::Object& hints) {
  TextPieces parts = Opens(field_arg) ? ItemsOf(field_arg) : TextPieces{field_arg};
  // Skips an empty item, such as the one a trailing comma can leave.
  if (parts.size() == 1 && parts[0].empty()) return;
  py::Ask<"append">(names, NameInQuotes(parts[0]));
  // A field without a hint still appends an empty one, which keeps the two lists the same length.
  py::Ask<"append">(hints, parts.size() > 1 ? String(parts[1]) : String());
}

NamedTupleDefn _CNamedTupleSupport::_GetDefnFromCollectionsFunctionCall(std::string_view trailer, CInferContext& ctx) {
  // The trailer holds the arguments as one string literal within brackets, so it is decoded first
  // and its text is then parsed.
  std::optional<ArgumentNodes> call = _ParseArgsToNodes(DecodeStringLiteral(InsideBrackets(trailer)));
  if (!call || call->args.size() < 2 || !call->args[0].value || !call->args[1].value) return {};
  py::Ref<CScope> scope(&ctx.ScopeOfWholeExpr());
  ValueFinder finder(Engine());
  py::Object value = finder->FindValuesFromNode(*call->args[0].value, scope.native(), ctx).Only();
  String name(AsStr(value.OrNone()));
  Names fields =
      MayNameClass(name) ? _FindNameListFromNode(*call->args[1].value, scope.native(), *finder, ctx) : nullptr;
  // A collections call gives no hints, so that list stays empty and is shorter than the names.
  return fields ? py::New<CNamedTupleDefn>(scope->ChildScope(name), fields, Hints::New()) : nullptr;
}

Names _CNamedTupleSupport::_FindNameListFromNode(CNode& node, CScope* scope, CValueFinderImpl& finder,
                                                 CInferContext& ctx) {
  py::Object value = finder.FindValuesFromNode(node, scope, ctx).Only();
  if (!value) return {};
  if (String text{AsStr(value.get())}) {
    // Commas count as spaces, and split() ignores repeated ones: "x, y" becomes "x  y" and then
    // ["x", "y"].
    py::Object words = py::Ask<"replace">(text, ",", " ");
    return Names(py::Ask<"split">(words));
  }
  if (!Py_TYPE(value.get())->tp_iter || !IsSequenceOfStrings(value.get())) return {};
  Names names = Names::New();
  for (const py::Object& item : py::Each(value.get())) names.Append(String(AsStr(item.get())));
  return names;
}

// ---- to the name of a class and back

ScopeName _CNamedTupleSupport::_GetSpecializedClassName(CNamedTupleDefn& nt_defn, CInferContext& ctx) {
  CScope& cls = nt_defn.scope.For("name");
  auto [parent, leaf] = cls.ParentAndLeaf();
  // A class at the top level has no parent, and an empty scope is written for it.
  InfoBytes placed_name = PrefixWithLocationAndScope(Quoted(leaf), cls.loc, parent ? TextPiece(parent) : TextPiece());
  py::Ref<CScope> typing = GlobalScope(Places().GetTypingLoc());

  std::string fields;
  for (Py_ssize_t i = 0; i < nt_defn.field_name_list.size(); ++i) {
    fields.append(i ? ",(" : "(").append(Quoted(nt_defn.field_name_list[i])).append(",");
    if (py::Object hint = nt_defn.HintAt(i))
      fields.append(Typing()._PrefixSingleExpr(ctx.ScopeOfWholeExpr().ExprIn(Utf8Part(hint).text), *typing, ctx));
    fields.append(")");
  }
  return ScopeName(StrConcat({kGenericNamedTuple, "[(", placed_name, "),[", fields, "]]"}));
}

NamedTupleDefn _CNamedTupleSupport::_GetDefnFromSpecializedClsSingle(const Answer& nt_single) {
  // Stays empty for an answer that is no hint, class or instance, and the parse below then returns
  // no definition.
  String arguments;
  if (nt_single->IsTypeHint()) arguments = ArgumentsInHint(nt_single->GetTypeHintBytes());
  else if (nt_single->IsClass()) arguments = SplitSuffixes(nt_single->GetDefinedScopeName()).subscripts;
  else if (nt_single->IsInstance()) arguments = SplitSuffixes(nt_single->GetClassNameOfInstance()).subscripts;

  NamedTupleDefn defn = _GetDefnFromTypingNamedTupleTrailer(arguments, nt_single->scope.For("ExprIn"));
  // No record stands for the scope of such a class, so nothing could be looked up from there.
  if (defn) defn->hint_scope = nt_single->IsTypeHint() ? nt_single->scope : GlobalScope(Places().GetTypingLoc());
  return defn;
}
