/*
 * Holds the main window together: one document, its view, a start page for when there is none, and
 * the panes, tools and bars that features add. The constructor builds these in a fixed order,
 * since bars need the controls of the features and the stored layout needs the bars. Later signals
 * drive it: ContentGoing saves the place in the document, ContentLoaded shows the view and
 * restores or chooses the place, ContentClosed goes back to the start page. Commands go along the
 * route set in the constructor, and OnIdle catches up with title, saving and stored layout.
 */
#include "sevo/shell/mainframe.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QComboBox>
#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QScreen>
#include <QStackedWidget>
#include <QTimer>
#include <QToolBar>
#include <QUrl>
#include <QUrlQuery>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/form/dklink.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkutils.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "sevo/document/docidle.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/app.h"
#include "sevo/shell/features.h"
#include "sevo/shell/gating.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/noticebar.h"
#include "sevo/shell/oemdll.h"
#include "sevo/shell/oemframe.h"
#include "sevo/shell/startpage.h"
#include "sevo/shell/statusbar.h"
#include "sevo/shell/viewcommands.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "sevo/view/viewswitches.h"
#include "utils/appservices.h"
#include "utils/barfield.h"
#include "utils/desktop.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"
#include "utils/pagecontrols.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"

namespace {

constexpr int kRecentFiles = 4;
constexpr int kRest = 1000;         // milliseconds without an edit, before the copy for recovery is made
constexpr int kStatusLetters = 32;  // of the cells behind the sentence about a tool
constexpr int kBetweenSides = 4;    // pixels between the page view and what stands beside it
// Each major version begins with its own bars.
const QString kLayout = QStringLiteral("Settings") + QString::fromLatin1(kProductVersion).section(u'.', 0, 0);
constexpr char kRecentKey[] = "Recent File List/Files";
constexpr const char* kZooms[] = {"1600%", "800%", "400%", "200%", "150%", "125%", "100%", "75%", "50%", "25%", "12%"};

// Set by the constructor and cleared by the destructor. The free functions below do without a
// frame, except GetActiveDocument, which must not be called before there is one.
CMainFrame* theFrame = nullptr;

// Much higher than wide, all pages together.
bool isLong(const PageColumn& pages) {
  double height = 0;
  for (int i = 0; i < pages.count(); ++i) height += pages.points(i).height();
  // Measured against the width of the first page: with pages of 595 by 842, seven make 5894 and
  // fall short of 5950, eight make 6736 and count as long.
  return pages.count() > 0 && height >= 10 * pages.points(0).width();
}

// Documents and pictures, when there are any among the files; else all of them, which somebody may know.
QStringList droppedFiles(const QMimeData* data) {
  QStringList files, documents;
  for (const QUrl& url : data->urls()) {
    if (url.isLocalFile()) files << url.toLocalFile();
  }
  std::ranges::copy_if(files, std::back_inserter(documents), IsDocumentFile);
  return documents.isEmpty() ? files : documents;
}

}  // namespace

CMainFrame* GetMainFrame() {
  return theFrame;
}

DKDoc* GetActiveDKDoc() {
  return theFrame ? theFrame->GetActiveDocument().GetDKDoc() : nullptr;
}

CTalvekSevoDoc& GetActiveDocument() {
  return theFrame->GetActiveDocument();
}

bool SetStatusText(const QString& text) {
  return theFrame && theFrame->SetStatusText(text);
}

int ShowNotice(const QString& text, const std::vector<NoticeButton>& buttons) {
  return theFrame ? theFrame->GetNotices().Add(text, buttons) : 0;
}

void HideNotice(int number) {
  if (theFrame) theFrame->GetNotices().Remove(number);
}

