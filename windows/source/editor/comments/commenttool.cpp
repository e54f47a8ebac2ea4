/*
 * Selects, moves, resizes, copies and creates comments on the pages. A press either takes hold of
 * an existing comment, which is dragged as a picture and changed in the document at the release,
 * or starts the tracker, whose result create() turns into a new comment. Changes go through the
 * master, which also holds the selection that commands, keys and painting work on. Positions pass
 * from the window into coordinates of the page as shown, with y upwards, and from there through
 * the inverse of the page's matrix into those stored in the file.
 */
#include "editor/comments/commenttool.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "commandnames.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotcopy.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/comments/commentlook.h"
#include "editor/comments/notewnd.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"

namespace {

// Ties a tool mode to the subtype of its annotations, the shape that the tracker follows, the name
// passed to the master when one is added, and the hint for the user.
struct Kind {
  CommentTool::Tool tool;
  const char* subtype;
  ShapeTracker::Shape shape;
  const char* step;
  const char* hint;
};
// The order is free, since kindOf() searches by tool. A mode without a row here does not count as
// a comment tool anywhere below.
constexpr Kind kKinds[] = {
    {CommentTool::Note, "Text", ShapeTracker::Rectangle, "Add Note",
     "Click where the note belongs, or drag to say how large its window is to be"},
    {CommentTool::Square, "Square", ShapeTracker::Rectangle, "Add Rectangle",
     "Drag to draw a rectangle; Shift makes it a square"},
    {CommentTool::Ellipse, "Circle", ShapeTracker::Ellipse, "Add Ellipse",
     "Drag to draw an ellipse; Shift makes it a circle"},
    {CommentTool::Polygon, "Polygon", ShapeTracker::Polygon, "Add Polygon",
     "Click for each corner; a double click or Return ends the polygon"},
    {CommentTool::Scribble, "Ink", ShapeTracker::Scribble, "Add Scribble", "Drag to draw"},
    {CommentTool::Line, "Line", ShapeTracker::Line, "Add Line",
     "Drag to draw a line, with Shift a straight one; a right click on it offers arrow heads"},
    {CommentTool::Stamp, "Stamp", ShapeTracker::Rectangle, "Add Stamp",
     "Click where the stamp belongs, or drag to say how large it is to be"},
    {CommentTool::TextBox, "FreeText", ShapeTracker::Rectangle, "Add Text Box",
     "Click where the text begins, or drag to say how wide it is to be"},
};

// Null for modes such as the hand, so it also answers whether a comment tool is active. Callers
// that dereference the result at once rely on a mode from the table.
const Kind* kindOf(int tool) {
  const auto* kind = std::ranges::find(kKinds, tool, [](const Kind& each) { return static_cast<int>(each.tool); });
  return kind == std::end(kKinds) ? nullptr : kind;
}

// The tools for texts leave text boxes to the hand, see textboxeditor.cpp.
bool isForTexts(const CTalvekSevoView& view) {
  const int tool = view.GetToolMode();
  return !kindOf(tool) && tool != CTalvekSevoView::HandTool && tool != CTalvekSevoView::ObjectTool;
}

// A stroke may begin on another one, and on its frame: then only a click selects.
bool scribbles(const CTalvekSevoView& view) {
  return view.GetToolMode() == CommentTool::Scribble;
}

// fromRgbF() takes components from 0 to 1.
QColor toQt(const DKRGB& colour) {
  return QColor::fromRgbF(colour.r, colour.g, colour.b);
}

// The points that a path runs through, without the handles of its curves.
std::vector<Point> pointsOn(const QPainterPath& path, const DKMatrix& toPage) {
  std::vector<Point> points;
  for (int i = 0; i < path.elementCount(); ++i) {
    // Qt stores a cubic curve as three elements: two handles, then the end point. With a curve at
    // element 1, the step to 3 lands on its end.
    if (path.elementAt(i).isCurveTo()) i += 2;
    points.push_back(dkPointTransform({path.elementAt(i).x, path.elementAt(i).y}, toPage));
  }
  // A closed path repeats its first point at the end: A B C A becomes A B C. Three points or fewer
  // stay as they are, so A B A keeps its way back.
  if (points.size() > 3 && pointsEqual(points.front(), points.back())) points.pop_back();
  return points;
}

}  // namespace

