/*
 * Builds the menus, context menus and toolbars of a main window from a resource, keeps them up to
 * date, and lets the user rearrange them. LoadMenus reads the lines, and popups, bars and bar
 * controls are filed by name, so a line can refer to what comes later. From then on two timers and
 * an application-wide event filter lead to idlePass, which refreshes actions, menu buttons and the
 * status line. SetStatus has to come before LoadMenus, which docks the status bar behind the
 * others and records the standard layout. LoadBarState comes after it, since a layout can only be
 * restored to bars that exist.
 */
#include "platform/frame.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QRegularExpression>
#include <QStatusBar>
#include <QToolBar>
#include <QToolButton>
#include <QVBoxLayout>
#include <QWidgetAction>
#include <algorithm>
#include <utility>

#include "platform/accesskeys.h"
#include "platform/busy.h"
#include "platform/icons.h"
#include "platform/profile.h"

namespace {
constexpr int kIdleInterval = 100;                    // milliseconds from an input to the idle pass
constexpr int kRegularInterval = 1000;                // milliseconds between two passes without input
constexpr int kLayoutVersion = 2;                     // a layout saved under another number is not restored
const QString kButtons = QStringLiteral("Buttons/");  // of each toolbar that the user changed
}  // namespace

// Takes out all white space before splitting at the commas, so "Main, Edit" gives "Main" and
// "Edit". The list is a copy, which is why remove() may change it.
static QStringList names(QString list) {
  return list.remove(QRegularExpression(QStringLiteral("\\s"))).split(u',', Qt::SkipEmptyParts);
}

// QMainWindow finds a pane in a saved layout by its object name, so the name must be unique and
// stay the same between runs.
CDockablePane::CDockablePane(const QString& name, const QString& title, QWidget* parent) : QDockWidget(title, parent) {
  setObjectName(name);
}

void CDockablePane::SetContent(std::initializer_list<int> commands, QWidget* content) {
  auto* inside = new QWidget;
  auto* column = new QVBoxLayout(inside);
  column->setContentsMargins({});
  column->setSpacing(0);
  auto* bar = new QToolBar;
  bar->setIconSize({18, 18});
  // These are the router's own action objects, the same ones that stand in menus, so a change of
  // state shows in both places.
  for (const int id : commands) bar->addAction(CommandRouter::get().Action(id));
  column->addWidget(bar);
  column->addWidget(content);
  setWidget(inside);
}

// Object name by which a second call of SayWhenEmpty finds the label of the first.
static constexpr char kWhenEmpty[] = "whenEmpty";

// Needs a view inside the pane that already has its model: the signals are connected to the model
// of this moment, not to one set later. A second call only changes the text.
void CDockablePane::SayWhenEmpty(const QString& text) {
  auto* list = findChild<QAbstractItemView*>();
  if (auto* said = list->viewport()->findChild<QLabel*>(kWhenEmpty)) return said->setText(text);
  auto* label = new QLabel(text);
  label->setObjectName(kWhenEmpty);
  label->setAlignment(Qt::AlignCenter);
  label->setWordWrap(true);
  label->setForegroundRole(QPalette::PlaceholderText);
  (new QVBoxLayout(list->viewport()))->addWidget(label);
  // Counts top-level rows. The label is the context of the connections below, so they end when it
  // is deleted.
  const auto show = [model = list->model(), label] { label->setVisible(model->rowCount() == 0); };
  connect(list->model(), &QAbstractItemModel::rowsInserted, label, show);
  connect(list->model(), &QAbstractItemModel::rowsRemoved, label, show);
  connect(list->model(), &QAbstractItemModel::modelReset, label, show);
}

// show() brings back a hidden pane and raise() one that lies behind another tab. A floating pane
// is a window of its own and must be activated as well, or the keys would still go elsewhere.
void CDockablePane::Activate() {
  show();
  raise();
  if (isFloating()) activateWindow();
  QWidget* list = findChild<QAbstractItemView*>();
  (list ? list : widget())->setFocus();
}

