/*
 * Registers text functions, and a class for places in source text, with a Python module through
 * Start, which PY_MODULE receives at the end. Where a native function takes a bare pointer, Python
 * passes a buffer instead, and a lambda or TestAt sends its positions through Checked before the
 * native code reads a byte. ShowInlineTextFunctions works the other way round: it takes finished
 * functions out of the imported module and adds them to another one, so the names it lists must be
 * among those that Start registers.
 */
#include "pysource/text/textkit/textkit.hpp"

// Native callers answer for their positions. What Python gives must lie within the object.
static const char* Checked(py::Buffer text, Py_ssize_t pos, Py_ssize_t end) {
  // The order of pos and end isn't tested. With 5 bytes, (2, 5) passes and (2, 6) raises, but (7,
  // 3) passes too, so whoever gets the pointer must read nothing once pos >= end.
  if (pos < 0 || end > text.size) py::Raise(PyExc_ValueError, "position outside the text");
  return text.data;
}

// Test is a template argument, so each test becomes a plain function with the same three
// parameters. At pos >= end_pos the tests see character 0, which is why Checked may let such a
// pair through.
template <auto Test>  // a test of the character at a position
static bool TestAt(py::Buffer utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  return Test(Checked(utf8_ptr, pos, end_pos), pos, end_pos);
}

void ShowInlineTextFunctions(py::Module& module) {
  // The import comes first because the loop copies function objects from that module; nothing is
  // bound anew, so both modules show the same objects.
  py::Object textkit = py::Import("pysource.textkit");
  for (const char* name :
       {"OrdAt", "Utf8Concat2", "Utf8Concat3", "Utf8Concat4", "GetUtf8Ptr", "AdjustUtf8Pos", "Ucs4CharAtUtf8Pos",
        "IsSpaceAtUtf8Pos", "IsDigitAtUtf8Pos", "IsAlnumAtUtf8Pos", "IsIdentifierChar", "IsIdentifierCharAtUtf8Pos",
        "PtrFindByte", "BytesFindByte", "AdjustPosArg"})
    module.Add(name, py::GetAttr(textkit.get(), py::ToPython(name).get()));
}

