/*
 * Selects, draws, moves and resizes boxes that lie on pages as annotations. A press takes hold of
 * a handle or a box, or else leaves the mouse to the tracker, which draws a new one. A drag is
 * shown as a matrix while it lasts and changes the document when the button is released, through
 * move, editSelected and the Edit of the document. The selection is a page and a pointer that are
 * set together in select; after each edit the pointer is looked up in the list of boxes again.
 * Dragging happens in coordinates of the shown page, whereas boxes are stored in those of the page
 * itself.
 */
#include "sevo/view/boxtool.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "dkd/form/dkannotlist.h"
#include "dkd/security/dksecurity.h"
#include "sevo/document/docidle.h"
#include "sevo/document/document.h"
#include "sevo/view/view.h"
#include "utils/pagerect.h"

namespace {
constexpr double kSmallest = 2;  // points of a new one
}  // namespace

BoxTool::BoxTool(CTalvekSevoView& view, CTalvekSevoDoc& document) : view_(view), document_(document), tracker_(view) {
  using Me = BoxTool;
  Command(kDelete, &Me::OnDelete, &Me::OnUpdateSelected);
  Command(kProperties, &Me::OnProperties, &Me::OnUpdateSelected);
  // Somebody else may have deleted it.
  QObject::connect(&document, &CTalvekSevoDoc::Edited, &connections_, [this] {
    // The pointer is compared and not followed, as what it points to may be gone. If the page is
    // gone too, the list is empty and the selection is dropped.
    if (!selected_) return;
    const std::vector<DKDict*> boxes = view_.GetDKPage(page_) ? getBoxes(page_) : std::vector<DKDict*>();
    if (std::ranges::find(boxes, selected_) == boxes.end()) select(-1, nullptr);
  });
  // Takes the place of the function that was there, but still calls it while this tool has nothing
  // to say. The setter below does the same.
  document.getSelection = [this, others = document.getSelection] {
    if (!isChosen() || !selected_) return others ? others() : DocSelection();
    const std::vector<DKDict*> boxes = getBoxes(page_);
    DocSelection selection;
    selection.page = page_;
    // The place in the list is handed out instead of the pointer, and the setter turns it back
    // into a box. A box that is not found gives the size of the list, which is no place in it.
    selection.box = static_cast<int>(std::ranges::find(boxes, selected_) - boxes.begin());
    return selection;
  };
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    if (others) others(selection);
    if (!isChosen() || selection.box < 0 || !view_.GetDKPage(selection.page)) return;
    const std::vector<DKDict*> boxes = getBoxes(selection.page);
    const auto place = static_cast<std::size_t>(selection.box);
    if (place < boxes.size()) select(selection.page, boxes[place]);
  };
}

bool BoxTool::isChosen() const {
  return view_.GetTool(view_.GetToolMode()) == this;
}

// ---- What is selected

void BoxTool::select(int page, DKDict* box) {
  // Without a box the page is -1 as well, so the two agree at all times.
  page_ = box ? page : -1;
  selected_ = box;
  dragging_ = false;
  // The next arrow key begins a new step for Undo.
  nudged_.invalidate();
  view_.viewport()->update();
}

// The smallest one: others around it can still be had beside it.
DKDict* BoxTool::boxAt(QPoint client, int& page) const {
  Point point;
  page = view_.PointToPageSpace(client, point);
  const std::vector<DKDict*> boxes = view_.GetDKPage(page) ? getBoxes(page) : std::vector<DKDict*>();
  DKDict* found = nullptr;
  double least = HUGE_VAL;
  // Of boxes of 300 by 200 and 100 by 20 around the point, the second wins with 2000 against
  // 60000. Among equal ones the last in the list wins, as it is met first and the others must be
  // smaller.
  for (auto box = boxes.rbegin(); box != boxes.rend(); ++box) {
    Rect rect;
    if (!dkAnnotGetRect(*box, rect) || !rectHasPoint(rect, point) || rectArea(rect) >= least) continue;
    found = *box;
    least = rectArea(rect);
  }
  return found;
}

// One that holds for several pages is selected on the page where it was clicked.
DKDict* BoxTool::selectAt(QPoint client) {
  int page;
  DKDict* box = boxAt(client, page);
  // The page is compared too, because the same box may be on several. A click on what is selected
  // already changes nothing.
  if (box != selected_ || page != page_) select(page, box);
  return box;
}

CSevoSelectRect BoxTool::around() const {
  CSevoSelectRect rect;
  // An empty rectangle lets callers ask for a grip without a selection.
  if (!selected_) return rect;
  const Rect shown = toRect(GetShownRect(view_.GetDKPage(page_), selected_));
  rect.SetUp(page_, quadFromRect(shown), CSevoSelectRect::All);
  rect.StayOnPage(shown);
  return rect;
}

