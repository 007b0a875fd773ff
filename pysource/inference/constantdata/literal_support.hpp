// The engine's companion for literals: their classes, the answers that stand for them, and the hints of displays.
//
// A set of answers keeps a literal's text only while it holds one value apart from None. With a second, all become
// plain instances.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "pysource/records/namefacts/resolved_info.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CDeduceCore;
class CInferContext;
class CLogger;
class CNode;
class CNodeToTextConverter;
class CPlaceStash;

class CLiteralSupport : public CDestroyable {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CPlaceStash> _fLocCache;
  py::Ref<CNodeToTextConverter> _fToTextNoIncludes;
  py::Ref<CLogger> _LogF;  // the value finders' too

  PY_COLLECTED(CDestroyable, _fEngine, _fLocCache, _fToTextNoIncludes, _LogF)

  void Init(CDeduceCore& engine);  // the engine has its location cache by then

  // The builtin class that a text is a literal of, as "int|0|", by its first token; "" when it is none. The view is of
  // a constant. A caller that knows the token's id saves the tokenizer's work.
  std::string_view _ClassNameForLiteral(std::string_view literal, int initial_tok_type = -1) const;

  // Adds what a literal is. Either text may be "": the class is then taken from the literal; without a literal the
  // value isn't known. The names in a display are read in the scope, which may be null where there are none.
  void _AddResolvedsForLiteral(Answers& resolved, std::string_view cls_name, std::string_view literal, CScope* scope,
                               CInferContext& ctx);
  // Adds a typed literal that a lookup found, widening the set if it is its second value.
  void _AddResolvedsForLiteralSingle(Answers& resolved, const Answer& single, CInferContext& ctx);
  void _ReplaceTypedLiteralSingles(Answers& resolved, CInferContext& ctx);  // by instances
  Answer _GetInstanceSingleForTypedLiteralSingle(const Answer& typed_literal,
                                                 CInferContext& ctx);  // empty: no builtins

  // Without arguments and the contents of brackets and strings. Empty when a dotted name is wanted and it is none.
  String TextForNodeWithoutNested(CNode& node, bool dotted_name_only);

  // ---- hints of displays (literal_hints.cpp). Empty where the elements tell nothing.

  struct Token {  // those of one element are views into one text
    std::string_view text;
    int id;
  };
  String _GetLiteralTupleSubscripts(std::string_view literal, CScope* scope, CInferContext& ctx);  // "[int|0|,A|0|]"
  Answer _SpecializedTupleSingle(std::string_view literal, CScope* scope, CInferContext& ctx);
  Answer _InferredHintForDict(std::string_view literal);
  std::string _HintForToks(std::span<const Token> element, CScope* scope, CInferContext& ctx);
  static std::string _HintSetToSingleHint(std::vector<std::string_view> hints);

  CDeduceCore& Engine() const;

 private:
  CPlaceStash& LocCache() const;
  String SubscriptsOfDisplay(std::span<const Token> display, CScope* scope, CInferContext& ctx);
  static ScopeName TupleClass(const String& subscripts);
  Answer TupleInstance(const String& subscripts);
  std::string HintByEngine(std::span<const Token> element, CScope* scope, CInferContext& ctx);
  std::string_view ClassOfString(std::string_view literal) const;

  int tuples_in_progress_ = 0;
};