void CDockablePane::PutAway() {
  // The focus has to move while the pane still shows; after hide() Qt would pick the next widget
  // by itself.
  if (IsActive()) leave();
  hide();
}

void CDockablePane::leave() {
  // Asks the parent, because window() of a floating pane is the pane itself. The cast requires
  // that the pane belongs to a QMainWindow with a central widget.
  QWidget* window = parentWidget()->window();
  window->activateWindow();
  static_cast<QMainWindow*>(window)->centralWidget()->setFocus();
}

// A key gets here only if the focused widget inside has not used it, so Escape can first end an
// edit in a list, say, and then leave the pane.
void CDockablePane::keyPressEvent(QKeyEvent* event) {
  event->key() == Qt::Key_Escape ? leave() : QDockWidget::keyPressEvent(event);
}

CFrameWndEx::CFrameWndEx() {
  setDockOptions(AnimatedDocks | AllowTabbedDocks | AllowNestedDocks);
  setMinimumSize(400, 350);
  // Input asks for an idle pass soon; what changes without input is noticed by the next regular one.
  soon_.setSingleShot(true);
  soon_.setInterval(kIdleInterval);
  regular_.setInterval(kRegularInterval);
  connect(&soon_, &QTimer::timeout, this, [this] { idlePass(); });
  connect(&regular_, &QTimer::timeout, this, [this] { idlePass(); });
  regular_.start();
  // On the application rather than the frame, so that input in floating panes and dialogs also
  // leads to a pass.
  qApp->installEventFilter(this);
}

void CFrameWndEx::idlePass() {
  if (!isVisible()) return;
  // Tries again after kIdleInterval, so the pass is put off during long work, not lost.
  if (CBusyScope::busy()) return soon_.start();
  // Comes first because hideEmptyMenus goes by the visibility that the actions have by then.
  CommandRouter::get().UpdateAll();
  updateMenuButtons();
  hideEmptyMenus();
  placeStatus();
  OnIdle();
}

bool CFrameWndEx::eventFilter(QObject*, QEvent* event) {
  switch (event->type()) {
    case QEvent::KeyRelease:
      soon_.start();  // anew, for whoever types doesn't wait between two letters
      break;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::Wheel:
    case QEvent::FocusIn:
    case QEvent::WindowActivate:
      // A running timer is left alone: wheel events 60 ms apart still get their pass 100 ms after
      // the first, whereas a restart each time would delay it until the wheel rests.
      if (!soon_.isActive()) soon_.start();
      break;
    default:
      break;
  }
  // The filter only watches; true would keep the event from its receiver.
  return false;
}

void CFrameWndEx::showEvent(QShowEvent* event) {
  QMainWindow::showEvent(event);
  // The rest is for the first showing only, not for each return from being minimized or hidden.
  if (std::exchange(shown_, true)) return;
  hideEmptyMenus();
  // Waits for the event loop, since the frame is not yet through with being shown here.
  QTimer::singleShot(0, this, [this] { raiseFloating(); });
}

// Bars and panes that float from the last time come up before the frame does; window managers keep them above it only
// when it was there first.
void CFrameWndEx::raiseFloating() {
  for (QWidget* each : findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
    const bool floats = qobject_cast<QToolBar*>(each) || qobject_cast<QDockWidget*>(each);
    if (!floats || !each->isWindow() || !each->isVisible()) continue;
    each->hide();
    each->show();
  }
}

