// Tells how many words and characters pages have, and the text that is marked or typed into.
#pragma once

#include "utils/pagecontrols.h"

struct DKDoc;

class WordCountDlg : public CDialog {
 public:
  WordCountDlg(DKDoc* doc, const PageSelection& selection, QWidget* parent);

 private:
  void count();

  DKDoc* doc_;
  const bool added_;  ///< only what was put onto the pages with Text Plus
  PageRangeControls range_;
};

struct WordCount {
  int words = 0, characters = 0;
};
/// Words hold letters or digits; characters are the letters and digits.
WordCount countWords(const std::u16string& text);
