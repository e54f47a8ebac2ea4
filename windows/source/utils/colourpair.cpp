#include "utils/colourpair.h"

#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QToolTip>
#include <algorithm>

#include "platform/form.h"
#include "platform/icons.h"
#include "platform/resource.h"
#include "utils/colourpicker.h"

namespace {

constexpr int kSwapMark = 18;

// The line stands above the fill to the left, both as large as two thirds of the room.
QRect squareOf(QRect room, ColourPairCtrl::Part part) {
  const QSize size = room.size() * 2 / 3;
  return part == ColourPairCtrl::Line
             ? QRect(room.topLeft(), size)
             : QRect(room.bottomRight() - QPoint(size.width(), size.height()) + QPoint(1, 1), size);
}

// No colour is a white field with a red line across, colours that differ are hatched.
void paintSquare(QPainter& painter, QRect square, const ColourValue& colour, bool hollow, const QPalette& palette) {
  const QColor ink = palette.color(QPalette::WindowText);
  QRegion area(square);
  const QRect hole =
      square.marginsRemoved(QMargins(square.width() / 4, square.height() / 4, square.width() / 4, square.height() / 4));
  painter.save();
  if (hollow) painter.setClipRegion(area - QRegion(hole));
  painter.fillRect(square, colour.HasColour() ? toQColor(colour) : QColor(Qt::white));
  if (colour.state() == ColourValue::State::NoValue) painter.fillRect(square, QBrush(Qt::gray, Qt::BDiagPattern));
  if (colour.state() == ColourValue::State::None) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(QColor(200, 0, 0), std::max(2, square.width() / 12)));
    painter.drawLine(square.bottomLeft(), square.topRight());
  }
  painter.restore();
  painter.save();
  painter.setBrush(Qt::NoBrush);
  painter.setPen(ink);
  painter.drawRect(square.adjusted(0, 0, -1, -1));
  if (hollow) painter.drawRect(hole.adjusted(0, 0, -1, -1));
  painter.restore();
}

void paintPair(QPainter& painter, QRect room, const ColourPair& colours, ColourPairCtrl::Part top,
               const QPalette& palette) {
  using Ctrl = ColourPairCtrl;
  for (const Ctrl::Part part : {top == Ctrl::Fill ? Ctrl::Line : Ctrl::Fill, top})
    paintSquare(painter, squareOf(room, part), part == Ctrl::Fill ? colours.fill : colours.line, part == Ctrl::Line,
                palette);
}

}  // namespace

QIcon colourPairIcon(const ColourPair& colours) {
  constexpr int kSize = 24;
  QIcon icon;
  for (const int scale : {1, 2}) {
    QPixmap picture(kSize * scale, kSize * scale);
    picture.fill(Qt::transparent);
    picture.setDevicePixelRatio(scale);
    QPainter painter(&picture);
    paintPair(painter, {2, 2, kSize - 4, kSize - 4}, colours, ColourPairCtrl::Fill, QPalette());
    painter.end();
    icon.addPixmap(picture);
  }
  return icon;
}

ColourPairCtrl::ColourPairCtrl() {
  setFocusPolicy(Qt::StrongFocus);
  setFixedSize(sizeHint());
  setAccessibleName(translated("Fill and line colour"));
}

void ColourPairCtrl::SetColours(const ColourPair& colours) {
  colours_ = colours;
  update();
}

void ColourPairCtrl::SetPart(Part part) {
  part_ = part;
  setAccessibleDescription(translated(part == Fill ? "Fill" : "Line"));
  update();
}

QRect ColourPairCtrl::swapMark() const {
  return {width() - kSwapMark, 0, kSwapMark, kSwapMark};
}

void ColourPairCtrl::choose(Part part) {
  if (part == part_) return;
  SetPart(part);
  if (chosen) chosen(part);
}

void ColourPairCtrl::mousePressEvent(QMouseEvent* event) {
  const QPoint at = event->position().toPoint();
  if (swapMark().contains(at)) {
    if (swapped) swapped();
    return;
  }
  const Part other = part_ == Fill ? Line : Fill;
  if (!squareOf(rect(), part_).contains(at) && squareOf(rect(), other).contains(at)) choose(other);
}

void ColourPairCtrl::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Space) return choose(part_ == Fill ? Line : Fill);
  if (event->key() == Qt::Key_X && swapped) return swapped();
  QWidget::keyPressEvent(event);
}

bool ColourPairCtrl::event(QEvent* event) {
  if (event->type() != QEvent::ToolTip) return QWidget::event(event);
  const auto* help = static_cast<QHelpEvent*>(event);
  const char* text = swapMark().contains(help->pos())                ? "Exchange fill and line (X)"
                     : squareOf(rect(), part_).contains(help->pos()) ? (part_ == Fill ? "Fill" : "Line")
                                                                     : (part_ == Fill ? "Line" : "Fill");
  QToolTip::showText(help->globalPos(), translated(text), this);
  return true;
}

void ColourPairCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  paintPair(painter, rect(), colours_, part_, palette());
  themedIcon("swap").paint(&painter, swapMark());
  if (!hasFocus()) return;
  painter.setPen(QPen(palette().highlight().color(), 2));
  painter.drawRect(squareOf(rect(), part_).adjusted(1, 1, -1, -1));
}

void ColourPairCtrl::Register() {
  Form::RegisterKind("colourpair", [] { return new ColourPairCtrl; });
}