// Brings the entries of a menu up to date, and says what there is. A submenu is grey when all that is in it is, and
// hidden when the configuration hides all of it. Context menus show only what can be done here.
struct MenuEntries {
  bool visible = false, enabled = false;  ///< any of them
};
// Works from the innermost menu outwards, so a submenu's own action is set before it is counted
// for the menu above. With a submenu whose entries are visible but all grey, a menu of the menu
// bar shows it grey and a context menu leaves it out.
static MenuEntries updateEntries(const QMenu& menu, bool context = false) {
  MenuEntries entries;
  for (QAction* action : menu.actions()) {
    if (action->menu()) {
      const MenuEntries below = updateEntries(*action->menu(), context);
      action->setVisible(below.visible && (below.enabled || !context));
      action->setEnabled(below.enabled);
    }
    // Data of 0 means that the action is no command of the router, as with separators and the
    // switches for the bars.
    if (action->data().toInt()) CommandRouter::get().Update(*action);
    if (action->isSeparator() || !action->isVisible()) continue;
    entries.visible = true;
    entries.enabled |= action->isEnabled();
  }
  return entries;
}

QMenu* CFrameWndEx::makeMenu(const QString& title) {
  auto* menu = new QMenu(title, this);
  menu->setToolTipsVisible(false);
  connect(menu, &QMenu::aboutToShow, this, [this, menu] {
    // Goes first, so that entries it adds or changes are brought up to date by the next line.
    OnShowPopupMenu(*menu);
    // Only popup() gives a menu an object name, and does so after makeMenu, so the name is read
    // when the menu opens and not when it is made.
    updateEntries(*menu, !menu->objectName().isEmpty());
  });
  return menu;
}

// It can be named before its line is read.
QMenu* CFrameWndEx::popup(const QString& name) {
  // A reference into the table, so the new menu is stored by the assignment below. LoadMenus stops
  // the program if a menu named this way never gets entries.
  QMenu*& menu = popups_[name];
  if (!menu) {
    menu = makeMenu({});
    menu->setObjectName(name);
  }
  return menu;
}

// A line that begins a menu bar, a context menu, a toolbar or a submenu; nullptr for a line of entries.
QWidget* CFrameWndEx::openContainer(const ResLine& line, QWidget* parent) {
  // The line must have a token. A quoted one is the title of a menu and needs a parent to hang in;
  // the other kinds ignore the parent.
  const ResToken& first = line.tokens[0];
  const QString name = line.tokens.value(1).text;
  if (first.quoted) {
    QMenu* menu = makeMenu(first.text);
    parent->addAction(menu->menuAction());
    return menu;
  }
  if (first.text == u"menubar") return menuBar();
  if (first.text == u"popup") {
    popup(name)->setTitle(line.tokens.value(2).text);
    return popup(name);
  }
  if (first.text != u"bar") return nullptr;
  auto* bar = new QToolBar(line.tokens.value(2).text, this);
  // Saved layouts, bars_ and the profile all know the bar by this name.
  bar->setObjectName(name);
  bar->setIconSize({20, 20});
  const bool bottom = line.options.value("area") == u"bottom";
  bool hidden = false, wrapped = false;
  for (const ResToken& token : line.tokens) {
    wrapped |= token.text == u"break";
    hidden |= token.text == u"hidden";
  }
  if (wrapped) addToolBarBreak(bottom ? Qt::BottomToolBarArea : Qt::TopToolBarArea);
  addToolBar(bottom ? Qt::BottomToolBarArea : Qt::TopToolBarArea, bar);
  bar->setVisible(!hidden);
  // Records the row in the form that DockBars reads: rows from top to bottom, each with its last
  // bar first. Bars A and B, then C with a break, give "A", "B,A" and "B,A\nC".
  QString& rows = bottom ? lists_.bottom : lists_.top;
  const bool begins = wrapped || rows.isEmpty();
  if (wrapped && !rows.isEmpty()) rows += u'\n';
  rows.insert(rows.lastIndexOf(u'\n') + 1, begins ? name : name + u',');
  if (hidden) lists_.hidden += (lists_.hidden.isEmpty() ? QString() : QStringLiteral(",")) + name;
  return bars_[name] = bar;
}

