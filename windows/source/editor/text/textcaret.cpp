/*
 * Turns a selection into quads and points in page space and draws them in the window. Take fills
 * `shape_`, Light or Show bring it to view, and Paint draws the part that belongs to one page.
 * Page matrix, column and scroll position are applied anew at each use, so scrolling leaves the
 * shape valid, while an edit that moves text needs another Take. The timer turns `lit_` on and
 * off, which matters only while the view has the focus and nothing is being composed.
 */
#include "editor/text/textcaret.h"

#include <QApplication>
#include <QInputMethod>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

constexpr int kRoomAroundCaret = 24;  // pixels

// The matrix leads to the page as shown, the column to the document, and the scroll position to
// the window: 900 down the column, scrolled by 700, is 200 in the window.
QPointF toClient(const CTalvekSevoView& view, int page, const DKMatrix& shown, Point point) {
  const Point place = dkPointTransform(point, shown);
  return view.column().FromPage(page, {place.x, place.y}) - view.GetScrollPosition();
}

// Corner by corner, so a turned frame stays turned. The order of corners is kept, and Paint relies
// on it for the fourth.
QPolygonF toClient(const CTalvekSevoView& view, int page, const DKMatrix& shown, const Quad& quad) {
  QPolygonF corners;
  for (const Point& corner : quad.p) corners << toClient(view, page, shown, corner);
  return corners;
}

}  // namespace

TextCaret::TextCaret(CTalvekSevoView& view) : view_(view) {
  // The timer is the context of the connection, as this class is no QObject; both end together.
  QObject::connect(&blinkTimer_, &QTimer::timeout, &blinkTimer_, [this] { blink(); });
}

// The selection must have a story. The frame of the caret is set before the early return, so it is
// known even where the caret has no page, and `page` then stays -1.
void TextCaret::Take(const DKTLSelection& selection) {
  const DKTLStory& story = *selection.story;
  const auto indexOf = [doc = GetActiveDKDoc()](const DKPage* page) { return dkDocFindPage(doc, page->ref); };
  shape_ = {};
  for (const DKTLGalley& galley : story.galleys) {
    Rect box = galley.box;
    // The gap is added before the turn, so that it lies along the sides of the text.
    rectGrow(box, kFrameGap, kFrameGap);
    shape_.frames.push_back({indexOf(galley.page), dkQuadTransform(quadFromRect(box), galley.turn), galley.overset});
  }
  for (const DKTLPageQuad& each : dkTLSelectionGetBBoxes(selection))
    shape_.marked.push_back({indexOf(each.page), each.quad});
  shape_.frame = static_cast<int>(story.lines[dkTLLineOf(story, selection.caret())].galley);
  const DKTLCaret caret = dkTLGetCaret(story, selection.caret());
  if (!caret.page) return;
  shape_.page = indexOf(caret.page);
  shape_.foot = caret.foot;
  shape_.head = caret.head;
}

void TextCaret::Clear() {
  shape_ = {};
  composed.clear();
  blinkTimer_.stop();
  // Drops what is half composed, for there is no text left to take it.
  QGuiApplication::inputMethod()->reset();
  view_.setAttribute(Qt::WA_InputMethodEnabled, false);
}

QRect TextCaret::GetPlace() const {
  const DKPage* page = shape_.page < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), shape_.page);
  if (!page) return {};
  const DKMatrix shown = dkPageGetMatrix(page);
  const QPointF foot = toClient(view_, shape_.page, shown, shape_.foot),
                head = toClient(view_, shape_.page, shown, shape_.head);
  // Foot and head may lie either way round, hence normalized. From (100.3, 220.6) to (100.3,
  // 208.2) comes a rectangle at 100, 208, 1 wide and 13 high.
  return QRectF(foot, head).normalized().toAlignedRect();
}

QRect TextCaret::GetSubject() const {
  // An unseen caret gives a null rectangle, which adds nothing when united with the marked pieces.
  QRect all = GetPlace();
  for (const Area& each : shape_.marked) {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), each.page);
    if (page) all |= toClient(view_, each.page, dkPageGetMatrix(page), each.quad).boundingRect().toAlignedRect();
  }
  return all;
}

void TextCaret::Light() {
  const int flash = QApplication::cursorFlashTime();
  lit_ = true;
  // The flash time is that of a whole cycle, so 1000 ms switches every 500. With 0 or less the
  // caret stays lit. Each call starts the interval again, which keeps a moving caret visible.
  flash > 0 ? blinkTimer_.start(flash / 2) : blinkTimer_.stop();
  view_.viewport()->update();
  view_.setAttribute(Qt::WA_InputMethodEnabled);
  QGuiApplication::inputMethod()->update(Qt::ImQueryAll);
}

