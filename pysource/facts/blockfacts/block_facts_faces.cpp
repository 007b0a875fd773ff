// Facts and their keys as Python sees them.
#include "pysource/facts/blockfacts/faces.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- keys

static void InitKey(CBlockFactsKey& key, PyObject* for_scope, PyObject* scan_name, PyObject* scanned_scope) {
  auto about = py::As<py::Ref<CScope>>(for_scope);
  auto scan = py::As<String>(scan_name);
  key._Init(about, scan, py::As<py::Ref<CScope>>(scanned_scope));
}

// True when any part is less than the other key's. That is no ordering: see SortsBefore for one.
static bool HasLesserPart(const CBlockFactsKey& a, const CBlockFactsKey& b) {
  auto less = [](const py::Object& x, const py::Object& y) {
    return py::Check(PyObject_RichCompareBool(x.OrNone(), y.OrNone(), Py_LT));
  };
  return less(a.for_scope, b.for_scope) || less(a.scan_name, b.scan_name) || less(a.scanned_scope, b.scanned_scope);
}

static py::Object CompareKeys(CBlockFactsKey& key, PyObject* other, int operation) {
  const CBlockFactsKey* other_key = py::NativeOrNull<CBlockFactsKey>(other);
  if (operation == Py_LE) return py::ToPython(!other_key || HasLesserPart(key, *other_key));
  if (operation != Py_EQ && operation != Py_NE) return py::Object::Share(Py_NotImplemented);
  return py::ToPython((other_key && key == *other_key) == (operation == Py_EQ));
}

static py::Object KeyText(CBlockFactsKey& key) {
  return py::Format("CBlockFactsKey(%R, %R, %R)", key.for_scope.OrNone(), key.scan_name.OrNone(),
                    key.scanned_scope.OrNone());
}

// By way of the constructor, which interns the scan name.
static py::Object ReduceKey(CBlockFactsKey& key) {
  return py::MakeTuple(py::Object::Share(reinterpret_cast<PyObject*>(py::type<CBlockFactsKey>)),
                       py::MakeTuple(key.for_scope, key.scan_name, key.scanned_scope));
}

static void RegisterKey(py::Module& m) {
  py::Class<CBlockFactsKey>(m, "CBlockFactsKey")
      .Init<&InitKey>({{"for_scope"}, {"scan_name"}, {"scanned_scope"}})
      .Hash<&CBlockFactsKey::Hash>()
      .Compare<&CompareKeys>()
      .Repr<&KeyText>()
      .Method<&ReduceKey>("__reduce__")
      .ReadOnly<&CBlockFactsKey::for_scope>("for_scope")
      .ReadOnly<&CBlockFactsKey::scan_name>("scan_name")
      .ReadOnly<&CBlockFactsKey::scanned_scope>("scanned_scope")
      .Done();
}

// ---- facts

template <>
struct py::Convert<GrowingSet<py::Ref<CScope>>> {
  using Scopes = GrowingSet<Ref<CScope>>;
  static Scopes From(PyObject* o, const char* name) {
    Scopes scopes;
    scopes.Assign(Convert<Set>::From(o, name));
    return scopes;
  }
  static PyObject* To(Scopes scopes) { return ToPython(scopes.Show()).release(); }
};

struct BlockFactsFaces {
  using T = CBlockFacts;
  using Names = RecordsByName T::*;
  static inline py::Variable _kNotSpecified;

  static void Init(T& facts, PyObject* key, PyObject* scope_ibytes, PyObject* disk_mtime, PyObject* incomplete,
                   PyObject* does_not_exist) {
    py::Assert(PyBytes_Check(scope_ibytes));
    T made;
    made.key = py::As<FactsKey>(key);
    made.disk_mtime = py::Object::ShareUnlessNone(disk_mtime);
    made.type_equivs = RecordsByName::New();
    made.does_not_exist = py::IsTrue(does_not_exist);
    made.incomplete = py::IsTrue(incomplete);
    made.scope_ibytes = py::As<InfoBytes>(scope_ibytes);
    made.merged_keys = py::SetOf<FactsKey>(py::Object(kEmptyFrozenSet));
    made.DeriveScopeKind();
    std::swap(facts, made);
  }

  static py::Object Text(T& facts) {
    return py::Format("CBlockFacts(%R, %S, %s)", facts.key.OrNone(), py::Object(facts.disk_mtime).OrNone(),
                      facts.incomplete ? "True" : "False");
  }

  // Python may change a dictionary that it has got, so a copy stops sharing them first.
  template <Names names>
  static RecordsByName GetNames(T& facts) {
    facts.UnshareDicts();
    return facts.*names;
  }
  template <Names names>
  static void SetNames(T& facts, RecordsByName given) {
    facts.UnshareDicts();
    facts.*names = std::move(given);
  }

