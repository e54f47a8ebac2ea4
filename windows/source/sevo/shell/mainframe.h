// The main window: menus and bars around the page view, the status bar, and the places of all of them.
#pragma once

#include <memory>
#include <vector>

#include "platform/fieldcommands.h"
#include "platform/frame.h"
#include "sevo/document/document.h"
#include "sevo/shell/oemplugin.h"
#include "sevo/view/viewtool.h"

class CTalvekSevoView;
class MainStatusBar;
class NoticeBar;
class QComboBox;
class QLabel;
class QLineEdit;
class QStackedWidget;
class StartPage;
class ViewSwitches;
struct DKDict;
struct DKTLAutofitSettings;
struct DKVisual;
struct PageSelection;

class CMainFrame : public CFrameWndEx {
  Q_OBJECT
 public:
  CMainFrame();
  ~CMainFrame() override;

  CTalvekSevoDoc& GetActiveDocument() { return document_; }
  CTalvekSevoView& GetSevoView() { return *view_; }
  bool IsDocumentOpen() const { return document_.GetDKDoc() != nullptr; }
  ViewSwitches& GetSwitches() { return *switches_; }
  NoticeBar& GetNotices() { return *notices_; }
  MainStatusBar& GetStatusBar() { return *status_; }

  // ---- What features bring, while the frame is being made (see features.cpp)

  /// Docks a pane among the others. The command shows and hides it.
  void AddPane(CDockablePane* pane, int command);
  /// A tool of the view, by its numbers there.
  template <class Tool>
  Tool& AddTool(std::initializer_list<int> numbers, std::unique_ptr<Tool> tool) {
    Tool& added = *tool;
    takeTool(numbers, std::move(tool));
    return added;
  }
  void AddCommands(std::unique_ptr<CCmdTarget> commands);
  /// A control for the bar that has `widget:NAME`.
  void AddBarControl(const QString& name, QWidget* control);
  /// Who is asked for a command behind the focused pane, the view and the frame: the first one that was added first.
  void AddCommandTarget(CCmdTarget* target) { targets_.push_back(target); }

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
  /// Several files can be joined, or made a portfolio; a single one is opened, or inserted into the open document.
  void DropFiles(const QStringList& files);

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

  // What one part of the editor wants of another. Nothing happens where nobody can do it.

  /// Opens the text at a point of the window for typing.
  void EditTextAt(QPoint client);
  /// Takes the object tool and selects an object with it.
  void SelectObject(int page, DKVisual* object);
  /// Asks what picture a part of a page becomes, given in points of the page as it is shown. An area that is marked
  /// for that keeps the answers.
  void ExportPicture(int page, const QRectF& part, DKDict* area);
  /// Selects a comment or a bookmark in the pane that lists it, and shows its place.
  void ShowComment(DKDict* annot);
  void ShowBookmark(DKDict* item);
  /// Takes the hyperlink tool and selects a link with it.
  void ShowLink(int page, DKDict* annot);
  /// Asks how text is fitted to its box. The settings are those that were last chosen then.
  void AskFitting(DKTLAutofitSettings& settings, QWidget* parent);
  /// Asks in which order files become one document.
  void JoinFiles(const QStringList& files);
  /// Asks in which order files become a portfolio.
  void MakePortfolio(const QStringList& files);
  /// Asks which pages of a file go where in the open document.
  void InsertFile(const QString& path);
  /// Words are parted at line ends in another way, or not any more.
  void HyphenationChanged();
  /// Shows what a document says of itself: the shown one, or its portfolio.
  void ShowProperties(DKDoc* doc);
  /// The font of the letters that are selected or under the caret, as files name it; it stays empty for several.
  void AskTextFont(QString& name);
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

  void takeTool(std::initializer_list<int> numbers, std::unique_ptr<ViewTool> tool);
  void dockPanes();
  void OnPane(int id);
  void OnUpdatePane(CCmdUI& ui);

  void makeBars();
  void customise();
  void showLocalTranslation();
  void reportState();
  void connectOEMActions(const QWidget& menu);
  void runOEMAction();
  void OnOEMCommand(int id);
  void OnOEMHook(int id);
  void OnUpdateOEMHook(CCmdUI& ui);

  QWidget* createPageBox();
  QWidget* createZoomBox();
  void connectDocument();
  void contentLoaded(CTalvekSevoDoc::Load how);
  void showInitialView();
  void addRecentFile(const QString& path);
  void showPosition();
  void followLink(const QString& target, bool file);

  void pageTyped();
  void zoomTyped();

  CTalvekSevoDoc document_{this};
  CTalvekSevoView* view_;
  StartPage* start_;
  QStackedWidget* centre_;
  NoticeBar* notices_;
  MainStatusBar* status_;
  std::vector<std::pair<int, CDockablePane*>> panes_;  ///< with their commands
  std::vector<std::unique_ptr<ViewTool>> tools_;
  std::vector<std::unique_ptr<CCmdTarget>> commands_;
  QHash<QString, QWidget*> barControls_;
  std::unique_ptr<ViewSwitches> switches_;
  FieldCommands field_;
  std::vector<CCmdTarget*> targets_;
  Place place_;  ///< where the view stood before a save
  double reportedZoom_ = 0;
  OEMSelection reportedSelection_ = OEM_NO_SELECTION;

  QLineEdit* pageBox_ = nullptr;
  QLabel* pageCount_ = nullptr;
  QComboBox* zoomBox_ = nullptr;
};