// The context menu can stand below in the resource, so it is looked up when all are there.
QAction* CFrameWndEx::addMenuButton(QToolBar& bar, const QString& menu, const QString& icon) {
  auto* button = new QToolButton;
  button->setIcon(themedIcon(icon));
  button->setPopupMode(QToolButton::InstantPopup);
  button->setFocusPolicy(Qt::NoFocus);
  // LoadMenus gives the button its menu, title and accessible name; until then it has none.
  menuButtons_.push_back({button, menu});
  return bar.addWidget(button);
}

// A control that was taken off the bar comes back.
void CFrameWndEx::addBarItem(QToolBar& bar, const QString& item) {
  if (item == u"-") {
    bar.addSeparator();
    return;
  }
  if (QAction* command = CommandRouter::get().Action(item.toInt())) {
    bar.addAction(command);
    addAction(command);  // its keys work without a menu being open
    return;
  }
  // The key holds the bar too, so two bars can each have their own control for one item. Nothing
  // called while this reference is in use may insert into controls_, as that could move the entry.
  QAction*& control = controls_[bar.objectName() + u'/' + item];
  if (control)
    bar.addAction(control);
  else if (item.startsWith(u"menu:"))
    control = addMenuButton(bar, item.section(u':', 1, 1), item.section(u':', 2));
  else if (QWidget* widget = OnCreateBarWidget(item.section(u':', 1))) {
    if (widget->accessibleName().isEmpty()) widget->setAccessibleName(widget->toolTip());
    if (const auto* list = qobject_cast<QComboBox*>(widget); list && list->isEditable())
      list->lineEdit()->setAccessibleName(list->accessibleName());  // it has the focus when one types there
    control = bar.addWidget(widget);
  }
}

// Such a button is grey when its whole menu is.
void CFrameWndEx::updateMenuButtons() {
  for (const auto& [button, name] : menuButtons_) {
    if (!button->isVisible()) continue;
    // Calls updateEntries without the context flag, as the question here is only whether anything
    // can be done. The menu is updated anew when it opens.
    button->setEnabled(updateEntries(*button->menu()).enabled);
  }
}

// The configuration can hide all that a menu has.
static bool hasVisible(const QMenu& menu) {
  // Looks into submenus instead of asking their actions, whose visibility is only as recent as the
  // last updateEntries. Separators don't count, so a menu with nothing else is empty.
  const QList<QAction*> actions = menu.actions();
  return std::any_of(actions.begin(), actions.end(), [](const QAction* each) {
    return each->menu() ? hasVisible(*each->menu()) : !each->isSeparator() && each->isVisible();
  });
}

void CFrameWndEx::hideEmptyMenus() {
  for (QAction* action : menuBar()->actions()) {
    if (action->menu()) action->setVisible(hasVisible(*action->menu()));
  }
}

// Directly on the menu bar only commands can stand, because menu is null there and the other kinds
// of entry need it.
void CFrameWndEx::addEntries(const ResLine& line, QWidget* container) {
  auto* menu = qobject_cast<QMenu*>(container);
  auto* bar = qobject_cast<QToolBar*>(container);
  for (const ResToken& token : line.tokens) {
    QAction* action = CommandRouter::get().Action(token.text.toInt());
    // toInt() gives 0 for a word, so only a number without a command stops the program.
    if (!action && token.text.toInt()) qFatal("menus, line %d: no command %s", line.number, qPrintable(token.text));
    if (bar) {
      // Kept as the standard that GetStandardBarItems, SetBarItems and ResetBars go back to.
      standardItems_[bar->objectName()] << token.text;
      addBarItem(*bar, token.text);
    } else if (action) {
      container->addAction(action);
      addAction(action);  // its keys work without a menu being open
    } else if (token.text == u"bars") {
      barMenu_ = menu;  // filled when all bars are there
    } else if (token.text.startsWith(u"menu:")) {
      menu->addMenu(popup(token.text.section(u':', 1)));
    } else {
      // Whatever is not recognized above becomes a separator.
      menu->addSeparator();
    }
  }
}

