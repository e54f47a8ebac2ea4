/*
 * Draws two rulers along the edges of the page area and lets guides be dragged out of them. Both
 * are the same widget, which uses either x or y according to its direction. It turns page
 * distances into pixels through the view's column and scroll position, so it has to be repainted
 * after each scroll or zoom, which the signals connected in PageRulers see to. A guest, when set,
 * moves the zero point to its own frame, and on the horizontal ruler it gets mouse events before
 * the guides do.
 */
#include "sevo/view/pagerulers.h"

#include <QEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <cmath>
#include <functional>

#include "sevo/document/restrictions.h"
#include "sevo/view/view.h"
#include "sevo/view/viewswitches.h"
#include "utils/prefs.h"

namespace {

constexpr int kThickness = 20;

// Distances in points, in the order of kUnitNames.
struct Scale {
  // The first two are the spacing of short and longer ticks, the last that of the numbers.
  double minor, middle, number;
};
// 72 / 2.54 points make a centimetre, so the second and third rows have ticks at 1 mm and 5 mm and
// numbers at 1 cm.
constexpr Scale kScales[] = {
    {9, 36, 72}, {7.2 / 2.54, 36 / 2.54, 72 / 2.54}, {7.2 / 2.54, 36 / 2.54, 72 / 2.54}, {6, 36, 72}, {12, 72, 72}};

}  // namespace

// Coordinates are those of the bar itself, which runs along the viewport from the same left or
// upper edge; a scrolled page position therefore needs no further offset along it.
class RulerBar : public QWidget {
 public:
  RulerBar(Qt::Orientation direction, CTalvekSevoView& view, ViewSwitches& switches)
      : QWidget(&view), across_(direction == Qt::Horizontal), view_(view), switches_(switches) {
    setCursor(across_ ? Qt::SplitVCursor : Qt::SplitHCursor);
  }
  void SetGuest(RulerGuest* guest) { guest_ = guest; }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), palette().button());
    painter.setPen(palette().mid().color());
    across_ ? painter.drawLine(0, height() - 1, width(), height() - 1)
            : painter.drawLine(width() - 1, 0, width() - 1, height());
    QFont small = font();
    small.setPixelSize(9);
    painter.setFont(small);
    const auto [first, last] = view_.GetVisiblePages();
    const int current = view_.GetCurrentPage();
    if (across_ && current >= 0) scale(painter, current);
    // The horizontal bar skips this loop, since pages in sight would share the same stretch of it;
    // the vertical one marks each of them.
    for (int page = first; !across_ && page <= last; ++page) scale(painter, page);
    int page = -1;
    QRectF frame;
    if (!across_ || !guest_ || !guest_->GetFrame(page, frame) || page != current) return;
    painter.translate(pixelOf(page, beginOf(frame)), 0);
    // Mirroring after the move makes x grow leftwards from the right edge of the frame.
    if (guest_->IsFromRight()) painter.scale(-1, 1);
    guest_->Paint(painter, view_.column().zoom());
  }

  void mousePressEvent(QMouseEvent* event) override {
    // A press that the guest takes must not start a guide as well.
    pressed_ = !guestTakes(*event) && event->button() == Qt::LeftButton;
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (guestTakes(*event)) return;
    if (event->buttons() & Qt::LeftButton) pressed_ = true;  // the guest may have let go of it
    if (pressed_) switches_.ShowGuide({-1, !across_}, toView(*event));
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (!guestTakes(*event) && std::exchange(pressed_, false)) switches_.PlaceGuide({-1, !across_}, toView(*event));
  }

 private:
  // Where a distance from the left or the lower edge of a page lies along the ruler.
  double pixelOf(int page, double place) const {
    // The distance is given for both axes because only the one along the ruler is read from the
    // result.
    const QPointF pixel = view_.column().FromPage(page, {place, place}) - view_.GetScrollPosition();
    return across_ ? pixel.x() : pixel.y();
  }
  double beginOf(const QRectF& frame) const { return guest_->IsFromRight() ? frame.right() : frame.left(); }
  bool guestTakes(const QMouseEvent& event) {
    int page = -1;
    QRectF frame;
    if (!across_ || !guest_ || !guest_->GetFrame(page, frame) || page != view_.GetCurrentPage()) return false;
    QPointF place = event.position() - QPointF(pixelOf(page, beginOf(frame)), 0);
    // With the right edge at pixel 500 and the mouse at 470, the difference of -30 becomes 30, the
    // distance in reading direction.
    if (guest_->IsFromRight()) place.rx() *= -1;
    return guest_->OnMouse(event, place, view_.column().zoom());
  }

  QPoint toView(const QMouseEvent& event) const {
    // The bar lies outside the viewport, so the point goes through global coordinates to become
    // one that guides can use.
    return view_.viewport()->mapFromGlobal(event.globalPosition().toPoint());
  }

  void scale(QPainter& painter, int page) const {
    const QRect place = view_.column().page(page).translated(-view_.GetScrollPosition());
    const int from = across_ ? place.left() : place.top(), length = across_ ? place.width() : place.height();
    const auto fill = [&](double begin, double size, const QBrush& brush) {
      painter.fillRect(across_ ? QRectF(begin, 0, size, height() - 1) : QRectF(0, begin, width() - 1, size), brush);
    };
    int edited = -1;
    QRectF frame;
    // Without a guest on this page, counting starts at its left or upper edge.
    double zero = from;
    if (guest_ && guest_->GetFrame(edited, frame) && edited == page) {
      // Frames count upwards from the lower edge of the page, so bottom() is the upper edge here
      // and gives the smaller pixel. Rounding puts the edge of the light part exactly on the zero
      // mark.
      const double begin = std::round(pixelOf(page, across_ ? frame.left() : frame.bottom()));
      // The whole page is shaded first, and the frame is then laid over it in the lighter colour.
      fill(from, length, palette().button().color().darker(108));
      fill(begin, pixelOf(page, across_ ? frame.right() : frame.top()) - begin, palette().base());
      zero = across_ ? std::round(pixelOf(page, beginOf(frame))) : begin;
    } else {
      fill(from, length, palette().base());
    }
    painter.setPen(palette().text().color());
    const int unit = GetTalvekPreferences().GetUnitIndex();
    const Scale& marks = kScales[unit];
    const Stretch stretch{static_cast<double>(from), static_cast<double>(from + length), zero};
    ticks(painter, stretch, marks.minor, 3);
    ticks(painter, stretch, marks.middle, 5);
    const double zoom = view_.column().zoom();
    // Numbers that would touch each other are left out.
    const double step = marks.number * std::max(1.0, std::ceil(26 / (marks.number * zoom)));
    forEach(stretch, step * zoom, [&](int i, int at) {
      if (i == 0) return;
      // Marks on both sides of zero carry positive numbers, which also suits a frame measured from
      // the right.
      const QString number = QString::number(std::lround(std::abs(i) * step / kUnitNames[unit].points));
      painter.save();
      painter.translate(across_ ? QPoint(at, 6) : QPoint(6, at));
      if (!across_) painter.rotate(-90);
      painter.drawText(QRect(-20, -6, 40, 12), Qt::AlignCenter, number);
      painter.restore();
    });
  }

  // A part of the ruler in pixels, and what it counts from.
  struct Stretch {
    double begin, end, zero;
  };
  void forEach(const Stretch& stretch, double step, const std::function<void(int, int)>& draw) const {
    constexpr int kBeyond = 20;  // pixels of a number that is half in sight
    const double begin = std::max<double>(stretch.begin, -kBeyond);
    const double end = std::min<double>(stretch.end, (across_ ? width() : height()) + kBeyond);
    // Each mark is computed from zero, so rounding does not add up. With zero at 100, begin at -20
    // and a step of 36, i starts at -3 and the first mark lies at -8.
    for (int i = static_cast<int>(std::ceil((begin - stretch.zero) / step)); stretch.zero + i * step <= end; ++i)
      draw(i, static_cast<int>(std::lround(stretch.zero + i * step)));
  }

  void ticks(QPainter& painter, const Stretch& stretch, double step, int size) const {
    const double pixels = step * view_.column().zoom();
    // Ticks this dense would run together: 9 points at zoom 0.5 are 4.5 pixels and are left out,
    // while 36 points give 18 and stay.
    if (pixels <= 5) return;
    // This ends just short of the border line that paintEvent draws on the last pixel.
    const int end = (across_ ? height() : width()) - 2;
    forEach(stretch, pixels, [&](int, int at) {
      across_ ? painter.drawLine(at, end - size, at, end) : painter.drawLine(end - size, at, end, at);
    });
  }

  const bool across_;
  bool pressed_ = false;
  CTalvekSevoView& view_;
  ViewSwitches& switches_;
  RulerGuest* guest_ = nullptr;
};

