/*
 * Infers what an index or a slice gives on a tuple whose class lists the hints of its items.
 * ResolveGetItem passes the text between the brackets to _ResolveGetItemSingleArg, which hands it
 * on when it is a slice. Both turn texts into numbers with _FindIntVals and fit them to the length
 * with _NormalizeIndexVal. An index ends in hints that the engine resolves, a slice in a tuple
 * class with fewer subscripts.
 */
#include "pysource/inference/deducequirks/tuples.hpp"

#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

constexpr size_t kMaxSliceCount = 4;  // of bounds that can have several values

// Takes "0", "7" and "-12" but not "007", "+1" or "1_000"; what is refused here still goes to the
// value finder.
bool IsPlainInteger(std::string_view text) {
  if (text.starts_with('-')) text.remove_prefix(1);
  return text == "0" || (!text.empty() && text[0] != '0' && std::ranges::all_of(text, IsAsciiDigit));
}

// There must be at least one item, because the last comma is overwritten by the closing bracket:
// int and str give "[int,str," and then "[int,str]".
Answer TupleOf(CScope& tuple_cls, std::span<const std::string_view> items) {
  std::string subscripts = "[";
  for (std::string_view item : items) subscripts.append(item).push_back(',');
  subscripts.back() = ']';
  return CreateSingleResolvedForInstance(tuple_cls.Unspecialized()->SpecializedScope(subscripts));
}

}  // namespace

HandlerAnswer _CSpecializedTupleSupport::ResolveGetItem(const Answers& left_resolved, std::string_view trailer,
                                                        CInferContext& ctx, Consumed& consumed) {
  HandlerAnswer answer;
  for (const Answer& single : left_resolved) {
    if (!Typing().IsSpecializedTupleInstanceSingle(single)) continue;
    // Consumed even when nothing can be said, as for t[1, 2], which has two arguments.
    consumed.push_back(single);
    TextPieces arguments = NonNestedSplit(InsideBrackets(trailer), ',', /*strip=*/true);
    if (arguments.size() == 1) AddTo(answer, _ResolveGetItemSingleArg(single, arguments[0], ctx));
  }
  return answer;
}

Answers _CSpecializedTupleSupport::_ResolveGetItemSingleArg(const Answer& single, std::string_view arg0,
                                                            CInferContext& ctx) {
  // Only a colon outside nested brackets makes a slice; x[1:2] as the argument is still an index.
  if (FindNonNestedByte(arg0, ':') >= 0) return _ResolveGetItemSingleSliceArg(single, arg0, ctx);
  py::Ref<CScope> cls = single->GetClassScope();
  TextPieces items = SplitSubscripts(cls.For("LeafSubscripts").LeafSubscripts());
  if (items.empty()) return {};

  OrderedSet<std::string_view> hints;  // a long table has few different ones
  // With [int,...] any index gives int. With [int,str] an unknown index gives both hints, -1 gives
  // str, and 5 gives nothing, since a known index out of range isn't an unknown one.
  if (_IsVariableLength(items)) hints.Add(items[0]);
  else if (Indices indices = _FindIntVals(arg0, ctx); indices.empty()) hints.Add(items);
  else
    for (Py_ssize_t index : indices)
      if (Py_ssize_t i = _NormalizeIndexVal(index, std::ssize(items), /*for_slice=*/false); i >= 0) hints.Add(items[i]);

  Answers found;
  for (std::string_view hint : hints) found.Add(Engine().ResolveHint(single->scope->ExprIn(hint), ctx));
  return found;
}

Answers _CSpecializedTupleSupport::_ResolveGetItemSingleSliceArg(const Answer& single, std::string_view arg0,
                                                                 CInferContext& ctx) {
  py::Ref<CScope> cls = single->GetClassScope();
  TextPieces items = SplitSubscripts(cls.For("LeafSubscripts").LeafSubscripts());
  if (_IsVariableLength(items)) return {single};
  Py_ssize_t colon = FindNonNestedByte(arg0, ':'), length = std::ssize(items);
  // A second colon means a step.
  if (colon < 0 || FindNonNestedByte(arg0, ':', colon + 1) >= 0) return {};

  // A bound that is left out becomes 0 or the length, so t[:] covers the whole tuple. A bound that
  // can't be worked out has no values.
  auto bounds = [&](std::string_view text, Py_ssize_t left_out) {
    text = StripStr(text);
    Indices values = text.empty() ? Indices{left_out} : _FindIntVals(text, ctx);
    for (Py_ssize_t& value : values) value = _NormalizeIndexVal(value, length, /*for_slice=*/true);
    return values;
  };
  Indices starts = bounds(arg0.substr(0, colon), 0);
  if (starts.empty()) return {};
  Indices ends = bounds(arg0.substr(colon + 1), length);
  // Two starts and two ends are still followed, three and two are not. An end without values makes
  // the product 0, and the loops then add nothing.
  if (starts.size() * ends.size() > kMaxSliceCount) return {};

  Answers found;
  for (Py_ssize_t start : starts)
    for (Py_ssize_t end : ends) {
      // For [int,str,bytes] the slice 1: runs from 1 to 3 and gives [str,bytes]. One like 2:1 is
      // passed over, which also keeps TupleOf from getting no items.
      if (start == 0 && end == length) found.Add(single);
      else if (start < end) found.Add(TupleOf(*cls, std::span(items).subspan(start, end - start)));
    }
  return found;
}

// Values that aren't integers are skipped, but True counts as 1, since a bool passes PyLong_Check.
// An empty result means that no value is known.
auto _CSpecializedTupleSupport::_FindIntVals(std::string_view s, CInferContext& ctx) -> Indices {
  // Every `a, b = f()` comes here with "0" and "1".
  if (std::optional<Py_ssize_t> index = IsPlainInteger(s) ? AsInt(s) : std::nullopt) return {*index};
  if (s.empty() || !ctx.fWholeExpr) return {};
  Indices indices;
  ValueFinder finder(Engine());
  for (PyObject* value : finder->FindValues(ctx.ScopeOfWholeExpr().ExprIn(s), ctx))
    if (PyLong_Check(value)) indices.push_back(PyNumber_AsSsize_t(value, nullptr));
  return indices;
}

bool _CSpecializedTupleSupport::_IsVariableLength(std::span<const std::string_view> def_subscripts) {
  return def_subscripts.size() == 2 && def_subscripts[1] == "...";
}

// With a length of 3, the bounds -1, -5 and 7 become 2, 0 and 3, while the indices -1 and 3 become
// 2 and -1.
Py_ssize_t _CSpecializedTupleSupport::_NormalizeIndexVal(Py_ssize_t index, Py_ssize_t length, bool for_slice) {
  if (index < 0) index += std::max<Py_ssize_t>(length, 0);
  if (for_slice) return index < 0 ? 0 : std::min(index, length);
  return index >= 0 && index < length ? index : -1;
}
