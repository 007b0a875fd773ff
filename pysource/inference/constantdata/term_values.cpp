// The values of a name: its records are applied in the order of their lines, whatever the branches and loops.
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/guards.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

constexpr int kMaxTermsInProgress = 100;
constexpr size_t kMaxRememberedWeight = 2'000'000;

// Whether records can tell its value: a name, perhaps with trailers, and no other expression.
bool IsNameToLookUp(std::string_view text) {
  if (text.starts_with('.')) return IsSingleNameWithSuffixes(text.substr(1));
  if (!StartsWithName(text)) return false;
  std::optional<Trailers> parts = SplitTrailers(text);
  return parts && !parts->empty() && IsSingleNameWithSuffixes(parts->front());
}

const CKindFilter& KindsThatSetValues() {
  static const auto& filter = *new CKindFilter{
      kTypedLiteralPrefix, kPlainEquivSpec, kExpressionEquivPrefix, kAugAssignPrefix, kDiscardCallResultStatementPrefix,
      kSetTrailersPrefix,  kClassPrefix};
  return filter;
}

// `i = 0 if c else 1` has a record for each: i isn't simply the last of them.
bool AreChoices(const CSingleResolvedInfo* before, const CSingleResolvedInfo& record) {
  auto sets_value = [](const CSingleResolvedInfo& single) {
    return single.kind() == kTypedLiteralKind || single.kind() == kPlainEquivKind ||
           single.kind() == kExpressionEquivKind;
  };
  return before && before->logical_i == record.logical_i && sets_value(*before) && sets_value(record);
}

}  // namespace

Values Values::With(PyObject* value) const {
  py::Object longer = py::Object::Take(PyTuple_New(size() + 1));
  for (size_t i = 0; i <= size(); ++i)
    PyTuple_SET_ITEM(longer.get(), i, py::Object::Share(i < size() ? begin()[i] : value).release());
  return Values(std::move(longer));
}

py::Ref<CValueFinderImpl> CreateValueFinder(CDeduceCore& engine, bool ignore_secondary_files) {
  auto finder = py::New<CValueFinderImpl>();
  finder->Init(engine, false, false, ignore_secondary_files);
  return finder;
}

ValueFinder::~ValueFinder() {
  if (py::Guard(-1, [&] { return finder_->destroy(), 0; }) < 0) PyErr_WriteUnraisable(finder_.get());
}

void CValueFinderImpl::Init(CDeduceCore& engine, bool literals_only, bool single_value_only,
                            bool ignore_secondary_files) {
  _fEngine = py::Ref<CDeduceCore>(&engine);
  kMaxValueCount = 5;
  _kNoValue = py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type));
  _fToText = py::New<CNodeToTextConverter>(true, true, true);
  _fLiteralsOnly = literals_only;
  _fSingleValueOnly = single_value_only;
  _fAlreadyFound = py::DictOf<Term, Values>::New();
  _fIgnoreSecondaryFiles = ignore_secondary_files;
  _LogF = engine._fLiteralSupport.For("_LogF")._LogF;
}

CDeduceCore& CValueFinderImpl::Engine() const { return _fEngine.For("NewContext"); }
CLogger& CValueFinderImpl::Log() const { return _LogF.For("__call__"); }

Term CValueFinderImpl::TermIn(CScope* scope, std::string_view text) {
  if (!scope) py::NoneHasNo("ExprIn");
  return scope->ExprIn(text);
}

Values CValueFinderImpl::_AddToResultTuple(PyObject* value, const Values& existing_results) {
  bool is_known = std::ranges::any_of(existing_results, [&](PyObject* known) { return py::Equal(known, value); });
  bool is_full = Py_ssize_t(existing_results.size()) + 1 >= kMaxValueCount;
  return is_known || is_full ? existing_results : existing_results.With(value);
}

Values CValueFinderImpl::_FromTerm(const Term& term, CInferContext& ctx) {
  if (!_fAlreadyFound) py::NoneHasNo("get");
  if (std::optional<Values> known = _fAlreadyFound.Get(term)) {
    Log().Log1("_FromTerm(): returning existing_val = {0!r}", *known);
    return *known;
  }
  if (terms_in_progress_ >= kMaxTermsInProgress) return {};
  OneDeeper in_progress(terms_in_progress_);
  _fAlreadyFound.Set(term, {});  // what it gets when it refers to itself
  if (ctx.OutOfTime()) return {};

  String text = term->name;
  bool is_name = IsNameToLookUp(text);
  Values values = is_name ? Values::Of(ValueOfKeyword(text)) : _FromExprText(text, term->scope.native(), ctx);
  if (is_name && values.empty()) {
    Remember(term, FromRecords(term, ctx));
    return RunningValues(term);
  }
  _fAlreadyFound.Erase(term);  // `x + 1` is another value after each record of x
  return values;
}

