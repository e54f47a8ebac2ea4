// What the mouse and the keys do in the page view while a tool is chosen. The view knows no tool by its number: each
// answers for itself. One can have several numbers, and is then told which is meant.
#pragma once

#include <QCursor>
#include <QRect>
#include <QString>
#include <map>
#include <vector>

#include "global/quad.h"

class CCmdTarget;
class QKeyEvent;
class QMouseEvent;
class QPainter;
struct DKVisual;

/// Text that is marked on pages.
struct MarkedText {
  QString text;
  std::map<int, std::vector<Quad>> places;  ///< by page, in page space
};

class ViewTool {
 public:
  virtual ~ViewTool() = default;

  /// The mouse was pressed, moved or released; true: the view does nothing else. The second of two quick presses comes
  /// as a double click first, and as a press when that was not taken.
  virtual bool OnMouse(QMouseEvent&) { return false; }
  virtual bool OnKey(QKeyEvent&) { return false; }
  /// Whose commands hold while the tool is chosen; nullptr for none.
  virtual CCmdTarget* GetCommands() { return nullptr; }
  /// The pointer at a point of the window, while these keys are down.
  virtual QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const { return Qt::ArrowCursor; }
  /// What is to be read while the mouse rests there, with markup; when empty, what the page says.
  virtual QString GetTip(QPoint) const { return {}; }

  /// What it is for, in one sentence for the status bar.
  virtual const char* GetHint(int tool) const = 0;
  /// What the document has to allow (bits DK_PERM) for the tool to be of any use; 0 for nothing.
  virtual int GetPermission(int) const { return 0; }
  /// The menu for a click with the right button, by its name in menus.txt; nullptr for none. What lies at that point of
  /// the window is selected before.
  virtual const char* GetContextMenu(int, QPoint) { return nullptr; }
  /// The same for the Menu key: what is selected stays so. The point lies in its middle.
  virtual const char* GetMenuOfSelected(int tool, QPoint middle) { return GetContextMenu(tool, middle); }
  /// Dragging marks an area, which is given to OnArea, in pixels of the document.
  virtual bool TakesArea() const { return false; }
  virtual void OnArea(const QRect&) {}
  /// The paths show that clip others: objects can only be taken out of a clip that is seen.
  virtual bool ShowsClips() const { return false; }
  /// Form fields answer the mouse as they do with the hand.
  virtual bool FillsFields() const { return false; }
  /// What is selected stays when one such tool follows another.
  virtual bool KeepsSelection() const { return false; }

  /// What the user has selected or drawn, in the window's pixels: dialogs open beside it.
  virtual QRect GetSubject() const { return {}; }
  /// The object that is being edited, for the object tool to select when that comes next; nullptr for none.
  virtual DKVisual* GetEdited() { return nullptr; }
  virtual MarkedText GetMarkedText() { return {}; }
  /// Paints over the picture of a page, in the window's pixels.
  virtual void Paint(QPainter&, int) {}
  /// Finishes what is being typed or dragged; false when that cannot be, and the user has seen why.
  virtual bool EndPendingEdit() { return true; }
  /// Another tool was chosen, or the document is saved or goes: nothing of it may be held any longer.
  virtual void Leave() {}
  /// A page whose objects the tool holds, so that they stay in memory; -1 for none.
  virtual int GetKeptPage() const { return -1; }
  /// The same for several pages.
  virtual bool KeepsPage(int page) const { return page == GetKeptPage(); }
};
