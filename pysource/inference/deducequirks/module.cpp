/*
 * Builds the Python module for the special-case handlers: it registers the classes, their methods
 * and the kind filters. The operations common to the handlers go through the Resolving and
 * Completing templates, which manage Python's collections and None. Helpers with other signatures
 * are bound directly, through Lenient, or through small adapters that turn C++ results into Python
 * objects. Start runs the registrations in order, base classes ahead of the classes that extend
 * them.
 */
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deducequirks/argument_nodes.hpp"
#include "pysource/inference/deducequirks/enums.hpp"
#include "pysource/inference/deducequirks/faces.hpp"
#include "pysource/inference/deducequirks/named_tuples.hpp"
#include "pysource/inference/deducequirks/tuples.hpp"
#include "pysource/inference/deducequirks/type_makers.hpp"
#include "pysource/inference/deducequirks/typed_dicts.hpp"
#include "pysource/inference/group.hpp"

namespace {

using Handler = _CSingleSpecialCasedSupport;

// Used after a dot in a registration chain. The method's address is a template argument, so each
// operation gets a function of its own, while the Python argument names stay the same for every
// handler.
#define RESOLVES(T, name) Method<&Resolving<&T::name>>(#name, {{"left_resolved"}, {"trailer"}, {"ctx"}, {"consumed"}})
#define COMPLETES(T, name) Method<&Completing<&T::name>>(#name, {{"resolved"}, {"builder"}, {"ctx"}})

template <class T>
void InitWithEngine(T& support, PyObject* engine, PyObject* typing_support) {
  // Converted in a statement of its own because C++ leaves the order of evaluating call arguments
  // open. A bad engine is thus reported before a bad typing_support.
  auto checked_engine = py::As<py::Ref<CDeduceCore>>(engine);
  support.Init(checked_engine, py::As<py::Ref<CTypingGenericSupport>>(typing_support));
}

TextPieces Pieces(const std::vector<String>& texts) { return {texts.begin(), texts.end()}; }
py::Object AsFrozenSet(const Answers& answers) {
  // Empty results share one frozenset instead of building a new one each time.
  return answers.empty() ? kEmptyFrozenSet : py::ToPython(Frozen{answers});
}
// No answer gives an empty object, not an empty frozenset, so a caller can tell that nothing was
// found.
py::Object FrozenSetOfOne(const Answer& single) { return single ? AsFrozenSet({single}) : nullptr; }

// Must run before the other Register functions, whose classes extend the handler base registered
// here.
void RegisterBases(py::Module& m) {
  using Dispatcher = CSpecialCasedTypesSupport;
  py::Class<Dispatcher>(m, "CSpecialCasedTypesSupport")
      .Extends<CDestroyable>()
      .Open()
      .Init<&InitWithEngine<Dispatcher>>({{"engine"}, {"typing_support"}})
      .Method<&Dispatcher::_destroy_impl>("_destroy_impl")
      .ReadOnly<&Dispatcher::_fEngine>("_fEngine")
      .ReadOnly<&Dispatcher::_fTypingSupport>("_fTypingSupport")
      .ReadOnly<&Dispatcher::_fSingleSpecialCasedList>("_fSingleSpecialCasedList")
      .Done();

  // The base registers all five operations with bodies that do nothing, so a handler below lists
  // only those it adds to.
  py::Class<Handler>(m, "_CSingleSpecialCasedSupport")
      .Extends<CDestroyable>()
      .Open()
      .Init<&InitWithEngine<Handler>>({{"engine"}, {"typing_support"}})
      .RESOLVES(Handler, ResolveGetAttr)
      .RESOLVES(Handler, ResolveGetItem)
      .RESOLVES(Handler, ResolveCall)
      .COMPLETES(Handler, AddCompletions)
      .COMPLETES(Handler, AddSubscriptCompletions)
      .ReadOnly<&Handler::_fEngine>("_fEngine")
      .ReadOnly<&Handler::_fTypingSupport>("_fTypingSupport")
      .ReadOnly<&Handler::_fLocCache>("_fLocCache")
      .Done();
}

void RegisterEnums(py::Module& m) {
  using T = _CEnumSupport;
  py::Class<T>(m, "_CEnumSupport")
      .Extends<Handler>()
      .Open()
      .RESOLVES(T, ResolveGetAttr)
      .COMPLETES(T, AddCompletions)
      .Method<Lenient<&T::_GetFullyScopedForEnumValue>>("_GetFullyScopedForEnumValue",
                                                        {{"cls_details"}, {"name"}, {"ctx"}})
      .Done();
}

// ---- named tuples

void InitDefn(CNamedTupleDefn& defn, PyObject* scope, PyObject* names, PyObject* hints) {
  defn.scope = py::As<py::Ref<CScope>>(scope);
  defn.field_name_list = py::As<CNamedTupleDefn::Names>(names);
  defn.field_hint_list = py::As<CNamedTupleDefn::Hints>(hints);
  // Cleared as well, so that calling __init__ again leaves no scope from an earlier definition.
  defn.hint_scope = {};
}

// Adapter for Python: it finds the field that the trailer names and wraps its value in a
// frozenset. The context is accepted but not used.
py::Object ResolveField(_CNamedTupleSupport&, CNamedTupleDefn& defn, std::string_view trailer, PyObject*) {
  std::optional<Py_ssize_t> field = defn.FindField(trailer);
  // Tests the optional, not the index, so the first field, at index 0, counts as found.
  return field ? FrozenSetOfOne(defn.ValueAt(*field)) : nullptr;
}

// Arguments that cannot be parsed give an empty object; otherwise only the list of arguments is
// passed on, not the structure that holds it.
py::Object ParseArgsToNodes(PyObject* args_text, bool defining) {
  std::optional<ArgumentNodes> parsed = _ParseArgsToNodes(GetUtf8PtrAndSize(args_text), defining);
  return parsed ? py::ToPython(parsed->args) : nullptr;
}

// Registers the definition type ahead of the handler whose methods take and return it. The fields
// of a definition are read-only attributes, though the two lists themselves can still be changed
// in place.
void RegisterNamedTuples(py::Module& m) {
  py::Class<CNamedTupleDefn>(m, "CNamedTupleDefn")
      .Open()
      .Init<&InitDefn>({{"scope"}, {"field_name_list"}, {"field_hint_list"}})
      .ReadOnly<&CNamedTupleDefn::scope>("scope")
      .ReadOnly<&CNamedTupleDefn::field_name_list>("field_name_list")
      .ReadOnly<&CNamedTupleDefn::field_hint_list>("field_hint_list")
      .Done();

  using T = _CNamedTupleSupport;
  py::Class<T>(m, "_CNamedTupleSupport")
      .Extends<Handler>()
      .Open()
      .RESOLVES(T, ResolveGetAttr)
      .RESOLVES(T, ResolveGetItem)
      .RESOLVES(T, ResolveCall)
      .COMPLETES(T, AddCompletions)
      .Method<&ResolveField>("_ResolveField", {{"nt_defn"}, {"trailer"}, {"ctx"}})
      .Method<Lenient<&T::_GetDefnFromSubclass>>("_GetDefnFromSubclass", {{"single"}, {"ctx"}})
      .Method<Lenient<&T::_GetSpecializedClassName>>("_GetSpecializedClassName", {{"nt_defn"}, {"ctx"}})
      .Method<Lenient<&T::_ResolveCollectionsFunctionCall>>("_ResolveCollectionsFunctionCall",
                                                            {{"call_info"}, {"trailer"}, {"ctx"}})
      .Method<Lenient<&T::_GetDefnFromCollectionsFunctionCall>>("_GetDefnFromCollectionsFunctionCall",
                                                                {{"trailer"}, {"ctx"}})
      .Method<Lenient<&T::_FindNameListFromNode>>("_FindNameListFromNode", {{"node"}, {"scope"}, {"finder"}, {"ctx"}})
      .Method<Lenient<&T::_GetDefnFromTypingNamedTupleTrailer>>("_GetDefnFromTypingNamedTupleTrailer",
                                                                {{"trailer"}, {"scope"}})
      .Method<Lenient<&T::_GetDefnFromSpecializedClsSingle>>("_GetDefnFromSpecializedClsSingle", {{"nt_single"}})
      .Method<Lenient<&T::_IsTypingNamedTupleInstance>>("_IsTypingNamedTupleInstance", {{"single"}})
      .Method<Lenient<&T::_IsTypingNamedTuple>>("_IsTypingNamedTuple", {{"single"}, {"generic_ok"}, {"specialized_ok"}})
      .Method<&T::_AddFieldFromHintArg>("_AddFieldFromHintArg",
                                        {{"field_arg"}, {"field_name_list"}, {"field_hint_list"}})
      .Done();

  // A function of the module, as it needs no handler; defining may be left out and is then false.
  m.Function<&ParseArgsToNodes>("_ParseArgsToNodes", {{"args_text"}, {"defining", false}});
}

// ---- the others

template <auto operation>
py::Object OnSubscript(_CSpecializedTupleSupport& tuples, const Answer& single, std::string_view arg0,
                       CInferContext& ctx) {
  return AsFrozenSet((tuples.*operation)(single, arg0, ctx));
}

void RegisterTuples(py::Module& m) {
  using T = _CSpecializedTupleSupport;
  // The two subscript methods take the same arguments, so they share one description.
  const py::Args on_subscript = {{"single"}, {"arg0"}, {"ctx"}};
  py::Class<T>(m, "_CSpecializedTupleSupport")
      .Extends<Handler>()
      .Open()
      .RESOLVES(T, ResolveGetItem)
      .Method<Lenient<&OnSubscript<&T::_ResolveGetItemSingleArg>>>("_ResolveGetItemSingleArg", on_subscript)
      .Method<Lenient<&OnSubscript<&T::_ResolveGetItemSingleSliceArg>>>("_ResolveGetItemSingleSliceArg", on_subscript)
      .Method<Lenient<&T::_FindIntVals>>("_FindIntVals", {{"s"}, {"ctx"}})
      .Method<[](T&, std::vector<String> items) { return T::_IsVariableLength(Pieces(items)); }>("_IsVariableLength",
                                                                                                 {{"def_subscripts"}})
      .Method<[](T&, Py_ssize_t index, Py_ssize_t length, bool for_slice) {
        return T::_NormalizeIndexVal(index, length, for_slice);
      }>("_NormalizeIndexVal", {{"index"}, {"length"}, {"for_slice"}})
      .Done();
}

// Takes the strings by value so that they stay alive for the whole call that works on their
// pieces.
Answer CreateTypeVarInstance(_CTypeVarSupport& type_vars, Term scoped_name, std::vector<String> texts,
                             CInferContext& ctx) {
  return type_vars.CreateTypeVarSpFormInstance(scoped_name, Pieces(texts), ctx);
}

void RegisterTypeMakers(py::Module& m) {
  using T = _CTypeVarSupport;
  // Shared by the two disable methods below, which change the set of the caller in place. They
  // accept a trailer and a context to match the calling form, and use neither.
  const py::Args on_trailer = {{"left_resolved"}, {"trailer"}, {"ctx"}};
  py::Class<T>(m, "_CTypeVarSupport")
      .Extends<Handler>()
      .Open()
      .RESOLVES(T, ResolveCall)
      .Method<Lenient<&CreateTypeVarInstance>>("CreateTypeVarSpFormInstance",
                                               {{"scoped_name"}, {"sub_str_list"}, {"ctx"}})
      .Method<[](T& t, Answers& left, String, CInferContext*) { t.RemoveTypeVars(left); }>("disable_ResolveGetItem",
                                                                                           on_trailer)
      .Method<[](T& t, Answers& left, String, CInferContext*) { t.RemoveTypeVars(left); }>("disable_ResolveGetAttr",
                                                                                           on_trailer)
      .Done();
  py::Class<_CNewTypeSupport>(m, "_CNewTypeSupport")
      .Extends<Handler>()
      .Open()
      .RESOLVES(_CNewTypeSupport, ResolveCall)
      .Done();
}

// The C++ method finds at most one answer, which Python receives as a frozenset of one, or as an
// empty object when the key is not declared.
py::Object ResolveDeclaredKey(_CTypedDictSupport& dicts, const Answer& single, String key, CInferContext& ctx) {
  return FrozenSetOfOne(dicts._ResolveDeclaredKey(single, key, ctx));
}

py::Object GetKeyScopes(_CTypedDictSupport& dicts, const Answer& single, CInferContext& ctx) {
  _CTypedDictSupport::KeyScopes scopes = dicts._GetKeyScopes(single, ctx);
  // No scopes at all becomes an empty object rather than an empty collection.
  return scopes.empty() ? nullptr : py::ToPython(scopes);
}

void RegisterTypedDicts(py::Module& m) {
  using T = _CTypedDictSupport;
  py::Class<T>(m, "_CTypedDictSupport")
      .Extends<Handler>()
      .Open()
      .RESOLVES(T, ResolveGetItem)
      .COMPLETES(T, AddSubscriptCompletions)
      .Method<[](T&, std::string_view trailer) { return T::_KeyFromTrailer(trailer); }>("_KeyFromTrailer",
                                                                                        {{"trailer"}})
      .Method<Lenient<&ResolveDeclaredKey>>("_ResolveDeclaredKey", {{"single"}, {"key"}, {"ctx"}})
      .Method<Lenient<&GetKeyScopes>>("_GetKeyScopes", {{"single"}, {"ctx"}})
      .Method<Lenient<&T::_FieldHintInScope>>("_FieldHintInScope", {{"info"}, {"key"}, {"ctx"}})
      .Method<[](T&, String key) { return T::_IsKeyName(key); }>("_IsKeyName", {{"key"}})
      .Done();
}

// Stores one filter object in two places: the C++ variable that the handlers read and the module
// attribute of the given name. Both sides therefore work with the same filter.
void AddFilter(py::Module& m, const char* name, py::Variable& filter,
               std::initializer_list<std::string_view> prefixes) {
  filter = py::New<CKindFilter>(prefixes);
  m.Add(name, filter);
}

// The order matters: imports that supply base types come first, then the bases, the handlers and
// the filters.
void Start(py::Module& m) {
  // RegisterBases extends this class, so it has to exist by then.
  py::Import("vexabase.destroyable");  // has the base class
  // AddFilter creates objects of a type from this module, so it must be loaded before the filters
  // are made.
  py::Import("pysource.namefacts");    // has the filters
  RegisterBases(m);
  RegisterEnums(m);
  RegisterNamedTuples(m);
  RegisterTuples(m);
  RegisterTypeMakers(m);
  RegisterTypedDicts(m);
  // Must be set before any handler looks up an annotation, as FindAnnotation fetches the native
  // filter from this variable.
  AddFilter(m, "_kTypeHintKindFilter", _kTypeHintKindFilter, {kTypeHintPrefix, kSetTypeHintPrefix});
  // The enum handler uses this one to rule out methods, nested classes and imports as members.
  AddFilter(m, "_kDefClassImportKindFilter", _kDefClassImportKindFilter,
            {kFunctionPrefix, kMethodPrefix, kUnboundMethodPrefix, kClassPrefix, kImportPrefix, kFromImportPrefix});

  ImportInferenceGroup(m);
  m.Import("", {"typing", "operator"});
  m.Import("pysource.", {"manager"});
}

}  // namespace

PY_MODULE(pysource, deducequirks, Start)
