/*
 * Exposes the searches, the logger, the clock and the helpers to Python. Start points both time
 * variables at time.time, and GetNowTime compares them at each reading to choose between the
 * system clock and a Python call. FindIndexOfLogical builds on the binary search of
 * IndexForLineno. The numbered log methods test the output and then the level, so a text that
 * isn't wanted is never formatted.
 */
#include <chrono>

#include "binding/by_name.hpp"
#include "pysource/text/quickreach/quickreach.hpp"
#include "pysource/text/textkit/textkit.hpp"

static py::Variable gTimeFunc;
static py::Variable gSystemTime;  // time.time: it is asked for so often that the clock is then read directly

double GetNowTime() {
  // Identity decides: once gTimeFunc holds another object, each reading calls that one and
  // converts its result.
  if (gTimeFunc.get() == gSystemTime.get()) [[likely]]
    return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
  return py::Convert<double>::From(py::Call(gTimeFunc.get()).get(), "");
}

// ---- logical lines

static Py_ssize_t LineField(PyObject* logical, PyObject* name) {
  return py::Convert<Py_ssize_t>::From(py::GetAttr(logical, name).get(), "");
}
static Py_ssize_t FirstLine(PyObject* logical) { return LineField(logical, py::Name<"fFirstLine">()); }
static py::Object At(PyObject* list, Py_ssize_t i) { return py::Object::Take(PyList_GetItemRef(list, i)); }

// Halves the range [low, high); the lines must be sorted and must not overlap. With one line at 1
// that counts 2 and another at 5 that counts 1, lineno 2 gives index 0, lineno 3 falls in the gap
// and gives 1, and lineno 9 gives 2, the length of the list. An empty list gives 0, so callers
// must check the result before they use it as an index.
Py_ssize_t IndexForLineno(py::List logical_list, Py_ssize_t lineno) {
  Py_ssize_t low = 0, high = py::Length(logical_list);
  while (low < high) {
    Py_ssize_t middle = low + (high - low) / 2;
    py::Object logical = At(logical_list, middle);
    Py_ssize_t first = FirstLine(logical.get());
    if (first > lineno) high = middle;
    else if (first == lineno) {  // lines that share their first line with an earlier one
      if (middle == 0 || FirstLine(At(logical_list, middle - 1).get()) != lineno) return middle;
      high = middle;
    } else if (first + LineField(logical.get(), py::Name<"fLineCount">()) <= lineno) low = middle + 1;
    else return middle;
  }
  return high;
}

// Looks for the object itself, not for an equal one. The binary search gives the first line that
// begins at the same number, and the loop then walks through those that share it.
Py_ssize_t FindIndexOfLogical(py::List logical_list, PyObject* logical) {
  Py_ssize_t lineno = FirstLine(logical);
  Py_ssize_t i = IndexForLineno(logical_list, lineno);
  for (Py_ssize_t length = PyList_GET_SIZE(logical_list.get()); i < length; ++i) {
    py::Object other = At(logical_list, i);
    if (other.get() == logical) return i;
    // The list is sorted, so behind a different first line the object can't follow.
    if (FirstLine(other.get()) != lineno) break;
  }
  return -1;
}

// ---- small helpers

extern "C" int _PySet_Update(PyObject* set, PyObject* iterable);
// Changes the set in place; when iterating over other fails midway, the items added before that
// stay in it.
void SetUpdate(py::NotNone<py::Set> target, PyObject* other) { py::Check(_PySet_Update(target.value, other)); }

// Takes exact bytes objects only, so a str raises TypeError. An empty sub is found in any whole.
static bool StrInStr(PyObject* sub, PyObject* whole) {
  if (!PyBytes_CheckExact(sub) || !PyBytes_CheckExact(whole))
    py::Raise(PyExc_TypeError, "Both sub and whole must be strings");
  return strstr(PyBytes_AS_STRING(whole), PyBytes_AS_STRING(sub));
}

static double DoubleValueForPyIntBits(PyObject* l) {
  unsigned long long bits = PyLong_AsUnsignedLongLongMask(l);
  // All bits set is also a valid result, as for -1, so only a pending Python error tells a failure
  // from it.
  if (bits == -1ull && PyErr_Occurred()) throw py::Error{};
  return DoubleValueForULongLongBits(bits);
}

// ---- the logger as Python has it: the arguments of a text come as one tuple

