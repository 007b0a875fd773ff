// The parameters of a def, and the hints that annotations and type comments give them.
//
// A signature comment stands behind the def line or first in the body. That of a method may leave out the instance:
//
//     def scale(self, factor):  # type: (float) -> None
//
// The analyzer sees one line at a time and counts from the first parameter, so the hints are moved here.
#pragma once

#include <absl/functional/function_ref.h>

#include "pysource/records/namefacts/text_pieces.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"

// Hints by the name of a parameter or "return".
class DefHints {
 public:
  bool empty() const { return hints_.empty(); }
  auto begin() const { return hints_.begin(); }
  auto end() const { return hints_.end(); }
  void Set(std::string_view name, std::string_view hint);
  TextPiece Find(std::string_view name) const;

 private:
  absl::InlinedVector<std::pair<std::string_view, std::string_view>, 8> hints_;
};

// It reads the lines in place: use it, and what it gives, before they can change.
class DefParameters {
 public:
  struct NamedRecord {
    std::string_view name, record;
  };

  // has_receiver: the def is a method, and not a static one.
  DefParameters(const CStmtSpan& def, bool has_receiver);

  const auto& Records() const { return records_; }  // the def line's, each hint under the parameter that it means
  DefHints Hints(const CStmtSpan* body0) const;
  bool SkipsReceiver(const CStmtSpan& commented) const;  // the signature comment that ends this line does

  // A star parameter's hint is that of its items. For the parameter itself ":yint" becomes ":ytuple[int,...]" or
  // ":ydict[str,int]"; the record of another parameter stays as it is.
  std::string HintOfWhole(std::string_view name, std::string_view record) const;
  std::string_view NameAt(size_t position) const { return position < names_.size() ? names_[position] : ""; }

 private:
  struct Star {
    bool keywords;
    bool unpacks;  // *args: *Ts
  };
  const CStmtSpan& def_;
  bool has_receiver_;
  absl::InlinedVector<NamedRecord, 16> records_;
  absl::InlinedVector<std::string_view, 8> names_;

  void MoveCommentHints(size_t count);
  std::optional<Star> FindStar(std::string_view name) const;
};

bool IsSignatureComment(const CStmtSpan& comment);  // "# type: ("
