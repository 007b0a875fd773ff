// Records of functions and classes.
//
//     :df|0|([T],a, b=1)->int @one @two
//     :cC|0|([T],Base) @one
//
// Declared type parameters are the first item in the parentheses.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"
#include "pysource/text/octetstream/octetstream.hpp"
#include "pysource/text/uncollected.hpp"

namespace {

// A single character can't serve as both ends, hence the size test.
bool IsSurrounded(std::string_view text, char opening, char closing) {
  return text.size() > 1 && text.front() == opening && text.back() == closing;
}

// Checks only while assertions are on. A name passes when EnsureScopeNameIndicies gives it back
// unchanged.
void CheckIndices(const char* complaint, std::string_view scope_name) {
  if (py::gAssertions && EnsureScopeNameIndicies(scope_name) != scope_name)
    py::Raise(PyExc_AssertionError, "%s scope name missing indices: %R", complaint, String(scope_name).get());
}

// The space before each "@" belongs to the format: HasDecorator and FindDecorator search for the
// pair, and the splitters drop one character before the "@".
void WriteDecorators(CWritableOctetStream& out, std::span<const std::string_view> names) {
  for (std::string_view name : names) out.Write(" @"), out.Write(name);
}

py::ListOf<String> DecoratorList(std::string_view decorators) {
  return LeaveToReferenceCount(py::ListOf<String>(py::ToPython(SplitDecorators(decorators))));
}

// Declared type parameters and what follows them, from "([T],rest".
struct Parenthesized {
  std::string_view type_params;  // with their brackets; empty when there are none
  std::string_view rest;         // what follows the "]"
};
// "([T],a)" gives "[T]" and ",a)". The search starts behind the "[", so it finds the bracket that
// closes it. When there is none, -1 + 1 makes end 0 and both parts stay empty. The parts are views
// into text, which has to outlive them.
Parenthesized SplitTypeParams(std::string_view text) {
  if (text.size() < 2 || text[1] != '[') return {};
  Py_ssize_t end = FindNonNested(text, "]", 2) + 1;
  return end ? Parenthesized{text.substr(1, end - 1), text.substr(end)} : Parenthesized{};
}

// Without the indices and subscripts that the record's scope name has.
bool IsConstructor(std::string_view scope_name) {
  std::string_view leaf = LeafOfScopeName(scope_name);
  // Turns a leaf such as "__init__|0" into "__init__" before the comparison.
  leaf = leaf.substr(0, leaf.find_first_of("|["));
  return leaf == "__init__" || leaf == "__new__";
}

// Adjacent literals count as well, since Python joins them. Text without a token is no literal.
bool IsOnlyStringLiterals(std::string_view text) {
  CStringTokenizer token(text);
  if (token.fDone) return false;
  for (; !token.fDone; token.Next())
    if (token.fTokenID != kTokenId_STRING) return false;
  return true;
}

}  // namespace

// ---- functions

InfoBytes BuildDefInfoStr(std::string_view prefix, std::string_view scope_name, TextPiece decl_type_params,
                          std::string_view decl_args, TextPiece return_hint,
                          std::span<const std::string_view> decorator_names) {
  py::Assert(prefix == kMethodPrefix || prefix == kUnboundMethodPrefix || prefix == kFunctionPrefix);
  py::Assert(decl_type_params.IsNone() || IsSurrounded(decl_type_params, '[', ']'));
  py::Assert(IsSurrounded(decl_args, '(', ')'));
  CheckIndices("def", scope_name);
  CWritableOctetStream out;
  out.Write(prefix);
  out.Write(scope_name);
  if (!decl_type_params.IsNone()) {
    out.Write("("), out.Write(decl_type_params), out.Write(",");
    // The opening parenthesis is already written, so the one of the arguments goes. "[T]" with
    // "(a, b)" becomes "([T],a, b)", and with "()" it becomes "([T],)". UnpackDefInfoStr looks for
    // this comma to tell type parameters from an ordinary signature.
    decl_args.remove_prefix(std::min<size_t>(decl_args.size(), 1));
  }
  out.Write(decl_args);
  if (!return_hint.IsNone()) out.Write("->"), out.Write(return_hint);
  WriteDecorators(out, decorator_names);
  return InfoBytes(out.View());
}

DefRecord SplitDefRecord(std::string_view record) {
  std::string_view text = AfterPrefix(record);
  // The scope name may begin with the symbol of the typing module, which looks like a signature.
  Py_ssize_t open = FindNonNested(text, "(", text.starts_with("()") ? 2 : 0);
  Py_ssize_t close = open < 0 ? -1 : FindNonNested(text, ")", open + 1);
  if (py::gAssertions && (open <= 0 || close < 0))
    py::Raise(PyExc_AssertionError, "No signature in: %R", py::MakeBytes(record).get());
  // With assertions off, a record without a signature is still split: the whole text is the name
  // and "()" stands in for the arguments.
  if (open <= 0) return {text, "()", ""};
  if (close < 0) return {text.substr(0, open), "()", ""};
  // The search starts behind the arguments, so an "@" within them isn't taken for a decorator.
  Py_ssize_t at = FindNonNested(text, "@", close + 1);
  if (at < 0) return {text.substr(0, open), text.substr(open), ""};
  // In "f(a)->int @one" open is 1 and at is 10, so the signature is the 8 characters "(a)->int",
  // without the space. The decorators keep their leading "@", which SplitDecorators expects.
  return {text.substr(0, open), text.substr(open, at - 1 - open), text.substr(at)};
}

