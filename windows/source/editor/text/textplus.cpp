/*
 * Puts text and crosses into the drawn places of a form. The place under the pointer is looked up
 * on moves without a button and again on a click, which opens what was filled in, sets a cross, or
 * begins text there or beside it. Keys go to the editor, and when its text runs out of room, a
 * frame on the next rule is added. goOn picks the next place and ends in the same open as a click.
 * Places are held on the page as shown, with y upward, so QRectF's top is their lower edge.
 */
#include "editor/text/textplus.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvan2/flow/textboxes.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/textchange.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

constexpr double kLine = 1.2;      // times the size: a line of text
constexpr double kCapital = 0.72;  // times the size: how high and wide an X is
const QString kCross = QStringLiteral("X");
constexpr double kUsualSize = 14;  // by which small squares and the room over rules are measured
constexpr double kIndent = 2;      // points from the left edge of a box
constexpr double kNextRule = 3;    // sizes; rules further down are for something else

}  // namespace

TextPlusTool::TextPlusTool(CMainFrame& frame) : frame_(frame), editor_(frame, true), texts_(frame.GetSevoView()) {
  // The callback holds this, so the tool must stay at its address while the editor can call it.
  editor_.goOn = [this](bool forward) { return goOn(forward); };
}

const char* TextPlusTool::GetHint(int) const {
  return "Click where text is to begin, or a box or line of a form";
}

int TextPlusTool::GetPermission(int) const {
  return DK_PERM_FILL_FORMS;
}

QCursor TextPlusTool::GetCursor(QPoint, Qt::KeyboardModifiers) const {
  return offered_ && offered_->cross ? Qt::PointingHandCursor : Qt::IBeamCursor;
}

void TextPlusTool::Leave() {
  editor_.Close();
  offered_.reset();
}

// Ends the run of typing but doesn't close the editor, unlike Leave.
bool TextPlusTool::EndPendingEdit() {
  editor_.EndTyping();
  return true;
}

TextPlusTool::Place TextPlusTool::placeOf(int page, const DKTypingBox& found) const {
  const DKMatrix shown = dkPageGetMatrix(frame_.GetSevoView().GetDKPage(page));
  const auto toPage = [&](const Rect& rect) {
    // An empty rectangle stays empty, since open and goOn tell by it that nothing was typed yet.
    if (rectIsEmpty(rect)) return QRectF();
    const Rect box = dkRectTransform(rect, shown);
    // QRectF adds the height to its top, so with y upward the lower edge goes in as top; roomOf
    // and flowOn count on that.
    return QRectF(box.left, box.bottom, box.width(), box.height());
  };
  return {page, toPage(found.box), toPage(found.typed), found.rule, found.cross};
}

double TextPlusTool::size() const {
  // Small type looks for places as 14 would: 9 gives 14, while 20 stays 20. The room for the text
  // itself is measured with the editor's own size.
  return std::max(editor_.GetSizeOfNew(), kUsualSize);
}

std::optional<TextPlusTool::Place> TextPlusTool::placeAt(QPoint client) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const int index = view.PointToPageSpace(client, point);
  DKPage* page = view.GetDKPage(index);
  if (!page || !frame_.GetActiveDocument().CheckPermission(DK_PERM_FILL_FORMS)) return {};
  const std::optional<DKTypingBox> found = dkPageFindTypingBox(page, point, size());
  return found ? std::optional(placeOf(index, *found)) : std::nullopt;
}

bool TextPlusTool::OnMouse(QMouseEvent& event) {
  const QPoint client = event.position().toPoint();
  if (event.type() == QEvent::MouseMove && event.buttons() == Qt::NoButton) {
    follow(client);
    return false;
  }
  if (event.type() == QEvent::MouseMove) return editor_.IsOpen() && editor_.DragTo(client);
  if (event.button() != Qt::LeftButton) return false;
  // A double click comes as an event of its own and counts as a further click; a release is taken
  // without effect.
  if (event.type() != QEvent::MouseButtonRelease) click(client);
  return true;
}

void TextPlusTool::follow(QPoint client) {
  const std::optional<Place> now = placeAt(client);
  // Compared before offered_ is replaced, so the view is painted anew just when the highlight
  // moves, appears or goes.
  const bool same =
      now.has_value() == offered_.has_value() && (!now || (now->page == offered_->page && now->box == offered_->box));
  offered_ = now;
  if (!same) frame_.GetSevoView().viewport()->update();
}

void TextPlusTool::click(QPoint client) {
  offered_ = placeAt(client);
  if (offered_) return open(*offered_, client);
  // Outside the places the editor tries the point first; new text begins where it finds nothing to
  // click on.
  if (!editor_.Click(client, TextEditor::Character, false)) beginText(client);
}