// ---- What stands on the bars

QStringList CFrameWndEx::GetBarItems(const QString& bar) const {
  QStringList items;
  for (QAction* action : Bar(bar)->actions()) {
    const int id = action->data().toInt();
    // Finds the key by its value and cuts off the bar: "Main/menu:view:eye" gives "menu:view:eye".
    // An action that is neither separator, command nor known control gives an empty text and is
    // left out.
    const QString control = controls_.key(action).section(u'/', 1);
    const QString item = action->isSeparator() ? QStringLiteral("-") : id ? QString::number(id) : control;
    if (!item.isEmpty()) items << item;
  }
  return items;
}

// Gives nullptr for a command, and for a control that was never made for this bar.
QWidget* CFrameWndEx::GetBarControl(const QString& bar, const QString& item) const {
  const auto* control = qobject_cast<QWidgetAction*>(controls_.value(bar + u'/' + item));
  return control ? control->defaultWidget() : nullptr;
}

void CFrameWndEx::fillBar(QToolBar& bar, const QStringList& items) {
  for (QAction* action : bar.actions()) {
    bar.removeAction(action);
    // A separator was made for this bar alone. Commands are shared with the menus, and controls
    // stay in controls_ to be put back later, so neither may be deleted.
    if (action->isSeparator()) delete action;
  }
  for (const QString& item : items) {
    // Skips what a saved list names but this run doesn't have. Controls count only if LoadMenus
    // has already made them for this bar.
    const bool known = item == u"-" || CommandRouter::IsBuilt(item.toInt()) || GetBarControl(bar.objectName(), item);
    if (known) addBarItem(bar, item);
  }
}

void CFrameWndEx::SetBarItems(const QString& bar, const QStringList& items) {
  if (items == GetBarItems(bar)) return;
  fillBar(*Bar(bar), items);
  // The profile holds only bars that differ from the standard, so the others follow the resource
  // when it changes. Items are separated by blanks and must not contain any.
  if (items == GetStandardBarItems(bar))
    profile().remove(kButtons + bar);
  else
    profile().setValue(kButtons + bar, items.join(u' '));  // an empty list would count as none
}

// Meant to run once, since the standard items and menu buttons are appended to. Mistakes in the
// resource end the program.
void CFrameWndEx::LoadMenus(const QString& resource) {
  struct Open {
    int indent;
    QWidget* container;
  };
  QVector<Open> open;
  // Indentation does the nesting: a line closes all containers indented as far or further. After
  // indents 0, 2 and 4, a line at 2 closes the last two and lands in the one at 0.
  for (const ResLine& line : readResource(resource)) {
    while (!open.isEmpty() && open.last().indent >= line.indent) open.removeLast();
    QWidget* parent = open.isEmpty() ? nullptr : open.last().container;
    if (QWidget* container = openContainer(line, parent))
      open << Open{line.indent, container};
    else if (parent)
      addEntries(line, parent);
    else
      qFatal("%s, line %d: entries outside a menu", qPrintable(resource), line.number);
  }
  for (const QMenu* menu : std::as_const(popups_))
    if (menu->isEmpty()) qFatal("%s: there is no popup %s", qPrintable(resource), qPrintable(menu->objectName()));
  for (const auto& [button, name] : menuButtons_) {
    QMenu* menu = popup(name);
    button->setMenu(menu);
    button->setToolTip(menu->title());
    button->setAccessibleName(menu->title());
  }
  // Keys work without a menu entry, too.
  for (const int id : CommandRouter::get().Ids())
    if (QAction* action = CommandRouter::get().Action(id); !actions().contains(action)) addAction(action);
  if (barMenu_) {
    QList<QToolBar*> bars = bars_.values();
    std::sort(bars.begin(), bars.end(),
              [](auto* a, auto* b) { return a->windowTitle().localeAwareCompare(b->windowTitle()) < 0; });
    for (const QToolBar* bar : bars) barMenu_->addAction(bar->toggleViewAction());
  }
  QList<QWidget*> menus{menuBar()};  // first of all: its entries keep their keys
  // Direct children are enough, for makeMenu gives every menu the frame as its parent, submenus
  // included.
  for (QMenu* menu : findChildren<QMenu*>(Qt::FindDirectChildrenOnly)) menus << menu;
  SeparateAccessKeys(menus);
  // The user's own buttons come after the standard ones, which have created the controls that
  // fillBar looks for.
  for (QToolBar* bar : std::as_const(bars_)) {
    const QString key = kButtons + bar->objectName();
    if (profile().contains(key)) fillBar(*bar, profile().value(key).toString().split(u' ', Qt::SkipEmptyParts));
  }
  keepStandardBars();
}