py::Ref<CDefInfo> UnpackDefInfoStr(std::string_view record, bool parse_args, bool from_typeshed_pyi, bool is_builtins) {
  py::Assert(IsDefKind(KindOf(record)));
  auto [scope_name, signature, decorators] = SplitDefRecord(record);

  auto def = LeaveToReferenceCount(py::New<CDefInfo>());
  def->prefix = py::MakeBytes(record.substr(0, kPrefixLen));
  def->scope_name = ScopeName(scope_name);
  def->signature = String(signature);
  def->decorators = decorators.empty() ? py::MakeTuple() : DecoratorList(decorators);
  // Without parse_args the type parameters, arguments and return hint are left unset, though the
  // signature text is there.
  if (!parse_args || signature.size() < 2) return def;

  bool all_pos_only = is_builtins && IsConstructor(scope_name);
  ArgTextInfos args;
  // A signature with type parameters is parsed without them: "([T],a, b=1)->int" is handed on as
  // "(a, b=1)->int".
  if (auto [type_params, rest] = SplitTypeParams(signature); rest.starts_with(',')) {
    def->decl_type_params = PackedOps()._UnpackDeclTypeParams(type_params);
    args = _TextArgInfoListForSignature(Utf8Concat({"(", rest.substr(1)}), from_typeshed_pyi, all_pos_only);
  } else args = _TextArgInfoListForSignature(signature, from_typeshed_pyi, all_pos_only);
  if (args)
    def->arg_info_list =
        py::TupleOf<py::Ref<CArgTextInfo>>(LeaveToReferenceCount(py::Object::Take(PyList_AsTuple(args.get()))));
  // Nested arrows don't count, so one within the brackets of an argument isn't mistaken for the
  // return hint.
  Py_ssize_t arrow = FindNonNested(signature, "->");
  if (arrow >= 0) def->return_hint = _TypeHintStrFromDefBytes(signature.substr(arrow + 2));
  return def;
}

ArgTextInfos _TextArgInfoListForSignature(SizedRecord signature, bool from_pyi_file, bool all_pos_only_args) {
  Py_ssize_t close = FindNonNested(signature, ")", std::min<Py_ssize_t>(signature.size(), 1));
  // Covers both a missing ")" (-1) and the empty "()" (1).
  if (close <= 1) return ArgTextInfos::New();
  String args(signature.substr(0, close + 1));
  // The end is counted in characters of the Python string. close counts bytes of UTF-8 and would
  // be too large after a non-ASCII name.
  return ParseDefArgs(args, 0, PyUnicode_GET_LENGTH(args.get()), from_pyi_file, all_pos_only_args);
}

String _TypeHintStrFromDefBytes(std::string_view text) {
  String hint(StripStr(text));
  // A hint that is quoted as a whole loses its quotes, so "'int'" becomes "int". In "list['A']"
  // the string is only a part and the text stays as it is.
  if (IsOnlyStringLiterals(text)) {
    try {
      py::Object value = ConstantValue(hint);
      // A bytes literal, for one, has a value that is no str, and so there is no hint.
      if (!value || !PyUnicode_Check(value.get())) return {};
      hint = String(StripStr(String(value)));
    } catch (const py::Error& error) {  // a literal that Python refuses stays as it is written
      // KeyboardInterrupt and its like don't derive from Exception and go on to the caller.
      if (!error.Is(PyExc_Exception)) throw;
    }
  }
  // Blank text gives the null String, so callers see no hint instead of an empty one.
  return hint.empty() ? String() : hint;
}

// ---- classes

InfoBytes _CPackedOps::PackClassInfo(std::string_view scope_name, TextPiece type_params, TextPiece bases,
                                     std::span<const std::string_view> decorators) const {
  py::Assert(bases.IsNone() || IsSurrounded(bases, '(', ')'));
  py::Assert(type_params.empty() || IsSurrounded(type_params, '[', ']'));
  CheckIndices("class", scope_name);

  CWritableOctetStream out;
  out.Write(kClassPrefix);
  out.Write(scope_name);
  // Without type parameters the bases are written as they came, and None leaves the record without
  // parentheses.
  if (type_params.empty()) out.Write(bases.IsNone() ? "" : std::string_view(bases));
  else {
    out.Write("("), out.Write(type_params);
    // "[T]" with "(Base)" becomes "([T],Base)". With "()" or no bases it is "([T])", without a
    // comma, unlike in a function's record.
    if (bases.size() > 2) out.Write(","), out.Write(bases.substr(1, bases.size() - 2));
    out.Write(")");
  }
  WriteDecorators(out, decorators);
  return InfoBytes(out.View());
}