CMainFrame::CMainFrame()
    : view_(new CTalvekSevoView(document_, this)), start_(new StartPage(*this)), centre_(new QStackedWidget) {
  // Comes before all that is built below, so that GetMainFrame works for features and panes
  // already.
  theFrame = this;
  setAcceptDrops(true);
  status_ = new MainStatusBar;
  status_->setSizeGripEnabled(false);
  centre_->addWidget(start_);
  auto* sides = new QWidget;
  sides_ = new QBoxLayout(QBoxLayout::LeftToRight, sides);
  sides_->setContentsMargins({});
  sides_->setSpacing(kBetweenSides);
  sides_->addWidget(view_, 1);
  centre_->addWidget(sides);
  notices_ = new NoticeBar;
  auto* middle = new QWidget;
  auto* column = new QVBoxLayout(middle);
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addWidget(notices_);
  column->addWidget(centre_, 1);
  setCentralWidget(middle);
  middle->setFocusProxy(view_);
  switches_ = std::make_unique<ViewSwitches>(*view_, document_);
  AddCommandTarget(switches_.get());
  edition_ = std::make_unique<OEMFrame>(*this);
  AddCommandTarget(edition_.get());
  document_.leaveEditingState = [this] { return view_->EndPendingEdit(); };
  // Before the panes hear of a document: some are there for certain ones only.
  connect(&document_, &CTalvekSevoDoc::ContentLoaded, this, &CMainFrame::ShowBarsForDocument);
  bindTools({{Cmd::HandTool, CTalvekSevoView::HandTool}, {Cmd::ZoomTool, CTalvekSevoView::ZoomTool}});
  takeDropped();
  AddFeatures(*this);
  AddCommands(std::make_unique<ViewCommands>());
  // What is read most: languages need more or less room for it.
  const QString hint = translated(view_->GetTool(CTalvekSevoView::TextTool)->GetHint(CTalvekSevoView::TextTool));
  SetStatus(status_, static_cast<int>(hint.size()) + kStatusLetters);
  // After AddFeatures, since OnCreateBarWidget hands out the controls and dockPanes docks the
  // panes that features have brought.
  makeBars();
  dockPanes();
  CDialog::SetSubject([this] { return view_->GetSubject(); });
  resize(QSize(1180, 860).boundedTo(screen()->availableSize() * 0.94));
  // Needs the bars and panes in place. The stored state may show bars that this edition or an
  // empty window should not have, so ShowBarsForDocument has to follow.
  LoadBarState(kLayout);
  ShowBarsForDocument();
  connectDocument();
  CommandRouter::get().SetRoute([this] {
    std::vector<CCmdTarget*> route;
    // From the nearest to the most general: a text field being edited, panes around the focus from
    // the inside out, the current tool, the view, the frame, then the other targets. A command
    // that several of them know thus reaches first the one the user is working in.
    if (FieldCommands::GetField()) route.push_back(&field_);
    for (QWidget* widget = QApplication::focusWidget(); widget; widget = widget->parentWidget()) {
      if (auto* pane = dynamic_cast<CDockablePane*>(widget)) route.push_back(pane);
    }
    if (CCmdTarget* tool = view_->GetToolCommands()) route.push_back(tool);
    route.push_back(view_);
    route.push_back(this);
    route.insert(route.end(), targets_.begin(), targets_.end());
    return route;
  });
  UpdateDocumentIndicators();
}

// ---- What features bring

void CMainFrame::AddPane(CDockablePane* pane, int command) {
  panes_.emplace_back(command, pane);
  for (QAbstractItemView* list : pane->findChildren<QAbstractItemView*>()) {
    if (list->accessibleName().isEmpty()) list->setAccessibleName(pane->windowTitle());
  }
  AddCommandTarget(pane);  // its buttons work without the focus too
  CommandRange(command, command, &CMainFrame::OnPane, &CMainFrame::OnUpdatePane);
}

void CMainFrame::takeTool(std::initializer_list<ToolCommand> commands, std::unique_ptr<ViewTool> tool) {
  for (const auto& [command, number] : commands) {
    const ViewTool* there = view_->GetTool(number);
    // One object may stand under several numbers, and two commands may share a number; another
    // object there is a mistake in the program and stops it at once.
    if (there && there != tool.get()) qFatal("Tool %d of command %d is taken", number, command);
    view_->AddTool(number, tool.get());
  }
  bindTools(commands);
  // The view was given a plain pointer, so tools_ has to keep the object. It is moved last, as the
  // lines above still need it.
  tools_.push_back(std::move(tool));
}

void CMainFrame::bindTools(std::initializer_list<ToolCommand> commands) {
  for (const ToolCommand& each : commands) {
    if (findTool(each.command) >= 0) qFatal("Command %d chooses another tool", each.command);
    toolCommands_.push_back(each);
    CommandRange(each.command, each.command, &CMainFrame::OnTool, &CMainFrame::OnUpdateTool);
  }
}

// The tool that a command chooses; -1 when it is none.
int CMainFrame::findTool(int command) const {
  for (const ToolCommand& each : toolCommands_) {
    if (each.command == command) return each.tool;
  }
  return -1;
}

