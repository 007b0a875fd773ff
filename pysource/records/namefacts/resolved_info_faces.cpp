// Resolved infos, kind filters and builtin names as Python sees them.
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

using Info = CSingleResolvedInfo;

// Stands for an argument that wasn't given, since None is a value.
const py::Object& NoReplacement() {
  static py::Variable marker;
  if (!marker) marker = py::Object::Take(PyObject_CallNoArgs(reinterpret_cast<PyObject*>(&PyBaseObject_Type)));
  return marker;
}

void InitInfo(Info& info, py::Bytes ibytes, PyObject* loc, PyObject* scope_name, PyObject* conditional) {
  py::Assert(false);  // answers are made by the functions below, which skip this
  info = Info(ibytes, Scope(loc, scope_name).native(), conditional);
}

py::Ref<Info> ReplaceFields(Info& info, PyObject* ibytes, PyObject* loc, PyObject* scope_name, PyObject* conditional) {
  auto choose = [](PyObject* given, const py::Object& present) {
    return given == NoReplacement().get() ? present.OrNone() : given;
  };
  py::Convert<py::Own<py::Bytes>>::From(choose(ibytes, info.ibytes), nullptr);
  return SingleResolvedInfo(choose(ibytes, info.ibytes), choose(loc, info.loc()), choose(scope_name, info.scope_name()),
                            choose(conditional, info.conditional));
}

py::Object Compare(Info& info, PyObject* other, int operation) {
  Info* other_info = py::NativeOrNull<Info>(other);
  switch (operation) {
    case Py_EQ:
      return py::ToPython(other_info && info == *other_info);
    case Py_NE:
      return py::ToPython(!other_info || !(info == *other_info));
    case Py_LT:
      if (!other_info) return py::ToPython(false);
      if (info.Text() != other_info->Text()) return py::ToPython(info.Text() < other_info->Text());
      return py::Object::Take(PyObject_RichCompare(info._AsTuple().get(), other_info->_AsTuple().get(), Py_LT));
  }
  return py::Object::Share(Py_NotImplemented);
}

py::Object Repr(Info& info) {
  return py::Object::Take(PyUnicode_FromFormat("CSingleResolvedInfo(%R, %R, %R, %R)", info.ibytes.OrNone(),
                                               info.loc().OrNone(), info.scope_name().OrNone(),
                                               info.conditional.OrNone()));
}

void RegisterInfo(py::Module& m) {
  PyObject* kept = NoReplacement().get();
  py::Class<Info>(m, "CSingleResolvedInfo")
      .Init<&InitInfo>({{"ibytes"}, {"loc"}, {"scope_name"}, {"conditional"}})
      .Computed<&Info::kind>("kind")
      .ReadOnly<&Info::ibytes>("ibytes")
      .ReadOnly<&Info::scope>("scope")
      .Computed<&Info::loc>("loc")
      .Computed<&Info::scope_name>("scope_name")
      .ReadOnly<&Info::conditional>("conditional")
      .ReadOnly<&Info::logical_i>("logical_i")
      .Method<&Info::Replace>("Replace", {{"ibytes"}, {"scope", Py_None}})
      .Method<&Info::ReplaceInfoBytes>("ReplaceInfoBytes", {{"ibytes"}})
      .Method<&Info::ReplaceScope>("ReplaceScope", {{"scope"}})
      .Method<&ReplaceFields>("_replace",
                              {{"ibytes", kept}, {"loc", kept}, {"scope_name", kept}, {"conditional", kept}})
      .Method<[](Info& info) { return py::MakeBytes(info.Prefix()); }>("Prefix")
      .Method<[](Info& info, PyObject* prefixes) {
        return py::CallMethod(info.ibytes.get(), py::Name<"startswith">(), prefixes);
      }>("_HasPrefix", {{"prefixes"}})
      .Method<&Info::IsDef>("IsDef")
      .Method<&Info::IsClass>("IsClass", {{"cls_name", Py_None}, {"need_exact_subscripts", false}})
      .Method<&Info::IsMethod>("IsMethod")
      .Method<&Info::IsBoundMethod>("IsBoundMethod")
      .Method<&Info::IsUnboundMethod>("IsUnboundMethod")
      .Method<&Info::IsFunction>("IsFunction")
      .Method<&Info::IsDefLineScope>("IsDefLineScope")
      .Method<&Info::IsInstance>("IsInstance", {{"include_literals", true}, {"cls_name", Py_None}})
      .Method<&Info::IsInstanceEquiv>("IsInstanceEquiv")
      .Method<&Info::IsInstanceWithName>("IsInstanceWithName", {{"cls_name"}})
      .Method<&Info::IsModule>("IsModule")
      .Method<&Info::IsLiteral>("IsLiteral", {{"cls_name", Py_None}})
      .Method<&Info::IsTypeHint>("IsTypeHint")
      .Method<&Info::IsPlainEquiv>("IsPlainEquiv")
      .Method<&Info::IsDecorator>("IsDecorator")
      .Method<&Info::IsImportInfo>("IsImportInfo")
      .Method<&Info::HasDecorator>("HasDecorator", {{"decorator_name"}})
      .Method<&Info::ClassNameMatches>("ClassNameMatches", {{"cls_name"}, {"need_exact_subscripts", false}})
      .Method<&Info::_SingleClassNameMatches>("_SingleClassNameMatches",
                                              {{"cls_name"}, {"need_exact_subscripts", false}})
      .Method<&Info::DefinedNameMatches>("DefinedNameMatches",
                                         {{"name"}, {"ignore_subscripts", false}, {"ignore_indicies", false}})
      .Method<&Info::GetImportName>("GetImportName")
      .Method<&Info::GetClassNameOfInstance>("GetClassNameOfInstance")
      .Method<&Info::GetDefinedScopeName>("GetDefinedScopeName")
      .Method<&Info::GetDefinedScope>("GetDefinedScope")
      .Method<&Info::GetClassScope>("GetClassScope")
      .Method<&Info::GetInstanceScope>("GetInstanceScope")
      .Method<&Info::GetClassAsScopedExpr>("GetClassAsScopedExpr")
      .Method<&Info::GetTypeHintBytes>("GetTypeHintBytes")
      .Method<&Info::IsClassHint>("IsClassHint")
      .Method<&Info::GetInstanceHintFromClassHint>("GetInstanceHintFromClassHint")
      .Method<&Info::GetPlainEquivBytes>("GetPlainEquivBytes")
      .Method<&Info::UnpackSetInfo>("UnpackSetInfo")
      .Method<&Info::UnpackDecoratorInfo>("UnpackDecoratorInfo")
      .Method<&Info::HasSubscripts>("HasSubscripts")
      .Method<&Info::GetFullyScopedSubscripts>("GetFullyScopedSubscripts")
      .Method<&Info::GetNamedTupleName>("GetNamedTupleName", {{"loc_cache", Py_None}})
      .Method<&Info::GetDefinitionFullyScoped>("GetDefinitionFullyScoped", {{"loc_cache", Py_None}})
      .Method<&Info::GetDisplayName>("GetDisplayName", {{"include_subscripts", true}})
      .Method<[](Info& info) {
        py::Object make =
            py::GetAttr(py::Import("pysource.namefacts").get(), py::Name<"SingleResolvedInfoWithScope">());
        return py::MakeTuple(make, py::MakeTuple(py::Object(info.ibytes), py::Object(info.scope),
                                                 py::Object(info.conditional), py::ToPython(info.logical_i)));
      }>("__reduce__")
      .Hash<&Info::Hash>()
      .Compare<&Compare>()
      .Repr<&Repr>()
      .Done();
}

