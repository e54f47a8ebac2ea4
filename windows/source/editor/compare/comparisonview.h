// Another version of the open document, beside its pages and in step with them. It takes no keys, so that nobody edits
// what he doesn't look at, and never becomes the active document.
#pragma once

#include <QApplication>
#include <memory>

#include "editor/compare/pageanchors.h"
#include "sevo/view/pagecanvas.h"

class CTalvekSevoView;
class QRubberBand;

class CComparisonView : public PageCanvas {
  Q_OBJECT
 public:
  CComparisonView(std::shared_ptr<DKDoc> doc, CTalvekSevoView& open);
  ~CComparisonView() override;

  /// None: page n stands beside page n.
  void SetAnchors(std::span<const VNKAnchor> anchors);
  /// It is about to go, and draws nothing any more.
  void Leave();
  /// The file was read again.
  void SetDocument(std::shared_ptr<DKDoc> doc);
  /// Shows places on both sides, each by itself: they may lie far from each other.
  void ShowPlaces(int page, const QRectF& place, int openPage, const QRectF& openPlace);

  void ZoomAbout(QPoint client, double factor) override;

 protected:
  DKDoc* shownDoc() const override { return gone_ ? nullptr : doc_.get(); }
  DKAnnotView looks() const override;
  void tellFlaw(int page) override;
  bool eventFilter(QObject* object, QEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override { mousePressEvent(event); }

 private:
  void standLevel();
  void follow();  ///< the open document
  void lead();
  void align(PageCanvas& follower, const PageCanvas& leader);
  bool isZooming() const;
  void updateCursor(QPoint client, Qt::KeyboardModifiers keys = QApplication::keyboardModifiers());

  std::shared_ptr<DKDoc> doc_;
  CTalvekSevoView& open_;
  PageAnchors anchors_;
  bool gone_ = false;
  bool aligning_ = false;  ///< one of both sides follows the other, which is not to follow back
  QPoint pressed_, pressedScroll_;
  bool panning_ = false;
  std::unique_ptr<QRubberBand> band_;
};