// That the user begins with, unless the configuration keeps it away. Where the text itself is to stay, people still
// type onto the pages.
int CMainFrame::defaultTool() const {
  constexpr int kTools[] = {CTalvekSevoView::TextTool, CTalvekSevoView::HandTool, CTalvekSevoView::ObjectTool,
                            CTalvekSevoView::TextPlusTool};
  // A stored number outside the list is brought to its nearest end: 9 becomes 3, which is
  // TextPlusTool, and -1 becomes 0, TextTool.
  const int choice = std::clamp(GetTalvekPreferences().defaultTool, 0, static_cast<int>(std::size(kTools)) - 1);
  const auto isOpen = [this](int tool) {
    return std::ranges::any_of(toolCommands_, [tool](const ToolCommand& each) {
      return each.tool == tool && GetCommandGate(each.command) == CommandGate::Open;
    });
  };
  int tool = kTools[choice];
  if (tool == CTalvekSevoView::TextTool && (GetRestrictions().IsGreyed("OnMouseText") || !isOpen(tool)))
    tool = CTalvekSevoView::TextPlusTool;
  // The hand tool is the last resort and is taken without asking whether its own command is open.
  return isOpen(tool) ? tool : CTalvekSevoView::HandTool;
}

// What was being edited stays selected.
void CMainFrame::OnTool(int id) {
  // Page and object are taken from the old tool before SetToolMode, for a tool that is left may
  // let go of them.
  ViewTool* before = view_->GetTool(view_->GetToolMode());
  const int page = before ? before->GetKeptPage() : -1;
  DKVisual* edited = before ? before->GetEdited() : nullptr;
  view_->SetToolMode(findTool(id));
  // The mode is read back, not taken from the command, so nothing is selected if the view has not
  // gone over to the object tool.
  if (edited && view_->GetToolMode() == CTalvekSevoView::ObjectTool) Q_EMIT GetWishes().SelectObject(page, edited);
}

void CMainFrame::OnUpdateTool(CCmdUI& ui) {
  const int tool = findTool(ui.m_nID);
  ui.Enable(IsDocumentOpen() && document_.CheckPermission(view_->GetTool(tool)->GetPermission(tool)));
  ui.SetCheck(IsDocumentOpen() && view_->GetToolMode() == tool);
}

void CMainFrame::AddCommands(std::unique_ptr<CCmdTarget> commands) {
  AddCommandTarget(commands.get());
  commands_.push_back(std::move(commands));
}

void CMainFrame::AddBarControl(const QString& name, QWidget* control) {
  control->setParent(this);
  control->hide();  // until its bar takes it
  barControls_.insert(name, control);
}

