/*
 * Frames a marked area in the window, writes a label on its edge, and puts an edition's own word
 * into area names.
 */
#include "editor/links/markpainting.h"

#include <QPainter>

#include "sevo/document/restrictions.h"

void PaintMarked(QPainter& painter, const QRect& place, const QColor& colour, const QString& label, Qt::Alignment edge,
                 const QString& shortLabel) {
  constexpr int kFrame = 2, kAside = 20, kMargin = 3;  // pixels
  constexpr int kLight = 150;                          // of 255, from which on letters have to be dark
  painter.setPen(QPen(colour, kFrame));
  painter.setBrush(Qt::NoBrush);
  painter.drawRect(place);
  const QFontMetrics metrics(painter.font());
  // A place 100 pixels wide takes a text of up to 79. The short label has to pass the same test.
  const auto fits = [&](const QString& text) { return metrics.horizontalAdvance(text) < place.width() - kAside; };
  const QString text = fits(label) ? label : shortLabel;
  if (text.isEmpty() || !fits(text) || metrics.height() > place.height()) return;
  QRect box(0, 0, metrics.horizontalAdvance(text) + 2 * kMargin, metrics.height());
  box.moveCenter(place.center());
  edge == Qt::AlignTop ? box.moveTop(place.top()) : box.moveBottom(place.bottom());
  painter.fillRect(box, colour);
  // By qGray yellow comes to 215 and gets black letters, pure red to 87 and gets white ones.
  painter.setPen(qGray(colour.rgb()) > kLight ? Qt::black : Qt::white);
  painter.drawText(box, Qt::AlignCenter, text);
}

QString ShowAreaName(const QString& name) {
  const QString own = GetRestrictions().GetText("AnnotName");
  // Works on a copy, because replace changes the string it is called on.
  return own.isEmpty() ? name : QString(name).replace(QStringLiteral("Velno"), own);
}
