// The check of spelling: it goes from one unknown word to the next, first through what is marked or the text at the
// caret, then through the rest of the document.
#pragma once

#include <QPointF>
#include <optional>

#include "corvan2/doc/spelling.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class TextEditor;

class CSpellCheckDialog : public CDialog {
 public:
  CSpellCheckDialog(CMainFrame& frame, TextEditor& editor);
  /// Looks for the first word. False when there was none, and people know.
  bool Start();

 protected:
  void OnOK() override { change(); }

 private:
  enum class Scope { Selection, FromCaret, BeforeCaret, Document };

  bool openSpeller();
  bool findNext();
  bool findInText();
  bool findInDocument();
  void show(const DKTLStory& story, const VNKSpellingWord& word, int page);
  bool askForRest(const char* question);
  void next();
  void change();
  void changeAll();
  void chooseLanguage();
  void updateButtons();

  CMainFrame& frame_;
  TextEditor& editor_;
  std::optional<VNKSpelling> spelling_;
  Scope scope_ = Scope::Document;
  std::uint32_t start_ = 0;   ///< of the caret in its text
  std::uint32_t behind_ = 0;  ///< characters of the text that come after what is checked: edits don't change it
  std::uint32_t at_ = 0;      ///< where the search goes on
  int firstPage_ = 0, pagesDone_ = 0;
  std::size_t story_ = 0;            ///< on the page that is looked at
  std::pair<int, Point> checked_{};  ///< page and beginning of the text that was done first
  istr word_;
};

class SpellingCommands : public CCmdTarget {
 public:
  SpellingCommands(CMainFrame& frame, TextEditor& editor);

 private:
  void OnSpelling();
  void OnUpdateSpelling(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor& editor_;
};