PageRulers::PageRulers(CTalvekSevoView& view, ViewSwitches& switches)
    : view_(view),
      across_(new RulerBar(Qt::Horizontal, view, switches)),
      down_(new RulerBar(Qt::Vertical, view, switches)) {
  // The bars are not in the viewport's layout, so they have to follow it whenever it moves or
  // changes size.
  view.viewport()->installEventFilter(this);
  const auto refresh = [this] { Refresh(); };
  connect(&view, &CTalvekSevoView::PositionChanged, this, refresh);
  for (const QScrollBar* bar : {view.horizontalScrollBar(), view.verticalScrollBar()}) {
    connect(bar, &QScrollBar::valueChanged, this, refresh);
    connect(bar, &QScrollBar::rangeChanged, this, refresh);
  }
}

void PageRulers::SetGuest(RulerGuest* guest) {
  across_->SetGuest(guest);
  down_->SetGuest(guest);
}

void PageRulers::Refresh() {
  across_->update();
  down_->update();
}

void PageRulers::SetVisible(bool on) {
  across_->setVisible(on);
  down_->setVisible(on && !GetRestrictions().IsDisabled("OnVerticalRuler"));
  view_.SetRulerSpace(on ? kThickness : 0);
  // This comes after the space was set, because it reads the viewport's geometry, and the bars lie
  // just outside that.
  place();
}

void PageRulers::place() {
  const QRect pages = view_.viewport()->geometry();
  across_->setGeometry(pages.left(), pages.top() - kThickness, pages.width(), kThickness);
  down_->setGeometry(pages.left() - kThickness, pages.top(), kThickness, pages.height());
}

bool PageRulers::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::Resize || event->type() == QEvent::Move) place();
  // The event is only observed here and still reaches the viewport.
  return QObject::eventFilter(watched, event);
}
