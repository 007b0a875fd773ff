/*
 * Writes and reads the records in front of a packed record or expression that tell the location
 * and scope it is meant in. URLs are encoded without blanks, so that a blank can end the record.
 * All reading goes through TakePrefixRecord, which shortens the view it is given and is called
 * until it returns nothing. PrefixWithLocationAndScope reads what a record already says before it
 * adds to it. Records and rests are views into the caller's text, which has to outlive them.
 */
#include "pysource/records/namefacts/location_prefixes.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/record_kinds.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- URLs

static constexpr std::string_view kFileScheme = "file:";

static bool StandsForItself(unsigned char c) {
  return IsAsciiAlpha(c) || IsAsciiDigit(c) || c == '-' || c == '.' || c == '_' || c == '~' || c == '/';
}

// "a b:c" becomes "a+b!c". A real plus or exclamation mark is written as %2b or %21, so DecodeUrl
// can tell them apart.
std::string EncodeUrl(std::string_view url) {
  // The scheme goes only if no other colon is left, because DecodeUrl puts it back just when it
  // finds none. "file:/a:b" therefore keeps it and becomes "file!/a!b".
  if (url.starts_with(kFileScheme) && url.find(':', kFileScheme.size()) == url.npos)
    url.remove_prefix(kFileScheme.size());
  if (std::all_of(url.begin(), url.end(), StandsForItself)) return std::string(url);
  std::string encoded;
  // Unsigned, because c >> 4 serves as an index and would be negative for a signed non-ASCII byte.
  for (unsigned char c : url) {
    if (StandsForItself(c)) encoded += c;
    else if (c == ' ') encoded += '+';
    else if (c == ':') encoded += '!';
    else ((encoded += '%') += "0123456789abcdef"[c >> 4]) += "0123456789abcdef"[c & 15];
  }
  return encoded;
}

