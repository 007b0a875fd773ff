// The instances of a class have no text of their own. Their facts are made of the primary ones of the class and of
// all its methods.
#include <absl/cleanup/cleanup.h>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

// A name may stand for several: a property's getter and setter, or overloads.
static Scopes MethodsOf(const CBlockFacts& class_facts, const Location& loc) {
  Scopes methods;
  for (auto [name, records] : class_facts.type_equivs) {
    if (!InfoContains(records, kMethodPrefix) && !InfoContains(records, kUnboundMethodPrefix)) continue;
    for (std::string_view record : NonNestedSplit(records, ';'))
      if (KindOf(record) == kMethodKind || KindOf(record) == kUnboundMethodKind)
        methods.Add(NormalizedScope(loc, ScopeName(SplitDefRecord(record).scope_name)));
  }
  return methods;
}

static Facts FactsOfMissingScope(const py::Ref<CScope>& scope, const String& scan_name, const CBlockFacts& same_file) {
  return py::New<CBlockFacts>(BlockFactsKey(scope, scan_name, scope), InfoBytes(""), same_file.DiskMtime(), false,
                              true);
}

static Facts InstanceFacts(const py::Ref<CScope>& scope, const Facts& class_facts, const std::vector<Facts>& methods) {
  String scan_name = Attr<"fPrimaryScanName", String>(Call<"manager", "GetAnalysisMgr">());
  // The class may stand only in the module's other file, its stub or its source. This one may have a def of its name.
  if (class_facts->does_not_exist || IsDefKind(class_facts->scope_kind))
    return FactsOfMissingScope(scope, scan_name, *class_facts);
  return Call<"blockreader", "CreateClassInstInfo", Facts>(class_facts, methods, scan_name);
}

Facts CSweepPlanner::BuildInstanceScopeNoScanning(const py::Ref<CScope>& scope, std::optional<double>) {
  py::Assert(scope.For("name").IsInstance());
  py::Ref<CInfoCache> cache = InfoCache();
  py::Ref<CScope> cls = scope->ClassForInstance();
  if (!cache->GetBlockFacts(cls)) return InstanceOfUnknownClass(scope);
  Facts class_facts = cache->GetPrimaryBlockFacts(cls);
  if (!class_facts) {
    AddScopesToPrimaryQueue({cls});
    return {};
  }

  std::vector<Facts> methods;
  ScopeList missing;
  for (const py::Ref<CScope>& method : MethodsOf(*class_facts, scope->loc)) {
    Facts facts = cache->GetBlockFacts(method) ? cache->GetPrimaryBlockFacts(method) : Facts();
    if (facts) methods.push_back(facts);
    else missing.push_back(method);
  }
  if (!missing.empty()) {
    AddScopesToPrimaryQueue(missing);
    return {};
  }
  Facts instance = InstanceFacts(scope, class_facts, methods);
  cache->AddBlockFacts(instance);
  return instance;
}

// The scope around the class tells whether there is such a class.
Facts CSweepPlanner::InstanceOfUnknownClass(const py::Ref<CScope>& scope) {
  py::Ref<CScope> cls = scope->ClassForInstance(), parent = cls.For("Parent").Parent();
  Facts parent_facts = InfoCache()->GetBlockFacts(parent);
  if (!parent_facts) {
    AddScopesToPrimaryQueue({parent});
    return {};
  }
  if (InfoContains(parent_facts->GetInfoBytes(cls->LeafName()), kClassPrefix)) {
    AddScopesToPrimaryQueue({cls});
    return {};
  }
  InfoCache()->AddBlockFacts(FactsOfMissingScope(cls, PrimaryScanName(), *parent_facts));
  Facts instance = FactsOfMissingScope(scope, PrimaryScanName(), *parent_facts);
  InfoCache()->AddBlockFacts(instance);
  return instance;
}

// After the scan of a scope of an edited file, which may have been a class before. Nothing else would come back to the
// facts of its instances.
void CSweepPlanner::DropInstanceOfFormerClass(const Facts& scanned) {
  if (!scanned || scanned->scope_kind == kClassKind) return;
  const py::Ref<CScope> scope = scanned->key->for_scope;
  if (scope->IsTopLevelModule() || _CacheBufferFor(scope->loc).IsNone()) return;
  py::Ref<CScope> instance = scope->InstanceForClass();
  Facts facts = InfoCache()->GetBlockFacts(instance) ? InfoCache()->GetPrimaryBlockFacts(instance) : Facts();
  if (facts && !facts->does_not_exist)
    InfoCache()->AddBlockFacts(FactsOfMissingScope(instance, PrimaryScanName(), *scanned));
}

// After an on-demand scan of a class or a method. Were the instance tried after each of the scans that are made for its
// sake, the time would grow with the square of the number of methods.
void CSweepPlanner::RebuildInstance(const py::Ref<CScope>& instance, double end_time) {
  auto in_the_making = std::ranges::find(instances_in_the_making_, instance, &InstanceInTheMaking::scope);
  if (in_the_making != instances_in_the_making_.end()) in_the_making->rebuild_put_off = true;
  else BuildInstanceScopeNoScanning(instance, end_time);
}

Facts CSweepPlanner::_TryToScanInstanceScopeNow(const py::Ref<CScope>& scope, double end_time) {
  py::Assert(scope.For("IsInstance").IsInstance());
  Facts instance;
  bool stored = false, rebuild_put_off = false;
  {
    instances_in_the_making_.push_back({scope});
    absl::Cleanup made = [&] { instances_in_the_making_.pop_back(); };
    instance = ScanMembersAndBuild(scope, end_time, stored);
    rebuild_put_off = instances_in_the_making_.back().rebuild_put_off;
  }
  if (!stored && rebuild_put_off) BuildInstanceScopeNoScanning(scope, end_time);  // queues what wasn't reached
  return instance;
}

// Facts that may lack methods, because the time ran out, are given but not stored.
Facts CSweepPlanner::ScanMembersAndBuild(const py::Ref<CScope>& scope, double end_time, bool& stored) {
  py::Ref<CInfoCache> cache = InfoCache();
  py::Object ctx = Ask<"NewContext">(_fDeduceCore, end_time);
  auto is_known = [&](const py::Ref<CScope>& member) {  // the engine has it scanned if need be
    return !Ask<"GetBlockFacts">(_fDeduceCore, member, ctx).IsNone();
  };
  auto out_of_time = [&] { return Ask<"OutOfTime", bool>(ctx); };

  py::Ref<CScope> cls = scope->ClassForInstance();
  if (!is_known(cls) || out_of_time()) return {};
  Facts class_facts = cache->GetPrimaryBlockFacts(cls);
  if (!class_facts) return {};

  std::vector<Facts> methods;
  for (const py::Ref<CScope>& method : MethodsOf(*class_facts, scope->loc)) {
    if (Facts facts = is_known(method) ? cache->GetPrimaryBlockFacts(method) : Facts()) methods.push_back(facts);
    if (out_of_time()) return InstanceFacts(scope, class_facts, methods);
  }
  Facts instance = InstanceFacts(scope, class_facts, methods);
  cache->AddBlockFacts(instance);
  stored = true;
  Facts merged = cache->GetBlockFacts(scope);
  return merged ? merged : instance;
}
