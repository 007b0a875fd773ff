#include "pysource/scanning/blockreader/class_instances.hpp"

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/text/uncollected.hpp"

namespace {

CScope& ForScope(const CBlockFacts& facts) { return facts.key.For("for_scope").for_scope.For("name"); }

InfoBytes ClassAttributeRecords(const ScopeName& class_name) {  // of __class__
  std::string hint(kTypeHintPrefix);
  hint.append(kTypingModuleSymbolDot).append("Type[").append(class_name.view()) += ']';
  const InfoBytes placed = PrefixWithLocationAndScope(hint, {}, LeafOfScopeName(class_name));
  return InfoBytes(Utf8Concat({kSetPrefix, ";", placed}));
}

bool GetsInstance(const CBlockFacts& method) {  // and not its class
  for (auto [name, records] : method.type_equivs)
    for (std::string_view record : NonNestedParts(records, ';'))
      if (KindOf(record) == kSelfKind) return true;
  return false;
}

// What a class method sets doesn't hide what the class's body says of the name, as what instances are given does.
Facts AsNamesOfClass(const CBlockFacts& class_method) {
  Facts names = class_method.Copy();
  names->type_equivs = std::exchange(names->inst_type_equivs, {});
  names->_domains = {};
  return names;
}

}  // namespace

ScopeName _MethodInfoSortKey(CBlockFacts& method_info) { return ForScope(method_info).name; }

Facts CreateClassInstInfo(CBlockFacts& cls_info, py::ListOf<Facts> method_info_list, String scan_name) {
  CScope& class_scope = ForScope(cls_info);
  const py::Ref<CScope> scope = class_scope.InstanceForClass();
  auto instance = py::New<CBlockFacts>(BlockFactsKey(scope, scan_name, scope),
                                       InfoBytes(Utf8Concat({kInstancePrefix, AfterPrefix(cls_info.scope_ibytes)})),
                                       cls_info.DiskMtime(), cls_info.incomplete);
  instance->inst_type_equivs = LeaveToReferenceCount(RecordsByName::New());
  instance->inst_type_equivs.Set(String::Constant<"__class__">(), ClassAttributeRecords(class_scope.name));

  if (!method_info_list) py::NoneHasNo("sort");
  auto methods = py::As<std::vector<Facts>>(method_info_list);
  auto name_of = [](const Facts& method) { return ForScope(method.For("key")).name.view(); };
  std::ranges::for_each(methods, name_of);  // nothing may raise while they are being moved
  std::ranges::stable_sort(methods, {}, name_of);
  py::Check(PyList_SetSlice(method_info_list.get(), 0, PY_SSIZE_T_MAX, py::ToPython(methods).get()));

  std::vector<Facts> of_class = {Facts(&cls_info)}, of_instance;
  for (const Facts& method : methods) {
    if (method->inst_type_equivs.empty() || GetsInstance(*method)) of_instance.push_back(method);
    else of_class.push_back(AsNamesOfClass(*method));
  }
  MergeBlockFactsSeq(*instance, of_class, of_instance);
  return instance;
}