  static InfoBytes GetInfoBytes(T& facts, PyObject* name, PyObject* otherwise, bool inst) {
    String text(AsStr(name));
    RecordsByName names = inst ? facts.inst_type_equivs : facts.type_equivs;
    if (!names && !inst) py::NoneHasNo("get");
    py::Object found = names ? py::Lookup(names.get(), text.OrNone()) : nullptr;
    return py::As<InfoBytes>(found ? found.get() : otherwise);
  }

  template <Names domains>
  static py::Object GetDomainSeq(T& facts, PyObject* symbol) {
    std::vector<String> words = T::DomainWords(facts.*domains, String(AsStr(symbol)));
    return words.empty() ? py::MakeTuple() : py::ToPython(words);
  }

  static void SetInfoBytes(T& facts, PyObject* name, const py::Object& ibytes, bool inst) {
    facts._SetInfoBytes(String(AsStr(name)), InfoBytes(ibytes), inst);
  }

  static void SetDomainSeq(T& facts, PyObject* name, PyObject* domain_seq, bool inst) {
    String text(AsStr(name));
    InfoBytes joined(py::CallMethod(py::MakeBytes(";").get(), py::Name<"join">(), domain_seq));
    RecordsByName domains = inst ? GetNames<&T::_inst_domains>(facts) : GetNames<&T::_domains>(facts);
    if (!domains) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
    domains.Set(text, joined);
  }

  static bool IsNameFilteredOut(T& facts, PyObject* name) {
    String text(AsStr(name));
    if (!text && facts.from_import_star && !facts.import_all_set) py::NoneHasNo("startswith");
    return facts._IsNameFilteredOut(text);
  }

  // The other may be anything that has the attributes of facts.
  static FactsChange IsEquivalent(T& facts, const py::Object& other) {
    if (other.IsNone() || py::NativeOrNull<T>(other.get())) return facts.IsEquivalent(py::As<T*>(other));
    auto differs_in = [&](const char* field) {
      String name(field);
      return !py::Equal(py::GetAttr(facts.self(), name.get()).get(), py::GetAttr(other.get(), name.get()).get());
    };
    if (std::ranges::any_of(std::array{"key", "type_equivs", "inst_type_equivs", "_domains", "_inst_domains"},
                            differs_in))
      return kInfoChanged;
    return differs_in("incomplete") ? kIncompleteChanged : kNoChange;
  }

  // Unlike native code, Python may go on changing the original.
  static Facts Copy(T& facts, bool inst_only, bool keep_key, bool from_import_star, PyObject* import_all_set,
                    PyObject* specialized_scope_name) {
    Facts copy = facts.Copy(inst_only, keep_key);
    copy->UnshareDicts();
    if (specialized_scope_name != _kNotSpecified.get())
      copy->specialized_scope_name = py::As<ScopeName>(specialized_scope_name);
    copy->from_import_star = from_import_star;
    copy->import_all_set = py::As<py::SetOf<String>>(py::As<py::Set>(import_all_set).get());
    return copy;
  }

  static void Merge(T& facts, const Facts& to_merge, bool inst_only, PyObject* /* add_to_merge_list */) {
    to_merge.For("incomplete");
    const std::span<const Facts> source(&to_merge, 1), none;
    inst_only ? facts.Merge(none, source) : facts.Merge(source, none);
  }

  static void MergeResolvedImports(T& facts, const std::optional<ImportSet>& imports) {
    if (imports) facts.MergeResolvedImports(*imports);
  }
  static void SetResolvedImports(T& facts, py::FrozenSet imports) {
    facts.resolved_imports = py::As<std::optional<ImportSet>>(imports.get());
  }
  static void SetScopesSeen(T& facts, py::Set scopes) { facts.scopes_seen.Assign(scopes); }

