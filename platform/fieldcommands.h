// Cut, Copy, Paste and Select All for a text field that has the focus. Its keys do that anyway; this makes the menus
// and the toolbar agree with them, instead of acting on the document.
#pragma once

#include "platform/command.h"

class QWidget;

class FieldCommands : public CCmdTarget {
 public:
  FieldCommands();
  /// The text field that has the focus, a QLineEdit or a QPlainTextEdit, be it part of a combo box; nullptr when there
  /// is none.
  static QWidget* GetField();

 private:
  void OnCut();
  void OnCopy();
  void OnPaste();
  void OnSelectAll();
  void OnSelectNone();
  void OnUpdate(CCmdUI& ui);
};
