// Resolved infos, kind filters and builtin names as Python sees them.
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/records/namefacts/scope_cache.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

using Info = CSingleResolvedInfo;

// Stands for an argument that wasn't given, since None is a value.
const py::Object& NoReplacement() {
  // Made once and told apart by identity, so the default arguments in RegisterInfo and the test in
  // ReplaceFields must share this one object.
  static py::Variable marker;
  if (!marker) marker = py::Object::Take(PyObject_CallNoArgs(reinterpret_cast<PyObject*>(&PyBaseObject_Type)));
  return marker;
}

// One that Python made by __new__ alone has no scope.
Location LocOf(Info& info) { return info.scope ? info.loc() : Location(); }
// Asking the answer itself would raise when the scope is missing; this and LocOf give an empty
// value instead, which lets Repr and _replace read such an instance.
ScopeName ScopeNameOf(Info& info) { return info.scope ? info.scope_name() : ScopeName(); }
// The fields that make up the value, in the order in which Hash mixes them. The logical line is
// not among them.
py::Object AsTuple(Info& info) { return py::ToPython(std::tuple(info.ibytes, info.scope, info.conditional)); }

void InitInfo(Info& info, InfoBytes ibytes, PyObject* loc, PyObject* scope_name, InfoBytes conditional) {
  // Calling the class from Python ends here when assertions are on. Otherwise the next line
  // overwrites the whole instance, including its cached scope and logical line.
  py::Assert(false);  // answers are made by the functions below, which skip this
  info = Info(ibytes, CachedScope(loc, scope_name), conditional);
}

Answer ReplaceFields(Info& info, PyObject* ibytes, PyObject* loc, PyObject* scope_name, PyObject* conditional) {
  auto choose = [](PyObject* given, const py::Object& present) {
    // A given None is passed on as a value, so conditional=None removes the condition while
    // leaving the argument out keeps it. Replace differs: there an empty argument means the
    // present field.
    return given == NoReplacement().get() ? present.OrNone() : given;
  };
  auto record = py::As<InfoBytes>(choose(ibytes, info.ibytes));
  // Location and name are chosen apart and then joined, so a new location alone keeps the scope
  // name. The pointers from choose are borrowed; the temporaries behind them live until this
  // statement ends, so the calls should stay in one expression.
  auto scope = CachedScope(choose(loc, LocOf(info)), choose(scope_name, ScopeNameOf(info)));
  return SingleResolvedInfoWithScope(record, scope, py::As<InfoBytes>(choose(conditional, info.conditional)));
}

// Python gives a class name as a str or a tuple of them.
bool ClassMatches(Info& info, PyObject* cls_name, bool need_exact_subscripts = false) {
  // A tuple inside the tuple isn't a str and raises, whereas DefinedNameMatches descends into it.
  // The message shows the whole argument, not just the wrong item. None isn't accepted as a name
  // here, so callers that allow it test for it first.
  return AnyName(cls_name, [&](PyObject* name) {
    if (!PyUnicode_Check(name))
      py::Raise(PyExc_TypeError, "The cls_name arg must be a str or tuple[str]: cls_name=%R", cls_name);
    return info.ClassNameMatches(py::ViewStr(name), need_exact_subscripts);
  });
}
bool IsInstance(Info& info, bool include_literals, PyObject* cls_name) {
  // The kind is tested first, so for an answer of another kind a cls_name of the wrong type gives
  // false and doesn't raise.
  return info.IsInstance(include_literals) && (cls_name == Py_None || ClassMatches(info, cls_name));
}

bool DefinedNameMatches(Info& info, PyObject* names, bool ignore_subscripts, bool ignore_indicies) {
  // Tuples may be nested, and each level calls this function again; this guards the depth.
  py::Recursion deeper;
  return AnyName(names, [&](PyObject* name) {
    if (PyTuple_Check(name)) return DefinedNameMatches(info, name, ignore_subscripts, ignore_indicies);
    // With neither flag the names are compared as Python objects, so None matches an answer that
    // defines no scope.
    if (!ignore_subscripts && !ignore_indicies) return py::Equal(info.GetDefinedScopeName().OrNone(), name);
    // Once a flag is set, an answer that defines no name matches nothing, and the given name isn't
    // even converted.
    return info.GetDefinedScopeName() &&
           info.DefinedNameMatches(py::As<AnyText>(name), ignore_subscripts, ignore_indicies);
  });
}