CommentTool::CommentTool(CMainFrame& frame, CAnnotMaster& master)
    : frame_(frame), master_(master), tracker_(frame.GetSevoView()) {
  using Me = CommentTool;
  // Opening and copying need only a selection; the commands with OnUpdateChange also need a
  // document whose comments may be changed.
  Command(2, &Me::OnOpenNote, &Me::OnUpdateNote);
  Command(Cmd::ReplyToComment, &Me::OnReply, &Me::OnUpdateChange);
  Command(3, &Me::OnDelete, &Me::OnUpdateChange);
  Command(Cmd::DeleteSelection, &Me::OnDelete, &Me::OnUpdateChange);
  for (const int id : {Cmd::ColourOfObjects, Cmd::ObjectColours}) Command(id, &Me::OnColour, &Me::OnUpdateChange);
  Command(4, &Me::OnProperties, &Me::OnUpdateChange);
  // Both ranges include their last style, and OnArrow() gets the style back by subtracting the
  // first number of the range.
  for (const int first : {Cmd::LineStartNone, Cmd::LineEndNone})
    CommandRange(first, first + kLastArrowStyle, &Me::OnArrow, &Me::OnUpdateArrow);
  Command(Cmd::Copy, &Me::OnCopy, &Me::OnUpdateNote);
  Command(Cmd::Cut, &Me::OnCut, &Me::OnUpdateChange);
  // Before the first click: behind it people type their note, and a dialog would take that for their name.
  CTalvekSevoView& view = frame.GetSevoView();
  const auto ask = [&view] {
    if (view.GetToolMode() == Note || view.GetToolMode() == TextBox) CAnnotMaster::KnowsUserName();
  };
  // Queued, so the question comes from the event loop after the switch of tools is done, and ask
  // looks at the mode that holds by then.
  QObject::connect(&view, &CTalvekSevoView::ToolChanged, &view, ask, Qt::QueuedConnection);
}

// The tool must have a row in kKinds.
const char* CommentTool::GetHint(int tool) const {
  return kindOf(tool)->hint;
}

int CommentTool::GetPermission(int) const {
  return DK_PERM_ANNOTATE;
}

// ---- The mouse

bool CommentTool::isDrawing() const {
  // The tracker's page is negative while nothing is being drawn.
  return tracker_.page() >= 0;
}

// Notes and text boxes have a size of their own.
CSevoSelectRect CommentTool::frameOf(const Comment& comment) const {
  CSevoSelectRect frame;
  if (!comment) return frame;
  const bool stamp = dkDictGet(comment.annot, DKN.Subtype).isName(DKN.Stamp);
  // Without handles no press can count as a resize, because HitTest() then has none to find.
  const bool fixed = !master_.MayChange() || !dkAnnotItemIsResizable(comment.annot) || scribbles(frame_.GetSevoView());
  frame.SetUp(comment.page, quadFromRect(toRect(master_.GetBox(comment))),
              fixed   ? CSevoSelectRect::None
              : stamp ? CSevoSelectRect::Corners
                      : CSevoSelectRect::All);
  frame.StayOnPage(master_.GetRect(comment));
  return frame;
}

