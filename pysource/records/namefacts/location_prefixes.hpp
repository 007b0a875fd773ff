// Prefix records. A packed record means something in the location and scope where it is stored; when it is meant in
// another place, that place is written in front of it:
//
//     :u/home/me/a.py :sC|0| RECORD
#pragma once

#include <string_view>

#include "pysource/records/namefacts/text_pieces.hpp"

std::string EncodeUrl(std::string_view url);  // without blanks, ":" and ";"; a leading "file:" goes when it can
std::string DecodeUrl(std::string_view encoded);
Location CreateFromUrl(std::string_view encoded_url);

// Puts the place in front of a record or an expression. A location or scope name that is absent is left out.
InfoBytes PrefixWithLocationAndScope(const InfoBytesArg& info_bytes, const Location& loc, TextPiece scope_name);
String PrefixExprWithLocationAndScope(std::string_view expr, const Location& loc, TextPiece scope_name,
                                      bool wrap_in_parens = true);

// Takes the next leading prefix record off a text and gives it without the blank behind it; empty when there is none.
// Besides location and scope that can be a condition, or the mark of the builtins or the typing module.
std::string_view TakePrefixRecord(std::string_view& text);
struct PoppedPrefixes {
  TextPieces prefixes;
  std::string_view rest;
};
PoppedPrefixes PopLeadingPrefixes(std::string_view ibytes);

struct ExplicitPlace {  // what the prefix records say, where they do
  Location loc;
  ScopeName scope_name;
  std::string_view rest;
};
ExplicitPlace FindExplicitLocationAndScope(std::string_view expr);