// F must return a view into the record. Equal size then means that the piece is the whole record,
// and the existing bytes object is shared instead of copied: a plain record "foo" comes back as
// itself, while one with a prefix gives new, shorter bytes. ClassName wouldn't fit, since for an
// instance it views the scope's name.
template <auto F>
InfoBytes PieceAsBytes(Info& info) {
  TextPiece piece = (info.*F)();
  return !piece.IsNone() && piece.size() == info.ibytes.size() ? info.ibytes : piece.ToBytes();
}

// Of a class's scope, or of its location and scope name.
Answer ForClass(PyObject* arg0, PyObject* arg1) {
  // The type of the first argument decides. Given a scope, the second argument is ignored;
  // otherwise both are needed, and the version for names derives the parent scope from them.
  if (CScope* cls = py::NativeOrNull<CScope>(arg0)) return CreateSingleResolvedForClass(py::Ref<CScope>(cls));
  return CreateSingleResolvedForClass(py::As<Location>(arg0), py::As<AnyText>(arg1));
}
Answer ForInstance(PyObject* arg0, PyObject* arg1) {
  CScope* cls = py::NativeOrNull<CScope>(arg0);
  // No parent is looked up here, unlike for a class, because an instance answer lies in the scope
  // of the class itself.
  return CreateSingleResolvedForInstance(cls ? py::Ref<CScope>(cls) : CachedScope(arg0, arg1));
}

std::pair<Term, std::optional<char>> NamedTupleDisplayName(Info& single, PyObject* loc_cache) {
  // NamedTupleName relies on the answer being of the typing module, so that is settled before it
  // is called. The given cache is asked through its Python method.
  py::Object is_typing = py::CallMethod(loc_cache, py::Name<"IsTypingLoc">(), LocOf(single));
  bool may_be_one = single.IsTypeHint() || single.IsClass() || single.IsInstance();
  if (!py::IsTrue(is_typing.get()) || !may_be_one) return {};
  // Type hints are reported with the kind of an instance, as are literals; a class alone keeps its
  // own.
  return {single.NamedTupleName(), single.IsClass() ? kClassKind : kInstanceKind};
}

py::Object Compare(Info& info, PyObject* other, int operation) {
  // An object of another type is unequal and not less, and these are final results: Python doesn't
  // go on to ask the other operand.
  Info* other_info = py::NativeOrNull<Info>(other);
  switch (operation) {
    case Py_EQ:
      return py::ToPython(other_info && info == *other_info);
    case Py_NE:
      return py::ToPython(!other_info || !(info == *other_info));
    case Py_LT:
      if (!other_info) return py::ToPython(false);
      // The record decides first here, while the C++ SortsBefore begins with the scope. Sorting
      // the same answers in Python and in C++ can therefore give different orders.
      if (info.Text() != other_info->Text()) return py::ToPython(info.Text() < other_info->Text());
      // The records are equal at this point, so the tuples are decided by scope and then by
      // condition.
      return py::Object::Take(PyObject_RichCompare(AsTuple(info).get(), AsTuple(*other_info).get(), Py_LT));
  }
  // Python answers a > b by trying b < a, which works. For <= and >= the mirrored operator lands
  // here too, so they raise a TypeError between two answers.
  return py::Object::Share(Py_NotImplemented);
}

py::Object Repr(Info& info) {
  // Absent fields are shown as None. The logical line is left out, so two answers that print alike
  // may still differ in it.
  return py::Object::Take(PyUnicode_FromFormat("CSingleResolvedInfo(%R, %R, %R, %R)", info.ibytes.OrNone(),
                                               LocOf(info).OrNone(), ScopeNameOf(info).OrNone(),
                                               info.conditional.OrNone()));
}