// True means that the event is used up. A drawing in progress gets every event first; after it
// come double clicks, presses and the drag of a comment.
bool CommentTool::OnMouse(QMouseEvent& event) {
  const QPoint client = event.position().toPoint();
  const bool left = event.button() == Qt::LeftButton;
  if (isDrawing()) {
    const RectTracker::Answer answer = tracker_.OnMouse(event);
    // The tracker gave up its page at the release without having finished anything: the button
    // went down and up in one place. create() then finds isDrawing() false and treats it as a
    // click.
    const bool click = answer == RectTracker::Follows && event.type() == QEvent::MouseButtonRelease && !isDrawing();
    if (answer == RectTracker::Finished || click) create();
    // The flag is cleared before click is looked at, so a stroke that began with a double click
    // does not leave it set for the next one. After a mere click, create() has already selected
    // the comment whose note opens here.
    if (!isDrawing() && std::exchange(twice_, false) && click) Q_EMIT master_.OpenNote(master_.GetSelected());
    frame_.GetSevoView().viewport()->update();
    return true;
  }
  if (event.type() == QEvent::MouseButtonDblClick && left) {
    const Comment comment = findAt(client);
    twice_ = comment && (scribbles(frame_.GetSevoView()) || press(event));  // the second press can as well begin a drag
    if (scribbles(frame_.GetSevoView())) return false;
    // A comment that cannot be dragged leaves dragging_ false, and its release would be passed
    // over below. So its note opens now.
    if (comment && !twice_) Q_EMIT master_.OpenNote(comment);
    return bool(comment);
  }
  if (event.type() == QEvent::MouseButtonPress && left) return press(event);
  if (!dragging_) return false;
  if (event.type() == QEvent::MouseMove) drag(client);
  if (event.type() == QEvent::MouseButtonRelease && left) {
    // Ctrl counts at the release, not at the press: it can still be pressed or let go during the
    // drag.
    drop(event.modifiers() & Qt::ControlModifier);
    const bool types = IsTextBox(master_.GetSelected()) && frame_.GetSevoView().GetToolMode() == TextBox;
    // drop() leaves moved_ alone, so it still tells a click from a drag here. With the text box
    // tool a single click on a text box is enough to type in it.
    if ((std::exchange(twice_, false) || types) && !moved_) Q_EMIT master_.OpenNote(master_.GetSelected());
  }
  return true;
}

// The hand drags pages, of which some are full of marked text. That has to be selected before it is moved.
bool CommentTool::moves(const Comment& comment) const {
  // Comments with QuadPoints are the ones that mark text. They move only once selected, or while a
  // comment tool is active.
  const bool marked = comment && dkDictGetArray(comment.annot, DKN.QuadPoints);
  return comment && master_.MayChange() && !scribbles(frame_.GetSevoView()) &&
         (!marked || comment == master_.GetSelected() || kindOf(frame_.GetSevoView().GetToolMode()));
}

// Who works on texts and objects means the text that is marked.
Comment CommentTool::findAt(QPoint client) const {
  const Comment hit = master_.FindAt(client);
  const bool marked = hit && dkDictGetArray(hit.annot, DKN.QuadPoints);
  const int tool = frame_.GetSevoView().GetToolMode();
  // Only marks are passed over; notes, shapes and stamps are found with every tool.
  return marked && tool != CTalvekSevoView::HandTool && !kindOf(tool) ? Comment() : hit;
}

// Returns whether the tool keeps the press. A comment that is hit gets selected and perhaps
// dragged; elsewhere a comment tool begins to draw.
bool CommentTool::press(QMouseEvent& event) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QPoint client = event.position().toPoint();
  // Kept in coordinates of the document, not of the window, so that scrolling during a drag does
  // not shift the starting point.
  pressed_ = view.ClientToDoc(client);
  // Tested against the selection as it was before this press, as only its handles are on the
  // screen.
  grip_ = frameOf(master_.GetSelected()).HitTest(view, client);
  const bool handle = CSevoSelectRect::IsHandle(grip_);
  // A handle of the selected comment wins over another comment that lies beneath it.
  const Comment hit = scribbles(view) ? Comment() : handle ? master_.GetSelected() : findAt(client);
  if (IsTextBox(hit) && isForTexts(view)) {
    Q_EMIT master_.OpenNote(hit);
    return true;
  }
  // Must come before Select(): moves() asks whether a mark is selected already. The other way
  // round, the first press on marked text would drag it at once.
  dragging_ = moves(hit);
  master_.Select(hit);
  if (hit) {
    moved_ = false;
    dragged_ = frameOf(hit);
    // The grip was found on the frame of the former selection and means nothing for a newly hit
    // comment.
    if (!handle) grip_ = {CSevoSelectRect::Grip::Inside};
    dragged_.Begin(grip_, pressed_);
    // A comment that stays put is selected, but the press is handed back for the view to use.
    return dragging_;
  }
  const Kind* kind = kindOf(view.GetToolMode());
  if (!kind) return false;
  // The press is used up although nothing begins, as the document does not allow comments.
  if (!frame_.GetActiveDocument().MayEdit(DK_PERM_ANNOTATE)) return true;
  tracker_.SetShape(kind->shape);
  tracker_.OnMouse(event);
  return true;
}

