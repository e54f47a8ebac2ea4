// The text tool: a click puts the caret into text, dragging marks it. What is marked over several frames or pages can
// be copied and deleted. Ctrl+click follows links.
#pragma once

#include <QElapsedTimer>

#include "corvan2/flow/rows/emptycell.h"
#include "dkd/form/dklink.h"
#include "editor/text/texteditor.h"
#include "editor/text/textframes.h"
#include "editor/text/textselection.h"
#include "platform/command.h"
#include "sevo/view/viewtool.h"

class TextTool : public ViewTool, public CCmdTarget {
 public:
  explicit TextTool(CMainFrame& frame);
  TextEditor& GetEditor() { return editor_; }
  TextFrames& GetFrames() { return frames_; }
  /// A box that was drawn and has no text yet goes with the tool, unless somebody takes it.
  std::function<void(int page, const QRectF& box)> offerBox;

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  QString GetTip(QPoint client) const override;
  const char* GetHint(int) const override;
  /// Its commands are for the text under the pointer.
  const char* GetContextMenu(int, QPoint client) override;
  const char* GetMenuOfSelected(int tool, QPoint middle) override;
  CCmdTarget* GetCommands() override;
  QRect GetSubject() const override;
  void Paint(QPainter& painter, int page) override;
  bool FillsFields() const override { return true; }
  bool EndPendingEdit() override;
  void Leave() override;
  int GetKeptPage() const override { return editor_.GetPage(); }
  bool KeepsPage(int page) const override { return page == GetKeptPage() || editor_.KeepsPage(page); }

  MarkedText GetMarkedText() override;
  DKVisual* GetEdited() override { return editor_.IsOpen() ? editor_.GetObject() : nullptr; }

 private:
  void edit(QPoint client);
  bool givesComments(QMouseEvent& event);
  bool selectNote(const std::function<void(ViewTool& comments)>& select);
  ViewTool* selectedNote() const;
  void leaveNote();
  void press(const QMouseEvent& event);
  void dragTo(QPoint client);
  bool drawBox(QPoint client);
  std::optional<VNKEmptyCell> emptyCellAt(QPoint client) const;
  QString whyLocked(QPoint client);
  void beginText(QPoint client);
  bool enterMarked();
  void release(QPoint client);
  DKLink linkAt(QPoint client) const;

  void OnCopy();
  void OnCut();
  void OnDelete();
  void OnColour();
  void OnSelectAll();
  void OnSelectNone();
  void OnUpdateSelected(CCmdUI& ui);
  void OnUpdateDelete(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor editor_;
  TextFrames frames_;
  TextSelection selection_;                                     ///< over several frames, or where nothing can be typed
  QPoint pressed_;                                              ///< in the document
  int drawnPage_ = -1;                                          ///< of the new text box that the mouse draws
  QRectF drawn_;                                                ///< on the page as it is shown
  bool marking_ = false, dragged_ = false, following_ = false;  ///< what the pressed button does
  bool drew_ = false;                                           ///< the box in which the caret is
  bool given_ = false;                                          ///< what the pressed button does goes to the comments
  bool onNote_ = false;                                         ///< a note was selected, and no text since
  QElapsedTimer doubled_;                                       ///< since a double click, which a third one follows
};