void RegisterBuiltinTypeNames(py::Module& m) {
  py::Class<_CBuiltinTypeNames>(m, "_CBuiltinTypeNames")
      .Init<&_CBuiltinTypeNames::Init>()
#define TYPE(field, module, name)                                     \
  .ReadOnly<&_CBuiltinTypeNames::k##field##Class>("k" #field "Class") \
      .ReadOnly<&_CBuiltinTypeNames::k##field##Instance>("k" #field "Instance")
          BUILTIN_TYPES(TYPE)
#undef TYPE
      .Method<&ReduceToType>("__reduce__")
      .Done();
}

}  // namespace

py::Object ReduceToType(PyObject* self) {
  return py::MakeTuple(py::Object::Share(reinterpret_cast<PyObject*>(Py_TYPE(self))), py::MakeTuple());
}

void RegisterResolvedInfos(py::Module& m) {
  RegisterInfo(m);
  py::Class<CKindFilter>(m, "CKindFilter")
      .Init<&CKindFilter::Init>()
      .Method<&CKindFilter::KindMatches>("KindMatches", {{"kind"}})
      .ReadOnly<&CKindFilter::fValidKinds>("fValidKinds")
      .ReadOnly<&CKindFilter::fIncludesPlainEquiv>("fIncludesPlainEquiv")
      .Method<[](CKindFilter& filter) {
        return py::MakeTuple(py::Object::Share(reinterpret_cast<PyObject*>(py::type<CKindFilter>)), filter.fValidKinds);
      }>("__reduce__")
      .Done();
  RegisterBuiltinTypeNames(m);

  m.Function<[](py::Bytes ibytes, PyObject* loc, PyObject* scope_name, py::Bytes conditional, Py_ssize_t logical_i) {
    return SingleResolvedInfo(ibytes, loc, scope_name, conditional, logical_i);
  }>("SingleResolvedInfo", {{"ibytes"}, {"loc"}, {"scope_name"}, {"conditional"}, {"logical_i", kUnknownLogicalIndex}});
  m.Function<[](py::Bytes ibytes, PyObject* scope, py::Bytes conditional, Py_ssize_t logical_i) {
    return SingleResolvedInfoWithScope(ibytes, py::Convert<CScope*>::From(scope, nullptr), conditional, logical_i);
  }>("SingleResolvedInfoWithScope",
     {{"ibytes"}, {"scope"}, {"conditional", Py_None}, {"logical_i", kUnknownLogicalIndex}});
  m.Function<&CreateSingleResolvedForModule>("CreateSingleResolvedForModule", {{"loc"}});
  m.Function<&CreateSingleResolvedForClass>("CreateSingleResolvedForClass", {{"arg0"}, {"arg1", Py_None}});
  m.Function<&CreateSingleResolvedForInstance>("CreateSingleResolvedForInstance", {{"arg0"}, {"arg1", Py_None}});

  m.Function<[](py::Str subscripts, PyObject* loc, PyObject* scope, PyObject*) {
    return _GetDisplaySubscripts(subscripts, loc, scope);
  }>("_GetDisplaySubscripts", {{"subscripts"}, {"loc"}, {"scope"}, {"loc_cache", Py_None}});
  m.Function<&_GetNamedTupleDisplayName>("_GetNamedTupleDisplayName", {{"single"}, {"loc_cache"}});
}
