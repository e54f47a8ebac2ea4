// The check of spelling: it goes from one unknown word to the next, first through what is marked or the text at the
// caret, then through the rest of the document.
#pragma once

#include <QPointF>
#include <optional>

#include "corvan2/doc/replace/spelling.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class TextEditor;

class CSpellCheckDialog : public CDialog {
 public:
  /// `language` is what people have chosen for this document, by its place in kSpellLanguages; a new choice comes
  /// back there.
  CSpellCheckDialog(CMainFrame& frame, TextEditor& editor, std::optional<int>& language);
  /// Looks for the first word. False when there was none, and people know.
  bool Start();

 protected:
  void OnOK() override { change(); }

 private:
  enum class Scope { Selection, FromCaret, BeforeCaret, Document };

  void findLanguage();
  bool openSpeller();
  bool findNext();
  bool findInText();
  bool findInDocument();
  void show(DKTLStory& story, const VNKSpellingWord& word, int page);
  void next();
  void change();
  void changeAll();
  void chooseLanguage();

  CMainFrame& frame_;
  TextEditor& editor_;
  std::optional<int>& language_;
  const bool textPlusOnly_;  ///< people fill in a form without fields: what they type there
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

  CMainFrame& frame_;
  TextEditor& editor_;
  std::optional<int> language_;  ///< of the open document
  int preferred_ = -1;           ///< the language of the preferences at the last check
};
