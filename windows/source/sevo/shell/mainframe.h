// The main window: menus and bars around the page view, the status bar, and the places of all of them.
#pragma once

#include <QPointer>
#include <memory>

#include "platform/fieldcommands.h"
#include "platform/frame.h"
#include "sevo/document/document.h"

class CTalvekSevoView;
class AreaTool;
class BookmarksPane;
class CommentsPane;
class LayersPane;
class CFindDialog;
class DrawTool;
class PipetteTool;
class QComboBox;
class QLabel;
class QLineEdit;
class ImageCommands;
class MainStatusBar;
class NoticeBar;
class ObjectClipboard;
class ObjectCommands;
class ObjectTool;
class StartPage;
struct DKDict;
class TextTool;
class ThumbnailPane;
class ViewSwitches;
class QStackedWidget;

class CMainFrame : public CFrameWndEx {
  Q_OBJECT
 public:
  CMainFrame();
  ~CMainFrame() override;

  CTalvekSevoDoc& GetActiveDocument() { return document_; }
  CTalvekSevoView& GetSevoView() { return *view_; }
  bool IsDocumentOpen() const { return document_.GetDKDoc() != nullptr; }

  /// Who is asked for a command behind the focused pane, the view and the frame.
  void AddCommandTarget(CCmdTarget* target) { targets_.push_back(target); }

  ThumbnailPane& GetThumbnailPane() { return *thumbnails_; }
  ViewSwitches& GetSwitches() { return *switches_; }
  CFindDialog& GetFindDialog() { return *find_; }
  NoticeBar& GetNotices() { return *notices_; }
  /// The panes by the numbers of the commands that show them; nullptr for those that are not built.
  CDockablePane* GetPane(int command) const;

  /// Opens a file in place of the open document, which may be saved first.
  bool OpenFile(const QString& path);
  QStringList GetRecentFiles() const;
  void ForgetRecentFile(const QString& path);
  /// Several files can be joined; a single one is opened, or inserted into the open document.
  void DropFiles(const QStringList& files);

  /// See the global function of this name.
  bool SetStatusText(const QString& text);
  /// Shows in the status bar and the title what the document is now.
  void UpdateDocumentIndicators();

  /// Shows a page, and remembers the way back.
  void GoToPage(int page);

  /// Opens the text at a point of the window for typing.
  void EditTextAt(QPoint client);
  /// Takes a tool of the view. A text that was being typed stays selected when the object tool comes.
  void SelectTool(int tool);
  /// Takes the object tool and selects an object with it.
  void SelectObject(int page, struct DKVisual* object);
  DrawTool& GetDrawTool() { return *drawTool_; }
  bool HasLayers() const;
  DKDict* GetSelectedLayer() const;  ///< in the pane of layers; nullptr when none is
  /// Other objects are visible now.
  void LayersSwitched();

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

  void makeBars();
  void customise();
  void showLocalTranslation();
  void reportState();
  void connectOEMActions(const QWidget& menu);
  void runOEMAction();
  void OnOEMCommand(int id);
  void OnOEMHook(int id);
  void OnUpdateOEMHook(CCmdUI& ui);

  void takeSnapshot(int page, const QRectF& area);
  void obscure(int page, const QRectF& area);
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
  ThumbnailPane* thumbnails_;
  BookmarksPane* bookmarks_;
  CommentsPane* comments_;
  LayersPane* layers_;
  CFindDialog* find_;
  std::unique_ptr<ObjectTool> objectTool_;
  std::unique_ptr<ObjectCommands> objectCommands_;
  std::unique_ptr<ImageCommands> imageCommands_;
  std::unique_ptr<ObjectClipboard> objectClipboard_;
  std::unique_ptr<TextTool> textTool_;
  std::unique_ptr<DrawTool> drawTool_;
  std::unique_ptr<PipetteTool> pipette_;
  std::unique_ptr<AreaTool> snapshotTool_, cropTool_;
  std::unique_ptr<ViewSwitches> switches_;
  FieldCommands field_;
  std::vector<CCmdTarget*> targets_;
  Place place_;  ///< where the view stood before a save
  double reportedZoom_ = 0;
  int reportedSelection_ = 0;

  QLineEdit* pageBox_ = nullptr;
  QLabel* pageCount_ = nullptr;
  QComboBox* zoomBox_ = nullptr;
};