// The place in the document stays, though half of the window may fit other zooms.
void CMainFrame::ShowBeside(QWidget* other, Qt::Orientation direction) {
  // The former widget is taken out but not deleted; whoever brought it has to see to it. With
  // nullptr for other, the view gets the whole room.
  if (beside_ && beside_ != other) beside_->setParent(nullptr);
  beside_ = other;
  sides_->setDirection(direction == Qt::Horizontal ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
  // Equal stretch gives both the same share of the room. For a widget that is in place already
  // just the direction changes.
  if (other && other->parentWidget() != view_->parentWidget()) sides_->insertWidget(0, other, 1);
}

CDockablePane* CMainFrame::GetPane(int command) const {
  const auto found =
      std::find_if(panes_.begin(), panes_.end(), [command](const auto& each) { return each.first == command; });
  return found == panes_.end() ? nullptr : found->second;
}

void CMainFrame::dockPanes() {
  QDockWidget* last = nullptr;
  for (const auto& [command, pane] : panes_) {
    pane->hide();
    // Panes that may not stand on the left go to the right side; the others become tabs of one
    // stack on the left, in the order in which they were added.
    if (!pane->isAreaAllowed(Qt::LeftDockWidgetArea)) {
      addDockWidget(Qt::RightDockWidgetArea, pane);
      continue;
    }
    addDockWidget(Qt::LeftDockWidgetArea, pane);
    if (last) tabifyDockWidget(last, pane);
    last = pane;
  }
}

static constexpr char kAsked[] = "asked";  // a property of panes that a document has opened, and nobody since

void CMainFrame::OnPane(int id) {
  CDockablePane* pane = GetPane(id);
  // From here on the pane is the user's own choice and stays when the document goes.
  pane->setProperty(kAsked, false);
  const bool hidden = pane->isHidden() || pane->visibleRegion().isEmpty();  // it can lie behind another one
  // A key first leads into a pane that is visible but not active, and puts it away when pressed
  // again there; a click on the menu or a button puts a visible pane away at once.
  const bool leadsThere = CommandRouter::get().IsCalledByKey() && !pane->IsActive();
  hidden || leadsThere ? pane->Activate() : pane->PutAway();
}

void CMainFrame::OnUpdatePane(CCmdUI& ui) {
  const CDockablePane* pane = GetPane(ui.m_nID);
  ui.Enable(pane->HasContent());
  ui.SetCheck(!pane->isHidden());
}

PageSelection CMainFrame::GetPageSelection() const {
  return {view_->GetCurrentPage(), getSelectedPages ? getSelectedPages() : std::vector<int>()};
}

// ---- Menus and bars

void CMainFrame::makeBars() {
  // The library is asked twice, before the standard menus and bars exist and again once they
  // stand. If it handles the first call, DockBars gets empty lists.
  const bool replaced = GetOEMDLL().CreateToolbars(*this, true) == OEM_HANDLED;
  LoadMenus(":/menus.txt");
  customise();
  if (replaced) DockBars({});
  GetOEMDLL().CreateToolbars(*this, false);
  // They hold fields, which have no room at the sides.
  for (const char* name : {"TextFormatBar", "NavBar"}) {
    if (QToolBar* bar = Bar(name)) bar->setAllowedAreas(Qt::TopToolBarArea | Qt::BottomToolBarArea);
  }
}

// Editions leave out whole bars with what is most on them.
void CMainFrame::ShowBarsForDocument() {
  constexpr std::pair<const char*, const char*> kLeftOut[] = {
      {"RedactBar", "OnRedactImage"}, {"AlignBar", "OnObjectAlign"}, {"TransBar", "TranslateMenu"},
      {"CompareBar", "Compare"},      {"FormBar", "OnFormEdit"},     {"PagesBar", "OnResizePages"},
      {"PagesBar", "OnPageOps"},      {"DrawBar", "OnDrawTools"},    {"AnnotBar", "OnComment"}};
  // Shows or hides the bars as a whole first; the loop then hides those left out, whatever this
  // step did. PagesBar has two entries, and either one is enough to hide it.
  IsDocumentOpen() ? ShowBarsAgain() : HideBarsBut("StdBar");
  for (const auto& [name, reason] : kLeftOut) {
    QToolBar* bar = GetRestrictions().IsDisabled(reason) ? Bar(name) : nullptr;
    if (!bar) continue;
    bar->hide();
    bar->toggleViewAction()->setVisible(false);
  }
}

// What the product configuration and the customisation library make of the menus and bars.
void CMainFrame::customise() {
  // Kept to compare with at the end: lists are taken from the configuration where it has text, the
  // library may then change them, and the bars are docked anew if something differs.
  const BarLists standard = GetBarLists();
  BarLists bars = standard;
  const struct {
    const char* element;
    QString& list;
  } lists[] = {{"TopBars", bars.top}, {"BottomBars", bars.bottom}, {"HideBars", bars.hidden}};
  for (const auto& each : lists) {
    if (const QString text = GetRestrictions().GetText(each.element); !text.isEmpty()) each.list = text;
  }
  GetOEMDLL().AdjustToolbarDocks(bars);
  if (GetRestrictions().IsDisabled("TranslateMenu")) showLocalTranslation();
  if (bars.top != standard.top || bars.bottom != standard.bottom || bars.hidden != standard.hidden) DockBars(bars);
  edition_->AddMenus();
}

// Without the online service the Translate menu offers the local commands themselves.
void CMainFrame::showLocalTranslation() {
  const QAction* online = CommandRouter::get().Action(Cmd::AutoTranslate);
  for (const QAction* top : menuBar()->actions()) {
    QMenu* menu = top->menu();
    if (!menu || menu->actions().value(0) != online) continue;
    // Looked up before the loop takes all entries out; its commands then stand in the menu
    // directly, without the submenu.
    const QMenu* local = menu->actions().constLast()->menu();
    for (QAction* action : menu->actions()) menu->removeAction(action);
    if (local) menu->addActions(local->actions());
  }
}

// Of the bars and panes, for a click with the right button on any of them.
QMenu* CMainFrame::createPopupMenu() {
  QMenu* menu = CFrameWndEx::createPopupMenu();
  if (!menu) return nullptr;
  menu->addSeparator();
  menu->addAction(CommandRouter::get().Action(Cmd::Customise));
  return menu;
}

void CMainFrame::OnShowPopupMenu(QMenu& menu) {
  edition_->ChangeMenu(menu);
}

CMainFrame::~CMainFrame() {
  // Both functions hold this frame, so they are dropped before its parts go and no command is
  // routed into them.
  CommandRouter::get().SetRoute({});
  CDialog::SetSubject({});
  theFrame = nullptr;
  // Panes are children of the window, and Qt would delete them after the members, when document_
  // is gone already.
  for (const auto& [command, pane] : panes_) delete pane;
  commands_.clear();
  delete centre_;  // the view looks at the document, which goes before the widgets do
}

void CMainFrame::connectDocument() {
  connect(&document_, &CTalvekSevoDoc::ContentGoing, this, [this] {
    // Kept for contentLoaded, which comes back to it when the same content is loaded again, and
    // takes just the tool from it for a member.
    place_.page = view_->GetCurrentPage();
    place_.tool = view_->GetToolMode();
    place_.scroll = view_->GetScrollPosition();
    view_->GetZoom(&place_.zoom, &place_.mode);
    view_->FreePageState();
  });
  connect(&document_, &CTalvekSevoDoc::ContentLoaded, this, &CMainFrame::contentLoaded);
  connect(&document_, &CTalvekSevoDoc::ContentClosed, this, [this] {
    view_->RecalcLayout();
    notices_->Clear();
    ShowBarsForDocument();
    centre_->setCurrentWidget(start_);
    UpdateDocumentIndicators();
    GetOEMDLL().GetMainFrameOD().OnDocumentClosed();
  });
  connect(view_, &CTalvekSevoView::PositionChanged, this, &CMainFrame::showPosition);
  connect(view_, &CTalvekSevoView::ToolChanged, this, [this] {
    const ViewTool* tool = view_->GetTool(view_->GetToolMode());
    status_->SetHint(tool && IsDocumentOpen() ? translated(tool->GetHint(view_->GetToolMode())) : QString());
  });
  connect(view_, &CTalvekSevoView::MenuWanted, this,
          [this](const char* menu, QPoint place) { PopupMenu(menu)->popup(view_->viewport()->mapToGlobal(place)); });
  connect(view_, &CTalvekSevoView::LinkActivated, this, &CMainFrame::followLink);
  connect(&document_, &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
    // Besides changes of the page list and the facts, the first edit after saving matters, as it
    // turns on the mark of a modified document.
    const bool shown = what.Has(DocChange::PageList | DocChange::Facts) || isWindowModified() != document_.IsModified();
    if (shown) UpdateDocumentIndicators();  // most keys change nothing of it
  });
}

