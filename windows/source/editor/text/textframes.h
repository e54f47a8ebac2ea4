// The frames of the text that is being edited: their edges are dragged, and the text flows anew meanwhile.
#pragma once

#include <QCursor>
#include <optional>

#include "platform/command.h"
#include "sevo/view/selectrect.h"

class CMainFrame;
class TextEditor;
struct DKTLStory;

/// Gives each paragraph of a frame one of its own.
int SplitTextBox(DKTLStory& story, std::uint32_t number);
/// Joins what can be joined of a story's frames, and tells of those that stay apart.
int MergeTextBoxes(DKTLStory& story);

class TextFrames : public CCmdTarget {
 public:
  TextFrames(CMainFrame& frame, TextEditor& editor);

  /// Takes hold of an edge at a point of the window; false where there is none.
  bool Press(QPoint client);
  bool IsHeld() const { return held_ >= 0; }
  void DragTo(QPoint client, Qt::KeyboardModifiers keys);
  /// Returns whether the mouse has moved the edge.
  bool Release();

  /// Over an edge.
  std::optional<QCursor> GetCursor(QPoint client) const;
  void Paint(QPainter& painter, int page) const;

 private:
  struct Hit {
    int frame = -1;
    CSevoSelectRect rect;
    CSevoSelectRect::Grip grip;
  };
  Hit hitTest(QPoint client) const;

  void OnSplit(int id);
  void OnUnlink();
  void OnUpdate(CCmdUI& ui);
  void OnRebuild(int id);
  void OnUpdateRebuild(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor& editor_;
  CSevoSelectRect rect_;  ///< as it was when the drag began
  QPoint pressed_;
  int held_ = -1;  ///< the frame whose edge the mouse has
  bool moved_ = false;
};
