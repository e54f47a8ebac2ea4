// The pages of any document in one column, drawn when nothing else happens. Edits nothing.
//
// Visible pages are drawn first, and painting uses finished pictures only. Whatever else belongs on a page (selections,
// carets, marks) is painted over its picture by layers, from their own state.
#pragma once

#include <QAbstractScrollArea>
#include <QTimer>
#include <functional>

#include "sevo/view/pagecolumn.h"
#include "sevo/view/pagepictures.h"

class PageCanvas : public QAbstractScrollArea {
  Q_OBJECT
 public:
  explicit PageCanvas(QWidget* parent);

  // ---- Places: the window's pixels, the document's, and points of a page as it is shown
  const PageColumn& column() const { return column_; }
  QPoint GetScrollPosition() const;
  void SetScrollPosition(QPoint position);
  QPoint ClientToDoc(QPoint client) const { return client + GetScrollPosition(); }
  QPoint DocToClient(QPoint document) const { return document - GetScrollPosition(); }
  std::pair<int, int> GetVisiblePages() const;  ///< first and last; first > last when there are none
  /// The page under a point of the window, and the point on it; -1 beside the pages.
  int PointToPage(QPoint client, QPointF& point) const;
  QRect PageRectToClient(int page, const QRectF& rect) const;
  /// Scrolls there when needed, and out from under a window that covers a part of the screen.
  void EnsureRectVisible(int page, const QRectF& rect, const QRect& covered = {});

  /// The point stays in place.
  virtual void ZoomAbout(QPoint client, double factor) = 0;
  virtual void ZoomToRect(const QRect& document);

  void Redraw();  ///< draws all pages anew
  void RedrawPage(int page);
  /// Lets a page's objects go from memory, unless they are seen or held.
  void ReleasePage(int page);
  /// Paints what there is of a page where it lies in the window.
  void PaintPicture(QPainter& painter, int page) const;

  /// Paints over the pages' pictures, in the window's pixels.
  using Layer = std::function<void(QPainter& painter, int page)>;
  void AddLayer(Layer layer) { layers_.push_back(std::move(layer)); }
  /// Paints what pages lie on, in the window's pixels too.
  std::function<void(QPainter& painter, const QRect& area)> paintsGround;

 Q_SIGNALS:
  void Scrolled();
  void Redrawn();  ///< all pages, because they are to look otherwise

 protected:
  virtual DKDoc* shownDoc() const = 0;  ///< nullptr when there is none
  virtual DKAnnotView looks() const { return {}; }
  /// Whether a page's objects have to stay in memory.
  virtual bool needsPage(int page) const;
  /// The one that the window is about: pictures near it are kept longest.
  virtual int mainPage() const;
  /// Something of a page could not be shown.
  virtual void tellFlaw(int) {}
  /// Paints what reaches beyond its page.
  virtual void paintOver(QPainter&, int) {}

  bool viewportEvent(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void scrollContentsBy(int dx, int dy) override;

  void measurePages();        ///< takes the sizes of the document's pages, which are then to be arranged
  void arrange(double zoom);  ///< places the pages, and says how far they can be scrolled
  QPoint middle() const { return viewport()->rect().center(); }
  /// Draws a part of a page into its picture at once; false where the page has to be drawn as a whole.
  bool patch(int page, const QRectF& part);
  void drawSoon(int delay = 0);
  bool isDrawing() const { return drawing_; }
  void stopDrawing();  ///< before the document goes

  PageColumn column_;
  PagePictures pictures_;
  double zoom_ = 1;  ///< pixels a point

 private:
  void drawNext();
  bool nextWish(PagePictures::Wish& wish) const;
  PagePictures::Wish wishFor(int page, const QRect& window) const;
  void releaseHidden();

  std::vector<Layer> layers_;
  QTimer drawTimer_;
  bool drawing_ = false, stopDrawing_ = false, arranging_ = false;
};