static void LogAnyLevel(CLogger& logger, Py_ssize_t level, py::Str s, py::Tuple args) {
  // The level is tested before args, so None for args raises only when the text would be logged.
  if (level > logger.fMaxLevel) return;
  if (args.IsNone()) py::NoneIsNotIterable();
  logger.Write(s, args);
}
// Fixes the level for Log1 to Log3. Without an output it returns at once, whatever the level and
// args are.
template <int level>
static void LogAtLevel(CLogger& logger, py::Str s, py::Tuple args) {
  if (logger.fOutputFile) LogAnyLevel(logger, level, s, args);
}

static void Start(py::Module& m) {
  m.Entry("__TimeFunc", gTimeFunc);
  m.Entry<&JoinSortedInfoBytes>("JoinSortedInfoBytes");
  m.Entry<[](tNonNestedStruct* search, Py_ssize_t pos) { return _FindStringEndNonNested(*search, pos); }, -2>(
      "_FindStringEndNonNested");

  using Search = CNonNestedSearch;
  py::Class<Search>(m, "CNonNestedSearch")
      .Method<[](Search& search, PyObject* to_search, py::Bytes to_find_bytes, Py_ssize_t start, Py_ssize_t end) {
        search.InitWith(to_search, to_find_bytes, start, end);
        return 0;
      }>("InitWith", {{"to_search"}, {"to_find_bytes"}, {"start"}, {"end"}})
      .Method<&Search::FindNext>("FindNext")
      .Method<&Search::Clear>("Clear")
      .Done();

  // The empty tuple as default makes Log1("50%") write its text unformatted.
  const py::Args text = {{"s"}, {"args", py::MakeTuple()}};
  // Calling a logger object writes whatever fMaxLevel is, while the Log methods compare their
  // level with it first.
  py::Class<CLogger>(m, "CLogger")
      .Init<&CLogger::Init>({{"name", ""}, {"use_format", false}, {"max_level", 1}})
      .Callable<[](CLogger& logger, PyObject* text, py::Rest args) { logger.Write(text, args.get()); }>({{"text"}})
      .Method<&CLogger::SetOutputFile>("SetOutputFile", {{"output_file"}})
      .Method<&CLogger::SetMaxLevel>("SetMaxLevel", {{"max_level"}})
      .Method<&LogAnyLevel>("_LogAnyLevel", {{"level"}, {"s"}, {"args"}})
      .Method<&LogAtLevel<1>>("Log1", text)
      .Method<&LogAtLevel<2>>("Log2", text)
      .Method<&LogAtLevel<3>>("Log3", text)
      .ReadOnly<&CLogger::fOutputFile>("fOutputFile")
      .ReadOnly<&CLogger::fName>("fName")
      .ReadOnly<&CLogger::fUseFormat>("fUseFormat")
      .ReadOnly<&CLogger::fMaxLevel>("fMaxLevel")
      .Done();

  m.Function<&GetNowTime>("GetNowTime");
  // The end time itself already counts as out of time.
  m.Function<&OutOfTime>("OutOfTime", {{"end_time"}});
  m.Function<&IndexForLineno>("IndexForLineno", {{"logical_list"}, {"lineno"}});
  m.Function<&FindIndexOfLogical>("FindIndexOfLogical", {{"logical_list"}, {"logical"}});
  m.Function<&LocationsEqual>("LocationsEqual", {{"loc1"}, {"loc2"}});
  m.Function<&StrInStr>("StrInStr", {{"sub"}, {"whole"}});
  m.Function<&SetUpdate>("SetUpdate", {{"target"}, {"other"}});
  m.Function<[](char c) { return IsAsciiDigit(c); }>("IsDigit", {{"c"}});
  m.Function<[](char c) { return IsAsciiAlpha(c) || IsAsciiDigit(c); }>("IsAlnum", {{"c"}});
  m.Function<&ULongLongValueForDoubleBits>("ULongLongValueForDoubleBits", {{"f"}});
  m.Function<&DoubleValueForULongLongBits>("DoubleValueForULongLongBits", {{"l"}});
  m.Function<&DoubleValueForPyIntBits>("DoubleValueForPyIntBits", {{"l"}});

  for (const char* used : {"pysource.textkit", "pysource.codelexer"}) py::Import(used);
  m.Import("", {"time"});
  py::Object time = py::Attr<"time">(py::Import("time"));
  gSystemTime = time;
  gTimeFunc = time;
}

PY_MODULE(pysource, _quickreach, Start)