void CommentTool::drag(QPoint client) {
  CTalvekSevoView& view = frame_.GetSevoView();
  // Small tremors of a click are no drag: with a distance of 10, a way of 4 across and 5 down adds
  // up to 9 and is ignored. Once moved_ is set, the pointer may come back to its start and the
  // drag goes on.
  if (!moved_ && (view.ClientToDoc(client) - pressed_).manhattanLength() < QApplication::startDragDistance()) return;
  // The picture is made once, at the first real move. Paint() only places and stretches it from
  // then on.
  if (!std::exchange(moved_, true)) look_ = DrawComment(view, master_.GetSelected());
  drag_ = dragged_.Follow(view, client, QApplication::keyboardModifiers());
  view.viewport()->update();
}

// Ends the drag and writes its result into the document. The state is cleared first, so the drag
// is over even if an early return follows.
void CommentTool::drop(bool copies) {
  dragging_ = false;
  look_ = {};
  DKMatrix toPage;
  const Comment comment = master_.GetSelected();
  const DKPage* page = comment ? dkDocGetPage(GetActiveDKDoc(), comment.page) : nullptr;
  if (!moved_ || !page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  if (!CSevoSelectRect::IsHandle(grip_)) {
    // Only the shift of the drag matters for a move. It is turned into the page's own directions
    // as a vector, not as a point.
    const Point way = dkVectorTransform({drag_.e, drag_.f}, toPage);
    if (copies) return master_.Duplicate(comment, way);
    master_.Edit("Move Comment", comment, [&](DKPage* on) { return dkAnnotItemMove(on, comment.annot, way.x, way.y); });
  } else {
    // The order counts: drag_ applies to the page as shown, so it comes before the change to the
    // page's own coordinates.
    const Rect to = dkRectTransform(dkRectTransform(rectFromQuad(dragged_.quad()), drag_), toPage);
    master_.Edit("Resize Comment", comment, [&](DKPage* on) { return dkAnnotItemSetRect(on, comment.annot, to); });
  }
  frame_.GetSevoView().viewport()->update();
}

// Asks in the same order as press(), so the pointer announces what a press would do: first a
// running drag, then the handles of the selection, then what lies under the pointer.
QCursor CommentTool::GetCursor(QPoint client, Qt::KeyboardModifiers keys) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  if (dragging_ && keys & Qt::ControlModifier && !CSevoSelectRect::IsHandle(grip_)) return Qt::DragCopyCursor;
  if (dragging_) return dragged_.GetCursor(grip_);
  const CSevoSelectRect frame = frameOf(master_.GetSelected());
  const CSevoSelectRect::Grip grip = frame.HitTest(view, client);
  if (CSevoSelectRect::IsHandle(grip)) return frame.GetCursor(grip);
  const bool tool = kindOf(view.GetToolMode());
  if (isForTexts(view)) return IsTextBox(findAt(client)) ? Qt::IBeamCursor : Qt::ArrowCursor;
  if (!isDrawing() && moves(findAt(client))) return Qt::SizeAllCursor;
  return tool ? Qt::CrossCursor : Qt::ArrowCursor;
}

// ---- New comments

// Notes and stamps are set by a click, too.
void CommentTool::create() {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const Kind& kind = *kindOf(view.GetToolMode());
  // This, the area and the path must be taken before Cancel() below resets the tracker.
  const bool drawn = isDrawing();
  const QRectF area = tracker_.GetRect();
  const QPainterPath path = tracker_.GetPath();
  QPointF at;
  const int index = view.PointToPage(view.DocToClient(pressed_), at);
  tracker_.Cancel();
  DKMatrix toPage;
  const DKPage* page = view.GetDKPage(index);
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  DKNewComment comment;
  comment.subtype = dkNameCreate(kind.subtype);
  if (kind.tool == Note)
    placeNote(comment, at, area, page);
  else if (kind.tool == Stamp)
    placeStamp(comment, at, area, page);
  else if (kind.tool == TextBox)
    placeTextBox(comment, at, area, toPage);
  else if (!drawn)
    return master_.Select(findAt(view.DocToClient(pressed_)));
  else if (kind.tool == Square || kind.tool == Ellipse)
    comment.rect = dkRectTransform(toRect(area), toPage);
  else
    comment.strokes = {pointsOn(path, toPage)};
  if (!CAnnotMaster::KnowsUserName()) return;  // asked while the mouse is up: a dialog would swallow its release
  const Comment added = master_.Add(kind.step, index, std::move(comment));
  if (added && (kind.tool == Note || kind.tool == TextBox)) Q_EMIT master_.OpenNote(added);
}