static int HexValue(std::string_view digits) {  // of two; -1 when they are none
  int value = 0;
  for (char c : digits) {
    // Setting bit 0x20 turns A to F into a to f. "4A" gives 4 * 16 + 10 = 74.
    int digit = IsAsciiDigit(c) ? c - '0' : (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
    if (digit < 0) return -1;
    value = value * 16 + digit;
  }
  // The end of the text may leave fewer than two digits, which counts as none.
  return digits.size() == 2 ? value : -1;
}

std::string DecodeUrl(std::string_view encoded) {
  std::string url;
  for (size_t i = 0; i < encoded.size(); ++i) {
    char c = encoded[i];
    if (c == '%') {
      // With the percent sign at the very end, i + 1 equals the size, which substr still allows;
      // it gives an empty view and so the error below.
      std::string_view digits = encoded.substr(i + 1, 2);
      int value = HexValue(digits);
      if (value < 0)
        py::Raise(PyExc_ValueError, "invalid literal for int() with base 16: %R", py::MakeBytes(digits).get());
      // Adds a raw byte, so a character of several bytes in UTF-8 is put together from several
      // escapes.
      url += char(value);
      i += 2;
    } else url += c == '+' ? ' ' : c == '!' ? ':' : c;
  }
  return url.find(':') == url.npos ? std::string(kFileScheme) + url : url;
}

Location CreateFromUrl(std::string_view encoded_url) {
  return py::Ask<"CreateFromUrl", Location>(py::Loaded<"vexabase.location">(), DecodeUrl(encoded_url));
}

static std::string EncodedUrlOf(const Location& loc) { return EncodeUrl(loc.Url()); }

// ---- taking prefix records off

std::string_view TakePrefixRecord(std::string_view& text) {
  // The record ends at end, and the rest begins at next. For other kinds both stay 0, so the text
  // is untouched and the empty record stops the callers' loops.
  size_t end = 0, next = 0;
  switch (KindOf(text)) {
    case kBuiltinModuleKind:
    case kTypingModuleKind:
      // These marks are the bare prefix, with no blank behind them to skip.
      end = next = kPrefixLen;
      break;
    case kConditionalKind:
    case kSpecificScopeKind:
    case kSpecificUrlKind:
      // Blanks inside brackets belong to the record. When none is found, -1 becomes a huge size_t,
      // and min makes it the end of the text.
      end = std::min<size_t>(FindNonNestedByte(text, ' '), text.size());
      next = std::min(end + 1, text.size());
      break;
  }
  std::string_view record = text.substr(0, end);
  text.remove_prefix(next);
  return record;
}

PoppedPrefixes PopLeadingPrefixes(std::string_view ibytes) {
  PoppedPrefixes popped{{}, ibytes};
  for (std::string_view record; !(record = TakePrefixRecord(popped.rest)).empty();) popped.prefixes.push_back(record);
  return popped;
}

// Of several locations or scopes the last one counts. Conditions and module marks are skipped and
// are missing from rest too.
ExplicitPlace FindExplicitLocationAndScope(std::string_view expr) {
  ExplicitPlace place{{}, {}, expr};
  for (std::string_view record; !(record = TakePrefixRecord(place.rest)).empty();) {
    if (record.starts_with(kSpecificUrlPrefix)) place.loc = CreateFromUrl(record.substr(kPrefixLen));
    if (record.starts_with(kSpecificScopePrefix)) place.scope_name = ScopeName(record.substr(kPrefixLen));
  }
  return place;
}

// ---- putting them in front

static std::string PlacePrefix(const Location& loc, TextPiece scope_name) {
  std::string prefix;
  if (loc) prefix.append(kSpecificUrlPrefix).append(EncodedUrlOf(loc)) += ' ';
  // Only an absent scope name is left out. An empty one is still written, as ":s" and a blank.
  if (!scope_name.IsNone()) prefix.append(kSpecificScopePrefix).append(scope_name) += ' ';
  return prefix;
}

static bool MeansTheSameEverywhere(std::string_view record) {
  switch (KindOf(record)) {
    case kTypedLiteralKind:  // but the elements of a tuple may be names, unless its subscripts say what they are
      return !AfterPrefix(record).starts_with("tuple|0|: (");
    case kBuiltinClassKind:
    case kBuiltinModuleKind:
    case kTypingModuleKind:
      return true;
  }
  return false;
}

InfoBytes PrefixWithLocationAndScope(const InfoBytesArg& info_bytes, const Location& loc, TextPiece scope_name) {
  if (MeansTheSameEverywhere(info_bytes)) return info_bytes;
  // Only what stands in front counts: ":u" in the text behind it is an annotation or a slice.
  std::string_view rest = info_bytes, own_scope;
  bool has_scope = false, has_loc = false;
  for (std::string_view record; !(record = TakePrefixRecord(rest)).empty();) {
    has_loc |= record.starts_with(kSpecificUrlPrefix);
    // Here the first scope counts, unlike in FindExplicitLocationAndScope.
    if (!has_scope && record.starts_with(kSpecificScopePrefix)) has_scope = true, own_scope = record.substr(kPrefixLen);
  }
  // A location of the record's own wins. Its own scope makes the given one needless only if it
  // begins with it, as C|0|.f|0| does with C|0|.
  std::string prefix = PlacePrefix(has_loc ? Location() : loc,
                                   has_scope && own_scope.starts_with(scope_name) ? TextPiece() : scope_name);
  return prefix.empty() ? InfoBytes(info_bytes) : Utf8Concat({prefix, info_bytes});
}

String PrefixExprWithLocationAndScope(std::string_view expr, const Location& loc, TextPiece scope_name,
                                      bool wrap_in_parens) {
  // Reading the prefixes decodes URLs, so it is done only when assertions are on. The expression
  // must not yet name a place of its own.
  if (py::gAssertions && expr.starts_with(':')) {
    ExplicitPlace own = FindExplicitLocationAndScope(expr);
    py::Assert(!own.loc && !own.scope_name);
  }
  return StrConcat({wrap_in_parens ? "(" : "", PlacePrefix(loc, scope_name), expr, wrap_in_parens ? ")" : ""});
}