ClassRecord SplitClassRecord(std::string_view record) {
  std::string_view text = AfterPrefix(record), decorators;
  // Decorators are cut off first, along with the space before them, because the test for bases
  // looks at the end of what is left.
  if (Py_ssize_t at = FindNonNested(text, "@"); at >= 0) {
    decorators = text.substr(at);
    text = text.substr(0, std::max<Py_ssize_t>(at - 1, 0));
  }
  // Bases count only when the text ends with their parenthesis. A bare name such as "().Any" thus
  // keeps its leading "()".
  Py_ssize_t open = text.ends_with(')') ? FindNonNested(text, "(") : -1;
  if (open < 0) return {text, "", decorators};
  return {text.substr(0, open), text.substr(open), decorators};
}

py::Ref<CUnpackedClassInfo> _CPackedOps::UnpackClassInfo(Record ibytes) const {
  py::Assert(ibytes.starts_with(kClassPrefix));
  auto [scope_name, bases, decorators] = SplitClassRecord(ibytes);
  auto info = py::New<CUnpackedClassInfo>();
  info->scope_name = ScopeName(scope_name);
  if (!decorators.empty()) info->decorators = DecoratorList(decorators);
  if (auto [type_params, rest] = SplitTypeParams(bases); !rest.empty()) {
    info->decl_type_params = _UnpackDeclTypeParams(type_params);
    // "([T],Base)" leaves ",Base)" and gives "(Base)", while "([T])" leaves ")" and gives "()".
    // Whether the class was packed with "()" or without bases can't be told any more.
    info->bases_text = rest[0] == ')' ? String("()") : StrConcat({"(", rest.substr(1)});  // behind the comma
  } else info->bases_text = String(bases);
  return info;
}

bool CUnpackedClassInfo::operator==(const CUnpackedClassInfo& other) const {
  // A field that was left unset is compared as None.
  auto equal = [](const py::Object& a, const py::Object& b) { return py::Equal(a.OrNone(), b.OrNone()); };
  return equal(scope_name, other.scope_name) && equal(decl_type_params, other.decl_type_params) &&
         equal(bases_text, other.bases_text) && equal(decorators, other.decorators);
}

// None for a record that is neither a class nor a function.
TextPiece ScopeNameDefinedByInfo(Record ibytes) {
  char kind = KindOf(ibytes);
  if (kind == kClassKind) return SplitClassRecord(ibytes).scope_name;
  if (IsDefKind(kind)) return SplitDefRecord(ibytes).scope_name;
  return {};
}

// ---- decorators of both

TextPieces SplitDecorators(std::string_view decorators) {
  TextPieces names;
  // Each round begins at an "@". From "@one @two" the first takes "one", leaving out the space
  // before the next "@", and goes on with "@two".
  while (!decorators.empty()) {
    decorators.remove_prefix(1);
    Py_ssize_t next = FindNonNested(decorators, "@");
    names.push_back(decorators.substr(0, next < 0 ? decorators.size() : std::max<Py_ssize_t>(next - 1, 0)));
    decorators = next < 0 ? "" : decorators.substr(next);
  }
  return names;
}

bool _CPackedOps::HasDecorator(SizedRecord ibytes) const { return ibytes.find(" @") != ibytes.npos; }

Py_ssize_t _CPackedOps::DecoratorNameEnd(SizedRecord ibytes, Py_ssize_t start) const {
  // When no end mark follows, the search gives npos, the largest size_t, and min makes that the
  // end of the record.
  return std::min(ibytes.find_first_of(" ;", start), ibytes.size());
}

namespace {
// Calls found(name) for each decorator until it answers true.
bool FindDecorator(std::string_view record, auto found) {
  for (size_t at = 0; (at = record.find(" @", at)) != record.npos;) {
    size_t start = at + 2;
    // at stops on the space, not behind it, because that space may begin the next " @". In "C @one
    // @two" the first name is 3 to 6, and the next search succeeds at 6.
    at = PackedOps().DecoratorNameEnd(record, start);
    if (found(record.substr(start, at - start))) return true;
  }
  return false;
}
}  // namespace

bool _CPackedOps::HasDecoratorNamed(SizedRecord ibytes, StrArgument name) const {
  // The whole decorator has to match: "one" doesn't find "one.two".
  return FindDecorator(ibytes, [&](std::string_view decorator) { return decorator == name; });
}

TextPieces _CPackedOps::DecoratorNames(SizedRecord ibytes) const {
  TextPieces names;
  FindDecorator(ibytes, [&](std::string_view decorator) {
    names.push_back(decorator);
    // Never satisfied, so that the search passes through all decorators.
    return false;
  });
  return names;
}
