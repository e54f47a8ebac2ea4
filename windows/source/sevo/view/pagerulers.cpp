#include "sevo/view/pagerulers.h"

#include <QEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <cmath>

#include "sevo/view/view.h"
#include "sevo/view/viewswitches.h"
#include "utils/prefs.h"

namespace {

constexpr int kThickness = 20;

// Distances in points, in the order of kUnitNames.
struct Scale {
  double minor, middle, number;
};
constexpr Scale kScales[] = {
    {9, 36, 72}, {7.2 / 2.54, 36 / 2.54, 72 / 2.54}, {7.2 / 2.54, 36 / 2.54, 72 / 2.54}, {6, 36, 72}, {12, 72, 72}};

}  // namespace

class RulerBar : public QWidget {
 public:
  RulerBar(Qt::Orientation direction, CTalvekSevoView& view, ViewSwitches& switches)
      : QWidget(&view), across_(direction == Qt::Horizontal), view_(view), switches_(switches) {
    setCursor(across_ ? Qt::SplitVCursor : Qt::SplitHCursor);
  }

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
    for (int page = first; !across_ && page <= last; ++page) scale(painter, page);
  }

  void mousePressEvent(QMouseEvent* event) override { pressed_ = event->button() == Qt::LeftButton; }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (pressed_) switches_.ShowGuide({-1, !across_}, toView(*event));
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (std::exchange(pressed_, false)) switches_.PlaceGuide({-1, !across_}, toView(*event));
  }

 private:
  QPoint toView(const QMouseEvent& event) const {
    return view_.viewport()->mapFromGlobal(event.globalPosition().toPoint());
  }

  void scale(QPainter& painter, int page) const {
    const QRect place = view_.column().page(page).translated(-view_.GetScrollPosition());
    const int from = across_ ? place.left() : place.top(), length = across_ ? place.width() : place.height();
    painter.fillRect(across_ ? QRect(from, 0, length, height() - 1) : QRect(0, from, width() - 1, length),
                     palette().base());
    painter.setPen(palette().text().color());
    const int unit = GetTalvekPreferences().GetUnitIndex();
    const Scale& marks = kScales[unit];
    ticks(painter, from, length, marks.minor, 3);
    ticks(painter, from, length, marks.middle, 5);
    const double zoom = view_.column().zoom();
    // Numbers that would touch each other are left out.
    const double step = marks.number * std::max(1.0, std::ceil(26 / (marks.number * zoom)));
    for (int i = 1; i * step * zoom < length; ++i) {
      const int at = from + static_cast<int>(std::lround(i * step * zoom));
      if (at < -20 || at > (across_ ? width() : height()) + 20) continue;
      const QString number = QString::number(std::lround(i * step / kUnitNames[unit].points));
      painter.save();
      painter.translate(across_ ? QPoint(at, 6) : QPoint(6, at));
      if (!across_) painter.rotate(-90);
      painter.drawText(QRect(-20, -6, 40, 12), Qt::AlignCenter, number);
      painter.restore();
    }
  }

  void ticks(QPainter& painter, int from, int length, double step, int size) const {
    const double pixels = step * view_.column().zoom();
    if (pixels <= 5) return;
    const int end = (across_ ? height() : width()) - 2, most = across_ ? width() : height();
    for (int i = std::max(0, static_cast<int>(-from / pixels)); i * pixels <= length; ++i) {
      const int at = from + static_cast<int>(std::lround(i * pixels));
      if (at > most) break;
      across_ ? painter.drawLine(at, end - size, at, end) : painter.drawLine(end - size, at, end, at);
    }
  }

  const bool across_;
  bool pressed_ = false;
  CTalvekSevoView& view_;
  ViewSwitches& switches_;
};

PageRulers::PageRulers(CTalvekSevoView& view, ViewSwitches& switches)
    : view_(view),
      across_(new RulerBar(Qt::Horizontal, view, switches)),
      down_(new RulerBar(Qt::Vertical, view, switches)) {
  view.viewport()->installEventFilter(this);
  const auto refresh = [this] {
    across_->update();
    down_->update();
  };
  connect(&view, &CTalvekSevoView::PositionChanged, this, refresh);
  for (const QScrollBar* bar : {view.horizontalScrollBar(), view.verticalScrollBar()}) {
    connect(bar, &QScrollBar::valueChanged, this, refresh);
    connect(bar, &QScrollBar::rangeChanged, this, refresh);
  }
}

void PageRulers::SetVisible(bool on) {
  across_->setVisible(on);
  down_->setVisible(on);
  view_.SetRulerSpace(on ? kThickness : 0);
  place();
}

void PageRulers::place() {
  const QRect pages = view_.viewport()->geometry();
  across_->setGeometry(pages.left(), pages.top() - kThickness, pages.width(), kThickness);
  down_->setGeometry(pages.left() - kThickness, pages.top(), kThickness, pages.height());
}

bool PageRulers::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::Resize || event->type() == QEvent::Move) place();
  return QObject::eventFilter(watched, event);
}