void RegisterInfo(py::Module& m) {
  PyObject* kept = NoReplacement().get();
  py::Class<Info>(m, "CSingleResolvedInfo")
      .Init<&InitInfo>({{"ibytes"}, {"loc"}, {"scope_name"}, {"conditional"}})
      .Computed<&Info::kind>("kind")
      .ReadOnly<&Info::ibytes>("ibytes")
      .ReadOnly<&Info::scope>("scope")
      .Computed<&LocOf>("loc")
      .Computed<&ScopeNameOf>("scope_name")
      .ReadOnly<&Info::conditional>("conditional")
      .ReadOnly<&Info::logical_i>("logical_i")
      .Method<&Info::Replace>("Replace", {{"ibytes"}, {"scope", Py_None}})
      .Method<&Info::ReplaceInfoBytes>("ReplaceInfoBytes", {{"ibytes"}})
      .Method<&Info::ReplaceScope>("ReplaceScope", {{"scope"}})
      .Method<&ReplaceFields>("_replace",
                              {{"ibytes", kept}, {"loc", kept}, {"scope_name", kept}, {"conditional", kept}})
      .Method<[](Info& info) { return py::MakeBytes(info.Prefix()); }>("Prefix")
      .Method<[](Info& info, PyObject* prefixes) { return py::Ask<"startswith">(info.ibytes, prefixes); }>(
          "_HasPrefix", {{"prefixes"}})
      .Method<&Info::IsDef>("IsDef")
      .Method<[](Info& info, PyObject* cls_name, bool exact) {
        // The name is looked at only for a class, so other kinds give false whatever is passed.
        return info.IsClass() && (cls_name == Py_None || ClassMatches(info, cls_name, exact));
      }>("IsClass", {{"cls_name", Py_None}, {"need_exact_subscripts", false}})
      .Method<&Info::IsMethod>("IsMethod")
      .Method<&Info::IsBoundMethod>("IsBoundMethod")
      .Method<&Info::IsUnboundMethod>("IsUnboundMethod")
      .Method<&Info::IsFunction>("IsFunction")
      .Method<&Info::IsDefLineScope>("IsDefLineScope")
      .Method<&IsInstance>("IsInstance", {{"include_literals", true}, {"cls_name", Py_None}})
      .Method<&Info::IsInstanceEquiv>("IsInstanceEquiv")
      .Method<[](Info& info, PyObject* cls_name) { return IsInstance(info, true, cls_name); }>("IsInstanceWithName",
                                                                                               {{"cls_name"}})
      .Method<&Info::IsModule>("IsModule")
      .Method<[](Info& info, PyObject* cls_name) { return info.IsLiteral() && IsInstance(info, true, cls_name); }>(
          "IsLiteral", {{"cls_name", Py_None}})
      .Method<&Info::IsTypeHint>("IsTypeHint")
      .Method<&Info::IsPlainEquiv>("IsPlainEquiv")
      .Method<&Info::IsDecorator>("IsDecorator")
      .Method<&Info::IsImportInfo>("IsImportInfo")
      .Method<[](Info& info, PyObject* name) {
        // The view made from the name is used within this one statement, while the converted text
        // is still alive.
        return info.IsDef() && info.HasDecorator(py::As<Record>(AsUtf8(name)));
      }>("HasDecorator", {{"decorator_name"}})
      .Method<&ClassMatches>("ClassNameMatches", {{"cls_name"}, {"need_exact_subscripts", false}})
      .Method<[](Info& info, String cls_name, bool exact) {
        // Without a class name of its own the answer is false before cls_name is converted.
        return !info.ClassName().IsNone() && info.ClassNameMatches(py::As<AnyText>(cls_name), exact);
      }>("_SingleClassNameMatches", {{"cls_name"}, {"need_exact_subscripts", false}})
      .Method<&DefinedNameMatches>("DefinedNameMatches",
                                   {{"name"}, {"ignore_subscripts", false}, {"ignore_indicies", false}})
      .Method<&Info::GetImportName>("GetImportName")
      .Method<&Info::GetClassNameOfInstance>("GetClassNameOfInstance")
      .Method<&Info::GetDefinedScopeName>("GetDefinedScopeName")
      .Method<&Info::GetDefinedScope>("GetDefinedScope")
      .Method<&Info::GetClassScope>("GetClassScope")
      .Method<&Info::GetInstanceScope>("GetInstanceScope")
      .Method<&Info::GetClassAsScopedExpr>("GetClassAsScopedExpr")
      .Method<&PieceAsBytes<&Info::GetTypeHintBytes>>("GetTypeHintBytes")
      .Method<&Info::IsClassHint>("IsClassHint")
      .Method<&PieceAsBytes<&Info::GetInstanceHintFromClassHint>>("GetInstanceHintFromClassHint")
      .Method<&PieceAsBytes<&Info::GetPlainEquivBytes>>("GetPlainEquivBytes")
      .Method<&Info::UnpackSetInfo>("UnpackSetInfo")
      .Method<[](Info& info) {
        auto [index, code] = info.UnpackDecoratorInfo();
        // The code is a view into the record, so it is copied into bytes of its own before it
        // leaves for Python.
        return std::pair(index, code.ToBytes());
      }>("UnpackDecoratorInfo")
      .Method<&Info::HasSubscripts>("HasSubscripts")
      .Method<[](Info& info) {
        Terms terms = info.GetFullyScopedSubscripts();
        // No subscripts gives an empty object, not an empty sequence; callers must not expect
        // something to iterate over.
        return terms.empty() ? py::Object() : py::ToPython(terms);
      }>("GetFullyScopedSubscripts")
      .Method<&Info::GetNamedTupleName>("GetNamedTupleName", {{"loc_cache", Py_None}})
      .Method<&Info::GetDefinitionFullyScoped>("GetDefinitionFullyScoped", {{"loc_cache", Py_None}})
      .Method<&Info::GetDisplayName>("GetDisplayName", {{"include_subscripts", true}})
      .Method<[](Info& info) {
        // Pickling names the factory, since calling the class would run into the assertion in
        // InitInfo. The constructor's checks thus run again on loading. The logical line travels
        // along, though it plays no part in equality; the cached scope doesn't and is found again
        // when asked for.
        py::Object make = py::Attr<"SingleResolvedInfoWithScope">(py::Import("pysource.namefacts"));
        return py::MakeTuple(make, py::MakeTuple(py::Object(info.ibytes), py::Object(info.scope),
                                                 py::Object(info.conditional), py::ToPython(info.logical_i)));
      }>("__reduce__")
      .Hash<&Info::Hash>()
      .Compare<&Compare>()
      .Repr<&Repr>()
      .Done();
}