// As on a typewriter. Only who may change the page writes beside the places of a form.
void TextPlusTool::beginText(QPoint client) {
  editor_.Close();
  CTalvekSevoView& view = frame_.GetSevoView();
  QPointF point;
  const int page = view.PointToPage(client, point);
  if (!view.GetDKPage(page) || !frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)) return;
  // Typing may have changed the page since its letters were last read, so they are cleared before
  // a free line is sought.
  texts_.Clear();
  const QRectF line = texts_.FindLineAt(page, point, editor_.GetSizeOfNew());
  if (!line.isEmpty()) return editor_.Begin(page, line);
  view.RefuseLetters(translated("This is text of the page: the text tool changes it"));
}

// What was filled in can be changed; other text can't. The place at the point decides, for text of the row above may be
// nearer than that of its own.
void TextPlusTool::open(const Place& place, QPoint client) {
  if (!place.typed.isEmpty()) {
    const QRect typed = frame_.GetSevoView().PageRectToClient(place.page, place.typed);
    // A click beside the typed text is moved onto it: with text from 100 to 180 pixels across, a
    // click at 400 becomes one at 180, its end.
    const QPoint nearest(std::clamp(client.x(), typed.left(), typed.right()),
                         std::clamp(client.y(), typed.top(), typed.bottom()));
    if (!editor_.Click(nearest, TextEditor::Character, false)) return editor_.Close();
    if (dkTLGalleyIsCheckBox(editor_.GetSelection()->story->galleys.front())) toggle();
    return;
  }
  place.cross ? check(place) : editor_.Begin(place.page, roomOf(place, editor_.GetSizeOfNew()));
}

// Points count upward. A single line stands in the middle of its box, or on its rule.
QRectF TextPlusTool::roomOf(const Place& place, double size) const {
  const QRectF& box = place.box;
  const bool single = box.height() < 2 * kLine * size;
  // At size 14 a line takes 16.8, so a box under 33.6 high holds a single one. In a box of 30 the
  // foot is 6.6 and the top lies 23.4 above the lower edge; a box of 10 gives a foot of -3.4, and
  // the room reaches 3.4 above it.
  const double foot = place.rule ? 0 : (box.height() - kLine * size) / 2;
  const double top = single ? box.top() + foot + kLine * size : box.bottom();
  return {QPointF(box.left() + kIndent, box.top()), QPointF(box.right(), top)};
}

bool TextPlusTool::OnKey(QKeyEvent& event) {
  if (!editor_.OnKey(event)) return false;
  flowOn();
  return true;
}

// Who fills one of several rules goes on on the next one, as by hand.
void TextPlusTool::flowOn() {
  const DKTLSelection* selection = editor_.GetSelection();
  // Does nothing while the text fits, so it can run after each key that was handled.
  if (!selection || !HasNoRoom(*selection->story)) return;
  const DKTLGalley& last = selection->story->galleys.back();
  const Rect full = rectFromQuad(dkQuadTransform(quadFromRect(last.box), last.turn));
  DKPage* page = last.page;
  const std::vector<DKTypingBox> places = dkPageGetTypingBoxes(page, size());
  const double foot = full.top - kLine * editor_.GetSizeOfNew();  // the box itself may have grown
  const auto next = std::ranges::find_if(places, [&](const DKTypingBox& each) {
    // Measured from the foot of the first line. With size 14 and a top at 700 that is 683.2: a
    // rule centred at 660 lies 23.2 down, within the 42 allowed, while one at 640 is too far.
    const double down = foot - rectCentre(each.box).y;
    return each.rule && rectIsEmpty(each.typed) && down > 0 && down < kNextRule * size() &&
           std::abs(each.box.left - full.left) < 2 * kIndent;
  });
  if (next == places.end()) return;
  const QRectF room = roomOf(placeOf(editor_.GetPage(), *next), editor_.GetSizeOfNew());
  editor_.Drag("Typing", true, [&](DKTLSelection& range) {
    // The edges swapped in placeOf are swapped back: bottom() of the room is its upper edge.
    const Rect shown{room.bottom(), room.left(), room.top(), room.right()};
    if (const int error = vnkAddGalley(*range.story, vnkPageNewGalley(page, shown, false))) return error;
    dkTLGalleySetTextPlus(range.story->galleys.back(), false);
    return 0;
  });
}

