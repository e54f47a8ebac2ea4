// The text tool: a click puts the caret into text, dragging marks it. What is marked over several frames or pages can
// be copied.
#pragma once

#include <QElapsedTimer>

#include "editor/text/linefield.h"
#include "editor/text/texteditor.h"
#include "editor/text/textselection.h"
#include "platform/command.h"
#include "sevo/view/viewtool.h"

class TextTool : public ViewTool, public CCmdTarget {
 public:
  explicit TextTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  bool TakesKey(const QKeyEvent& event) const override { return editor_.TakesKey(event); }
  bool OnInputMethod(QInputMethodEvent& event) override { return editor_.OnInputMethod(event); }
  QVariant GetInputState(Qt::InputMethodQuery query) const override { return editor_.GetInputState(query); }
  Qt::CursorShape GetCursor() const override { return Qt::IBeamCursor; }
  CCmdTarget* GetCommands() override { return editor_.IsOpen() ? static_cast<CCmdTarget*>(&editor_) : this; }
  void Paint(QPainter& painter, int page) override;
  bool EndPendingEdit() override;
  void Leave() override;
  int GetKeptPage() const override { return editor_.IsOpen() ? editor_.GetPage() : field_.GetPage(); }
  bool KeepsPage(int page) const override { return page == field_.GetPage() || editor_.KeepsPage(page); }

  /// Begins to edit the text at a point of the window.
  void Edit(QPoint client);
  /// The object that the caret is in; nullptr when nothing is edited.
  DKText* GetEdited() { return editor_.IsOpen() ? editor_.GetObject() : field_.GetEdited(); }

 private:
  void press(const QMouseEvent& event);
  void dragTo(QPoint client);
  void release(QPoint client);

  void OnCopy();
  void OnSelectAll();
  void OnSelectNone();
  void OnUpdateOpen(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor editor_;
  LineField field_;          ///< for text that does not flow
  TextSelection selection_;  ///< over several frames, or where nothing can be typed
  QPoint pressed_;           ///< in the document
  bool marking_ = false, dragged_ = false;
  QElapsedTimer doubled_;  ///< since a double click, which a third one follows
};
