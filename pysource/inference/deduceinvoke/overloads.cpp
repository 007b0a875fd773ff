// From defs to overloads, and from overloads to cached groups.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/placestash/placestash.hpp"

// ---- one signature

void _COverload::CountParameters() {
  all_arg_list.clear();
  for (const Parameter& parameter : pos_arg_list)
    if (parameter) all_arg_list.push_back(parameter);
  for (const Parameter& parameter : kw_arg_dict.values())
    if (parameter && parameter->arg_info.For("kw_only").kw_only) all_arg_list.push_back(parameter);

  type_hint_count = bool(def_unpacked.For("return_hint").return_hint);
  min_arg_count = 0;
  for (const Parameter& parameter : all_arg_list) {
    type_hint_count += bool(parameter->arg_info.For("type_hint").type_hint);
    min_arg_count += !parameter->arg_info->value;
  }
  max_arg_count = kw_arg || varargs_arg ? PY_SSIZE_T_MAX : all_arg_list.size();
}

absl::InlinedVector<_CHintInfo*, 8> _COverload::ParameterHints() const {
  absl::InlinedVector<_CHintInfo*, 8> hints;
  auto add = [&](const Parameter& parameter) {
    if (parameter && parameter->hint_info) hints.push_back(parameter->hint_info.native());
  };
  add(bound_self_arg);
  std::ranges::for_each(all_arg_list, add);
  add(varargs_arg);
  add(kw_arg);
  return hints;
}

static void AddParameter(_COverload& overload, const Parameter& parameter) {
  const CArgTextInfo& info = *parameter->arg_info;
  if (!info.kw_only && info.pos_index >= 0) {
    if (std::ssize(overload.pos_arg_list) <= info.pos_index) overload.pos_arg_list.resize(info.pos_index + 1);
    overload.pos_arg_list[info.pos_index] = parameter;
  }
  if (!info.pos_only) overload.kw_arg_dict[info.name] = parameter;
}

Parameter CCallableSupport::_CreateSingleOverloadArgData(py::Ref<CArgTextInfo> arg_info, CScope& def_line_scope) {
  const String& hint = arg_info.For("type_hint").type_hint;
  HintInfo hint_info = hint.empty() ? nullptr : py::New<_CHintInfo>(def_line_scope.ExprIn(hint));
  return py::New<_CSingleOverloadArgData>(std::move(arg_info), std::move(hint_info));
}

Overload CCallableSupport::_OverloadForPerFileDef(const Answer& def_single) {
  Overload overload = py::New<_COverload>();
  overload->def_single = def_single;
  overload->def_unpacked = GetUnpackedDefInfo(def_single);
  const CDefInfo& def = overload->def_unpacked.For("arg_info_list");
  py::Ref<CScope> def_line = def_single->scope->ChildDefLineScope(LeafOfScopeName(def_single->GetDefinedScope()->name));

  for (py::Ref<CArgTextInfo> info : def.arg_info_list) {
    if (def_single->IsBoundMethod() && !overload->bound_self_arg)
      overload->bound_self_arg = _CreateSingleOverloadArgData(info, *def_line);
    else if (!info.For("name").name) continue;  // "/" or a bare "*"
    else if (info->prefix)
      (info->prefix == "*" ? overload->varargs_arg : overload->kw_arg) = _CreateSingleOverloadArgData(info, *def_line);
    else {
      if (overload->bound_self_arg) info = info->_replace_pos_index(info->pos_index - 1);
      AddParameter(*overload, _CreateSingleOverloadArgData(info, *def_line));
    }
  }
  if (!def.return_hint.empty()) overload->return_hint = py::New<_CHintInfo>(def_line->ExprIn(def.return_hint));
  overload->CountParameters();
  return overload;
}

// The source's own def counts when it has a hint; else the first of its stubs that has; else all that a stub declares
// in another class of the hierarchy, since no def of the source stands for these.
Overloads CCallableSupport::OverloadsOf(const Answer& def_single, CInferContext& ctx) {
  std::vector<Answer> definitions =
      Typing()._FindAllClsOrDefSingles(def_single->GetDefinedScope().For("name"), def_single->kind(), ctx);
  if (definitions.empty() || !definitions[0]->IsDef()) return {};
  Overload first;
  for (const Answer& definition : definitions) {
    Overload overload = _OverloadForPerFileDef(definition);
    if (overload->type_hint_count) return {overload};
    if (!first) first = overload;
  }

  std::vector<Answer> inherited;
  if (def_single->IsMethod() && !Places().IsPyiLocation(def_single->loc()))
    _AddPyiDefinedMethods(def_single, inherited, ctx);
  Overloads overloads;
  for (const Answer& method : inherited)
    if (Overload overload = _OverloadForPerFileDef(method); overload->type_hint_count) overloads.push_back(overload);
  return overloads.empty() ? Overloads{first} : overloads;
}

// The instance or class that it was taken from.
py::Ref<CScope> CCallableSupport::ReceiverOf(const Answer& method, CInferContext& ctx) {
  for (const Answer& self : _ResolveBoundSelfValue(method, ctx).value_or(Answers()))
    if (py::Ref<CScope> receiver = self->IsInstance() ? self->GetInstanceScope() : self->GetClassScope())
      return receiver;
  return method->scope->InstanceForClass();
}

