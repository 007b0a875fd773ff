// Which type variables a class or def has, in the order in which subscripts bind to them. Each file is read by itself.
#include <algorithm>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

// Generic[K, V] and Protocol[K, V] are written to say in which order the variables come.
bool StatesTheOrder(std::string_view base) {
  std::string_view name = LeafOfScopeName(base.substr(0, base.find('[')));
  return name == "Generic" || name == "Protocol";
}

// The Ts of *Ts and Unpack[Ts].
TextPiece UnpackedName(std::string_view item) {
  if (item.starts_with('*')) return item.substr(1);
  size_t bracket = std::min(item.find('['), item.size());
  return LeafOfScopeName(item.substr(0, bracket)) == "Unpack" ? TextPiece(InsideBrackets(item.substr(bracket)))
                                                              : TextPiece();
}

void ReplaceTypeVars(CDeducedTraits& details, const OrderedMap<Location, FileTypeVars>& by_file) {
  details._fSingleFileDetailsDict.Clear();
  for (const FileTypeVars& type_vars : by_file.values()) details._AddSingleFileDetails(type_vars);
}

}  // namespace

void _CDetailsStoreImpl::FindTypeVars(CDeducedTraits& details, const Definitions& all_singles, const String& subscripts,
                                      CInferContext& ctx) {
  OrderedMap<Location, FileTypeVars> by_file;  // of two definitions in one file the later counts
  for (const Answer& single : all_singles) {
    FileTypeVars type_vars = _FindSingleFileTypeVarInfo(single, details.fParentDetails, ctx);
    by_file[single->loc()] = subscripts ? type_vars->Specialize(subscripts) : type_vars;
  }
  ReplaceTypeVars(details, by_file);
}

// A default may name variables that are given: with Rows[M, Row = M], "[Item]" is "[Item,Item]". Any other leaves its
// place empty, and so does Any, of which less is known than of the variable. A class that merely stands in a
// specialized one has no subscripts.
String _CDetailsStoreImpl::WithDefaults(const CDeducedTraits& generic, const String& subscripts, CInferContext& ctx) {
  if (!subscripts) return {};
  for (auto [loc, type_vars] : generic._fSingleFileDetailsDict) {  // what the stub says holds for the source, too
    py::Ref<CScope> cls = generic.DefinedScope().ReplaceLoc(loc);
    TypeVarSubstitutions bound = type_vars->GetTypeVarSubstitionDict(subscripts, /*leaf_only=*/true);
    std::string added;
    for (Py_ssize_t i = SplitSubscripts(subscripts).size(); i < type_vars->fOrderedTypeVars.size(); ++i) {
      Term variable = cls->ExprIn(type_vars->fOrderedTypeVars[i]);
      py::Ref<CTypeVarInfo> info = Typing().GetTypeVarInfo(variable, Engine().Resolve(variable, ctx));
      if (!info || !info->default_value) break;
      Term written = Engine()._UnwrapTermAndPopPrefixes(cls->ExprIn(info->default_value));
      Term value = Typing().SubstituteBoundTypeVars(written, bound, ctx);
      added += ',';
      if (value == written || Typing().IsAny(value->ReplaceTypeHint(true), ctx)) continue;
      added += Typing()._PrefixSingleExpr(value, *cls->Parent(), ctx);
      bound.Set(variable->name, value);
    }
    if (!added.empty()) return StrConcat({subscripts.view().substr(0, subscripts.size() - 1), added, "]"});
  }
  return subscripts;
}

void _CDetailsStoreImpl::SpecializeTypeVars(CDeducedTraits& details, const CDeducedTraits& generic,
                                            const String& subscripts) {
  OrderedMap<Location, FileTypeVars> by_file;
  for (auto [loc, type_vars] : generic._fSingleFileDetailsDict) by_file[loc] = type_vars->Specialize(subscripts);
  // The file that everything falls back to may have been scanned only after the generic record was made.
  if (const Location& own = details.DefinedScope().loc; !by_file.empty() && !by_file.Contains(own)) {
    FileTypeVars stand_in = generic._fSingleFileDetailsDict.Get(by_file.keys().front())->Specialize(subscripts);
    stand_in->fLoc = own;
    by_file[own] = stand_in;
  }
  ReplaceTypeVars(details, by_file);
}