// Handles can be taken from a little beside them, but not far outside of the box: there the next one may begin, for
// rows of a table are close.
CSevoSelectRect::Grip BoxTool::gripAt(QPoint client) const {
  constexpr int kHalf = 5;  // of a handle, in pixels
  // A box from 100 to 200 pixels can be gripped from about 95 to 205. Callers make sure that
  // something is selected.
  const bool near = placeOf(page_, selected_).adjusted(-kHalf, -kHalf, kHalf, kHalf).contains(client);
  return near ? around().HitTest(view_, client) : CSevoSelectRect::Grip();
}

QRect BoxTool::placeOf(int page, const DKDict* box) const {
  return view_.PageRectToClient(page, GetShownRect(view_.GetDKPage(page), box));
}

QRect BoxTool::GetSubject() const {
  return selected_ ? placeOf(page_, selected_) : QRect();
}

void BoxTool::Leave() {
  tracker_.Cancel();
  select(-1, nullptr);
}

// ---- The mouse

bool BoxTool::OnMouse(QMouseEvent& event) {
  const bool left = event.button() == Qt::LeftButton;
  // Kept for each event, since putDown and Paint follow the drag from these and get no event
  // themselves.
  now_ = event.position().toPoint();
  keys_ = event.modifiers();
  if (event.type() == QEvent::MouseButtonDblClick && left && around().HitTest(view_, now_).on) return open(), true;
  if (event.type() == QEvent::MouseButtonPress && left && (pressed(now_) || takeHold())) return true;
  // During a drag the tracker gets nothing, or it would begin a new box at the same time.
  if (dragging_) {
    view_.viewport()->update();
    if (event.type() == QEvent::MouseButtonRelease) putDown();
    return true;
  }
  const QMouseEvent squared(event.type(), event.position(), event.globalPosition(), event.button(), event.buttons(),
                            event.modifiers() | Qt::ShiftModifier);
  // With square_ set the tracker is told that Shift is held, whether or not it is.
  const RectTracker::Answer answer = tracker_.OnMouse(square_ ? squared : event);
  if (answer == RectTracker::Finished) draw();
  if (answer != RectTracker::Ignored) view_.viewport()->update();
  return answer != RectTracker::Ignored;
}

// Of a handle of the selected one, or of another one, which is selected then. False beside them.
bool BoxTool::takeHold() {
  CSevoSelectRect::Grip grip = selected_ ? gripAt(now_) : CSevoSelectRect::Grip();
  // Only handles go first. Inside of the selected box the search runs again, so that a smaller one
  // within it can be taken.
  if (!CSevoSelectRect::IsHandle(grip)) {
    before_ = selected_;
    if (!selectAt(now_)) return false;
    grip = {CSevoSelectRect::Grip::Inside};
  }
  // In document coordinates, so scrolling during the drag counts as movement.
  pressed_ = view_.ClientToDoc(now_);
  // Taken after the selection may have changed, and kept as the start of the drag, which Follow
  // measures from.
  dragged_ = around();
  dragged_.Begin(grip, pressed_);
  return dragging_ = true;
}

void BoxTool::putDown() {
  dragging_ = false;
  // A shorter way is a click: it selects, but moves nothing and makes no edit.
  if ((view_.ClientToDoc(now_) - pressed_).manhattanLength() >= QApplication::startDragDistance())
    move(dragged_.Follow(view_, now_, keys_), moveName());
}

QCursor BoxTool::GetCursor(QPoint client, Qt::KeyboardModifiers) const {
  const CSevoSelectRect::Grip grip = selected_ ? gripAt(client) : CSevoSelectRect::Grip();
  int page;
  if (grip.on != CSevoSelectRect::Grip::Outside) return around().GetCursor(grip);
  return boxAt(client, page) ? Qt::PointingHandCursor : Qt::CrossCursor;
}

int BoxTool::GetPermission(int) const {
  return DK_PERM_MODIFY;
}

void BoxTool::draw() {
  // Page and rectangle are read before Cancel, which ends what the tracker holds.
  const int index = tracker_.page();
  const QRectF drawn = tracker_.GetRect();
  tracker_.Cancel();
  const DKPage* page = view_.GetDKPage(index);
  DKMatrix toPage;
  // Both sides must reach 2 points: 50 by 1 is dropped, and so is a mere click.
  if (drawn.width() < kSmallest || drawn.height() < kSmallest || !calcInverseMatrix(toPage, dkPageGetMatrix(page)))
    return;
  add(index, dkRectTransform(toRect(drawn), toPage));
}

// ---- Painting

// All can be seen, whatever they look like.
void BoxTool::Paint(QPainter& painter, int index) {
  if (!view_.GetDKPage(index)) return;
  if (isChosen()) {
    for (const DKDict* box : getBoxes(index)) paintBox(painter, index, box);
  }
  if (index == tracker_.page() && tracker_.IsRunning()) {
    painter.setPen(Qt::black);
    painter.setBrush(Qt::NoBrush);
    painter.drawRect(view_.PageRectToClient(index, tracker_.GetRect()));
  }
  if (index != page_ || !selected_) return;
  const CSevoSelectRect rect = around();
  // During a drag the outline is drawn where the box would go; the box itself changes in putDown.
  rect.Paint(view_, painter, dragging_ ? dragged_.Follow(view_, now_, keys_) : DKMatrix());
  if (!dragging_) rect.PaintHandles(view_, painter);
}