// ---- The document comes and goes

bool CMainFrame::OpenFile(const QString& path) {
  const QString& shown = document_.GetPathName();
  // QFileInfo compares files, not spellings of a path. An unmodified document goes on to be read
  // afresh from its file, while a modified one is left alone with a message, so that its edits
  // stay.
  if (!shown.isEmpty() && QFileInfo(path) == QFileInfo(shown)) {
    if (document_.IsModified()) {
      SetStatusText(translated("This document is open already."));
      return true;
    }
  } else if (ShowWindowWith(path)) {
    return true;
  }
  return document_.SaveModified() && document_.OnOpenDocument(path);
}

void CMainFrame::comeToFront() {
  // Clears just the one flag, so a maximised window comes back maximised.
  setWindowState(windowState() & ~Qt::WindowMinimized);
  raise();
  activateWindow();
}

// Undo comes here too: it writes nothing, and leaves the focus where it is.
void CMainFrame::contentLoaded(CTalvekSevoDoc::Load how) {
  const bool again = how == CTalvekSevoDoc::Load::Again, member = how == CTalvekSevoDoc::Load::Member;
  const QString& path = document_.GetPathName();
  centre_->setCurrentWidget(view_->parentWidget());
  // Three cases: the same content again gets its old page, zoom and tool back; a member keeps the
  // tool but begins with its own view; another document begins with the default tool. Where the
  // document may not be modified, the last two get the hand tool.
  if (again) {
    view_->SetUpDocument(place_.page, place_.tool);
    view_->ShowAgain(place_.zoom, place_.mode, place_.scroll);
  } else {
    notices_->Clear();
    const int tool = member ? place_.tool : defaultTool();
    view_->SetUpDocument(-1, document_.CheckPermission(DK_PERM_MODIFY) ? tool : CTalvekSevoView::HandTool);
    showInitialView();
    if (!member) view_->setFocus();
  }
  // Skips the write when an undo loads the file that heads the list anyway.
  if (!path.isEmpty() && !(again && GetRecentFiles().value(0) == path)) addRecentFile(path);
  UpdateDocumentIndicators();
  if (!again && !member) GetOEMDLL().GetMainFrameOD().OnDocumentOpened(path);
}

// A pane that only a document has asked for goes with it.
static void hideWhenAsked(CDockablePane& pane) {
  if (!pane.property(kAsked).toBool()) return;
  pane.setProperty(kAsked, false);
  pane.hide();
}

