// The type variables of a declaration, file by file, and what its subscripts bind them to.
#include <algorithm>

#include "pysource/inference/deducedtraits/details.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/uncollected.hpp"

void _CSingleFileTypeVarInfo::Init(Location loc, const std::vector<String>& ordered_type_vars,
                                   bool has_decl_type_params, Details parent_details, String subscripts) {
  fLoc = std::move(loc);
  fSubscripts = std::move(subscripts);
  fOrderedTypeVars = LeaveToReferenceCount(py::ListOf<String>::Of(ordered_type_vars));
  fHasDeclTypeParams = has_decl_type_params;
  fParentDetails = std::move(parent_details);
  fCachedTypeVarSubstitutionDict = {};
}

TypeVarSubstitutions _CSingleFileTypeVarInfo::GetTypeVarSubstitionDict(const String& subscripts, bool leaf_only) {
  if (subscripts && subscripts != fSubscripts) return _BuildTypeVarSubstitionDict(subscripts, leaf_only);
  if (leaf_only) return _BuildTypeVarSubstitionDict(fSubscripts, true);
  if (!fCachedTypeVarSubstitutionDict) fCachedTypeVarSubstitutionDict = _BuildTypeVarSubstitionDict(fSubscripts, false);
  return fCachedTypeVarSubstitutionDict;
}

TypeVarSubstitutions _CSingleFileTypeVarInfo::_BuildTypeVarSubstitionDict(const String& subscripts, bool leaf_only) {
  auto substitutions = LeaveToReferenceCount(TypeVarSubstitutions::New());
  if (!fOrderedTypeVars.empty() && subscripts.size() > 2) {
    TextPieces items = SplitSubscripts(subscripts);
    py::Ref<CScope> scope = fParentDetails ? fParentDetails->fDefinedScope : GlobalScope(fLoc);
    const Py_ssize_t surplus = std::ssize(items) - fOrderedTypeVars.size();
    size_t item = 0;
    for (const String& type_var : fOrderedTypeVars) {
      if (type_var == variadic && surplus) {
        item += std::max<Py_ssize_t>(surplus + 1, 0);
        continue;
      }
      if (item >= items.size()) break;
      std::string_view bound = items[item++];
      if (!bound.empty() && type_var != bound) substitutions.Set(type_var, scope.For("ExprIn").ExprIn(bound));
    }
  }
  if (!leaf_only && fParentDetails) {
    py::Recursion level;
    for (auto [type_var, term] : fParentDetails->GetTypeVarSubstitionDict(fLoc)) substitutions.Set(type_var, term);
  }
  return substitutions;
}

bool _CSingleFileTypeVarInfo::UsesTypeVar(const String& name, bool leaf_only) {
  for (const String& type_var : fOrderedTypeVars)
    if (type_var == name) return true;
  if (leaf_only || !fParentDetails) return false;
  py::Recursion level;
  return fParentDetails->UsesTypeVar(name, fLoc);
}

FileTypeVars _CSingleFileTypeVarInfo::Specialize(const String& subscripts) {
  if (fSubscripts)
    py::Raise(PyExc_ValueError, "Cannot specialize single file details for a specialized type: %R", self());
  std::vector<String> type_vars;
  for (const String& type_var : fOrderedTypeVars) type_vars.push_back(type_var);
  auto specialized = py::New<_CSingleFileTypeVarInfo>();
  specialized->Init(fLoc, type_vars, fHasDeclTypeParams, fParentDetails, subscripts);
  specialized->variadic = variadic;
  return fParentDetails ? specialized : LeaveToReferenceCount(specialized);
}

void CDeducedTraits::_AddSingleFileDetails(const FileTypeVars& single_file_details) {
  py::Assert(!fFinalized);
  const Location& loc = single_file_details.For("fLoc").fLoc;
  py::Assert(!_fSingleFileDetailsDict.Contains(loc));
  if (!_fSingleFileDetailsDict) py::NoneHasNo("__setitem__");
  _fSingleFileDetailsDict.Set(loc, single_file_details);
}

FileTypeVars CDeducedTraits::_GetSingleFileDetails(const Location& loc) {
  if (FileTypeVars own = _fSingleFileDetailsDict.Get(loc)) return own;
  const Location& defining = DefinedScope().loc;
  if (FileTypeVars fallback = _fSingleFileDetailsDict.Get(defining)) return fallback;
  PyErr_SetObject(PyExc_KeyError, py::MakeTuple(py::ToPython(defining)).get());
  throw py::Error{};
}

TypeVarSubstitutions CDeducedTraits::GetTypeVarSubstitionDict(const Location& loc, const String& subscripts,
                                                              bool leaf_only) {
  return _GetSingleFileDetails(loc).For("GetTypeVarSubstitionDict").GetTypeVarSubstitionDict(subscripts, leaf_only);
}

py::ListOf<String> CDeducedTraits::GetOrderedTypeVars(const Location& loc) {
  return _GetSingleFileDetails(loc).For("GetOrderedTypeVars").GetOrderedTypeVars();
}

bool CDeducedTraits::UsesTypeVar(const String& name, const Location& loc, bool leaf_only) {
  return _GetSingleFileDetails(loc).For("UsesTypeVar").UsesTypeVar(name, leaf_only);
}
