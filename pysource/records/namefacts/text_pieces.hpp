// Pieces of a text, read in place: they live as long as the text that they were cut from.
#pragma once

#include <absl/container/inlined_vector.h>

#include "pysource/text/handles.hpp"
#include "pysource/text/textkit/textkit.hpp"

// One that may be absent, which is not the same as empty. Python gets a str or None.
struct TextPiece : std::string_view {
  TextPiece() = default;
  TextPiece(const std::convertible_to<std::string_view> auto& text) : std::string_view(text) {}
  bool IsNone() const { return !data(); }
  String ToStr() const { return IsNone() ? String() : String(*this); }
  InfoBytes ToBytes() const { return IsNone() ? InfoBytes() : InfoBytes(*this); }
};
struct TwoPieces {
  TextPiece first, second;
};
using TextPieces = absl::InlinedVector<std::string_view, 6>;

template <>
struct py::Convert<TextPiece> {
  static PyObject* To(TextPiece piece) { return Convert<String>::To(piece.ToStr()); }
};
template <>
struct py::Convert<TwoPieces> {
  static PyObject* To(TwoPieces pieces) {
    return Convert<std::pair<TextPiece, TextPiece>>::To({pieces.first, pieces.second});
  }
};
