// The pages of the open document, and what the mouse and the keys do there.
#pragma once

#include <QApplication>
#include <QPointer>
#include <QTimer>
#include <functional>
#include <map>
#include <set>

#include "platform/command.h"
#include "sevo/view/basictools.h"
#include "sevo/view/pagecanvas.h"
#include "sevo/view/pageitems.h"
#include "sevo/view/viewtool.h"

class CTalvekSevoDoc;
class QRubberBand;
struct DKPage;
struct Point;

class CTalvekSevoView : public PageCanvas, public CCmdTarget {
  Q_OBJECT
 public:
  static constexpr double kZoomStep = 1.5;

  enum FitMode { ActualSize = 0, FitPage = 1, FitWidth = 2, Custom = 3, FitVisible = 4 };
  enum Tool {
    HandTool = 0,
    ZoomTool = 1,
    SnapshotTool = 7,
    CropTool = 8,
    LinkTextTool = 9,
    TextTool = 10,
    TextPlusTool = 11,
    ObjectTool = 12,
    RotateTool = 13,
    PipetteTool = 23
  };

  CTalvekSevoView(CTalvekSevoDoc& document, QWidget* parent);

  // ---- The document comes and goes
  void SetUpDocument(int page, int tool);                ///< after each open and save; page -1: the first
  void FreePageState();                                  ///< lets go of the engine's document
  void ShowAgain(double zoom, int mode, QPoint scroll);  ///< as it was before FreePageState
  void RecalcLayout();                                   ///< pages were added, removed, turned or resized
  void RedrawPart(int page, const QRectF& part);         ///< in points as it is shown; at once where that can be
  bool EndPendingEdit();     ///< finishes what is being typed or drawn; false when that can't be
  bool LeaveEditingState();  ///< the same, and lets go of what is selected

  // ---- Pages, counted from 0; -1: none
  int GetCurrentPage() const { return current_; }
  DKPage* GetDKPage(int page) const;  ///< nullptr when there is none
  DKPage* GetCurrentDKPage() const { return GetDKPage(current_); }
  void GoToPageIndex(int page);
  void JumpToPage(int page);  ///< the same; Back returns from there
  /// Back leads away from it again, unless it is where one begins.
  void ShowDest(const struct DKDest& dest, bool remember = true);
  void FollowLink(const struct DKLink& link);

  // ---- Zoom, in pixels of the screen a point; 1.0 of GetZoomScale is 100 %
  void GetZoom(double* zoom, int* mode) const;
  void SetZoom(double zoom, int mode);  ///< the zoom counts in mode Custom only; the middle stays in place
  double GetZoomScale() const;
  void ZoomIn() { ZoomAbout(middle(), kZoomStep); }
  void ZoomOut() { ZoomAbout(middle(), 1 / kZoomStep); }
  void ZoomAbout(QPoint client, double factor) override;
  void ZoomToRect(const QRect& document) override;

  // ---- Places: besides those of PageCanvas
  /// The page under a point of the window, and the point in the page's own space, where its objects lie.
  int PointToPageSpace(QPoint client, Point& point) const;
  /// What the window shows of a page, in points of the page as it is shown; all of it when that is nothing.
  QRectF GetSeenPart(int page) const;
  /// The page that a rectangle of the document lies on for the most part, and what it covers there; -1 when that is
  /// next to nothing.
  int RectToPage(const QRect& document, QRectF& part) const;
  /// What a dialog that opens now is about, on the screen; empty when that is nothing on the pages.
  QRect GetSubject() const;

  // ---- Places that Back and Forward return to
  void RememberPlace();
  void ShowPlace(const struct VNKHistoryPos& place);

