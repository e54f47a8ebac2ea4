// The main window: menus and bars made from data, panes that dock, and a place on the screen that is remembered.
#pragma once

#include <QApplication>
#include <QDockWidget>
#include <QHash>
#include <QMainWindow>
#include <QTimer>

#include "platform/command.h"
#include "platform/resource.h"

class QMenu;
class QToolBar;
class QToolButton;

class CDockablePane : public QDockWidget, public CCmdTarget {
 public:
  /// `name` is the key under which the frame remembers where the pane stands.
  CDockablePane(const QString& name, const QString& title, QWidget* parent);

  /// Whether there is anything to be seen in it; while there is not, the command that shows it is grey.
  virtual bool HasContent() const { return true; }

  /// Whether the keyboard goes there.
  bool IsActive() const { return isAncestorOf(QApplication::focusWidget()); }
  /// Comes to the front and takes the keyboard. Escape gives it back to the middle of the main window.
  void Activate();
  void PutAway();

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  /// Puts buttons for these commands above what the pane shows.
  void SetContent(std::initializer_list<int> commands, QWidget* content);
  /// What is to be read where the pane's list has no rows.
  void SayWhenEmpty(const QString& text);

 private:
  void leave();
};

/// Which toolbars stand where: names separated by commas, a line for each row. Each bar stands to the left of the one
/// named before it.
struct BarLists {
  QString top, bottom, hidden;
};

class CFrameWndEx : public QMainWindow, public CCmdTarget {
 public:
  CFrameWndEx();

  /// Makes the menu bar and the toolbars, once all commands are bound: a bar of which nothing is built is left out. A
  /// bar's line is: bar NAME "Title" [area=bottom] [hidden] [break]; below it
  /// stand command numbers, "-", menu:POPUP:ICON for a button that opens a context menu, and widget:NAME for what
  /// OnCreateBarWidget makes. In a menu, "bars" stands for what shows and hides each bar.
  void LoadMenus(const QString& resource);

  /// A context menu of the resource; the frame owns it.
  QMenu* PopupMenu(const QString& name) const { return popups_.value(name); }
  QToolBar* Bar(const QString& name) const { return bars_.value(name); }
  QList<QToolBar*> Bars() const { return bars_.values(); }

  /// Where the resource has the bars, and another order for them. Names of bars that do not exist are skipped; bars
  /// that no row names are hidden.
  const BarLists& GetBarLists() const { return lists_; }
  void DockBars(const BarLists& lists);

  /// What stands on a bar, in the words of the resource: command numbers, "-", and the bar's own controls.
  QStringList GetBarItems(const QString& bar) const;
  /// Puts other items there and remembers them. A bar has only those controls that the resource gave it.
  void SetBarItems(const QString& bar, const QStringList& items);
  /// All items that the resource gave a bar.
  QStringList GetStandardBarItems(const QString& bar) const { return standardItems_.value(bar); }
  /// A control of a bar; nullptr for other items.
  QWidget* GetBarControl(const QString& bar, const QString& item) const;

  /// Places of the window, its bars and its panes. They are written only when they have changed.
  void SaveBarState(const QString& section);
  bool LoadBarState(const QString& section);
  /// Hides all panes, and all bars but one, as long as there is nothing for them to work on.
  void HideBarsBut(const QString& bar);
  void ShowBarsAgain();
  /// Puts the bars back where the resource has them, with what it has on them.
  void ResetBars();

 protected:
  /// Gives the frame what tells its state. That stands beside the bars at the bottom where there is room for a text of
  /// this many letters, and else below them.
  void SetStatus(QWidget* status, int letters);
  bool IsStatusBesideBars() const { return statusPlace_->isAncestorOf(statusCells_); }
  /// Called before a menu is shown; its actions are brought up to date afterwards.
  virtual void OnShowPopupMenu(QMenu&) {}
  /// A control of a bar; nullptr for one that is not built.
  virtual QWidget* OnCreateBarWidget(const QString& name);
  /// Called soon after an input and once a second, never during long work; the commands are up to date then.
  virtual void OnIdle() {}
  bool eventFilter(QObject* watched, QEvent* event) override;
  void showEvent(QShowEvent* event) override;
  bool event(QEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;

 private:
  void idlePass();
  void raiseFloating();
  QMenu* makeMenu(const QString& title);
  QMenu* popup(const QString& name);
  QWidget* openContainer(const ResLine& line, QWidget* parent);
  void addEntries(const ResLine& line, QWidget* container);
  void addBarItem(QToolBar& bar, const QString& item);
  QAction* addMenuButton(QToolBar& bar, const QString& menu, const QString& icon);
  void fillBar(QToolBar& bar, const QStringList& items);
  void updateMenuButtons();
  void hideEmptyMenus();
  void keepStandardBars();
  void placeStatus();

  QHash<QString, QMenu*> popups_;
  QHash<QString, QToolBar*> bars_;
  QHash<QString, QStringList> standardItems_;  ///< of each bar
  QHash<QString, QAction*> controls_;          ///< by bar and item, "NavBar/widget:page"
  BarLists lists_;
  QMenu* barMenu_ = nullptr;
  std::vector<std::pair<QToolButton*, QString>> menuButtons_;  ///< of the bars, with the names of their menus
  QTimer soon_, regular_;
  QByteArray standardBars_, savedBars_, savedFrame_;
  QByteArray allBars_;                                       ///< and panes, while most of them are hidden
  QWidget *statusCells_ = nullptr, *statusPlace_ = nullptr;  ///< the place is beside the bars
  QToolBar* statusBeside_ = nullptr;
  int statusLetters_ = 0;
  bool shown_ = false;
};