// The document's own wish comes first, unless the user wants always the same.
void CMainFrame::showInitialView() {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  int mode = preferences.defaultZoom;
  // Whoever opens a long document wants to read it rather than to see a page as a whole.
  if (mode == CTalvekSevoView::FitPage && isLong(view_->column())) mode = CTalvekSevoView::FitWidth;
  view_->SetZoom(1, mode);
  DKDest dest;
  const bool wishes = dkDocGetOpenDest(document_.GetDKDoc(), dest);
  // With overrideOpenAction the page that the document wishes is still taken, but not the rest of
  // its destination.
  if (wishes && !preferences.overrideOpenAction)
    view_->ShowDest(dest, false);
  else
    view_->GoToPageIndex(wishes ? dest.page : 0);
  const DKPageMode panes = dkDocGetPageMode(document_.GetDKDoc());
  CDockablePane* pane = GetPane(panes == DKPageMode::Outlines     ? Cmd::Bookmarks
                                : panes == DKPageMode::Thumbnails ? Cmd::Thumbnails
                                : panes == DKPageMode::Layers     ? Cmd::Layers
                                                                  : 0);
  // Before the new wish is carried out: a pane that the old and the new document both ask for is
  // hidden here and shown below, with its mark set again.
  for (const auto& [command, each] : panes_) hideWhenAsked(*each);
  // Many programs ask for bookmarks in documents that have none.
  const bool empty = panes == DKPageMode::Outlines && dkDocGetBookmarks(document_.GetDKDoc()).empty();
  if (pane && pane->HasContent() && !empty) {
    // A pane that the user has open gets no mark, so it stays when this document goes.
    if (pane->isHidden()) pane->setProperty(kAsked, true);
    pane->show();
    if (!document_.GetPortfolio()) pane->raise();  // the list of its files stays in sight
  }
}

void CMainFrame::GoToPage(int page) {
  view_->JumpToPage(page);
}

// Such an address can also name files to be attached, and some mail programs do that without a word.
static QUrl plainMail(QUrl address) {
  static const QStringList kKept{"to", "cc", "subject", "body"};
  QUrlQuery kept;
  // Items are moved over in encoded form, so an encoded ampersand in a subject does not split it.
  // "?subject=Hi&attach=a.txt" becomes "?subject=Hi".
  for (const auto& [key, value] : QUrlQuery(address).queryItems(QUrl::FullyEncoded)) {
    if (kKept.contains(key, Qt::CaseInsensitive)) kept.addQueryItem(key, value);
  }
  address.setQuery(kept);
  return address;
}

// PDF files open here, everything else in the program that the desktop has for it. Programs are never started.
void CMainFrame::followLink(const QString& target, bool file, bool newWindow) {
  // Many documents leave the "http://" out.
  const std::string text = target.toStdString();
  const bool bare = !file && (vnkIsWebAddress(text) || vnkIsMailAddress(text));
  QUrl address(bare ? QString::fromStdString(vnkCompleteAddress(text)) : target);
  if (address.scheme() == u"mailto") address = plainMail(address);
  // An address without a scheme is relative and means a file, sought from the folder of the
  // document; an absolute path stands by itself.
  const bool local = file || address.isLocalFile() || address.isRelative();
  const QFileInfo info(QFileInfo(document_.GetPathName()).dir(),
                       address.isLocalFile() ? address.toLocalFile() : target);
  if (local && info.exists() && info.suffix().compare("pdf", Qt::CaseInsensitive) == 0) {
    newWindow ? LaunchNewWindow(info.absoluteFilePath()) : void(OpenFile(info.absoluteFilePath()));
    return;
  }
  // A local target must be an existing file that the system does not hold for executable; desktop
  // entries are refused too, since they can start programs. Other addresses depend on
  // vnkIsSafeAddress.
  const bool harmless =
      local ? info.isFile() && !info.isExecutable() && info.suffix().compare("desktop", Qt::CaseInsensitive) != 0
            : vnkIsSafeAddress(address.toString().toStdString());
  // Serves twice: shown here when the target is refused, and handed to OpenOnDesktop along with
  // the address. The sentence about web links belongs to the second use alone, as it needs
  // harmless to be true.
  const QString refused =
      harmless && !local && address.scheme().startsWith(u"http")
          ? translated("No program opens web links: %1").arg(target)
          : translated(
                "Unable to open link '%1'. \nPlease check the link by double-clicking on it with the "
                "chain-link tool.")
                .arg(target);
  if (!harmless) return void(showMessage(refused));
  SetStatusText(translated("Opening Link...") + ' ' + target);
  OpenOnDesktop(local ? QUrl::fromLocalFile(info.absoluteFilePath()) : address, refused);
}

QStringList CMainFrame::GetRecentFiles() const {
  return profile().value(kRecentKey).toStringList();
}

void CMainFrame::addRecentFile(const QString& path) {
  profile().sync();  // other windows have added theirs
  QStringList files = GetRecentFiles();
  // Removed first, so that a file stands in the list once. With four places, A B C D and C give C
  // A B D; a new E then pushes D out.
  files.removeAll(path);
  files.prepend(path);
  profile().setValue(kRecentKey, QStringList(files.mid(0, kRecentFiles)));
}