// A text that is too long for its place ends beside others; where it begins tells which one it has.
Point TextPlusTool::beginOfTyped() {
  const DKTLSelection* selection = editor_.GetSelection();
  if (!selection) return editor_.GetMark().at;
  const DKTLStory& story = *selection->story;
  const std::uint32_t galley = story.lines[dkTLLineOf(story, selection->caret())].galley;
  // The search can't fail, since the caret's own line is in that frame; it finds the frame's first
  // line in the order of the story.
  const DKTLLine& line = *std::ranges::find(story.lines, galley, &DKTLLine::galley);
  // Raised by a quarter of the size, 3 points at size 12, so the point lies among the letters, and
  // then turned with the frame onto the page.
  return dkPointTransform({line.x, line.y + static_cast<double>(line.size) / 4}, story.galleys[galley].turn);
}

// Tab leads from place to place, as in forms with fields; small squares are for the mouse.
bool TextPlusTool::goOn(bool forward) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const int index = editor_.IsOpen() ? editor_.GetPage() : view.GetCurrentPage();
  DKPage* page = view.GetDKPage(index);
  if (!page || !frame_.GetActiveDocument().CheckPermission(DK_PERM_FILL_FORMS)) return false;
  // Typing is ended before the places are read, so that they take account of it.
  editor_.EndTyping();
  std::vector<DKTypingBox> places = dkPageGetTypingBoxes(page, size());
  std::erase_if(places, [](const DKTypingBox& each) { return each.cross; });
  if (places.empty()) return false;
  const auto count = static_cast<std::ptrdiff_t>(places.size());
  // Without open text, going forward starts at the first place and going back at the last.
  std::ptrdiff_t next = forward ? 0 : count - 1;
  if (editor_.IsOpen()) {
    // The distance is 0 within a box. A point at (95, 50) is 5 away from a box that spans 100 to
    // 200 across and 40 to 60 upward.
    const auto distance = [at = beginOfTyped()](const DKTypingBox& each) {
      return std::hypot(std::max({each.box.left - at.x, at.x - each.box.right, 0.0}),
                        std::max({each.box.bottom - at.y, at.y - each.box.top, 0.0}));
    };
    const std::ptrdiff_t now = std::ranges::min_element(places, {}, distance) - places.begin();
    // Wraps round at both ends. Going back adds count - 1, so the sum can't fall below 0: from
    // place 0 of 4 it leads to 3.
    next = (now + (forward ? 1 : count - 1)) % count;
  }
  const Place place = placeOf(index, places[static_cast<std::size_t>(next)]);
  const QRect box = view.PageRectToClient(index, place.typed.isEmpty() ? place.box : place.typed);
  frame_.GetSevoView().EnsureRectVisible(index, place.box);
  offered_.reset();
  // The right edge puts the caret at the end of typed text; an empty place makes no use of the
  // point.
  open(place, QPoint(box.right(), box.center().y()));
  return true;
}

// An X, as large as its square.
void TextPlusTool::check(const Place& place) {
  const double size = std::min(place.box.width(), place.box.height());
  // A square of 10 gives an X of 7.2, which begins 3.6 to the left of the centre and 3.6 below it.
  // The room is twice as wide as the square, so that the letter has space to spare.
  const QPointF begin = place.box.center() - QPointF(size, size) * (kCapital / 2);  // of the baseline
  editor_.Begin(place.page, QRectF(begin, QSizeF(2 * size, size)), size);
  editor_.Type(kCross);
  // Marks the frame as a cross, by which open knows to toggle it later. This has to come before
  // Close, while the editor still has the text.
  editor_.Drag("Typing", true, [](DKTLSelection& range) {
    dkTLGalleySetTextPlus(range.story->galleys.front(), true);
    return 0;
  });
  editor_.Close();
}

void TextPlusTool::toggle() {
  // A copy is widened to the whole story, so the editor's own selection stays as it is until the
  // change runs. A box whose cross was deleted has an empty story and gets its X again.
  DKTLSelection all = *editor_.GetSelection();
  dkTLSelectStory(all);
  if (all.empty()) {
    editor_.Type(kCross);
  } else {
    editor_.Change("Delete", [all](DKTLSelection& range) {
      range = all;
      return dkTLSelectionDelete(range);
    });
  }
  editor_.Close();
}

void TextPlusTool::Paint(QPainter& painter, int page) {
  editor_.Paint(painter, page);
  if (!offered_ || offered_->page != page) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  QColor colour = view.palette().highlight().color();
  // The pen takes the full colour before the alpha is lowered for the filling, so the outline
  // stays stronger than the inside.
  painter.setPen(QPen(colour, 1));
  colour.setAlpha(40);
  painter.setBrush(colour);
  painter.drawRect(view.PageRectToClient(page, offered_->box));
}