FileTypeVars _CDetailsStoreImpl::_FindSingleFileTypeVarInfo(const Answer& single, const Details& parent_details,
                                                            CInferContext& ctx) {
  OrderedTypeVars found =
      single->IsClass() ? _FindClassOrderedTypeVars(single, ctx) : _FindDefOrderedTypeVars(single, parent_details, ctx);
  auto type_vars = py::New<_CSingleFileTypeVarInfo>();
  type_vars->Init(single->loc(), found.all, !found.declared.empty(), parent_details);
  type_vars->variadic = found.variadic;
  return type_vars;
}

std::vector<String> _CDetailsStoreImpl::_FindTypeParamsNames(const DeclTypeParams& unpacked_list) {
  std::vector<String> names;
  for (const py::Ref<CUnpackedDeclTypeParam>& parameter : unpacked_list) names.push_back(parameter.For("name").name);
  return names;
}

OrderedSet<String> _CDetailsStoreImpl::TypeVarsBoundBy(Details enclosing, const Location& loc) {
  if (!enclosing) return {};
  py::Recursion level;
  OrderedSet<String> names = TypeVarsBoundBy(enclosing->fParentDetails, loc);
  for (const String& name : enclosing->GetOrderedTypeVars(loc)) names.Add(name);
  return names;
}

// The declared parameters, then the variables that are whole subscripts of a base.
_CDetailsStoreImpl::OrderedTypeVars _CDetailsStoreImpl::_FindClassOrderedTypeVars(const Answer& single,
                                                                                  CInferContext& ctx) {
  py::Ref<CUnpackedClassInfo> unpacked = PackedOps().UnpackClassInfo(single->Text());
  std::vector<String> declared = _FindTypeParamsNames(unpacked->decl_type_params), ordered = declared;
  String variadic;
  for (const py::Ref<CUnpackedDeclTypeParam>& parameter : unpacked->decl_type_params)
    if (parameter->prefix == "*") variadic = parameter->name;
  std::vector<String> bases = _GetBaseNameList(single, ctx, unpacked.native());
  std::ranges::stable_partition(bases, StatesTheOrder);
  for (std::string_view base : bases) {
    size_t bracket = base.find('[');
    if (bracket == base.npos || !base.ends_with(']')) continue;
    for (std::string_view item : SplitSubscripts(base.substr(bracket))) {
      TextPiece unpacked_name = UnpackedName(item);
      if (!unpacked_name.IsNone()) item = unpacked_name;
      // Tree[T] is no variable, and to resolve it would ask for the details of Tree, which may be these.
      if (item.empty() || item.ends_with(']') || std::ranges::count(ordered, item, &String::view) > 0) continue;
      Term term = single->scope->ExprIn(item);
      if (!Typing().IsBoundBySubscripts(term, ctx)) continue;
      ordered.push_back(term->name);
      if (!unpacked_name.IsNone()) variadic = term->name;
    }
  }
  return {std::move(ordered), std::move(declared), std::move(variadic)};
}

// A method's Self, the declared parameters, then the variables in the hints of the parameters that nothing around
// binds.
_CDetailsStoreImpl::OrderedTypeVars _CDetailsStoreImpl::_FindDefOrderedTypeVars(const Answer& single,
                                                                                const Details& parent_details,
                                                                                CInferContext& ctx) {
  py::Assert(single->IsDef());
  if (!single->IsDef()) return {};
  py::Ref<CDefInfo> def = Engine().Callables().GetUnpackedDefInfo(single);
  std::vector<String> declared = _FindTypeParamsNames(def->decl_type_params);

  TypeVarNames ordered;
  if (single->IsMethod() &&
      Engine().Callables().GetBuiltinMethodDecorator(single, ctx) != MethodDecorator::kStaticMethod)
    ordered.Add(String(py::Object::Share(kSelfTypeVarName.get())));
  ordered.Add(declared);

  TypeVarNames seen = TypeVarsBoundBy(parent_details, single->loc());
  seen.Add(ordered);
  py::Ref<CScope> hint_scope = single->GetDefinedScope().For("Parent").Parent();
  for (const py::Ref<CArgTextInfo>& parameter : def->arg_info_list)
    if (parameter->type_hint)
      Typing()._AddTypeVarNamesFromTypeExpr(HintWithoutQuotes(parameter->type_hint), hint_scope.For("ExprIn"), ordered,
                                            seen, ctx);
  return {{ordered.begin(), ordered.end()}, std::move(declared), {}};
}
