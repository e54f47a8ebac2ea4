// What the mouse and the keys do in the page view while a tool is chosen that the view itself does not know.
#pragma once

#include <QVariant>

class CCmdTarget;
class QInputMethodEvent;
class QKeyEvent;
class QMouseEvent;
class QPainter;

class ViewTool {
 public:
  virtual ~ViewTool() = default;

  /// The mouse was pressed (twice), moved or released; true: the view does nothing else.
  virtual bool OnMouse(QMouseEvent& event) = 0;
  virtual bool OnKey(QKeyEvent&) { return false; }
  /// Whether a key is typed here, though it may be the key of a command too.
  virtual bool TakesKey(const QKeyEvent&) const { return false; }
  /// An input method composes text, or has done so.
  virtual bool OnInputMethod(QInputMethodEvent&) { return false; }
  /// What input methods ask about the place of typing; without an answer nothing can be typed.
  virtual QVariant GetInputState(Qt::InputMethodQuery) const { return {}; }
  /// Whose commands hold while the tool is chosen; nullptr for none.
  virtual CCmdTarget* GetCommands() { return nullptr; }
  virtual Qt::CursorShape GetCursor() const { return Qt::ArrowCursor; }
  /// Paints over the picture of a page, in the window's pixels.
  virtual void Paint(QPainter&, int) {}
  /// Finishes what is being typed or dragged; false when that cannot be, and the user has seen why.
  virtual bool EndPendingEdit() { return true; }
  /// Another tool was chosen, or the document is saved or goes: nothing of it may be held any longer.
  virtual void Leave() {}
  /// A page whose objects the tool holds, so that they stay in memory; -1 for none.
  virtual int GetKeptPage() const { return -1; }
  virtual bool KeepsPage(int page) const { return page == GetKeptPage(); }
};