void BoxTool::paintBox(QPainter& painter, int page, const DKDict* box) {
  // Paint draws the selected one itself, with its handles.
  if (box == selected_) return;
  QColor faint = view_.palette().highlight().color();
  faint.setAlpha(130);
  painter.setPen(faint);
  painter.drawRect(placeOf(page, box));
}

// ---- Keys

bool BoxTool::OnKey(QKeyEvent& event) {
  const double step = event.modifiers() & Qt::ShiftModifier ? 10 : 1;
  // Comes before the test of the selection, because a new box can be drawn while nothing is
  // selected.
  if (event.key() == Qt::Key_Escape && tracker_.IsRunning()) {
    tracker_.Cancel();
    view_.viewport()->update();
    return true;
  }
  if (!selected_) return false;
  switch (event.key()) {
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
      // Goes through the command instead of calling OnDelete directly.
      return CommandRouter::get().Run(kDelete);
    case Qt::Key_Return:
    case Qt::Key_Enter:
      return open(), true;
    case Qt::Key_Escape:  // first it gives up a drag, then the selection
      // A drag that is given up needs no undoing, since the document has not been touched yet.
      dragging_ ? void(dragging_ = false) : select(-1, nullptr);
      view_.viewport()->update();
      return true;
    case Qt::Key_Left:
      return nudge(-step, 0), true;
    case Qt::Key_Right:
      return nudge(step, 0), true;
    case Qt::Key_Up:
      // Up is positive, as y grows upwards on the shown page.
      return nudge(0, step), true;
    case Qt::Key_Down:
      return nudge(0, -step), true;
    default:
      return false;
  }
}

// Steps that follow each other within a second are one for Undo, as while a key is held down.
void BoxTool::nudge(double x, double y) {
  constexpr int kPause = 1000;  // milliseconds
  // The state of the document must be the one that the last step left. An edit or Undo in between
  // begins a new step, however fast the keys follow.
  const bool goesOn = nudged_.isValid() && nudged_.elapsed() < kPause && nudgedState_ == GetDocState();
  // The way is cut short at the edge of the page. If nothing is left of it, move gets an identity
  // matrix and makes no edit.
  const QPointF by = CSevoSelectRect::LimitToPage(view_.GetDKPage(page_), rectFromQuad(around().quad()), {x, y});
  move(dkMatrixTranslation(by.x(), by.y()), goesOn ? nullptr : moveName());
  nudgedState_ = GetDocState();
  // Counts from the latest step: five steps 0.8 seconds apart are one for Undo, though they take
  // over three seconds.
  nudged_.start();
}

// ---- Edits

bool BoxTool::edit(const char* name, int page, const Rect& part, const std::function<int()>& change) {
  const QRectF area = toQRectF(dkRectTransform(part, dkPageGetMatrix(view_.GetDKPage(page))));
  return document_.Edit(name, DK_PERM_MODIFY, {DocChange::Annots, page, page, area}, change);
}

bool BoxTool::editSelected(const char* name, const std::function<int()>& change, const Rect& after) {
  Rect part;
  if (!selected_ || !dkAnnotGetRect(selected_, part)) return false;
  // The area covers the box before and after the change, so that its old place is drawn anew as
  // well.
  if (firstPage() == page_) return edit(name, page_, rectAddRect(part, after), change);
  // A box that begins on an earlier page touches each page from there to this one, so a range of
  // pages is named without an area.
  return document_.Edit(name, DK_PERM_MODIFY, {DocChange::Annots, firstPage(), page_}, change);
}

void BoxTool::move(const DKMatrix& drag, const char* name) {
  const DKMatrix shown = dkPageGetMatrix(view_.GetDKPage(page_));
  DKMatrix toPage;
  Rect before;
  // A drag that leads nowhere ends here, before it could become a step for Undo.
  if (dkMatrixIsIdentity(drag) || !calcInverseMatrix(toPage, shown) || !dkAnnotGetRect(selected_, before)) return;
  // From the page to how it is shown, then the drag, then back. This way a drag to the right goes
  // right on a turned page too, where it may change y in the stored rectangle.
  const Rect after = dkRectTransform(before, dkMatrixConcat(dkMatrixConcat(shown, drag), toPage));
  editSelected(
      name, [&] { return place(after); }, after);
}

int BoxTool::place(const Rect& rect) {
  dkAnnotSetRect(selected_, rect);
  return 0;
}

// ---- Commands

bool BoxTool::canChange() const {
  // Both commands are enabled by this. Without a selection the permission is not asked for.
  return selected_ && document_.CheckPermission(DK_PERM_MODIFY);
}

void BoxTool::OnUpdateSelected(CCmdUI& ui) {
  ui.Enable(canChange());
}

void BoxTool::OnProperties() {
  if (document_.MayEdit(DK_PERM_MODIFY)) showProperties();
}
