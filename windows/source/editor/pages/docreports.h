// Dialogs that only tell about the text of a document: its fonts, and how many words it has.
#pragma once

#include "utils/pagecontrols.h"

struct DKDoc;

class CDocumentFonts : public CDialog {
 public:
  CDocumentFonts(DKDoc* doc, QWidget* parent);
};

class WordCountDlg : public CDialog {
 public:
  WordCountDlg(DKDoc* doc, const PageSelection& selection, QWidget* parent);

 private:
  void count();

  DKDoc* doc_;
  PageRangeControls range_;
};

struct WordCount {
  int words = 0, characters = 0;
};
/// Words hold letters or digits; characters are the letters and digits.
WordCount countWords(const std::u16string& text);
