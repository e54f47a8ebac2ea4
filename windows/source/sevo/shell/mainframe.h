// The main window: menus and bars around the page view, the status bar, and the places of all of them.
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <memory>
#include <utility>
#include <vector>

#include "platform/fieldcommands.h"
#include "platform/frame.h"
#include "sevo/document/document.h"
#include "sevo/shell/dropfiledlg.h"
#include "sevo/shell/oemplugin.h"
#include "sevo/shell/openwindows.h"
#include "sevo/view/viewtool.h"

class CTalvekSevoView;
class MainStatusBar;
class NoticeBar;
class OEMFrame;
class QBoxLayout;
class QComboBox;
class QLabel;
class QLineEdit;
class QStackedWidget;
class StartPage;
class ViewSwitches;
struct PageSelection;
struct TalvekPreferences;

class CMainFrame : public CFrameWndEx {
  Q_OBJECT
 public:
  CMainFrame();
  ~CMainFrame() override;

  CTalvekSevoDoc& GetActiveDocument() { return document_; }
  CTalvekSevoView& GetSevoView() { return *view_; }
  bool IsDocumentOpen() const { return document_.GetDKDoc() != nullptr; }
  /// Update handlers of commands that only want a document, or one that allows it (DK_PERM_MODIFY ...).
  std::function<void(CCmdUI&)> WhenOpen() const {
    return [this](CCmdUI& ui) { ui.Enable(IsDocumentOpen()); };
  }
  std::function<void(CCmdUI&)> WhenAllowed(int permission) const {
    return [=, this](CCmdUI& ui) { ui.Enable(document_.CheckPermission(permission)); };
  }
  ViewSwitches& GetSwitches() { return *switches_; }
  NoticeBar& GetNotices() { return *notices_; }
  MainStatusBar& GetStatusBar() { return *status_; }

  // ---- What features bring, while the frame is being made (see features.cpp)

  /// Docks a pane among the others. The command shows and hides it.
  void AddPane(CDockablePane* pane, int command);
  struct ToolCommand {
    int command, tool;
  };
  /// A tool of the view: the commands that choose it, each with the number that it has there. One that belongs to
  /// another tool ends the program.
  template <class Tool>
  Tool& AddTool(std::initializer_list<ToolCommand> commands, std::unique_ptr<Tool> tool) {
    Tool& added = *tool;
    takeTool(commands, std::move(tool));
    return added;
  }
  void AddCommands(std::unique_ptr<CCmdTarget> commands);
  /// A control for the bar that has `widget:NAME`.
  void AddBarControl(const QString& name, QWidget* control);
  /// A page of the preferences. It binds its controls to the record that it is given, which is a copy: that becomes the
  /// user's when all pages agree.
  using MakePreferencesPage = std::function<CPropertyPage*(TalvekPreferences& preferences)>;
  void AddPreferences(MakePreferencesPage makePage) { preferencePages_.push_back(std::move(makePage)); }
  const std::vector<MakePreferencesPage>& GetPreferencePages() const { return preferencePages_; }
  /// Something that can be done with files that are dropped on the window: `choice` is the name of its button in the
  /// forms DropFile (for one file) and DropFiles. Without a name it is done at once. `accepts` says whether it can be
  /// done with these files now; it is asked while they are still dragged, and has to be quick.
  void TakeDropped(const char* choice, std::function<bool(const DroppedFiles&)> accepts,
                   std::function<void(const DroppedFiles&)> run) {
    dropChoices_.push_back({choice, std::move(accepts), std::move(run)});
  }
  /// Who is asked for a command behind the focused pane, the view and the frame: the first one that was added first.
  void AddCommandTarget(CCmdTarget* target) { targets_.push_back(target); }

  /// Puts a window to the left of the page view or above it, with half of the room; nullptr takes it away, and leaves
  /// it to its owner.
  void ShowBeside(QWidget* other, Qt::Orientation direction = Qt::Horizontal);

  /// By the command that shows it; nullptr when there is none.
  CDockablePane* GetPane(int command) const;

