// The paragraphs that a command means, and their letters: those of the caret or the selection in a text, else those of
// selected objects.
#pragma once

#include <QObject>

#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "editor/text/texteditors.h"
#include "editor/text/textobjects.h"

class ParaTarget {
 public:
  ParaTarget(CMainFrame& frame, const TextEditors& editors) : frame_(frame), editors_(editors), objects_(frame) {}

  bool CanChange();
  /// The same for Set, which also says how text will look that begins at the caret.
  bool CanSet();
  /// What all of them have. Known until the next input.
  const DKTLParaFormat& GetFormat();
  /// The list that all of them are seen as items of.
  DKTLList GetList();
  /// What the selected letters have, or those of the word at the caret.
  const DKTLFormat& GetLetters();
  void ChangeLetters(const char* name, const DKTLFormat& format);
  void Set(const char* name, const DKTLParaFormat& format);
  /// One step for Undo.
  void Change(const char* name, const TextObjects::Change& change);

 private:
  std::vector<DKTLSelection> getRanges();
  void look();
  void tell(int error);

  CMainFrame& frame_;
  const TextEditors editors_;
  TextObjects objects_;
  QObject context_;
  bool known_ = false;  ///< the rest holds until the next input
  bool canChange_ = false;
  DKTLParaFormat format_;
  std::optional<DKTLFormat> letters_;
};