// Many names can each hold as much as a value may; the memo keeps them all.
void CValueFinderImpl::Remember(const Term& term, const Values& values) {
  for (PyObject* value : values) {
    ValueSize size;
    size.Add(value);
    remembered_weight_ += size.Weight();
  }
  _fAlreadyFound.Set(term, remembered_weight_ <= kMaxRememberedWeight ? values : Values());
}

Values CValueFinderImpl::FromRecords(const Term& term, CInferContext& ctx) {
  std::vector<Answer> singles = _FindSortedSingles(term, ctx);
  if (singles.empty()) {
    Log().Log1("_FromTerm(): returning () because single_list == []; term = {0!r}", term);
    return {};
  }
  if (Values cls = _TryGetBuiltin(term, singles, ctx); !cls.empty()) return cls;
  if (_fLiteralsOnly && singles.front()->kind() != kTypedLiteralKind) return {};
  const CSingleResolvedInfo* before = nullptr;
  for (const Answer& single : singles) {
    if (ctx.OutOfTime()) return {};
    _fAlreadyFound.Set(term, AreChoices(before, *single) ? Values() : AfterRecord(term, single, ctx));
    before = &*single;
  }
  return RunningValues(term);
}

Values CValueFinderImpl::AfterRecord(const Term& term, const Answer& single, CInferContext& ctx) {
  switch (single->kind()) {
    case kAugAssignKind:
      return _FromAugAssignSingle(term, single, ctx);
    case kDiscardCallResultStatementKind:
      return _FromDiscardCallResultStatementSingle(term, single, ctx);
    case kSetTrailersKind:
      return _AfterSetTrailersSingle(term, single, ctx);
    default:
      return _FromSingleResolved(single, ctx);
  }
}

std::vector<Answer> CValueFinderImpl::_FindSortedSingles(const Term& term, CInferContext& ctx) {
  LookupResults results = Engine().LookupName(term, ctx, {.non_none_only = true, .use_primary_loc = false});
  if (results.empty() || !results.front().name) return {};
  // Behind `for part in one, two` each has a value of its own: part.__all__ isn't that of one of them.
  if (std::ranges::any_of(results, [&](const LookupResult& found) { return found.name != results.front().name; }))
    return {};
  const Location& own_loc = results.front().name->loc;

  std::vector<Answer> singles;
  OrderedMap<Location, std::vector<Answer>> elsewhere;
  for (const Answer& single : CSingleResolvedIter(results, Engine(), ctx, &KindsThatSetValues())) {
    if (single->loc() == own_loc) singles.push_back(single);
    else if (!_fIgnoreSecondaryFiles) elsewhere[single->loc()].push_back(single);
  }

  // Line numbers of different files don't mix: one file counts, a secondary one before the name's own.
  if (!elsewhere.empty()) {
    const auto& locs = elsewhere.keys();
    auto stub =
        std::find_if(locs.begin() + 1, locs.end(), [&](auto& loc) { return Engine().Places().IsPyiLocation(loc); });
    singles = std::move(elsewhere[stub == locs.end() ? locs.front() : *stub]);
  }
  std::ranges::stable_sort(singles, {}, [](const Answer& single) { return single->logical_i; });
  return singles;
}

Values CValueFinderImpl::_FromSingleResolved(const Answer& single, CInferContext& ctx) {
  TextPiece text;
  if (single->kind() == kTypedLiteralKind) text = PackedOps().UnpackTypedLiteral(single->Text()).second;
  else if (single->kind() == kPlainEquivKind) text = single->GetPlainEquivBytes();
  else if (single->kind() == kExpressionEquivKind) text = PackedOps().UnpackExpression(single->Text());
  return text.empty() ? Values() : _FromExprText(text, single->scope.native(), ctx);
}

std::optional<Values> CValueFinderImpl::_ProcessTypedLiteralSingle(const Answer& single, CInferContext& ctx) {
  py::Assert(single->kind() == kTypedLiteralKind);
  if (single->kind() != kTypedLiteralKind) return Values();
  ParsedText tree(PackedOps().UnpackTypedLiteral(single->Text()).second);
  if (!tree) return std::nullopt;
  return _FromNode(*tree, single->scope.native(), ctx);
}

Values CValueFinderImpl::_FromExprText(std::string_view expr_text, CScope* scope, CInferContext& ctx) {
  Log().Log1("Parsing expr: {0!r}", expr_text);
  ParsedText tree(expr_text);
  return tree ? _FromNode(*tree, scope, ctx) : Values();
}