// The icon comes under the pointer. A window that was drawn has as many pixels as were drawn: its rectangle in the file
// has a point for each.
void CommentTool::placeNote(DKNewComment& note, QPointF at, const QRectF& drawn, const DKPage* page) const {
  DKMatrix toPage;
  calcInverseMatrix(toPage, dkPageGetMatrix(page));
  const double zoom = frame_.GetSevoView().column().zoom();
  const DKNoteIcon& icon = dkNoteIconFind(master_.noteIcon);
  // Icons keep their size in pixels at every zoom, so half of it is divided by the zoom. An icon
  // of 20 by 18 at zoom 2 has its corner 5 to the left of the pointer and 4.5 above it.
  const QPointF corner = at + QPointF(-icon.width, icon.height) / 2 / zoom;
  const Point place = dkPointTransform({corner.x(), corner.y()}, toPage);
  note.name = master_.noteIcon;
  // The order is top, left, bottom, right. The rectangle has no area and gives only the upper left
  // corner.
  note.rect = {place.y, place.x, place.y, place.x};
  // With y upwards, bottom() of a QRectF is the upper edge. A window drawn 100 by 60 units large
  // at zoom 2 gets 200 by 120.
  const QRectF window = drawn.isNull() ? GetPlaceBesidePage(page, corner.y())
                                       : QRectF(QPointF(drawn.left(), drawn.bottom()), drawn.size() * zoom);
  const Rect box{window.top(), window.left(), window.top() - window.height(), window.right()};
  note.popup = DKPopup{dkRectTransform(box, toPage), true};
}

// From the upper left corner on; it grows with its text.
void CommentTool::placeTextBox(DKNewComment& box, QPointF at, const QRectF& drawn, const DKMatrix& toPage) {
  constexpr double kWidth = 180, kHeight = 20;
  // A click at (100, 500) gives a box from 100 to 280 across and from 480 to 500 upwards.
  const QRectF place = drawn.isNull() ? QRectF(at.x(), at.y() - kHeight, kWidth, kHeight) : drawn;
  box.rect = dkRectTransform(toRect(place), toPage);
}

// From the upper left corner on, in the proportions of the stamp.
void CommentTool::placeStamp(DKNewComment& comment, QPointF at, const QRectF& drawn, const DKPage* page) const {
  DKMatrix toPage;
  calcInverseMatrix(toPage, dkPageGetMatrix(page));
  const Point size = dkStampGetSize(GetActiveDKDoc(), master_.stamp);
  // Only the width that was drawn counts. A stamp of 150 by 50 drawn 300 wide is scaled by 2 and
  // becomes 100 high. The test of size.x prevents a division by zero.
  const double scale = drawn.isNull() || size.x <= 0 ? 1 : drawn.width() / size.x;
  const QPointF corner = drawn.isNull() ? at : QPointF(drawn.left(), drawn.bottom());
  comment.name = master_.stamp;
  if (const DKStandardStamp* known = dkStampFind(comment.name))
    comment.subject = translated(known->caption).toStdU16String();
  // One that fits on the page lies on it.
  const double width = size.x * scale, height = size.y * scale;
  // On a page 600 wide, a stamp of 150 set at 500 moves to 450. The outer max lets one that is
  // wider than the page begin at its left edge.
  const double left = std::max(0.0, std::min(corner.x(), dkPageGetShownWidth(page) - width));
  // Raised until its lower edge is on the page: 50 high and set at 30, it gets its top at 50. One
  // higher than the page keeps its top at the page's upper edge.
  const double top = std::min(dkPageGetShownHeight(page), std::max(corner.y(), height));
  comment.rect = dkRectTransform({top, left, top - height, left + width}, toPage);
}

// ---- Keys and commands