  static void Register(py::Module& m) {
    _kNotSpecified = py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type));
    py::Class<T>(m, "CBlockFacts")
        .Init<&Init>({{"key"}, {"scope_ibytes"}, {"disk_mtime"}, {"incomplete"}, {"does_not_exist", false}})
        .Repr<&Text>()
        .Pickled<&T::key, &T::disk_mtime, &T::type_equivs, &T::_domains, &T::inst_type_equivs, &T::_inst_domains,
                 &T::does_not_exist, &T::incomplete, &T::specialized_scope_name, &T::scopes_seen, &T::depends_transient,
                 &T::resolved_imports, &T::_serialized_data, &T::scope_kind, &T::scope_ibytes, &T::merged_keys,
                 &T::from_import_star, &T::import_all_set, &T::shares_dicts_>()
        .Method<&GetInfoBytes>("GetInfoBytes", {{"name"}, {"default", nullptr}, {"inst", false}})
        .Method<&T::GetSerializedData>("GetSerializedData", {{"per_file_tokens", nullptr}})
        .Method<&GetDomainSeq<&T::_domains>>("GetDomainSeq", {{"symbol"}})
        .Method<&GetDomainSeq<&T::_inst_domains>>("GetInstDomainSeq", {{"symbol"}})
        .Method<&IsNameFilteredOut>("_IsNameFilteredOut", {{"name"}})
        .Method<&IsEquivalent>("IsEquivalent", {{"other"}})
        .Method<&T::IsArgOnlyRecord>("IsArgOnlyRecord")
        .Method<&Merge>("Merge", {{"to_merge"}, {"inst_only"}, {"add_to_merge_list", true}})
        .Method<&T::FinishedBuilding>("FinishedBuilding")
        .Method<&T::IsTransient>("IsTransient")
        .Method<&SetInfoBytes>("_SetInfoBytes", {{"name"}, {"ibytes"}, {"inst", false}})
        .Method<&SetDomainSeq>("_SetDomainSeq", {{"name"}, {"domain_seq"}, {"inst", false}})
        .Method<&Copy>("Copy", {{"inst_only", false},
                                {"keep_key", true},
                                {"from_import_star", false},
                                {"import_all_set", nullptr},
                                {"specialized_scope_name", _kNotSpecified.get()}})
        .Method<&T::MergeScopesSeen>("MergeScopesSeen", {{"scopes_seen"}, {"transient", false}})
        .Method<&MergeResolvedImports>("MergeResolvedImports", {{"resolved_imports"}})

        .ReadOnly<&T::key>("key")
        .ReadOnly<&T::disk_mtime>("disk_mtime")
        .Computed<&GetNames<&T::type_equivs>, &SetNames<&T::type_equivs>>("type_equivs")
        .Computed<&GetNames<&T::_domains>, &SetNames<&T::_domains>>("_domains")
        .Computed<&GetNames<&T::inst_type_equivs>, &SetNames<&T::inst_type_equivs>>("inst_type_equivs")
        .Computed<&GetNames<&T::_inst_domains>, &SetNames<&T::_inst_domains>>("_inst_domains")
        .Writable<&T::does_not_exist>("does_not_exist")
        .ReadOnly<&T::incomplete>("incomplete")
        .Writable<&T::specialized_scope_name>("specialized_scope_name")
        .Computed<[](T& facts) { return facts.scopes_seen.Show(); }, &SetScopesSeen>("scopes_seen")
        .Writable<&T::depends_transient>("depends_transient")
        .Computed<[](T& facts) { return facts.resolved_imports; }, &SetResolvedImports>("resolved_imports")
        .ReadOnly<&T::_serialized_data>("_serialized_data")
        .Computed<[](T&) { return nullptr; }>("_merged_info_list")
        .ReadOnly<&T::scope_kind>("scope_kind")
        .ReadOnly<&T::scope_ibytes>("scope_ibytes")
        .ReadOnly<&T::merged_keys>("merged_keys")
        .ReadOnly<&T::from_import_star>("from_import_star")
        .ReadOnly<&T::import_all_set>("import_all_set")
        .Done();
  }
};

static Facts MergeLists(const Facts& primary_info, py::List other_info_seq, py::List inst_info_seq) {
  if (py::Length(other_info_seq) + py::Length(inst_info_seq) == 0) return primary_info;
  CBlockFacts& primary = primary_info.For("key");
  auto others = py::As<std::vector<Facts>>(other_info_seq.get());
  MergeBlockFactsSeq(primary, others, py::As<std::vector<Facts>>(inst_info_seq.get()));
  return primary_info;
}

static Facts ImplicitImportsOfList(const Location& mod_loc, py::List pair_list) {
  std::vector<std::pair<Location, String>> pairs;
  for (const auto& [loc, name] : py::As<std::vector<std::pair<Location, py::Object>>>(pair_list.get()))
    pairs.emplace_back(loc, String(AsStr(name.get())));
  return CreateImplicitImportsInfo(mod_loc, pairs);
}

void RegisterBlockFacts(py::Module& m) {
  RegisterKey(m);
  BlockFactsFaces::Register(m);
  m.Exported<&BlockFactsKey>("BlockFactsKey", {{"for_scope"}, {"scan_name"}, {"scanned_scope"}});
  m.Exported<&MergeLists>("MergeBlockFactsSeq", {{"primary_info"}, {"other_info_seq"}, {"inst_info_seq"}});
  m.Function<&ImplicitImportsOfList>("CreateImplicitImportsInfo", {{"mod_loc"}, {"pair_list"}});
}