void TextCaret::Show() {
  const QRect place = GetPlace();
  if (!place.isNull()) {
    const QRect window =
        view_.viewport()->rect().adjusted(kRoomAroundCaret, kRoomAroundCaret, -kRoomAroundCaret, -kRoomAroundCaret);
    const auto beyond = [](int low, int high, int least, int most) {
      // With a window from 24 to 575, a caret from 590 to 604 scrolls by 29. One from 30 to 700 is
      // too long for it and scrolls by 6 instead of 125, so its beginning stays in sight.
      return low < least ? low - least : high > most ? std::min(high - most, low - least) : 0;
    };
    const QPoint step(beyond(place.left(), place.right(), window.left(), window.right()),
                      beyond(place.top(), place.bottom(), window.top(), window.bottom()));
    if (!step.isNull()) view_.SetScrollPosition(view_.GetScrollPosition() + step);
  }
  Light();
}

void TextCaret::blink() {
  lit_ = !lit_;
  const QRect place = GetPlace();
  // Only the surroundings of the caret are drawn again, a little wider because the pen reaches
  // beyond the bare line.
  if (!place.isNull()) view_.viewport()->update(place.adjusted(-2, -2, 2, 2));
}

void TextCaret::paintComposed(QPainter& painter, QPointF foot, QPointF head) const {
  QFont font = view_.font();
  // Letters are 0.8 of the caret's length: 20 pixels give 16. The limits keep them legible at
  // small zoom and bounded at large.
  font.setPixelSize(std::clamp(qRound(QLineF(foot, head).length() * 0.8), 9, 200));
  font.setUnderline(true);
  painter.setFont(font);
  const QFontMetricsF letters(font);
  const QRectF place(std::min(foot.x(), head.x()), std::min(foot.y(), head.y()), letters.horizontalAdvance(composed),
                     std::max(letters.height(), std::abs(foot.y() - head.y())));
  painter.fillRect(place, view_.palette().base());
  painter.setPen(view_.palette().text().color());
  painter.drawText(place, Qt::AlignCenter | Qt::TextSingleLine, composed);
}

void TextCaret::Paint(QPainter& painter, int index) const {
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!page) return;
  const DKMatrix shown = dkPageGetMatrix(page);
  painter.setRenderHint(QPainter::Antialiasing);
  QColor colour = view_.palette().highlight().color();

  colour.setAlpha(140);
  for (const Area& each : shape_.frames) {
    if (each.page != index) continue;
    const QPolygonF frame = toClient(view_, index, shown, each.quad);
    painter.setPen(QPen(colour, 1, Qt::DashLine));
    painter.setBrush(Qt::NoBrush);
    painter.drawPolygon(frame);
    if (!each.overset) continue;
    // Text without room: a red square where it would go on.
    constexpr double kSquare = 9;  // pixels
    // It begins 9 pixels to the right of the fourth corner, and its middle is level with that
    // corner.
    painter.fillRect(QRectF(frame[3] + QPointF(kSquare, -kSquare / 2), QSizeF(kSquare, kSquare)), Qt::red);
  }

  QPainterPath marked;
  // All pieces go into one path and are filled once; filled singly, the translucent colour would
  // be darker where they overlap.
  marked.setFillRule(Qt::WindingFill);
  for (const Area& each : shape_.marked) {
    if (each.page == index) marked.addPolygon(toClient(view_, index, shown, each.quad));
  }
  colour.setAlpha(90);
  painter.fillPath(marked, colour);

  if (shape_.page != index) return;
  const QPointF foot = toClient(view_, index, shown, shape_.foot), head = toClient(view_, index, shown, shape_.head);
  if (!composed.isEmpty()) {
    paintComposed(painter, foot, head);
  } else if (lit_ && view_.hasFocus()) {
    // A caret along the pixel grid is sharper without smoothing, a slanted one needs it. The pen
    // grows with the caret: 48 pixels give a width of 2.
    const bool level = std::abs(foot.x() - head.x()) < 0.5 || std::abs(foot.y() - head.y()) < 0.5;
    painter.setRenderHint(QPainter::Antialiasing, !level);
    painter.setCompositionMode(QPainter::CompositionMode_Difference);  // seen on every ground
    painter.setPen(QPen(Qt::white, std::max(1.0, std::round(QLineF(foot, head).length() / 24))));
    painter.drawLine(QLineF(foot, head));
  }
}