bool CommentTool::OnKey(QKeyEvent& event) {
  if (isDrawing()) {
    if (event.key() == Qt::Key_Escape) return Leave(), true;
    if (event.key() != Qt::Key_Return && event.key() != Qt::Key_Enter) return false;
    return EndPendingEdit();
  }
  // Keys must not change what the user no longer sees.
  if (!GetSubject().adjusted(-1, -1, 1, 1).intersects(frame_.GetSevoView().viewport()->rect())) master_.Select({});
  if (!master_.GetSelected()) return false;
  const double step = event.modifiers() & Qt::ShiftModifier ? 10 : 1;
  switch (event.key()) {
    case Qt::Key_Escape:  // first it gives up a drag, then the selection
      // With dragging_ false, the release that follows no longer reaches drop(), and the document
      // stays unchanged.
      if (!std::exchange(dragging_, false)) master_.Select({});
      frame_.GetSevoView().viewport()->update();
      return true;
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
      return OnDelete(), true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
      return OnOpenNote(), true;
    default:
      break;
  }
  if (!master_.MayChange()) return false;  // then they show other parts of the page
  switch (event.key()) {
    case Qt::Key_Left:
      return master_.Nudge(-step, 0), true;
    case Qt::Key_Right:
      return master_.Nudge(step, 0), true;
    case Qt::Key_Up:
      // y grows upwards on the page, so Up adds.
      return master_.Nudge(0, step), true;
    case Qt::Key_Down:
      return master_.Nudge(0, -step), true;
    default:
      return false;
  }
}

// A right click selects first, so the commands of the menu apply to the comment under the pointer.
// Null means no menu.
const char* CommentTool::GetContextMenu(int tool, QPoint client) {
  if (isDrawing()) return nullptr;
  master_.Select(findAt(client));
  return master_.GetSelected() ? "comment" : tool == Stamp ? "stamps" : nullptr;
}

void CommentTool::OnOpenNote() {
  Q_EMIT master_.OpenNote(master_.GetSelected());
}

void CommentTool::OnReply() {
  Q_EMIT master_.AnswerNote(master_.GetSelected());
}

void CommentTool::OnProperties() {
  master_.ShowProperties(master_.GetSelected());
}

void CommentTool::OnDelete() {
  if (master_.GetSelected()) master_.Delete({master_.GetSelected()});
}

// As a page of its own, like objects; Paste is theirs.
bool CommentTool::copy() {
  // Needs a selected comment, which is used here without a test.
  const Comment& comment = master_.GetSelected();
  std::string path, bytes;
  // Anything but zero is a failure here, as with the reading and writing below.
  if (vnkTmpName(path, "pdf")) return showErrorMessage(translated("The comment could not be copied.")), false;
  const bool written = dkAnnotItemExport(frame_.GetSevoView().GetDKPage(comment.page), comment.annot, path) == 0 &&
                       vnkReadFile(path, bytes) == 0;
  // Removed before the result is looked at, so a failed export leaves no file behind either.
  vnkUnlink(path);
  if (!written) return showErrorMessage(translated("The comment could not be copied.")), false;
  auto* data = new QMimeData;
  data->setData(QStringLiteral("application/pdf"), QByteArray::fromStdString(bytes));
  const QString text = QString::fromStdU16String(dkAnnotGetContents(comment.annot));
  if (!text.isEmpty()) data->setText(text);
  // The clipboard takes ownership of data.
  QApplication::clipboard()->setMimeData(data);
  return true;
}

void CommentTool::OnCopy() {
  if (MayCopyContent()) copy();
}

void CommentTool::OnCut() {
  // Deletes only what has reached the clipboard.
  if (copy()) OnDelete();
}

void CommentTool::OnColour() {
  master_.ChooseColour(master_.GetSelected());
}

// The numbers of the commands count styles, at each end of a line.
void CommentTool::OnArrow(int id) {
  // Works because the numbers for the line's end lie below those for its start. LineStartNone + 2
  // means style 2 at the start, and the other end is passed as -1.
  const bool atStart = id >= Cmd::LineStartNone;
  const int style = id - (atStart ? Cmd::LineStartNone : Cmd::LineEndNone);
  const Comment line = master_.GetSelected();
  master_.Edit("Arrow Heads", line, [&](DKPage* page) {
    return dkAnnotItemSetArrows(page, line.annot, atStart ? style : -1, atStart ? -1 : style);
  });
}

