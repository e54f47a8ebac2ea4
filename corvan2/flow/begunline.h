// A line that Return has begun below a text of a row: more of that text, until Tab behind its words says that they
// begin the next row.
#pragma once

#include <optional>

#include "dkd/edit/dksel.h"
#include "global/ichar.h"

struct DKPage;
struct VNKNewRow;

class VNKBegunLine {
 public:
  /// Right behind Return.
  void Begin(const DKTLSelection& caret);
  /// Whether the caret stands behind the words there, and a row may be made of them.
  bool IsRow(const DKTLSelection& caret) const;
  /// Takes the words out, and makes an empty row for them: it begins with them, unless they stood between the number of
  /// the row and other columns. Returns 0 or an error code.
  int MakeRow(const DKTLSelection& caret, VNKNewRow& made, istr& words);

 private:
  const DKPage* page_ = nullptr;   ///< none begun that could be a row
  istr above_;                     ///< the text that it stands below
  std::optional<double> room_;     ///< how long they are at most, where text in cells of several lines may go on
  std::optional<double> between_;  ///< where that is, behind the number of its row
  bool dated_ = false;             ///< rows begin with dates, and so do these words
};
