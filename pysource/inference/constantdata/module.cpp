/*
 * Exposes the literal support and the value finders to Python as classes, with a few functions and
 * name tables beside them. A face takes what Python passes, turns a text or a possibly null
 * context into what the C++ step wants, and runs the step. Where a step answers with a null object
 * for no value, the face hands out the finder's _kNoValue, and overrides.hpp turns it back on the
 * return path. Start runs the registrations in order: the base class's module first, then the
 * classes, then tables and functions, and last the type that integer checks need.
 */
#include "binding/by_name.hpp"
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/constantdata.hpp"
#include "pysource/inference/constantdata/overrides.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"

namespace {

using Support = CLiteralSupport;
using Finder = CValueFinderImpl;
using Single = CSingleResolvedInfo;
using Name = CFullyScopedName;
using Ctx = CInferContext*;

// The steps take a context by reference, but a Python caller may leave it null. The result is used
// as a temporary in the argument list of a step, so whatever it holds lasts until that step
// returns.
GivenContext Context(auto& asked, Ctx ctx) { return Given<CInferContext&>::Real(asked, ctx); }
// The literal support's faces take the context as a plain object. One that is no CInferContext
// counts as null here instead of being refused when the arguments are converted.
GivenContext AnyContext(Support& support, PyObject* ctx) {
  return Context(support, py::NativeOrNull<CInferContext>(ctx));
}

// A null object is how the steps say that there is no value. Python gets _kNoValue for it, which
// stays distinct from a value that happens to be None.
py::Object OrNoValue(Finder& finder, py::Object value) { return value ? value : finder._kNoValue; }

// ---- the literal support

std::string HintForToks(Support& support, py::ListOf<String> tok_list, py::ListOf<int> tok_type_list,
                        Py_ssize_t start_i, Py_ssize_t end_i, CScope* scope, PyObject* ctx) {
  // An empty or reversed range is widened to one token: with five tokens, start_i 2 and end_i 2
  // become the range from 2 to 3.
  end_i = std::max(end_i, std::min(start_i, tok_list.size()) + 1);
  std::string text;
  // The text is finished before any view of it is taken, because a later append could move the
  // buffer and leave the views dangling. The tokens "x", "[", "y" become "x [ y ".
  for (Py_ssize_t i = start_i; i < end_i || text.empty(); ++i) text.append(tok_list[i]).append(" ");
  std::vector<Support::Token> tokens;
  // Walks the joined text in step with the tokens: after "x" is cut from "x [ y ", one more
  // character is skipped for the space and "[ y " remains. The min keeps the position within the
  // text, since substr throws beyond it.
  for (std::string_view rest = text; start_i < end_i; ++start_i) {
    size_t size = tok_list[start_i].size();
    tokens.push_back({rest.substr(0, size), tok_type_list[start_i]});
    rest = rest.substr(std::min(size + 1, rest.size()));
  }
  // The tokens are views into the local text, so the hint has to come back as a string of its own,
  // which it does.
  return support._HintForToks(tokens, scope, AnyContext(support, ctx));
}

// The String parameters of these faces live as long as the call, so the views that the methods
// take of them are valid throughout, but a method that kept one would be left with a dangling
// view.
void RegisterLiteralSupport(py::Module& m) {
  // Shared by the three methods that read a display, so Python can call them alike.
  // _InferredHintForDict accepts scope and ctx but uses neither.
  const py::Args display = {{"literal"}, {"scope"}, {"ctx"}};
  py::Class<Support>(m, "CLiteralSupport")
      .Extends<CDestroyable>()
      .Open()
      .Init<&Support::Init>({{"engine"}})
      .Method<[](Support& s, CNode* node, bool dotted_name_only) {
        return node ? s.TextForNodeWithoutNested(*node, dotted_name_only) : String();
      }>("TextForNodeWithoutNested", {{"node"}, {"dotted_name_only"}})
      .Method<[](Support& s, Answers& resolved, String cls_name, String literal, CScope* scope, PyObject* ctx) {
        s._AddResolvedsForLiteral(resolved, cls_name, literal, scope, AnyContext(s, ctx));
      }>("_AddResolvedsForLiteral", {{"resolved"}, {"cls_name"}, {"literal"}, {"scope"}, {"ctx"}})
      .Method<[](Support& s, String literal, CScope* scope, PyObject* ctx) {
        return s._GetLiteralTupleSubscripts(literal, scope, AnyContext(s, ctx));
      }>("_GetLiteralTupleSubscripts", display)
      .Method<[](Support& s, String literal, CScope* scope, PyObject* ctx) {
        return s._SpecializedTupleSingle(literal, scope, AnyContext(s, ctx));
      }>("_SpecializedTupleSingle", display)
      .Method<&HintForToks>("_HintForToks",
                            {{"tok_list"}, {"tok_type_list"}, {"start_i"}, {"end_i"}, {"scope"}, {"ctx"}})
      .Method<[](Support& s, String literal, CScope*, PyObject*) { return s._InferredHintForDict(literal); }>(
          "_InferredHintForDict", display)
      .Method<[](Support&, std::vector<String> hints) {
        // The method wants views; they are made from the strings in the parameter, which outlives
        // the call.
        return Support::_HintSetToSingleHint({hints.begin(), hints.end()});
      }>("_HintSetToSingleHint", {{"hint_set"}})
      .Method<[](Support& s, Answers& resolved, Single& single, PyObject* ctx) {
        s._AddResolvedsForLiteralSingle(resolved, Answer(&single), AnyContext(s, ctx));
      }>("_AddResolvedsForLiteralSingle", {{"resolved"}, {"single"}, {"ctx"}})
      .Method<[](Support& s, Single& single, PyObject* ctx) {
        return s._GetInstanceSingleForTypedLiteralSingle(Answer(&single), AnyContext(s, ctx));
      }>("_GetInstanceSingleForTypedLiteralSingle", {{"typed_literal"}, {"ctx"}})
      .Method<[](Support& s, Answers& resolved, PyObject* ctx) {
        s._ReplaceTypedLiteralSingles(resolved, AnyContext(s, ctx));
      }>("_ReplaceTypedLiteralSingles", {{"resolved"}, {"ctx"}})
      .Method<[](Support& s, String literal, int initial_tok_type) {
        return TextPiece(s._ClassNameForLiteral(literal, initial_tok_type));
      }>("_ClassNameForLiteral", {{"literal"}, {"initial_tok_type", -1}})
      .ReadOnly<&Support::_fEngine>("_fEngine")
      .ReadOnly<&Support::_fLocCache>("_fLocCache")
      .ReadOnly<&Support::_fToTextNoIncludes>("_fToTextNoIncludes")
      .ReadOnly<&Support::_LogF>("_LogF")
      .Done();
}

// ---- the value finder. A face runs the finder's own body of a step: an override may be its caller.

py::Object FindSingleValue(PyObject* finder, Name* fully_scoped, PyObject* ctx, py::Object fallback) {
  // Goes through the Python attribute, since the FindValues that CValueFinder registers does
  // nothing but raise NotImplementedError.
  py::Object values = py::CallMethod(finder, py::Name<"FindValues">(), fully_scoped, ctx);  // a subclass has it
  // Both no value and several give the fallback: () and (1, 2) end there, while (1,) gives 1.
  return py::Length(values.get()) == 1 ? py::Object::Take(PySequence_GetItem(values.get(), 0)) : fallback;
}

// Turns the candidates of each argument into at most one argument list, wrapped in a tuple. [(1,),
// ()] gives ([1, _kNoValue],), and no arguments at all give ([],), which is one empty list. An
// argument with two candidates, as in [(1, 2)], gives (), so no combinations are built.
py::Object GetSeqOfSingleValueArgLists(Finder& finder, py::ListOf<Values> value_tuple_list) {
  auto arguments = py::ListOf<py::Object>::New();
  for (const Values& values : value_tuple_list) {
    if (values.size() > 1) return py::MakeTuple();
    arguments.Append(OrNoValue(finder, values.Only()));
  }
  return py::MakeTuple(py::Object(arguments));
}

// One face for the three steps that start from a text and have the same arguments.
template <auto operation>
auto OnText(Finder& finder, PyObject* text, CScope* scope, Ctx ctx) {  // a str or bytes
  // Utf8Part is a temporary that lasts to the end of this expression, so its view stays valid
  // while the step runs.
  return Lenient<operation>(finder, Utf8Part(text).text, scope, ctx);
}

// The base is registered before the implementation, which extends it. FindValues and
// FindValuesFromNode raise in the base, so a finder written in Python has to supply them.
void RegisterValueFinder(py::Module& m) {
  py::Class<CValueFinder>(m, "CValueFinder")
      .Extends<CDestroyable>()
      .Open()
      .Init<[](CValueFinder&) {}>()
      .Method<&FindSingleValue>("FindSingleValue", {{"fully_scoped"}, {"ctx"}, {"default", nullptr}})
      .Method<[](CValueFinder&, Name*, PyObject*) { py::Raise(PyExc_NotImplementedError); }>(
          "FindValues", {{"fully_scoped"}, {"ctx"}})
      .Method<[](CValueFinder&, CNode*, CScope*, PyObject*) { py::Raise(PyExc_NotImplementedError); }>(
          "FindValuesFromNode", {{"node"}, {"scope"}, {"ctx"}})
      .ReadOnly<&CValueFinder::_fToText>("_fToText")
      .ReadOnly<&CValueFinder::_fLogF>("_fLogF")
      .Done();

  // These are also the keyword names for callers. _FromAugAssignSingle calls its record single_r
  // and therefore has a list of its own instead of on_record.
  const py::Args on_node = {{"node"}, {"scope"}, {"ctx"}}, on_record = {{"term"}, {"single"}, {"ctx"}};
  py::Class<Finder>(m, "CValueFinderImpl")
      .Extends<CValueFinder>()
      .Open()
      .Init<[](Finder& f, CDeduceCore* engine, bool literals_only, bool single_value_only, bool ignore_secondary) {
        // For yields the engine itself, as _fToText.For("TextForNode") yields the converter in
        // node_values.cpp. The finder is thus set up with the engine and not with its literal
        // support.
        f.Init(py::Ref<CDeduceCore>(engine).For("_fLiteralSupport"), literals_only, single_value_only,
               ignore_secondary);
      }>({{"engine"}, {"literals_only", false}, {"single_value_only", false}, {"ignore_secondary_files", false}})
      .Method<Lenient<&Finder::FindValues>>("FindValues", {{"fully_scoped"}, {"ctx"}})
      .Method<Lenient<&Finder::FindValuesFromNode>>("FindValuesFromNode", on_node)
      .Method<Lenient<&Finder::_FindSortedSingles>>("_FindSortedSingles", {{"term"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromTerm>>("_FromTerm", {{"term"}, {"ctx"}})
      .Method<[](Finder& f, Term term, std::vector<Answer> singles, Ctx ctx) {
        // Naming the class in the call switches off virtual dispatch. A plain f._TryGetBuiltin
        // would go to the forwarding in overrides.hpp, find the Python override again and, when
        // that override had called its base method, recurse without end.
        return f.Finder::_TryGetBuiltin(term, singles, Context(f, ctx));
      }>("_TryGetBuiltin", {{"term"}, {"single_list"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromAugAssignSingle>>("_FromAugAssignSingle", {{"term"}, {"single_r"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromDiscardCallResultStatementSingle>>("_FromDiscardCallResultStatementSingle",
                                                                       on_record)
      .Method<Lenient<&Finder::_AfterSetTrailersSingle>>("_AfterSetTrailersSingle", on_record)
      .Method<&OnText<&Finder::_GetValueTupleListFromAllArgsText>>("_GetValueTupleListFromAllArgsText",
                                                                   {{"all_args_text"}, {"scope"}, {"ctx"}})
      .Method<[](Finder& f, PyObject* list, String method_name, std::vector<py::Object> arguments) {
        // This step isn't among those that overrides.hpp forwards to Python, so the call needs no
        // class name to avoid an override.
        return OrNoValue(f, f._AfterListMethodCallSingleValues(list, method_name, arguments));
      }>("_AfterListMethodCallSingleValues", {{"existing_list"}, {"method_name"}, {"single_arg_list"}})
      .Method<&GetSeqOfSingleValueArgLists>("_GetSeqOfSingleValueArgLists", {{"value_tuple_list"}})
      .Method<Lenient<&Finder::_EvaluateCall>>("_EvaluateCall",
                                               {{"obj_value_tuple"}, {"arg_value_tuple_list"}, {"scope"}, {"ctx"}})
      .Method<[](Finder& f, Values receivers, String method_name, Finder::Arguments arguments, CScope* scope, Ctx ctx) {
        return f.Finder::_DoMethodCall(receivers, method_name, arguments, scope, Context(f, ctx));
      }>("_DoMethodCall", {{"obj_value_tuple"}, {"method_name"}, {"arg_value_tuple_list"}, {"scope"}, {"ctx"}})
      .Method<[](Finder& f, Values values, String method_name, String arguments, CScope* scope, Ctx ctx) {
        return f.Finder::_AfterMutatingMethodCall(values, method_name, arguments, scope, Context(f, ctx));
      }>("_AfterMutatingMethodCall", {{"obj_value_tuple"}, {"method_name"}, {"all_args_text"}, {"scope"}, {"ctx"}})
      .Method<[](Finder& f, py::NotNone<py::Tuple> values) {
        return f.Finder::_DeepCopyValuesTuple(Values(py::Object::Share(values.value)));
      }>("_DeepCopyValuesTuple", {{"obj_value_tuple"}})
      .Method<[](Finder& f, PyObject*, Single& single, Ctx ctx) {
        // The term is accepted for the sake of the callers' argument list and then ignored.
        return f._ProcessTypedLiteralSingle(Answer(&single), Context(f, ctx));
      }>("_ProcessTypedLiteralSingle", {{"term"}, {"single_r"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromSingleResolved>>("_FromSingleResolved", {{"single_r"}, {"ctx"}})
      .Method<&OnText<&Finder::_FromExprText>>("_FromExprText", {{"expr_text"}, {"scope"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromNode>>("_FromNode", on_node)
      .Method<Lenient<&Finder::_FromAtomNode>>("_FromAtomNode", on_node)
      .Method<&OnText<&Finder::_GetArgValueTupleListForSubscriptText>>("_GetArgValueTupleListForSubscriptText",
                                                                       {{"trailer_text"}, {"scope"}, {"ctx"}})
      .Method<Lenient<&Finder::_GetArgValueTupleListForSubscriptTrailer>>("_GetArgValueTupleListForSubscriptTrailer",
                                                                          {{"trailer"}, {"scope"}, {"ctx"}})
      .Method<Lenient<&Finder::_DoGetItem>>("_DoGetItem", {{"obj_value_tuple"}, {"trailer"}, {"scope"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromAtomExprNode>>("_FromAtomExprNode", {{"atom_expr"}, {"scope"}, {"ctx"}})
      .Method<Lenient<&Finder::_EvaluateSingleTrailer>>("_EvaluateSingleTrailer",
                                                        {{"value_tuple"}, {"trailer"}, {"scope"}, {"ctx"}})
      .Method<Lenient<&Finder::_FromOperatorExpressionNode>>("_FromOperatorExpressionNode", on_node)
      .Method<&Finder::_AddToResultTuple>("_AddToResultTuple", {{"value"}, {"existing_results", Values()}})
      .Method<[](Finder& f, String op, PyObject* value) {
        // An override that returns its base method's result hands _kNoValue back to C++, where
        // IfAValue in overrides.hpp makes it null again.
        return OrNoValue(f, f.Finder::_ApplyUnaryOperator(op, value));
      }>("_ApplyUnaryOperator", {{"op_str"}, {"value"}})
      .Method<[](Finder& f, PyObject* first, String op, PyObject* second) {
        return OrNoValue(f, f.Finder::_ApplyBinaryOperator(first, op, second));
      }>("_ApplyBinaryOperator", {{"first_value"}, {"op"}, {"second_value"}})
      .ReadOnly<&Finder::_fEngine>("_fEngine")
      .ReadOnly<&Finder::kMaxValueCount>("kMaxValueCount")
      .ReadOnly<&Finder::_kNoValue>("_kNoValue")
      .ReadOnly<&Finder::_fLiteralsOnly>("_fLiteralsOnly")
      .ReadOnly<&Finder::_fSingleValueOnly>("_fSingleValueOnly")
      .ReadOnly<&Finder::_fAlreadyFound>("_fAlreadyFound")
      .ReadOnly<&Finder::_fIgnoreSecondaryFiles>("_fIgnoreSecondaryFiles")
      .ReadOnly<&Finder::_LogF>("_LogF")
      .Done();
}

// ---- the module

// The strings of a list or tuple display that holds nothing else; ('a') counts as one.
py::Object GetLiteralStringSeqFromParseNode(PyObject* node) {
  // A node of another type leaves atom null; the bracket is then null too, and the function ends
  // without a result.
  auto* atom = py::NativeOrNull<CAtom>(node);
  py::Object bracket = atom ? atom->GetInitialBracket() : nullptr;
  if (!bracket || TextIs(bracket, "{")) return {};
  NodeList elements;
  for (Py_ssize_t i = 0, count = atom->GetSubExprCount(); i < count; ++i) elements.push_back(atom->GetSubExpr(i));
  // Where no sub-expression is reported but there are three children, the middle one between the
  // brackets is the element, as in ('a'). With only the two brackets the list stays empty, and the
  // result is an empty sequence.
  if (elements.empty() && atom->Length() == 3) elements.push_back(atom->At(1));

  py::Object strings = py::MakeList();
  for (const py::Ref<CNode>& element : elements) {
    py::Object value = As<CStringLiteral>(element) ? ValueOfStringLiteral(py::ViewStr(element->fText.get())) : nullptr;
    // One element that is no string, or whose value can't be had, drops the whole result: ['a', x]
    // gives nothing rather than ['a'].
    if (!value) return {};
    py::Append(strings.get(), value.get());
  }
  // The result has the type of the display: a tuple for parentheses, a list for square brackets.
  // So ('a') comes out as ('a',).
  return TextIs(bracket, "(") ? py::Object::Take(PyList_AsTuple(strings.get())) : strings;
}

// Both dicts are filled from the same pairs and are each other's inverse, which holds as long as
// no name is listed twice. The set of basic names is separate: "set" is only in the dicts, "int"
// only in the set.
void RegisterTypeNames(py::Module& m) {
  const char* const basic[] = {"dict", "list", "tuple", "int", "float", "bool", "frame", "exception"};
  m.Add("kBasicTypeNames", py::SetOf<const char*>::Of(basic));
  auto to_typing = py::DictOf<std::string_view, std::string_view>::New(), to_builtin = decltype(to_typing)::New();
  for (auto [builtin, typing] :
       {std::pair<const char*, const char*>{"dict", "Dict"}, {"list", "List"}, {"tuple", "Tuple"}, {"set", "Set"}}) {
    to_typing.Set(builtin, typing);
    to_builtin.Set(typing, builtin);
  }
  m.Add("kBuiltinToTypingDict", to_typing);
  m.Add("kTypingToBuiltinDict", to_builtin);
}

// The order matters: the classes extend CDestroyable, so the module that has it is imported before
// they are registered.
void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  RegisterLiteralSupport(m);
  RegisterValueFinder(m);
  RegisterTypeNames(m);
  m.Function<[](CDeduceCore* engine, bool ignore_secondary_files) {
    return CreateValueFinder(py::Ref<CDeduceCore>(engine).For("_fLiteralSupport"), ignore_secondary_files);
  }>("CreateValueFinder", {{"engine"}, {"ignore_secondary_files", false}});
  m.Function<[] { py::Ask<"_DbgDisableTimeChecks">(py::Import("pysource.deduceframe")); }>("_DbgDisableTimeChecks");
  m.Function<[](Single& single) { return single.logical_i; }>("_GetLogicalIndex", {{"single"}});
  // Release lets the tree outlive its ParsedText. Otherwise the destructor, which runs at the end
  // of this statement, would pass the returned tree to FinishedWithNode.
  m.Function<[](PyObject* text) { return ParsedText(Utf8Part(text).text).Release(); }>("ParseTextToNode", {{"text"}});
  m.Function<&GetLiteralStringSeqFromParseNode>("GetLiteralStringSeqFromParseNode", {{"node"}});

  ImportInferenceGroup(m);
  m.Import("pysource.", {"manager"});
  m.Import("vexabase.", {"langaids"});
  // IsInteger in node_values.cpp compares with this type, so it has to be set before an operator
  // is applied to a value. The module it comes from is imported just above.
  m.Last([](py::Module&) { _kLongType = py::Attr<"long">(py::Import("vexabase.langaids")); });
}

}  // namespace

PY_MODULE(pysource, constantdata, Start)
