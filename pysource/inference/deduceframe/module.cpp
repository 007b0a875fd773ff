/*
 * Sets up the Python module: Start fills in its entries, registers the cache and result classes
 * through small adapter structs, then imports the modules it works with. The adapters translate
 * between both sides: a miss becomes the caller's default, a set of import sets becomes a dict,
 * and frozensets become sorted answers. The time limit is held twice, as a C++ variable and as a
 * module attribute, and SetMaxInferenceTime writes both.
 */
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deduceframe/module_state.hpp"
#include "pysource/inference/group.hpp"

static py::Variable gModule;
py::Variable kLogIndent, _gUnusedInferContextImpl;
double kMaxInferenceTime = 0.5;

py::Object DeduceFrameGlobal(PyObject* name) { return py::GetAttr(gModule.get(), name); }

// Contexts go by the variable; the module's attribute only shows it.
static void SetMaxInferenceTime(double seconds) {
  kMaxInferenceTime = seconds;
  py::Check(PyObject_SetAttrString(gModule.get(), "kMaxInferenceTime", py::ToPython(seconds).get()));
}

static bool RunsInDebugger() {
  // Without such an entry in sys the object is empty, and the short circuit below then answers
  // false without asking DebugActive.
  py::Object debugger = py::GetAttrOrEmpty(py::Import("sys").get(), py::Name<"_vexa_debugger">());
  return debugger && py::Ask<"DebugActive", bool>(debugger);
}

struct ContextAwareCacheFaces {
  using Cache = CContextAwareCache;

  static py::Object Find(Cache& cache, const py::Object& key, CInferContext* parent_ctx, py::Object otherwise) {
    // The cache reports a miss as an empty object; only then does the caller's default come back.
    py::Object result = cache.FindCachedResult(key, parent_ctx);
    return result ? result : otherwise;
  }
  // Builds a new dict on each call, with every import set as both key and value, so what Python
  // does to the dict doesn't change the cache's own set.
  static py::DictOf<ImportSet, ImportSet> InternedImports(Cache& cache) {
    if (!cache._fScopeDependentCache) return {};
    auto shown = py::DictOf<ImportSet, ImportSet>::New();
    // Walks a copy, so the loop stays valid even if _fInternedImports changes while Set runs.
    for (const ImportSet& imports : std::vector(cache._fInternedImports.begin(), cache._fInternedImports.end()))
      shown.Set(imports, imports);
    return shown;
  }

  static void Register(py::Module& m) {
    py::Class<Cache>(m, "CContextAwareCache")
        .Extends<CDestroyable>()
        .Open()
        .Init<&Cache::Init>({{"name"}, {"cache_size"}})
        .Method<&Cache::_destroy_impl>("_destroy_impl")
        .Method<&Cache::Clear>("Clear")
        .Method<&Find>("FindCachedResult", {{"key"}, {"parent_ctx"}, {"default", nullptr}})
        .Method<&Cache::StoreCachedResult>("StoreCachedResult",
                                           {{"key"}, {"result"}, {"sub_ctx"}, {"ignore_scopes_seen", false}})
        .Method<&Cache::UpdateCachedResult>("UpdateCachedResult", {{"key"}, {"result"}, {"sub_ctx"}})
        .ReadOnly<&Cache::_fScopeDependentCache>("_fScopeDependentCache")
        .Computed<&InternedImports>("_fInternedImports")
        .Done();
  }
};

struct ResolveResultFaces {
  // Python finds again the very frozenset that it gave. Whatever is no answer in it, the engine doesn't see.
  static Answers AnswersIn(py::FrozenSet given) {
    Answers answers;
    for (const py::Object& item : py::As<py::SetOf<py::Object>>(given.get()))
      if (py::NativeOrNull<CSingleResolvedInfo>(item.get())) answers.Add(Answer(item));
    // A set iterates in no fixed order; sorting keeps that order out of the answers.
    answers.Sort();
    return answers;
  }
  // None and an empty frozenset differ: None leaves no value, while an empty one is a value
  // without answers. Both fields must change together, or the getter would go on showing the
  // frozenset of the earlier answers.
  static void SetTypingReplaced(CResolveResult& result, py::FrozenSet given) {
    result.typing_replaced = given.IsNone() ? std::nullopt : std::optional(AnswersIn(given));
    result.shown_typing_replaced_ = py::Object::ShareUnlessNone(given);
  }
  static py::Ref<CResolveResult> Make(py::FrozenSet resolved, py::FrozenSet typing_replaced) {
    py::Ref<CResolveResult> result = ResolveResult(AnswersIn(resolved));
    // The constructor has just set this to true. For None it must be false again, or
    // ResolvedAsFrozenset would show an empty frozenset in its place.
    result->has_resolved_ = !resolved.IsNone();
    result->shown_resolved_ = py::Object::ShareUnlessNone(resolved);
    SetTypingReplaced(*result, typing_replaced);
    return result;
  }

  static void Register(py::Module& m) {
    // The constructor ignores whatever it is given; a result with answers comes from the module's
    // ResolveResult, which is Make. Python may set typing_replaced later, but not resolved.
    py::Class<CResolveResult>(m, "CResolveResult")
        .Open()
        .Init<[](CResolveResult&, py::Rest) {}>()
        .Computed<&CResolveResult::ResolvedAsFrozenset>("resolved")
        .Computed<&CResolveResult::TypingReplacedAsFrozenset, &SetTypingReplaced>("typing_replaced")
        .Done();
  }
};

static void Start(py::Module& m) {
  // Must come first: SetMaxInferenceTime below sets an attribute on gModule.
  gModule = py::Object::Share(m.get());
  kLogIndent = String("  ");
  _gUnusedInferContextImpl = py::MakeList();
  m.Entry("_gUnusedInferContextImpl", _gUnusedInferContextImpl);
  m.Entry("kLogIndent", kLogIndent);
  m.Entry("kMaxTriplesToLookFor", kMaxTriplesToLookFor);
  m.Entry("kMaxInferenceTime", kMaxInferenceTime);
  m.Exported<&ResolveResultFaces::Make>("ResolveResult", {{"resolved"}, {"typing_replaced"}});

  py::Import("vexabase.destroyable");  // has the base class
  RegisterInferContext(m);
  ContextAwareCacheFaces::Register(m);
  ResolveResultFaces::Register(m);

  m.Add("kMaxInternedImports", py::ToPython(4096));
  m.Add("kLoggingInferenceTime", py::ToPython(3.0));
  // Overrides the value entered above, going through the setter so that variable and attribute
  // agree.
  SetMaxInferenceTime(RunsInDebugger() ? 2.5 : 0.5);
  // 24 * 60 * 60 is 86400 seconds: the limit still exists, but is a whole day.
  m.Function<[] { SetMaxInferenceTime(24 * 60 * 60); }>("_DbgDisableTimeChecks");

  ImportInferenceGroup(m);
  m.Import("pysource.", {"manager"});
  m.Import("", {"sys"});
  m.Last(ShowInlineHelpers);
}

PY_MODULE(pysource, deduceframe, Start)