void CMainFrame::ForgetRecentFile(const QString& path) {
  profile().sync();
  QStringList files = GetRecentFiles();
  files.removeAll(path);
  profile().setValue(kRecentKey, files);
}

void CMainFrame::closeEvent(QCloseEvent* event) {
  if (!document_.SaveModified()) {
    event->ignore();
    return;
  }
  // Before SaveBarState, or the next start would show panes that just this document had asked for.
  for (const auto& [command, each] : panes_) hideWhenAsked(*each);
  document_.OnCloseDocument();  // with what is there for it alone, such as a comparison
  SaveBarState(kLayout);
  event->accept();
}

// ---- Dropped files

void CMainFrame::takeDropped() {
  TakeDropped("open", &DroppedFiles::IsOneDocument, [this](const DroppedFiles& files) { OpenFile(files.paths[0]); });
  // Offered besides "open" when the window has a document already. In an empty window one of these
  // two is left, and DropFiles runs a single choice without asking.
  TakeDropped(
      "window", [this](const DroppedFiles& files) { return IsDocumentOpen() && files.IsOneDocument(); },
      [](const DroppedFiles& files) { LaunchNewWindow(files.paths[0]); });
}

std::vector<const DropChoice*> CMainFrame::findChoices(const DroppedFiles& dropped) const {
  std::vector<const DropChoice*> choices;
  for (const DropChoice& each : dropChoices_) {
    if (dropped.paths.empty() || !each.accepts(dropped)) continue;
    // A choice without a name has no button, so it wins over the others and is run without a
    // dialog.
    if (!each.name) return {&each};
    choices.push_back(&each);
  }
  return choices;
}

void CMainFrame::dragEnterEvent(QDragEnterEvent* event) {
  if (!findChoices({droppedFiles(event->mimeData()), {}}).empty()) event->acceptProposedAction();
}

void CMainFrame::dropEvent(QDropEvent* event) {
  const QStringList files = droppedFiles(event->mimeData());
  // Mapped at once, as the event is gone when the queued call runs; the lambda holds copies for
  // the same reason.
  const QPoint place = view_->viewport()->mapFrom(this, event->position().toPoint());
  event->acceptProposedAction();
  activateWindow();
  // The other program waits until the drop is done: ask and open only afterwards.
  const auto take = [this, files, place] { DropFiles(files, place); };
  QMetaObject::invokeMethod(this, take, Qt::QueuedConnection);
}

void CMainFrame::DropFiles(const QStringList& files, QPoint place) {
  const DroppedFiles dropped{files, place};
  const std::vector<const DropChoice*> choices = findChoices(dropped);
  if (choices.empty()) return;
  if (choices.size() == 1) return choices.front()->run(dropped);
  DropFileDialog dialog(files.size() == 1, choices, this);
  if (dialog.DoModal() == QDialog::Accepted) dialog.GetChoice().run(dropped);
}

// ---- Bars

QWidget* CMainFrame::OnCreateBarWidget(const QString& name) {
  if (name == u"page") return createPageBox();
  if (name == u"zoom") return createZoomBox();
  QWidget* control = barControls_.value(name);
  if (control) control->show();
  return control;
}

QWidget* CMainFrame::createPageBox() {
  auto* box = new QWidget;
  auto* row = new QHBoxLayout(box);
  row->setContentsMargins(4, 0, 4, 0);
  pageBox_ = new BarField;
  pageBox_->setAlignment(Qt::AlignRight);
  pageBox_->setFixedWidth(64);
  box->setToolTip(translated("Go to page"));
  pageBox_->setAccessibleName(box->toolTip());
  pageCount_ = new QLabel;
  pageCount_->setMinimumWidth(pageCount_->fontMetrics().horizontalAdvance(
      translated("(%1 of %2)").arg(9999).arg(9999)));  // buttons stay in place
  box->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
  row->addWidget(pageBox_);
  row->addWidget(pageCount_);
  connect(pageBox_, &QLineEdit::returnPressed, this, &CMainFrame::pageTyped);
  return box;
}

QWidget* CMainFrame::createZoomBox() {
  zoomBox_ = new QComboBox;
  zoomBox_->setLineEdit(new BarField);
  zoomBox_->setInsertPolicy(QComboBox::NoInsert);
  // Otherwise typing "1" could be completed to "1600%", and Enter would take that.
  zoomBox_->setCompleter(nullptr);
  zoomBox_->setFixedWidth(92);
  zoomBox_->setToolTip(translated("Select magnification"));
  for (const char* zoom : kZooms) zoomBox_->addItem(zoom);
  connect(zoomBox_->lineEdit(), &QLineEdit::returnPressed, this, &CMainFrame::zoomTyped);
  connect(zoomBox_, &QComboBox::activated, this, &CMainFrame::zoomTyped);
  return zoomBox_;
}