// ---- The bars as a whole

void CFrameWndEx::SetStatus(QWidget* status, int letters) {
  statusCells_ = status;
  statusLetters_ = letters;
  statusPlace_ = new QWidget;
  (new QHBoxLayout(statusPlace_))->setContentsMargins({});
  statusBeside_ = new QToolBar(this);
  statusBeside_->setObjectName(QStringLiteral("Status"));
  statusBeside_->setMovable(false);
  // Keeps this bar out of the context menu in which QMainWindow offers its toolbars.
  statusBeside_->toggleViewAction()->setVisible(false);
  statusBeside_->addWidget(statusPlace_);
  statusBar()->setSizeGripEnabled(false);
  statusBar()->addWidget(status, 1);
}

void CFrameWndEx::keepStandardBars() {
  // Adding a bar that is already docked moves it to the end, so this also holds after DockBars has
  // added the others anew.
  if (statusBeside_) addToolBar(Qt::BottomToolBarArea, statusBeside_);  // behind all others
  standardBars_ = saveState(kLayoutVersion);
}

void CFrameWndEx::placeStatus() {
  if (!statusCells_) return;
  int bars = 0;
  for (const QToolBar* bar : std::as_const(bars_)) {
    // isHidden() tells whether the bar itself was hidden; isVisible() would be false for all bars
    // until the frame shows.
    const bool below = toolBarArea(bar) == Qt::BottomToolBarArea && !bar->isHidden() && !bar->isFloating();
    if (below) bars += bar->sizeHint().width();
  }
  // With bars 500 pixels wide and 60 letters of 7 pixels, 920 are needed: the cells stand beside
  // the bars in a frame of 1000 and below them in one of 900.
  const bool beside = bars > 0 && bars + statusLetters_ * fontMetrics().averageCharWidth() <= width();
  if (beside != IsStatusBesideBars()) {
    beside ? statusPlace_->layout()->addWidget(statusCells_) : statusBar()->addWidget(statusCells_, 1);
    // Qt hides a widget that gets a new parent, so it must be shown again.
    statusCells_->show();
  }
  statusBeside_->setVisible(beside);
  statusBar()->setVisible(!beside);
}

// Nobody tells a button that the mouse has left it while a dialog holds the window: it would go on looking chosen.
bool CFrameWndEx::event(QEvent* event) {
  if (event->type() == QEvent::WindowBlocked || event->type() == QEvent::WindowUnblocked) {
    for (auto* button : findChildren<QToolButton*>()) {
      if (!button->testAttribute(Qt::WA_UnderMouse)) continue;
      button->setAttribute(Qt::WA_UnderMouse, false);
      button->update();
    }
  }
  return QMainWindow::event(event);
}

void CFrameWndEx::resizeEvent(QResizeEvent* event) {
  QMainWindow::resizeEvent(event);
  placeStatus();
}

void CFrameWndEx::HideBarsBut(const QString& bar) {
  // Only the first call saves the layout. A second one, for another bar, would otherwise replace
  // the full layout by the reduced one.
  if (allBars_.isEmpty()) allBars_ = saveState(kLayoutVersion);
  for (QDockWidget* each : findChildren<QDockWidget*>(Qt::FindDirectChildrenOnly)) each->hide();
  for (QToolBar* each : std::as_const(bars_)) {
    if (each->objectName() != bar) each->hide();
  }
}

