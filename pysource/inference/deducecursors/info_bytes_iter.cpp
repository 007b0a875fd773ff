/*
 * Walks a text of records separated by ";" and gives each with its location and scope. GetNext
 * calls ReadEntry until a record passes: ReadPrefixes gathers what stands in front, the record is
 * cut out and checked against the filter, FindPlace fills in its place, and a condition is
 * evaluated last. ReadPrefixes and ReadEntry share _fNextPosition, which only moves forward until
 * _Init. The result points to current_, which later records overwrite.
 */
#include "pysource/inference/deducecursors/info_bytes_iter.hpp"

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"

py::Ref<CScope> InfoEntry::Scope() const {
  // The names are compared by handle, which is cheap. Equal text under another handle just takes
  // the general way below.
  if (default_scope && scope_name.get() == default_scope->name.get()) return default_scope->ReplaceLoc(loc);
  return ::Scope(loc, scope_name);
}

// What stands in front of one record. Of each kind the last counts, and the mark of the builtins or of typing cancels
// the location and scope before it.
struct CInfoBytesIter::Prefixes {
  char module = 0;
  TextPiece url, scope_name, condition;
};

void CInfoBytesIter::_Init(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine, CInferContext* ctx,
                           const CKindFilter* prefix_filter) {
  Borrow(engine, ctx);
  _fPrefixFilter = prefix_filter;
  _fNextPosition = 0;
  state_ = State::kNotStarted;
  current_ = {};
  _fCompoundInfoBytes = std::move(compound_ibytes);
  _fDefaultScope = py::Ref<CScope>(default_scope);
}

const InfoEntry* CInfoBytesIter::GetNext() {
  while (_fNextPosition < _fCompoundInfoBytes.size())
    if (ReadEntry()) {
      state_ = State::kAtEntry;
      return &current_;
    }
  state_ = State::kExhausted;
  return nullptr;
}

bool CInfoBytesIter::ReadEntry() {
  // Holds the bytes during the call, since compound and the prefixes are views into them.
  InfoBytes held = _fCompoundInfoBytes;
  std::string_view compound = held;
  Prefixes prefixes;
  bool is_well_formed = ReadPrefixes(compound, prefixes);

  // A missing ";" gives a negative number, which becomes huge as size_t and is cut to the size. In
  // "a;b" the first record ends at 1 and the next starts at 2. This runs for malformed prefixes
  // too, so that the walk gets past them.
  size_t start = _fNextPosition, end = std::min<size_t>(FindNonNestedByte(compound, ';', start), compound.size());
  _fNextPosition = std::min(end + 1, compound.size());
  if (!is_well_formed) return false;
  std::string_view record = compound.substr(start, end - start);
  // The kind needs only the record, so it is checked before the place is worked out.
  if (_fPrefixFilter && !_fPrefixFilter->KindMatches(record == ":" ? '\0' : KindOf(record))) return false;

  current_.record = record;
  FindPlace(prefixes);
  return prefixes.condition.empty() ||
         Engine().Conditions().EvaluateSimpleCondition(current_.Scope().native(), prefixes.condition, &Context());
}

// Moves on to the record. False when a prefix doesn't end, or nothing follows it.
bool CInfoBytesIter::ReadPrefixes(std::string_view compound, Prefixes& prefixes) {
  while (compound[_fNextPosition] == ':') {
    size_t next = _fNextPosition + kPrefixLen;
    auto take_up_to = [&](Py_ssize_t blank, TextPiece& text) {
      // For a negative blank the length wraps around and substr gives the rest of the text. Then
      // next is the end, and the prefix counts as unfinished.
      text = compound.substr(next, blank - next);
      next = blank < 0 ? compound.size() : blank + 1;
    };
    switch (char kind = KindOf(compound.substr(_fNextPosition))) {
      case kSpecificUrlKind:
        take_up_to(PtrFindByte(compound.data(), compound.size(), ' ', next), prefixes.url);
        break;
      case kSpecificScopeKind:  // the subscripts of a specialized scope hold blanks
        if (next == compound.size()) py::Raise(PyExc_ValueError, "Invalid start");
        take_up_to(FindNonNestedByte(compound, ' ', next), prefixes.scope_name);
        break;
      case kConditionalKind:
        take_up_to(FindNonNestedByte(compound, ' ', next), prefixes.condition);
        break;
      case kBuiltinModuleKind:
      case kTypingModuleKind:
        prefixes.module = kind;
        prefixes.url = prefixes.scope_name = {};
        break;
      default:
        // A colon that starts no known prefix belongs to the record itself, as in the record ":".
        return true;
    }
    if (next >= compound.size()) return false;
    // Moved only after a complete prefix, which also keeps the position inside the text for the
    // test of the loop.
    _fNextPosition = next;
  }
  return true;
}

void CInfoBytesIter::FindPlace(const Prefixes& prefixes) {
  CScope* default_scope = current_.default_scope = _fDefaultScope.native();

  // A scope name in the prefixes goes first, then the module scope for a mark of the builtins or
  // typing, then the default.
  if (!prefixes.scope_name.IsNone()) current_.scope_name = ScopeName(prefixes.scope_name);
  else if (prefixes.module) current_.scope_name = ModuleScopeName();
  else current_.scope_name = default_scope ? default_scope->name : ScopeName();

  CPlaceStash* places = _fEngine ? _fEngine->_fLocCache.native() : nullptr;  // it remembers the locations of URLs
  if (!prefixes.url.empty())
    current_.loc = places ? places->LocationOfUrl(InfoBytes(prefixes.url)) : CreateFromUrl(prefixes.url);
  else if (prefixes.module == kBuiltinModuleKind) current_.loc = Engine().Places().GetBuiltinLoc();
  else if (prefixes.module == kTypingModuleKind) current_.loc = Engine().Places().GetTypingLoc();
  else current_.loc = default_scope ? default_scope->loc : Location();
}

int CInfoBytesIter::VisitReferences(visitproc visit, void* arg) {
  if (int stop = py::VisitEach(visit, arg, _fDefaultScope, current_.loc)) return stop;
  return Cursor::VisitReferences(visit, arg);
}

void CInfoBytesIter::DropReferences() {
  // Empties the walk before Cursor lets go of the objects that it borrows from.
  _Init({}, nullptr, nullptr, nullptr, nullptr);
  Cursor::DropReferences();
}