void CommentTool::OnUpdateArrow(CCmdUI& ui) {
  const bool atStart = ui.m_nID >= Cmd::LineStartNone;
  const Comment& line = master_.GetSelected();
  // Without a selection or without arrow styles this is empty, and the command is neither enabled
  // nor checked.
  const std::optional<DKArrowStyles> arrows = line ? dkAnnotItemGetArrows(line.annot) : std::nullopt;
  ui.Enable(arrows && master_.MayChange());
  ui.SetCheck(arrows &&
              (atStart ? arrows->start == ui.m_nID - Cmd::LineStartNone : arrows->end == ui.m_nID - Cmd::LineEndNone));
}

void CommentTool::OnUpdateNote(CCmdUI& ui) {
  ui.Enable(bool(master_.GetSelected()));
}

void CommentTool::OnUpdateChange(CCmdUI& ui) {
  ui.Enable(master_.GetSelected() && master_.MayChange());
}

// In pixels of the window, and empty without a selection. OnKey() uses it to drop a selection that
// has been scrolled out of sight.
QRect CommentTool::GetSubject() const {
  const Comment& selected = master_.GetSelected();
  return selected ? frame_.GetSevoView().PageRectToClient(selected.page, master_.GetBox(selected)) : QRect();
}

// A polygon is complete at its last corner. Whatever else is being drawn is not.
bool CommentTool::EndPendingEdit() {
  // A comment being dragged stays where it was; its move is not applied.
  dragging_ = false;
  if (!isDrawing()) return true;
  // create() has to run before Cancel(), since it reads the shape from the tracker.
  if (tracker_.End()) create();
  tracker_.Cancel();
  return true;
}

void CommentTool::Leave() {
  tracker_.Cancel();
  dragging_ = false;
  master_.Select({});
  frame_.GetSevoView().viewport()->update();
}

// ---- Painting

void CommentTool::Paint(QPainter& painter, int page) {
  if (page == tracker_.page()) paintNew(painter, page);
  const Comment& selected = master_.GetSelected();
  if (page != selected.page || !selected) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  // Until the pointer has really moved, a pressed comment looks like a selected one, with its
  // handles.
  if (!dragging_ || !moved_) {
    const CSevoSelectRect frame = frameOf(selected);
    frame.Paint(view, painter, {});
    return frame.PaintHandles(view, painter);
  }
  // The document does not change before drop(), so the picture stands in for the comment at its
  // new place.
  const QRectF place = CSevoSelectRect::ToClient(view, page, dkQuadTransform(dragged_.quad(), drag_)).boundingRect();
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawImage(place, look_);
  dragged_.Paint(view, painter, drag_);
}

// Called only while something is being drawn, so the mode must still be that of a comment tool.
// Notes, stamps and text boxes show just a thin frame, the others their real colours.
void CommentTool::paintNew(QPainter& painter, int page) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const Kind& kind = *kindOf(view.GetToolMode());
  const bool shape = kind.tool != Note && kind.tool != Stamp && kind.tool != TextBox;
  const CAnnotMaster::Style& style = master_.GetStyle(dkNameCreate(kind.subtype));
  const double zoom = view.column().zoom();
  // Where the page's lower left corner lies in the window, in pixels.
  const QPointF origin = view.column().FromPage(page, {0, 0}) - QPointF(view.GetScrollPosition());
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  // Turns y around and scales. At zoom 2 with the origin at (50, 900), the point (100, 200) of the
  // page is painted at (250, 500).
  painter.setTransform(QTransform(zoom, 0, 0, -zoom, origin.x(), origin.y()), true);
  if (shape) painter.setOpacity(master_.opacity);
  // At least one pixel wide: at zoom 0.5 a line of width 1 is painted with 2, or it would fade.
  painter.setPen(shape ? QPen(toQt(style.colour), std::max(master_.lineWidth, 1 / zoom), Qt::SolidLine,
                              kind.tool == Scribble ? Qt::RoundCap : Qt::FlatCap, Qt::RoundJoin)
                       : QPen(view.palette().highlight().color(), 1 / zoom));
  // Qt fills an open path as if it were closed, so a scribble with a brush would get areas that
  // nobody drew.
  const bool filled = shape && style.interior && kind.tool != Line && kind.tool != Scribble;
  painter.setBrush(filled ? QBrush(toQt(*style.interior)) : Qt::NoBrush);
  painter.drawPath(tracker_.GetPath());
  painter.restore();
}