  /// The current page, and those that are selected in a list of pages.
  PageSelection GetPageSelection() const;
  /// Those of the list, ascending; set by whoever has it.
  std::function<std::vector<int>()> getSelectedPages;

  /// Opens a file in place of the open document, which may be saved first.
  bool OpenFile(const QString& path);
  QStringList GetRecentFiles() const;
  void ForgetRecentFile(const QString& path);
  /// Does with files what somebody has to offer for them; asks when there is a choice. `place` is where they fell in
  /// the view's window.
  void DropFiles(const QStringList& files, QPoint place = {-1, -1});

  /// See the global function of this name.
  bool SetStatusText(const QString& text);
  /// Without a document there are no panes, and one bar only.
  void ShowBarsForDocument();
  /// Shows in the status bar and the title what the document is now.
  void UpdateDocumentIndicators();

  /// Shows a page, and remembers the way back.
  void GoToPage(int page);

 Q_SIGNALS:
  /// Soon after an input and once a second, when nothing else happens.
  void Idle();

  /// What the user can act on now: whoever has something of it says so.
  void AskSelection(OEMSelection& selection);

 protected:
  QWidget* OnCreateBarWidget(const QString& name) override;
  void OnIdle() override;
  void OnShowPopupMenu(QMenu& menu) override;
  QMenu* createPopupMenu() override;
  void closeEvent(QCloseEvent* event) override;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dropEvent(QDropEvent* event) override;

 private:
  struct Place {
    int page = -1, mode = 0, tool = 0;
    double zoom = 1;
    QPoint scroll;
  };

  void takeTool(std::initializer_list<ToolCommand> commands, std::unique_ptr<ViewTool> tool);
  void bindTools(std::initializer_list<ToolCommand> commands);
  int findTool(int command) const;
  int defaultTool() const;
  void OnTool(int id);
  void OnUpdateTool(CCmdUI& ui);
  void dockPanes();
  void OnPane(int id);
  void OnUpdatePane(CCmdUI& ui);

  std::vector<const DropChoice*> findChoices(const DroppedFiles& dropped) const;
  void takeDropped();

  void makeBars();
  void customise();
  void showLocalTranslation();

  QWidget* createPageBox();
  QWidget* createZoomBox();
  void connectDocument();
  void contentLoaded(CTalvekSevoDoc::Load how);
  void showInitialView();
  void comeToFront();
  void addRecentFile(const QString& path);
  void showPosition();
  void followLink(const QString& target, bool file, bool newWindow);

  void pageTyped();
  void zoomTyped();

  CTalvekSevoDoc document_{this};
  CTalvekSevoView* view_;
  StartPage* start_;
  QStackedWidget* centre_;
  QBoxLayout* sides_;  ///< the page view, and what stands beside it
  QPointer<QWidget> beside_;
  NoticeBar* notices_;
  MainStatusBar* status_;
  std::vector<std::pair<int, CDockablePane*>> panes_;  ///< with their commands
  std::vector<std::unique_ptr<ViewTool>> tools_;
  std::vector<ToolCommand> toolCommands_;
  std::vector<std::unique_ptr<CCmdTarget>> commands_;
  QHash<QString, QWidget*> barControls_;
  std::unique_ptr<ViewSwitches> switches_;
  std::unique_ptr<OEMFrame> edition_;
  FieldCommands field_;
  std::vector<CCmdTarget*> targets_;
  std::vector<DropChoice> dropChoices_;
  std::vector<MakePreferencesPage> preferencePages_;
  OpenWindow openWindow_{[this] { comeToFront(); }};
  Place place_;                                      ///< where the view stood before a save
  std::pair<std::uint64_t, std::uint64_t> restsAt_;  ///< the state of the document that nobody has edited since `rest_`
  QElapsedTimer rest_;

  QLineEdit* pageBox_ = nullptr;
  QLabel* pageCount_ = nullptr;
  QComboBox* zoomBox_ = nullptr;
};