void CMainFrame::pageTyped() {
  const QString typed = pageBox_->text();
  DKDoc* doc = document_.GetDKDoc();
  if (!doc) return;
  if (const int page = FindPage(doc, typed); page >= 0)
    GoToPage(page);
  else
    SetStatusText(translated("There is no page %1.").arg(typed));
  view_->setFocus();  // the box keeps what is typed as long as it has the focus
  showPosition();
}

void CMainFrame::zoomTyped() {
  const double percent = TypedNumber(zoomBox_->currentText().remove(u'%')).value_or(0);
  // The scale is in pixels per point, with 72 points to the inch: "125%" at 96 dpi gives 1.25 * 96
  // / 72, about 1.67. Text that is no number counts as 0 and changes nothing; showPosition then
  // puts the real zoom back.
  if (percent > 0) view_->SetZoom(percent / 100 * view_->logicalDpiX() / 72, CTalvekSevoView::Custom);
  view_->setFocus();  // as above
  showPosition();
}

// ---- Status bar and title

bool CMainFrame::SetStatusText(const QString& text) {
  return status_->SetStatusText(text);
}

void CMainFrame::UpdateDocumentIndicators() {
  DKDoc* doc = document_.GetDKDoc();
  const QString& program = GetApplicationTitle();
  // Qt puts the mark of a modified document where "[*]" stands, once setWindowModified says so.
  // For a member of a portfolio the name of the file comes before all this.
  QString title = doc ? document_.GetTitle() + QStringLiteral("[*] - ") + program : program;
  if (document_.GetPortfolioItem() >= 0)
    title.prepend(QFileInfo(document_.GetPathName()).fileName() + QStringLiteral(": "));
  GetOEMDLL().GetMainFrameOD().OnUpdateFrameTitle(*this, title);
  setWindowTitle(title);
  setWindowModified(document_.IsModified());
  status_->ShowDocument(doc);
  openWindow_.SetDocument(document_.GetPathName());
  showPosition();
}

void CMainFrame::showPosition() {
  const DKPage* page = view_->GetCurrentDKPage();
  pageBox_->setEnabled(page);
  zoomBox_->setEnabled(page);
  status_->ShowPage(view_->GetCurrentPage(), page);
  if (!page) {
    pageCount_->clear();
    pageBox_->clear();
    zoomBox_->setEditText({});
    return;
  }
  const int index = view_->GetCurrentPage(), count = dkDocGetPageCount(page->doc);
  const QString label = QString::fromStdU16String(dkDocGetPageLabel(page->doc, index));
  // setText clears the modified flag, so a focused field still follows the page until the user
  // changes its text; from then on it is left alone.
  const auto isTypedIn = [](const QLineEdit* field) { return field->hasFocus() && field->isModified(); };
  if (!isTypedIn(pageBox_)) pageBox_->setText(label);
  // With 12 pages, index 3 labelled "4" reads "of 12"; labelled "iv" it reads "(4 of 12)".
  pageCount_->setText(label == QString::number(index + 1) ? translated("of %1").arg(count)
                                                          : translated("(%1 of %2)").arg(index + 1).arg(count));
  if (!isTypedIn(zoomBox_->lineEdit()))
    zoomBox_->setEditText(QString::number(qRound(view_->GetZoomScale() * 100)) + '%');
}

void CMainFrame::OnIdle() {
  // Catches changes of the modified state that come without the Edited signal.
  if (isWindowModified() != document_.IsModified()) UpdateDocumentIndicators();
  // Each new state starts the clock again, so CheckAutoSave is told true once a second has passed
  // without a change, and false while the user is still at work.
  if (const auto state = GetDocState(); state != restsAt_) {
    restsAt_ = state;
    rest_.start();
  }
  document_.CheckAutoSave(rest_.hasExpired(kRest));
  status_->Refresh();
  status_->ShowPageNumber(!IsStatusBesideBars());  // it stands on the bar
  // Further windows begin with the same bars, but not with panes that only the document of this one has asked for.
  const bool asked =
      std::ranges::any_of(panes_, [](const auto& each) { return each.second->property(kAsked).toBool(); });
  // Without a document HideBarsBut has put bars away, and storing that would lose the user's own
  // set.
  if (IsDocumentOpen() && !asked) SaveBarState(kLayout);
  Q_EMIT Idle();
  edition_->Report();
}
