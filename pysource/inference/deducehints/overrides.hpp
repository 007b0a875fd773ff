// How native callers reach the methods of a Python subclass of the typing support. An argument that only Python's form
// of an operation has is given as None.
#pragma once

#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/lenient.hpp"

// As PY_OVERRIDES_WITH, for a method that must return exactly that kind of container, or None.
#define OVERRIDES_AS(Container, Result, name, parameters, arguments, for_python)  \
  Result name parameters override {                                               \
    if (py::Object method = Override<#name>())                                    \
      return py::As<Result>(py::Override<py::Own<Container>>{method} for_python); \
    return T::name arguments;                                                     \
  }

// A layer over T that lets Python subclasses take part in native calls. Apart from the
// IsSpecialForm overloads, each virtual method looks for a Python method of its name and calls
// that; otherwise it runs T's body. T:: in front is needed there, as a virtual call would come
// straight back. References go to Python as pointers and spans as lists, and what the lenient
// bindings accept matches this, so an override can hand its arguments on to its base.
template <class T>
struct CTypingGenericSupport::FromPython : CDestroyable::FromPython<T> {
  using Text = std::string_view;
  using Ctx = CInferContext;
  using MaybeAnswers = std::optional<Answers>;
  using TermSpan = std::span<const Term>;
  using KeywordSpan = std::span<const std::pair<String, Term>>;

  // Holds nothing when Python has no method of its own by that name, and the callers take that as
  // the sign to run T's body.
  template <py::Text name>
  py::Object Override() const {
    return py::FindOverride(this->self(), py::Name<name>(), py::type<T>);
  }
  // A span only points at its items, so they are copied into a vector, which becomes a list that
  // Python may keep after the call.
  template <class Item>
  static std::vector<Item> List(std::span<const Item> items) {
    return {items.begin(), items.end()};
  }

  // ---- Recognizing. Python's IsSpecialForm asks IsSpecialFormReturnsName, so either may be overridden.

  bool AskIsSpecialForm(const auto&... what) {
    // There is no look for an override first. Without one the call ends in the bound
    // IsSpecialForm, which asks IsSpecialFormReturnsName by name. A test for an overridden
    // IsSpecialForm alone would miss a subclass that overrides just the other.
    return py::IsTrue(py::CallMethod(this->self(), py::Name<"IsSpecialForm">(), what...).get());
  }
  bool IsSpecialForm(const Answer& single) override { return AskIsSpecialForm(single); }
  bool IsSpecialForm(CScope& scope) override { return AskIsSpecialForm(&scope); }
  // Passes two arguments, which the bound function takes as a location with a name; the overloads
  // above pass one.
  bool IsSpecialForm(const Location& loc, Text name) override { return AskIsSpecialForm(loc, name); }
  PY_OVERRIDES(ScopeName, IsSpecialFormReturnsName, (const Answer& single), (single))
  PY_OVERRIDES_WITH(String, GetSpecialFormName, (const Answer& single), (single), (single, false, nullptr))
  PY_OVERRIDES_WITH(String, GetSpecialFormCanonicalName, (const Term& term, Ctx& ctx), (term, ctx), (term, &ctx))
  PY_OVERRIDES(bool, IsSpecialFormHintSingle, (const Answer& single), (single))
  PY_OVERRIDES(bool, IsTypingGenericName, (const Answer& single), (single))
  PY_OVERRIDES_WITH(bool, IsTypingPyiDummyVariable, (const Term& name, const InfoBytes& records, Ctx& ctx),
                    (name, records, ctx), (name, records, &ctx))

  // ---- Forms, subscripts and calls.

  PY_OVERRIDES_WITH(Answer, GetSingleForSpecialFormName,
                    (Text name, bool instance, Ctx& ctx, TermSpan terms, KeywordSpan keywords),
                    (name, instance, ctx, terms, keywords), (name, instance, &ctx, List(terms), List(keywords)))
  PY_OVERRIDES_WITH(py::Ref<CScope>, SpecialFormScope, (Text name, TermSpan terms, Ctx& ctx), (name, terms, ctx),
                    (name, List(terms), &ctx))
  OVERRIDES_AS(py::Set, MaybeAnswers, ExpandSpecialForm, (const Answer& single, Ctx& ctx), (single, ctx),
               (single, &ctx))
  OVERRIDES_AS(py::List, std::vector<Answers>, _ResolveEachSubscript,
               (Text subscripts, CScope& scope, bool hint, Ctx& ctx), (subscripts, scope, hint, ctx),
               (subscripts, &scope, hint, &ctx, PY_SSIZE_T_MAX))
  OVERRIDES_AS(py::Set, MaybeAnswers, ResolveTypingGetItem, (const Answers& base, Text part, CScope* scope, Ctx& ctx),
               (base, part, scope, ctx), (Frozen{base}, part, scope, &ctx))
  OVERRIDES_AS(py::Set, Answers, _ResolveGetItemForSpecialForm, (Text name, Text trailer, CScope& scope, Ctx& ctx),
               (name, trailer, scope, ctx), (name, trailer, &scope, &ctx))
  PY_OVERRIDES_WITH(bool, _AreAllSubscriptsUnboundTypeVars,
                    (Text trailer, const TypeVarNames* others, const TypeVarNames* bound, Ctx& ctx, CScope* scope),
                    (trailer, others, bound, ctx, scope),
                    (trailer, others ? py::ToPython(*others) : nullptr, bound ? py::ToPython(*bound) : nullptr, &ctx,
                     scope))
  PY_OVERRIDES(bool, IsSpecializedTupleInstanceSingle, (const Answer& single), (single))
  OVERRIDES_AS(py::FrozenSet, MaybeAnswers, GetResolvedForTypingPrimitiveCall,
               (const Answer& callee, Text trailer, CScope& scope, Ctx& ctx), (callee, trailer, scope, ctx),
               (callee, trailer, &scope, &ctx))
  OVERRIDES_AS(py::FrozenSet, MaybeAnswers, _TypedAliasClassFromPyi, (Text target, Ctx& ctx), (target, ctx),
               (target, &ctx))

  // ---- Type variables.

  PY_OVERRIDES(bool, _IsSingleTypeVar, (const Answer& single), (single))
  PY_OVERRIDES_WITH(bool, IsTypeVar, (const Answers& resolved), (resolved), (Frozen{resolved}, nullptr))
  PY_OVERRIDES_WITH(bool, IsTypeVar, (const Term& term, Ctx& ctx), (term, ctx), (term, &ctx))
  PY_OVERRIDES_WITH(py::Ref<CTypeVarInfo>, GetTypeVarInfo, (const Term& term, const Answers& resolved),
                    (term, resolved), (term, Frozen{resolved}, nullptr))
  OVERRIDES_AS(py::Set, Answers, ResolveUnboundTypeVar, (const Term& term, const Answer& single, Ctx& ctx),
               (term, single, ctx), (term, single, &ctx))
  OVERRIDES_AS(py::List, std::optional<std::vector<String>>, _GetTypeVarCanstructorGeneratedHintArgs,
               (const Answer& single), (single), (single))
  PY_OVERRIDES(String, _GetNameFromTypeVarConstructorHint, (const Answer& single), (single))
  using Bindings = py::DictOf<String, Term>;
  PY_OVERRIDES_WITH(Term, SubstituteBoundTypeVars, (const Term& hint, const Bindings& bindings, Ctx& ctx),
                    (hint, bindings, ctx), (hint, bindings, &ctx))

  void _AddTypeVarNamesFromTypeExpr(Text hint, CScope& scope, TypeVarNames& ordered, TypeVarNames& seen,
                                    Ctx& ctx) override {
    py::Object method = Override<"_AddTypeVarNamesFromTypeExpr">();
    if (!method) return T::_AddTypeVarNamesFromTypeExpr(hint, scope, ordered, seen, ctx);
    // An override changes its arguments in place, so it gets a Python list and set made from the
    // native ones. The list starts with the names found so far, and new ones are appended behind
    // them.
    py::Object list = py::ListOf<String>::Of(ordered), set = py::ToPython(seen);
    py::Call(method.get(), hint, &scope, list, set, &ctx);
    // Both are replaced by what the override left in them, so a name that it removed is gone here
    // too. Whatever the call returns is ignored.
    ordered = py::As<TypeVarNames>(list);
    seen = py::As<TypeVarNames>(set);
  }

  // ---- The text of hints.

  Text Kept(const String& piece) {
    // Native callers get views, but a string from Python may die as soon as the override's result
    // is released. The support object therefore holds on to the string. Equal pieces are held
    // once, so repeated questions about the same hint add nothing.
    OrderedSet<String>& kept = this->pieces_from_python_;
    kept.Add(piece);
    // The view must be of the string in the set, not of the parameter: when an equal one was there
    // already, Add leaves the new one out and it may die with the caller.
    return kept[kept.IndexOf(piece)];
  }
  // None from Python, for a text that is no union, turns into no pieces at all, which is how the
  // native method says it.
  TextPieces Kept(const py::ListOf<String>& pieces) {
    TextPieces views;
    for (const String& piece : pieces) views.push_back(Kept(piece));
    return views;
  }
  TextPieces SplitPossibleVbarUnion(Text text, bool strip) override {
    py::Object method = Override<"SplitPossibleVbarUnion">();
    if (!method) return T::SplitPossibleVbarUnion(text, strip);
    // Python's form can work on a part of the text. The native one has no such range, so the whole
    // is passed, from 0 to the largest end.
    return Kept(py::Override<py::ListOf<String>>{method}(text, 0, PY_SSIZE_T_MAX, strip));
  }
  SplitHint SplitHintNameFromPossibleSubscripts(Text hint) override {
    py::Object method = Override<"SplitHintNameFromPossibleSubscripts">();
    if (!method) return T::SplitHintNameFromPossibleSubscripts(hint);
    auto [name, terms] = py::Override<std::pair<String, py::ListOf<String>>>{method}(hint);
    // None and an empty list must stay apart: the first is a hint without subscripts, the second
    // one with empty brackets. The name is a view as well and has to be kept like the terms.
    return {Kept(name), terms ? std::optional(Kept(terms)) : std::nullopt};
  }
  size_t _FindNextUnionVbar(Text text, size_t start) override {  // Python counts characters
    py::Object method = Override<"_FindNextUnionVbar">();
    if (!method) return T::_FindNextUnionVbar(text, start);
    // The override needs a Python string, and both conversions of positions must be made on that
    // same string.
    String whole(text);
    // In "é|b|c" a start at byte 3, the b, is character 2, because é takes two bytes.
    Py_ssize_t from = CharOffsetForUtf8Offset(whole.get(), start), end = py::Length(whole.get());
    Py_ssize_t bar = py::Override<Py_ssize_t>{method}(whole, from, end);
    // The answer goes back from characters to bytes: in that example the second bar is character 3
    // and byte 4. Anything outside the range asked for, such as -1 for not found, becomes npos, so
    // a caller that moves on from the bar can't be sent backwards.
    return from <= bar && bar < end ? Utf8Len(whole.get(), 0, bar) : text.npos;
  }
  PY_OVERRIDES_WITH(String, _PrefixSingleExpr, (const Term& expr, CScope& to, Ctx& ctx, bool literal),
                    (expr, to, ctx, literal), (expr, &to, &ctx, literal))
  PY_OVERRIDES_WITH(std::string, _PrefixSubscripts, (Text trailer, CScope& to, Ctx& ctx, CScope* from, bool literal),
                    (trailer, to, ctx, from, literal), (trailer, &to, &ctx, from, literal))

  // ---- Definitions, values and their types.

  OVERRIDES_AS(py::List, std::vector<Answer>, _FindAllClsOrDefSingles,
               (CScope & scope, char kind, Ctx& ctx, bool abort), (scope, kind, ctx, abort),
               (&scope, kind, &ctx, abort))
  void RemoveRedundantSingles(Answers& resolved) override {
    py::Object method = Override<"RemoveRedundantSingles">();
    if (!method) return T::RemoveRedundantSingles(resolved);
    // The override works on a set made from resolved and is expected to remove from it in place.
    py::Object set = py::ToPython(resolved);
    py::Call(method.get(), set);
    // Only now does the caller's collection change. If the override raises, this is not reached
    // and resolved stays as it was.
    resolved = py::As<Answers>(set);
  }
  // The values go out as a frozenset, so their order is lost on the way. If the override passes
  // them on to its base, the bound GetTypeOfResolved sorts them again.
  OVERRIDES_AS(py::FrozenSet, Answers, GetTypeOfResolved, (const Answers& values, Ctx& ctx, bool typing),
               (values, ctx, typing), (Frozen{values}, &ctx, typing))
  PY_OVERRIDES_WITH(String, _GetLiteralHintForSingle, (const Answer& single), (single), (single, nullptr))
  PY_OVERRIDES_WITH(bool, IsSingleResolvedAny, (const Answer& single, bool can_resolve, Ctx& ctx),
                    (single, can_resolve, ctx), (single, can_resolve, &ctx))
  PY_OVERRIDES_WITH(bool, IsAny, (const Term& term, Ctx& ctx), (term, ctx), (term, &ctx))
  PY_OVERRIDES_WITH(bool, IsAnything, (const Term& term, Ctx& ctx), (term, ctx), (term, &ctx))
  PY_OVERRIDES(bool, DoesSingleAllowAnything, (const Answer& single), (single))
};

#undef OVERRIDES_AS