  int GetToolMode() const { return tool_; }
  void SetToolMode(int tool);
  ViewTool* GetTool(int number) const;  ///< nullptr when there is none
  /// It must live as long as the view.
  void AddTool(int number, ViewTool* tool) { tools_[number] = tool; }
  CCmdTarget* GetToolCommands() const;
  /// What the current tool has marked.
  MarkedText GetMarkedText() const;
  CHandTool& GetHand() { return hand_; }
  /// Has the menus of fields that are filled in with other tools, and what is done there, until something else is
  /// clicked.
  void SetFieldTool(ViewTool* tool) { fields_ = tool; }
  PageItems& GetItems() { return items_; }
  /// Says why nothing can be typed where the mouse was pressed last. Letters are meant for that place, and choose no
  /// other tool until something else is clicked, or Escape is pressed.
  void RefuseLetters(const QString& why);
  /// What there is to be read at a point of the window; false when that is nothing.
  bool ShowTip(QPoint client);
  /// What is to be read where the mouse rests on a page, in page space, and no annotation says anything.
  using PageTip = std::function<QString(DKPage* page, Point point)>;
  void AddTip(PageTip tip) { tips_.push_back(std::move(tip)); }
  /// Leaves room above and beside the pages.
  void SetRulerSpace(int pixels) { setViewportMargins(pixels, pixels, 0, 0); }

 Q_SIGNALS:
  void PositionChanged();  ///< another page or zoom
  void ToolChanged();
  /// A link leads out of the document: to a file, as its name stands there, or to an address.
  void LinkActivated(const QString& target, bool file, bool newWindow = false);
  /// The menu of this name is to open at a point of the window.
  void MenuWanted(const char* name, QPoint client);

 protected:
  DKDoc* shownDoc() const override;
  DKAnnotView looks() const override;
  bool needsPage(int page) const override;
  int mainPage() const override { return current_; }
  void tellFlaw(int page) override;
  void paintOver(QPainter& painter, int page) override;
  bool event(QEvent* event) override;
  bool viewportEvent(QEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void keyReleaseEvent(QKeyEvent* event) override;

 private:
  bool toolTakes(QMouseEvent& event);
  void watchEdges(const QMouseEvent& event);
  void scrollAtEdge();
  double fitZoom(int mode) const;
  QSize findWindow(bool whole, double width) const;
  bool isFitted() const { return mode_ != Custom && mode_ != ActualSize; }
  void alignSideways();
  void zoomTo(QPoint client, double zoom);
  void updateCurrent();
  void turnWindow(int direction);
  void layOut();

  void showChange(const struct DocChange& what);
  void showPageList(int changed);
  void goToChange(const DocChange& what);

  ViewTool* currentTool() const { return GetTool(tool_); }
  ViewTool* toolAt(QPoint client) const;
  bool lendToFields(QPoint client);
  void takeBack();

  void updateCursor(QPoint client, Qt::KeyboardModifiers keys = QApplication::keyboardModifiers());
  void tellPlace();

  ViewTool *fields_ = nullptr, *lent_ = nullptr;  ///< the latter has the menu and the keys for now
  CTalvekSevoDoc& document_;
  std::vector<std::uint64_t> pages_;  ///< their references, as they lie in the column
  std::vector<QSizeF> sizesBefore_;   ///< of the pages of the document that went last
  bool keepsZoom_ = false;            ///< while scroll bars come and go
  QString refused_;                   ///< why no letters are taken
  bool isUsed_ = false;               ///< somebody has pressed the mouse or a key since the document was opened
  int top_ = 0;                       ///< of the pages' window within the main one, when it was laid out
  std::set<int> flawed_;              ///< pages of which the user knows that something is missing
  PageItems items_{*this};
  std::vector<PageTip> tips_;
  CHandTool hand_{*this};
  CZoomTool lens_{*this};
  std::map<int, ViewTool*> tools_{{HandTool, &hand_}, {ZoomTool, &lens_}};
  int current_ = -1, mode_ = FitPage, tool_ = HandTool;

  QPoint pressed_, pressedScroll_;  ///< where the mouse went down, and what was shown there
  QTimer edgeTimer_;                ///< runs while something is dragged outside the window
  bool panning_ = false, moved_ = false;
  ViewTool* pressedTool_ = nullptr;  ///< that the mouse went down for
  QRubberBand* band_ = nullptr;
};