static void Start(py::Module& m) {
  // The default end is cut down to the length by AdjustPosArg: for 5 characters
  // min(PY_SSIZE_T_MAX, 5) gives 5, the whole text.
  const py::Args slice = {{"s"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}};
  const py::Args pointer_slice = {{"c_ptr"}, {"start"}, {"end"}};
  const py::Args position = {{"utf8_ptr"}, {"pos"}, {"end_pos"}};

  m.Exported<&Utf8Concat5>("Utf8Concat5", {{"s0"}, {"s1"}, {"s2"}, {"s3"}, {"s4"}});
  m.Entry<&Intern>("Intern");
  m.Exported<&AsStr>("AsStr", slice);
  m.Exported<&AsUnicode>("AsUnicode", slice);
  m.Exported<&AsUtf8>("AsUtf8", slice);
  m.Exported<&BytesForInteger>("BytesForInteger", {{"i"}});
  m.Entry<&AsStrFromPtr>("AsStrFromPtr");
  m.Entry<&AsUtf8FromPtr>("AsUtf8FromPtr");
  m.Entry<&_NonInlineUcs4CharAtUtf8Pos>("_NonInlineUcs4CharAtUtf8Pos");
  m.Exported<&CharOffsetForUtf8Offset>("CharOffsetForUtf8Offset", {{"s"}, {"offset"}});
  m.Exported<&CharLen>("CharLen", slice);
  m.Exported<&IntegerForBytes>("IntegerForBytes", {{"b"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}});
  m.Exported<&Utf8Len>("Utf8Len", slice);
  m.Entry<&_CountCharsInUtf8Ptr>("_CountCharsInUtf8Ptr");
  m.Exported<&BytesSliceEqualsStr, -2>("BytesSliceEqualsStr", {{"b"}, {"start"}, {"end"}, {"s"}});
  m.Exported<&IsSequenceOfStrings>("IsSequenceOfStrings", {{"o"}});
  m.Exported<&IsUtf8LeadByte>("IsUtf8LeadByte", {{"b"}});
  m.Exported<&TextPosInfo>("TextPosInfo", {{"lineno", 0}, {"char_col", 0}, {"utf8_col", 0}});

  // Python can read the three fields but not set them. Pickled names them in the order of the
  // constructor's parameters; a new field has to be added here too, or a pickled copy would lose
  // it.
  py::Class<_CTextPosInfo>(m, "_CTextPosInfo")
      .Method<&_CTextPosInfo::Advance>("Advance", {{"text"}})
      .Method<&_CTextPosInfo::Copy>("Copy")
      .ReadOnly<&_CTextPosInfo::lineno>("lineno")
      .ReadOnly<&_CTextPosInfo::char_col>("char_col")
      .ReadOnly<&_CTextPosInfo::utf8_col>("utf8_col")
      .Repr<&_CTextPosInfo::Repr>()
      .Pickled<&_CTextPosInfo::lineno, &_CTextPosInfo::char_col, &_CTextPosInfo::utf8_col>()
      .Done();

  m.Function<[](py::Str s) { return Intern(s); }>("Intern", {{"s"}});
  m.Function<[](py::Buffer c_ptr, Py_ssize_t start, Py_ssize_t end) {
    // An empty or reversed range is answered before Checked sees it: on a 3-byte buffer (9, 9)
    // gives an empty str, while (2, 4) raises.
    return start < end ? AsStrFromPtr(Checked(c_ptr, start, end), start, end) : py::MakeStr("");
  }>("AsStrFromPtr", pointer_slice);
  m.Function<[](py::Buffer c_ptr, Py_ssize_t start, Py_ssize_t end) {
    return start < end ? AsUtf8FromPtr(Checked(c_ptr, start, end), start, end) : py::MakeBytes("");
  }>("AsUtf8FromPtr", pointer_slice);
  m.Function<[](PyObject* u) { return py::MakeBytes(GetUtf8Ptr(u)); }>("GetUtf8Ptr", {{"u"}});  // up to a zero byte
  m.Function<&Utf8Concat2>("Utf8Concat2", {{"s0"}, {"s1"}});
  m.Function<&Utf8Concat3>("Utf8Concat3", {{"s0"}, {"s1"}, {"s2"}});
  m.Function<&Utf8Concat4>("Utf8Concat4", {{"s0"}, {"s1"}, {"s2"}, {"s3"}});

  m.Function<&IntegerForStr>("IntegerForStr", slice);
  m.Function<[](py::Buffer ptr, Py_ssize_t start, Py_ssize_t end) {
    // No digits count as 0, and as above such a range isn't held against the buffer's size.
    return start < end ? IntegerForUtf8Ptr(Checked(ptr, start, end), start, end) : 0;
  }>("IntegerForUtf8Ptr", {{"ptr"}, {"start"}, {"end"}});

  m.Function<&AdjustPosArg>("AdjustPosArg", {{"pos"}, {"length"}});
  m.Function<[](py::Buffer utf8_ptr, Py_ssize_t pos, Py_ssize_t diff, Py_ssize_t end_pos) {
    // Passing 0 as pos checks end_pos alone, because -1 is a valid pos here and Checked would
    // refuse it.
    const char* text = Checked(utf8_ptr, 0, end_pos);
    // Both places just outside the text are allowed. With end_pos 4, pos may be -1 to 4.
    if (pos < -1 || end_pos < pos) py::Raise(PyExc_ValueError, "position outside the text");
    return AdjustUtf8Pos(text, pos, diff, end_pos);
  }>("AdjustUtf8Pos", {{"utf8_ptr"}, {"pos"}, {"diff"}, {"end_pos"}});
  m.Function<[](py::Buffer utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
    // At pos >= end_pos the code is 0, so Python gets a str holding U+0000, not an empty one.
    return Character{Ucs4CharAtUtf8Pos(Checked(utf8_ptr, pos, end_pos), pos, end_pos)};
  }>("Ucs4CharAtUtf8Pos", position);
  m.Function<[](py::Buffer utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
    return Character{_NonInlineUcs4CharAtUtf8Pos(Checked(utf8_ptr, pos, end_pos), pos, end_pos)};
  }>("_NonInlineUcs4CharAtUtf8Pos", position);

  m.Function<&OrdAt>("OrdAt", {{"s"}, {"i"}});
  m.Function<[](Character u, bool initial) { return IsIdentifierChar(u.code, initial); }>("IsIdentifierChar",
                                                                                          {{"u"}, {"initial"}});
  m.Function<[](py::Buffer utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos, bool initial) {
    return IsIdentifierCharAtUtf8Pos(Checked(utf8_ptr, pos, end_pos), pos, end_pos, initial);
  }>("IsIdentifierCharAtUtf8Pos", {{"utf8_ptr"}, {"pos"}, {"end_pos"}, {"initial"}});
  m.Function<&TestAt<&IsAlnumAtUtf8Pos>>("IsAlnumAtUtf8Pos", position);
  m.Function<&TestAt<&IsDigitAtUtf8Pos>>("IsDigitAtUtf8Pos", position);
  m.Function<&TestAt<&IsSpaceAtUtf8Pos>>("IsSpaceAtUtf8Pos", position);

  m.Function<[](py::Buffer ptr, Py_ssize_t length, char c, Py_ssize_t start) {
    // start is left to PtrFindByte, which raises for one outside 0..length-1. A negative length
    // passes Checked but leaves no valid start, so nothing is read.
    return PtrFindByte(Checked(ptr, 0, length), length, c, start);
  }>("PtrFindByte", {{"ptr"}, {"length"}, {"c"}, {"start"}});
  m.Function<&BytesFindByte>("BytesFindByte", {{"b"}, {"c"}, {"start", 0}});

  m.Import("", {"sys"});
  py::Import("pysource.octetstream");
}

PY_MODULE(pysource, textkit, Start)
