// What the mouse and the keys do in the page view while a tool is chosen that the view itself does not know.
#pragma once

#include <QPoint>

class CCmdTarget;
class QKeyEvent;
class QMouseEvent;
class QPainter;

class ViewTool {
 public:
  virtual ~ViewTool() = default;

  /// The mouse was pressed (twice), moved or released; true: the view does nothing else.
  virtual bool OnMouse(QMouseEvent& event) = 0;
  virtual bool OnKey(QKeyEvent&) { return false; }
  /// Whose commands hold while the tool is chosen; nullptr for none.
  virtual CCmdTarget* GetCommands() { return nullptr; }
  virtual Qt::CursorShape GetCursor() const { return Qt::ArrowCursor; }
  /// What the document has to allow (bits DK_PERM) for the tool to be of any use; 0 for nothing.
  virtual int GetPermission(int) const { return 0; }
  /// The menu for a click with the right button, by its name in menus.txt; nullptr for none. What lies at that point of
  /// the window is selected before.
  virtual const char* GetContextMenu(int, QPoint) { return nullptr; }
  /// Paints over the picture of a page, in the window's pixels.
  virtual void Paint(QPainter&, int) {}
  /// Finishes what is being typed or dragged; false when that cannot be, and the user has seen why.
  virtual bool EndPendingEdit() { return true; }
  /// Another tool was chosen, or the document is saved or goes: nothing of it may be held any longer.
  virtual void Leave() {}
  /// A page whose objects the tool holds, so that they stay in memory; -1 for none.
  virtual int GetKeptPage() const { return -1; }
};