// With those that were switched on meanwhile.
void CFrameWndEx::ShowBarsAgain() {
  if (allBars_.isEmpty()) return;
  // Noted before the restore, which hides each bar that was hidden in the saved layout.
  QList<QToolBar*> seen = bars_.values();
  seen.removeIf([](const QToolBar* each) { return each->isHidden(); });
  // Emptying allBars_ ends the reduced state, so SaveBarState takes the current layout again.
  restoreState(std::exchange(allBars_, {}), kLayoutVersion);
  for (QToolBar* each : seen) each->show();
  placeStatus();
}

void CFrameWndEx::DockBars(const BarLists& lists) {
  lists_ = lists;
  for (QToolBar* bar : std::as_const(bars_)) {
    // Has to precede removeToolBar, as a break is found through the bar that follows it.
    removeToolBarBreak(bar);
    removeToolBar(bar);
  }
  const QStringList hidden = names(lists.hidden);
  const struct {
    Qt::ToolBarArea area;
    const QString& rows;
  } sides[] = {{Qt::TopToolBarArea, lists.top}, {Qt::BottomToolBarArea, lists.bottom}};
  for (const auto& side : sides) {
    bool first = true;
    for (const QString& row : side.rows.split(u'\n')) {
      bool begun = false;
      // The row names its last bar first, while addToolBar appends; going backwards through "B,A"
      // docks A and then B.
      const QStringList fromTheRight = names(row);
      for (auto name = fromTheRight.rbegin(); name != fromTheRight.rend(); ++name) {
        QToolBar* bar = bars_.value(*name);
        if (!bar) continue;
        // Waits for the first known bar of a row, so a row with only unknown names leaves no break
        // behind, and the first row used gets none.
        if (!begun && !first) addToolBarBreak(side.area);
        begun = true;
        addToolBar(side.area, bar);
        // Needed for the visible ones too, since removeToolBar has hidden them all.
        bar->setVisible(!hidden.contains(*name));
      }
      first &= !begun;
    }
  }
  // The new arrangement becomes the one that ResetBars returns to.
  keepStandardBars();
}

void CFrameWndEx::ResetBars() {
  for (const QToolBar* bar : std::as_const(bars_))
    SetBarItems(bar->objectName(), GetStandardBarItems(bar->objectName()));
  restoreState(standardBars_, kLayoutVersion);
}

// A frame whose resource names controls of its own must override this; the base knows none and
// ends the program.
QWidget* CFrameWndEx::OnCreateBarWidget(const QString& name) {
  qFatal("no bar control %s", qPrintable(name));
}

void CFrameWndEx::SaveBarState(const QString& section) {
  const auto save = [&](const char* name, const QByteArray& now, QByteArray& saved) {
    // Remembers the new state and writes only if it differs from the last, so frequent calls don't
    // touch the profile without need.
    if (std::exchange(saved, now) != now) profile().setValue(section + QLatin1String(name), now);
  };
  save("/Frame", saveGeometry(), savedFrame_);
  // While HideBarsBut is in force, the full layout is saved, so the next start doesn't come up
  // with the bars missing.
  save("/Bars", allBars_.isEmpty() ? saveState(kLayoutVersion) : allBars_, savedBars_);
}

bool CFrameWndEx::LoadBarState(const QString& section) {
  restoreGeometry(profile().value(section + QStringLiteral("/Frame")).toByteArray());
  // False if nothing was saved or the layout version differs; the bars then stay as they are.
  const bool known = restoreState(profile().value(section + QStringLiteral("/Bars")).toByteArray(), kLayoutVersion);
  // Taken as already saved, so SaveBarState writes the bars only once they change from here.
  savedBars_ = saveState(kLayoutVersion);
  return known;
}