void RegisterBuiltinTypeNames(py::Module& m) {
  // The list in the header drives this: its entry Str becomes the two attributes kStrClass and
  // kStrInstance. A new entry there appears in Python without a change here.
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
  // Loading calls the type without arguments, so this suits types whose Init takes none and sets
  // up everything. No state is saved.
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
        // The prefixes become the arguments of the call that loads it, and Init accepts them in
        // that form. The table behind KindMatches isn't saved, so it has to come from Init.
        return py::MakeTuple(py::Object::Share(reinterpret_cast<PyObject*>(py::type<CKindFilter>)), filter.fValidKinds);
      }>("__reduce__")
      .Done();
  RegisterBuiltinTypeNames(m);

  // Takes location and scope name and gets their scope from the cache. The condition has no
  // default here, while the version for a ready scope lets it be left out.
  m.Exported<[](InfoBytes ibytes, PyObject* loc, PyObject* scope_name, InfoBytes conditional, Py_ssize_t logical_i) {
    return py::New<Info>(std::move(ibytes), CachedScope(loc, scope_name), std::move(conditional), logical_i);
  }>("SingleResolvedInfo", {{"ibytes"}, {"loc"}, {"scope_name"}, {"conditional"}, {"logical_i", kUnknownLogicalIndex}});
  m.Exported<[](InfoBytes ibytes, PyObject* scope, InfoBytes conditional, Py_ssize_t logical_i) {
    // Creates the object directly, so InitInfo and its assertion don't run, but the C++
    // constructor still checks record and scope.
    return py::New<Info>(std::move(ibytes), py::As<py::Ref<CScope>>(scope), std::move(conditional), logical_i);
  }>("SingleResolvedInfoWithScope",
     {{"ibytes"}, {"scope"}, {"conditional", Py_None}, {"logical_i", kUnknownLogicalIndex}});
  m.Exported<&CreateSingleResolvedForModule>("CreateSingleResolvedForModule", {{"loc"}});
  // The arguments have neutral names because the first is either a scope or a location. The second
  // may be left out when a scope is given.
  m.Exported<&ForClass>("CreateSingleResolvedForClass", {{"arg0"}, {"arg1", Py_None}});
  m.Exported<&ForInstance>("CreateSingleResolvedForInstance", {{"arg0"}, {"arg1", Py_None}});

  m.Function<[](StrOnly<"len"> subscripts, Location loc, OptionalText scope, PyObject*) {
    return _GetDisplaySubscripts(subscripts, loc, scope);
  }>("_GetDisplaySubscripts", {{"subscripts"}, {"loc"}, {"scope"}, {"loc_cache", Py_None}});
  m.Function<&NamedTupleDisplayName>("_GetNamedTupleDisplayName", {{"single"}, {"loc_cache"}});
}
