// The numbers of items, sections and clauses when some of them are taken out: "4." follows "2." then, and becomes "3.",
// in the next column and on the next pages, too; "4.1" below it becomes "3.1", and "d)" becomes "c)".
//
// They are found before the text goes. Lists count on by themselves where they are one text; what still has its old
// number afterwards gets the new one where it stands, and nothing else moves.
#pragma once

#include <utility>
#include <vector>

#include "dkd/visual/dkpagetext.h"

struct DKDoc;
struct DKPage;
struct DKText;

class VNKCountedLabels {
 public:
  /// The range is going to be taken out.
  VNKCountedLabels(DKPage* page, const DKPageText& text, const DKTextRange& range);
  /// What is to go: the number "4" of a section with all that this says.
  const DKTextRange& range() const { return range_; }
  /// Whether others get new ones.
  bool HasChanges() const { return !changes_.empty(); }
  /// When it has gone. Returns 0 or an error code.
  int CountOn();

 private:
  struct Label;
  class Finder;
  struct Change {
    istr old, anew;  ///< numbers without the signs around them
    istr said;       ///< behind it
    bool fromRight;  ///< numbers end at one edge
    bool only;       ///< nothing else has the old one: who refers to that means this
  };

  static int closeUpBehind(DKPage* page, const DKText* number, double end);
  void markNumber(const DKPageText& text, const Label& label);
  int change(DKPage* page, const Label& label, const Change& change) const;
  std::vector<std::pair<Label, const Change*>> findReferences(const std::vector<Label>& labels) const;

  DKDoc* doc_;
  int first_, last_;  ///< pages with such numbers
  DKTextRange range_;
  std::vector<Change> changes_;
  std::vector<std::pair<istr, Rect>> gone_;  ///< numbers, and where they stood
};