void CCallableSupport::_AddPyiDefinedMethods(const Answer& def_single, std::vector<Answer>& all_singles,
                                             CInferContext& ctx) {
  const py::Ref<CScope>& cls = def_single->scope;
  for (const Location& stub : Places().GetSecondaryLocations(def_single->loc())) {
    if (!Places().IsPyiLocation(stub)) continue;
    String attribute(StrConcat({".", def_single->GetDefinedScope().For("LeafName").LeafName()}));
    LookupResults found = Engine().LookupName(cls->ReplaceLoc(stub)->ExprIn(attribute), ctx,
                                              {.pyi_file_only = true, .use_primary_loc = false});
    for (Answer method : CSingleResolvedIter(found, Engine(), ctx, &ClassOrDefInfoOnly())) {
      if (!method->IsMethod() || !Places().IsPyiLocation(method->loc())) continue;
      if (method->IsUnboundMethod() && def_single->IsBoundMethod())
        method = MakeBoundMethod(method, *ReceiverOf(def_single, ctx), ctx);
      if (Details specialized = cls->IsLeafSpecialized() ? Store().GetDetails(cls, ctx) : nullptr)
        method = specialized->SpecializeSingle(method);
      if (!std::ranges::count(all_singles, method)) all_singles.push_back(method);
    }
  }
}

// ---- groups

_COverloadGroup::~_COverloadGroup() {
  if (link_) *link_ = nullptr;
}

void _COverloadGroup::StoreIn(CContextAwareCache& cache, py::Object key, CInferContext& sub_ctx) {
  cache.StoreCachedResult(key, py::Object::Share(self()), sub_ctx);
  cache_ = py::Ref<CContextAwareCache>(&cache);
  key_ = std::move(key);
  link_ = std::make_shared<_COverloadGroup*>(this);
  for (const Overload& overload : overload_list) {
    for (_CHintInfo* hint : overload->ParameterHints()) hint->group = link_;
    if (overload->return_hint) overload->return_hint->group = link_;
  }
}

bool _COverloadGroup::AddDependencies(CInferContext& sub_ctx) {
  return cache_ && cache_->UpdateCachedResult(key_, py::Object::Share(self()), sub_ctx);
}

Py_ssize_t CCallableSupport::_GetIndexFromDefSingle(const Answer& single) {
  if (!single->IsDef()) return -1;
  std::string_view digits = CutSuffixes(single->GetDefinedScope()->name).index;
  return IntegerForUtf8Ptr(digits.data(), 0, digits.size());
}

// Whether it stands under @overload. In stubs nothing implements such defs.
bool CCallableSupport::IsVariant(const Answer& def, CInferContext& ctx) {
  if (!InfoContains(def->Text(), "@") || Places().IsPyiLocation(def->loc())) return false;
  py::Ref<CScope> around = def->GetDefinedScope().For("Parent").Unspecialized()->Parent();
  auto is_overload = [](const Answer& single) {
    return single->IsDef() && single->GetDefinedScope()->NameMatches("overload", /*ignore_index=*/true);
  };
  return std::ranges::any_of(SplitDecorators(SplitDefRecord(def->Text()).decorators), [&](std::string_view decorator) {
    return std::ranges::any_of(Engine().Resolve(around->ExprIn(decorator), ctx), is_overload);
  });
}

py::Ref<_COverloadGroup> CCallableSupport::_GetOverloadGroup(std::span<const Answer> single_seq, CInferContext& ctx) {
  absl::InlinedVector<Answer, 8> defs(single_seq.begin(), single_seq.end());
  if (!std::ranges::is_sorted(defs, {}, _GetIndexFromDefSingle))
    std::ranges::stable_sort(defs, {}, _GetIndexFromDefSingle);
  py::Object key = py::Object::Take(PyTuple_New(defs.size()));
  for (size_t i = 0; i < defs.size(); ++i) PyTuple_SET_ITEM(key.get(), i, Answer(defs[i]).release());

  CContextAwareCache& cache = _fOverloadGroupCache.For("FindCachedResult");
  if (auto cached = cache.FindCachedResult<py::Ref<_COverloadGroup>>(key, &ctx)) return cached;

  SubContext sub(ctx);
  auto group = py::New<_COverloadGroup>();
  bool follows_variant = false;
  for (const Answer& def : defs) {
    if (&def != defs.data() && sub->OutOfTime()) return {};  // each def reads the records of all
    bool implements_variants = follows_variant;
    follows_variant = defs.size() > 1 && IsVariant(def, sub);
    if (implements_variants && !follows_variant) continue;  // it says less than they do
    for (const Overload& overload : OverloadsOf(def, sub)) group->overload_list.push_back(overload);
  }
  if (group->overload_list.empty()) return {};
  group->StoreIn(cache, key, sub);
  return group;
}

std::vector<py::Ref<_COverloadGroup>> CCallableSupport::FindOverloadGroups(const Answers& resolved,
                                                                           CInferContext& ctx) {
  OrderedMap<std::pair<Location, std::string_view>, absl::InlinedVector<Answer, 8>, 1> defs_by_name;
  for (const Answer& single : resolved)
    if (single->IsDef()) {
      Location module = Places().GetPrimaryLocation(single->loc());
      defs_by_name[{module, CutSuffixes(single->GetDefinedScope()->name).plain}].push_back(single);
    }
  std::vector<py::Ref<_COverloadGroup>> groups;
  for (const auto& defs : defs_by_name.values())
    if (auto group = _GetOverloadGroup(defs, ctx)) groups.push_back(std::move(group));
  return groups;
}
