// Recognises the text of a document's scanned pages.
#pragma once

#include <string>
#include <vector>

struct DKDoc;
class VNKProgress;

/// Those of the pages that have hidden text already, which a new recognition would replace. Returns 0, or VNK_CANCEL.
int vnkDocFindHiddenText(DKDoc* doc, const std::vector<int>& pages, VNKProgress* progress, std::vector<int>& found);

struct VNKRecognition {
  std::string codes;  ///< of the languages, see global/vnkocr.h
  /// Letters take the place of the printed ones; else the pages look as before, with invisible text over the print.
  bool editable = false;
  std::vector<int> pages;

  // What came of it:
  int recognised = 0;        ///< pages; those without pictures need nothing
  std::vector<int> refused;  ///< pages that could not be read to their end
  int doubtful = 0;          ///< of the recognised ones, those whose letters are mostly guesses
};

/// Several pages at once are recognised beside us. Returns 0, VNK_CANCEL when `progress` stopped it, or another error
/// code; the pages that were done by then stay done.
int vnkDocRecognise(DKDoc* doc, VNKRecognition& recognition, VNKProgress* progress);
