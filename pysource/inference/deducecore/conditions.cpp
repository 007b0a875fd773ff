// Whether a record holds that was made under an `if`. The version is that of the analysed interpreter, not ours.
#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecore/version_test.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

constexpr std::string_view kVersionInfo = "sys.version_info";

std::optional<bool> TestVersion(std::string_view condition, CPlaceStash& places) {
  String version(py::Format("%R", places.GetPythonVersionTriple().OrNone()));
  std::string text = "(";  // so that it may span lines
  for (size_t at; (at = condition.find(kVersionInfo)) != condition.npos;
       condition.remove_prefix(at + kVersionInfo.size()))
    text.append(condition.substr(0, at)).append(version.view());
  return EvaluateVersionTest(text.append(condition) + ")");
}

std::optional<bool> TestHasattr(CSimpleConditionEvaluator& evaluator, const InfoBytes& condition, CScope* scope,
                                CInferContext* ctx) {
  auto all = py::As<std::vector<String>>(Tokenize(condition.get()));
  std::span<const String> tokens = all;
  if (tokens.size() >= 2 && tokens.front() == "(" && tokens.back() == ")")
    tokens = tokens.subspan(1, tokens.size() - 2);
  bool is_negated = !tokens.empty() && tokens.front() == "not";
  std::optional<bool> has = evaluator._EvalHasattr(tokens.subspan(is_negated), scope, ctx);
  return has ? std::optional(*has != is_negated) : has;
}

// The string of a str or bytes literal.
String NameIn(std::string_view literal) {
  if (literal.starts_with('b') || literal.starts_with('B')) literal.remove_prefix(1);
  return ObjectForStringLiteral(literal);
}

}  // namespace

void CSimpleConditionEvaluator::Init(CDeduceCore* engine) {
  CDestroyable::Init();
  _fEngine = py::Ref<CDeduceCore>(engine);
  _fEvaluationCache = CContextAwareCache::New("CSimpleConditionEvaluator._fEvaluationCache", 2000);
}

void CSimpleConditionEvaluator::_destroy_impl() {
  if (_fEvaluationCache) _fEvaluationCache->destroy();
}

bool CSimpleConditionEvaluator::EvaluateSimpleCondition(CScope* scope, std::string_view condition, CInferContext* ctx) {
  CContextAwareCache& cache = _fEvaluationCache.For("FindCachedResult");
  py::Object key = py::ToPython(std::pair(scope, InfoBytes(condition)));
  if (py::Object known = cache.FindCachedResult(key, ctx)) return py::As<bool>(known);
  if (!ctx) py::NoneHasNo("SubContext");
  SubContext sub(*ctx);
  bool holds = _EvaluateSimpleConditionImpl(scope, condition, &*sub);
  cache.StoreCachedResult(key, py::ToPython(holds), sub);
  return holds;
}

bool CSimpleConditionEvaluator::_EvaluateSimpleConditionImpl(CScope* scope, std::string_view condition,
                                                             CInferContext* ctx) {
  InfoBytes text(condition);
  if (InfoContains(condition, kVersionInfo)) {
    if (std::optional<bool> holds = TestVersion(condition, _fEngine.For("_fLocCache").Places())) return *holds;
    py::Print(py::Format("Bad conditional: %U", String(condition).get()));
  } else if (InfoContains(condition, "hasattr")) {
    if (std::optional<bool> holds = TestHasattr(*this, text, scope, ctx)) return *holds;
    py::Print(py::Format("Unsupported hasattr condition: %R", text.get()));
  } else {
    py::Print(py::Format("Unsupported condition: %R", text.get()));
  }
  return false;
}

std::optional<bool> CSimpleConditionEvaluator::_EvalHasattr(std::span<const String> tokens, CScope* scope,
                                                            CInferContext* ctx) {
  if (tokens.size() < 5 || tokens[0] != "hasattr" || tokens[1] != "(" || tokens.back() != ")") return {};
  String attribute = NameIn(tokens[4]);
  if (!attribute) return {};
  if (!scope) py::NoneHasNo("ExprIn");
  Term term = scope->ExprIn(String(StrConcat({tokens[2], ".", attribute})));
  return !_fEngine.For("ResolveToResult").ResolveToResult(term, ctx).For("resolved").resolved.empty();
}

void RegisterConditionEvaluator(py::Module& m) {
  using T = CSimpleConditionEvaluator;
  using Condition = py::NotNone<InfoBytes>;
  py::Class<T>(m, "CSimpleConditionEvaluator")
      .Extends<CDestroyable>()
      .Open()
      .Init<&T::Init>({{"engine"}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<[](T& self, PyObject* scope, Condition condition, CInferContext* ctx) {
        return self.EvaluateSimpleCondition(py::NativeOrNull<CScope>(scope), condition.value, ctx);
      }>("EvaluateSimpleCondition", {{"scope"}, {"condition"}, {"ctx"}})
      .Method<[](T& self, PyObject* scope, Condition condition, CInferContext* ctx) {
        return self._EvaluateSimpleConditionImpl(py::NativeOrNull<CScope>(scope), condition.value, ctx);
      }>("_EvaluateSimpleConditionImpl", {{"scope"}, {"condition"}, {"ctx"}})
      .Method<[](T& self, py::List tokens, PyObject* scope, CInferContext* ctx) {
        return self._EvalHasattr(py::As<std::vector<String>>(tokens), py::NativeOrNull<CScope>(scope), ctx);
      }>("_EvalHasattr", {{"hasattr_toks"}, {"scope"}, {"ctx"}})
      .ReadOnly<&T::_fEngine>("_fEngine")
      .ReadOnly<&T::_fEvaluationCache>("_fEvaluationCache")
      .Done();
}
