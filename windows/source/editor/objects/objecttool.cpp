#include "editor/objects/objecttool.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "corvan2/flow/beginedit.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisplaces.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/quaddrag.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/docidle.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/oemdll.h"
#include "sevo/shell/statusbar.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/prefs.h"

namespace {

constexpr std::size_t kMostFrames = 500;
constexpr int kHoverDelay = 60;  // milliseconds that the mouse has to rest

Quad quadOf(const QRectF& box) {
  return quadFromRect(toRect(box));
}

QRectF boxOf(const Quad& quad) {
  return toQRectF(rectFromQuad(quad));
}

}  // namespace

ObjectTool::ObjectTool(CMainFrame& frame) : frame_(frame) {
  using Me = ObjectTool;
  Command(3123, &Me::OnDelete, &Me::OnUpdateSelected);
  Command(3203, &Me::OnSelectAll, &Me::OnUpdateTool);
  Command(3059, &Me::OnSelectNone, &Me::OnUpdateSelected);
  hoverTimer_.setSingleShot(true);
  hoverTimer_.setInterval(kHoverDelay);
  QObject::connect(&hoverTimer_, &QTimer::timeout, &hoverTimer_, [this] { hover(); });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  document.getSelection = [this, others = document.getSelection] {
    if (selected_.empty()) return others ? others() : DocSelection();
    return DocSelection{page_, dkPageGetPlaces(page(), selected_)};
  };
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    if (others) others(selection);
    selectAgain(selection);
  };
  QObject::connect(&GetWishes(), &Wishes::SelectObject, &hoverTimer_, [this](int page, DKVisual* object) {
    frame_.GetSevoView().SetToolMode(CTalvekSevoView::ObjectTool);
    const bool emptied = object->kind == DKVisualKind::Text && !static_cast<const DKText*>(object)->pieceCount;
    if (!emptied) SetSelected({object}, page);
  });
  QObject::connect(&frame, &CMainFrame::AskSelection, &hoverTimer_, [this](OEMSelection& selection) {
    const bool texts = std::any_of(selected_.begin(), selected_.end(),
                                   [](const DKVisual* each) { return each->kind == DKVisualKind::Text; });
    if (!selected_.empty()) selection = texts ? OEM_TEXTS : OEM_OBJECTS;
  });
}

// ---- The selection

DKPage* ObjectTool::page() const {
  return page_ < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), page_);
}

const std::vector<DKVisual*>& ObjectTool::GetChangeable() const {
  static const std::vector<DKVisual*> none;
  return frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) ? selected_ : none;
}

void ObjectTool::ForgetUnseen() {
  const auto [first, last] = frame_.GetSevoView().GetVisiblePages();
  if (page_ >= 0 && drag_ == Drag::None && (page_ < first || page_ > last)) Leave();
}

void ObjectTool::Leave() {
  endHover();
  if (drag_ == Drag::Guide) frame_.GetSwitches().DropGuide();
  drag_ = Drag::None;
  SetSelected({});
}

// Texts that several lines share are cut when the lines of their page are first looked for. That comes before one is
// selected, or half of it would stay behind when it is moved.
static DKPage* pageToSelectOn(int index) {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) vnkErrorClear();
  return page;
}

DKVisual* ObjectTool::objectAt(QPoint client, int& page) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  page = view.PointToPageSpace(client, point);
  return page < 0 ? nullptr : dkPageFindObjectAt(pageToSelectOn(page), point, view.column().zoom());
}

void ObjectTool::Select(QPoint client, bool add) {
  int index;
  DKVisual* hit = objectAt(client, index);
  std::vector<DKVisual*> objects = selected_;
  const auto known = std::find(objects.begin(), objects.end(), hit);
  const bool isKnown = hit && known != objects.end();
  if (!add && isKnown) return;  // the others are to be dragged along
  if (isKnown)
    objects.erase(known);
  else if (!add || index != page_)
    objects.clear();
  if (hit && !isKnown) objects.push_back(hit);
  SetSelected(std::move(objects), index);
}

void ObjectTool::selectAgain(const DocSelection& selection) {
  DKPage* page = selection.places.empty() ? nullptr : dkDocGetPage(GetActiveDKDoc(), selection.page);
  if (!page || frame_.GetSevoView().GetToolCommands() != this) return Leave();
  std::vector<DKVisual*> objects = dkPageFindAtPlaces(page, selection.places);
  std::erase_if(objects, [page](const DKVisual* each) { return !dkPageObjectIsPickable(page, each); });
  SetSelected(std::move(objects), selection.page);
}

// ---- What a click would select

void ObjectTool::hover() {
  if (CBusyScope::busy()) return hoverTimer_.start();
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const bool chosen = view.GetToolCommands() == this && view.viewport()->underMouse();
  const int index = chosen ? view.PointToPageSpace(now_, point) : -1;
  DKPage* page = index < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), index);
  // A page that was not read yet is not read for this.
  DKVisual* hit = page && page->content ? dkPageFindObjectAt(page, point, view.column().zoom()) : nullptr;
  if (!hit || std::find(selected_.begin(), selected_.end(), hit) != selected_.end()) return endHover();
  hoverPage_ = index;
  hoverFrame_ = dkQuadTransform(dkVisGetFrame(hit), dkPageGetMatrix(page));
  view.viewport()->update();
}

void ObjectTool::endHover() {
  hoverTimer_.stop();
  if (std::exchange(hoverPage_, -1) >= 0) frame_.GetSevoView().viewport()->update();
}

// Objects that the marked rectangle touches. It may begin and end beside the page, and be as flat as a line.
void ObjectTool::selectMarked(bool add) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QRect drawn = QRect(pressed_, view.ClientToDoc(now_)).normalized().adjusted(-2, -2, 2, 2);
  QRectF area;
  const int index = view.RectToPage(drawn, area);
  DKMatrix toPage;
  if (index < 0 || !calcInverseMatrix(toPage, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), index)))) return Leave();
  const Rect marked = dkRectTransform(toRect(area), toPage);
  const std::vector<DKVisual*> before = add && index == page_ ? selected_ : std::vector<DKVisual*>();
  const std::unordered_set<const DKVisual*> known(before.begin(), before.end());
  const bool whole = GetOEMDLL().GetMainFrameOD().SelectsWholeObjects();
  selectOnPage(index, [&](const DKVisual* each) {
    return known.contains(each) || (whole ? dkVisIsInRect(each, marked) : dkVisHitRect(each, marked));
  });
}

void ObjectTool::selectOnPage(int index, const std::function<bool(const DKVisual* each)>& wanted) {
  std::vector<DKVisual*> objects = dkPageGetPickable(pageToSelectOn(index));
  std::erase_if(objects, [&](const DKVisual* each) { return !wanted(each); });
  SetSelected(std::move(objects), index);
}

ObjectTool::Places& ObjectTool::places() const {
  if (places_ && places_->state == GetDocState()) return *places_;
  places_ = Places{GetDocState(), {}, {}};
  const DKMatrix shown = selected_.empty() ? DKMatrix() : dkPageGetMatrix(page());
  for (const DKVisual* each : selected_) {
    const Quad frame = dkQuadTransform(dkVisGetFrame(each), shown);
    places_->bounds |= boxOf(frame);
    if (selected_.size() <= kMostFrames) places_->frames.push_back(frame);
  }
  if (selected_.size() > kMostFrames) places_->frames = {quadOf(places_->bounds)};
  return *places_;
}

Quad ObjectTool::GetFrameOf(const DKVisual* visual) const {
  return dkQuadTransform(dkVisGetFrame(visual), dkPageGetMatrix(page()));
}

QRectF ObjectTool::GetBox(const DKVisual* visual) const {
  return boxOf(GetFrameOf(visual));
}

QRectF ObjectTool::GetBounds() const {
  return places().bounds;
}

Quad ObjectTool::GetFrame() const {
  return selected_.size() == 1 ? places().frames[0] : quadOf(places().bounds);
}

const DKVisSummary& ObjectTool::GetSummary() const {
  std::optional<DKVisSummary>& summary = places().summary;
  if (!summary) summary = dkVisListSummarise(selected_, selected_.empty() ? DKMatrix() : dkPageGetMatrix(page()));
  return *summary;
}

std::vector<DKVisual*> ObjectTool::GetSelectedInOrder() const {
  const std::unordered_set<const DKVisual*> selected(selected_.begin(), selected_.end());
  std::vector<DKVisual*> ordered;
  const DKGroup* root = selected_.empty() ? nullptr : dkPageGetContent(page())->root;
  for (DKVisual* each = root ? root->first : nullptr; each; each = dkVisGetNextInTree(each, root)) {
    if (selected.contains(each)) ordered.push_back(each);
  }
  return ordered;
}

void ObjectTool::SetSelected(std::vector<DKVisual*> objects, int page) {
  nudged_.invalidate();
  places_.reset();
  selected_ = std::move(objects);
  if (page >= 0) page_ = page;
  if (selected_.empty()) page_ = -1;
  frame_.GetSevoView().viewport()->update();
}

// ---- Dragging

bool IsLine(DKVisual* visual) {
  const std::vector<DKPathObject*> lines = dkVisGetLines(visual);
  return lines.size() == 1 && (visual == lines[0] || visual == dkPathGetArrowGroup(lines[0]));
}

static bool hasText(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Group) return visual->kind == DKVisualKind::Text;
  const auto* group = static_cast<const DKGroup*>(visual);
  for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) {
    if (each->kind == DKVisualKind::Text) return true;
  }
  return false;
}

bool ObjectTool::MayScale() const {
  return !GetDocUserRestriction("NoTextResize") || std::none_of(selected_.begin(), selected_.end(), hasText);
}

// A single object has handles at its own corners, however it is turned.
CSevoSelectRect ObjectTool::around() const {
  using Rect = CSevoSelectRect;
  Rect rect;
  Point from, to;
  if (selected_.empty()) return rect;
  if (selected_.size() == 1 && !rotates() && dkVisGetLineEnds(selected_[0], from, to)) {
    const DKMatrix shown = dkPageGetMatrix(page());
    rect.SetUpLine(page_, dkPointTransform(from, shown), dkPointTransform(to, shown));
    return rect;
  }
  rect.SetUp(page_, GetFrame(),
             rotates()                                      ? Rect::Turning
             : !MayScale()                                  ? Rect::None
             : GetDocUserRestriction("PreserveAspectRatio") ? Rect::Corners
                                                            : Rect::Free);
  return rect;
}

bool ObjectTool::isOverSelected(QPoint client) const {
  QPointF place;
  if (selected_.empty() || frame_.GetSevoView().PointToPage(client, place) != page_) return false;
  const std::vector<Quad>& all = places().frames;
  return std::any_of(all.begin(), all.end(), [&](const Quad& frame) {
    return quadContainsPoint(frame, {place.x(), place.y()});
  });
}

bool ObjectTool::rotates() const {
  return frame_.GetSevoView().GetToolMode() == CTalvekSevoView::RotateTool;
}

// In points of the page as it is shown.
DKMatrix ObjectTool::dragMatrix(QPoint client) const {
  if (drag_ != Drag::Move && drag_ != Drag::Handle) return {};
  return KeepLockedEdges(dragged_.Follow(frame_.GetSevoView(), client, QApplication::keyboardModifiers()),
                         dragged_.quad());
}

// A ground that covers most of its page is in the way of whoever draws a frame around what lies on it.
static bool isGround(const DKVisual* visual, DKPage* page) {
  constexpr double kMost = 0.75;
  const Rect whole = dkPageVisibleBounds(page);
  Rect free, seen;
  return dkVisGetVisibleRect(page, visual, free) && rectIntersect(seen, visual->bbox, free) &&
         seen.width() * seen.height() > kMost * whole.width() * whole.height();
}

// What is selected already may be dragged at once, wherever its frame lies over nothing else. Whether a click changes
// the selection is only known when the button is released.
void ObjectTool::press(QMouseEvent& event) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const bool shift = event.modifiers() & Qt::ShiftModifier, alt = event.modifiers() & Qt::AltModifier;
  twice_ = event.type() == QEvent::MouseButtonDblClick;
  selects_ = false;
  pressed_ = view.ClientToDoc(now_);
  grip_ = around().HitTest(view, now_);
  const bool handle = CSevoSelectRect::IsHandle(grip_);
  guide_ = handle ? ViewSwitches::Guide() : frame_.GetSwitches().GuideAt(now_);
  if (handle || guide_.page >= 0) {
    drag_ = handle ? Drag::Handle : Drag::Guide;
  } else {
    int index;
    DKVisual* hit = objectAt(now_, index);
    const bool known = hit && std::find(selected_.begin(), selected_.end(), hit) != selected_.end();
    const bool drags = known || (isOverSelected(now_) && (alt || !hit));
    const bool ground = !drags && hit && isGround(hit, dkDocGetPage(GetActiveDKDoc(), index));
    if (!drags && !ground && (hit || !shift)) {
      Select(now_, shift);
      selects_ = true;
    }
    drag_ = drags || (hit && !ground) ? Drag::Move : Drag::Mark;
  }
  if (drag_ == Drag::Move) grip_ = {CSevoSelectRect::Grip::Inside};
  dragged_ = around();
  dragged_.Begin(grip_, pressed_);
}

// Without Shift the one object that was clicked, with Alt the one beneath it.
void ObjectTool::click(Qt::KeyboardModifiers keys) {
  int index;
  if (keys & Qt::AltModifier) {
    Point point;
    const CTalvekSevoView& view = frame_.GetSevoView();
    index = view.PointToPageSpace(now_, point);
    if (index < 0) return;
    DKVisual* current = selected_.empty() ? nullptr : selected_.back();
    current = dkPageNextObjectBeneath(dkDocGetPage(GetActiveDKDoc(), index), current, point, view.column().zoom());
    return current ? SetSelected({current}, index) : SetSelected({});
  }
  if (selects_) return;
  if (keys & Qt::ShiftModifier) return Select(now_, true);
  DKVisual* hit = objectAt(now_, index);
  hit ? SetSelected({hit}, index) : SetSelected({});
}

void ObjectTool::moveLineEnd(const DKMatrix& drag) {
  Edit("Move Line End", [&](DKPage* page, DKVisual* each) {
    const DKMatrix move = dkPageFromShown(page, drag);
    Point from, to;
    DKPathObject* line = dkVisGetLineEnds(each, from, to);
    const bool done = line && dkPathSetLineEnds(page, line, dkPointTransform(from, move), dkPointTransform(to, move));
    return done ? 0 : vnkErrorSet(VNK_INVALID_ARGUMENT);
  });
}

void ObjectTool::endDrag(Qt::KeyboardModifiers keys) {
  const DKMatrix drag = dragMatrix(now_);
  const auto all = [&](const DKVisual*) { return drag; };
  const bool corner = grip_.on == CSevoSelectRect::Grip::Corner;
  if (drag_ == Drag::Move)
    TransformEach(keys & Qt::ControlModifier ? "Copy Objects" : "Move Objects", all,
                  keys & Qt::ControlModifier ? Copy : Transform);
  else if (dragged_.IsLine())
    moveLineEnd(drag);
  else if (rotates())
    TransformEach(corner ? "Rotate Objects" : "Skew Objects", all, KeepLines);
  else
    TransformEach("Scale Objects", all);
}

void ObjectTool::release(QMouseEvent& event) {
  const bool moved = hasMoved();
  const Drag drag = drag_;
  if (drag == Drag::Mark && moved) selectMarked(event.modifiers() & Qt::ShiftModifier);
  if (drag == Drag::Guide && !frame_.GetSwitches().PlaceGuide(guide_, now_))
    Select(now_, event.modifiers() & Qt::ShiftModifier);
  // Only now, for the second press can as well begin a drag.
  const bool text = selected_.size() == 1 && selected_[0]->kind == DKVisualKind::Text;
  const bool opens = std::exchange(twice_, false) && !moved && drag == Drag::Move && text;
  if (moved && (drag == Drag::Move || drag == Drag::Handle))
    endDrag(event.modifiers());
  else if ((drag == Drag::Move || drag == Drag::Mark) && !moved && !opens)
    click(event.modifiers());
  drag_ = Drag::None;
  if (opens) Q_EMIT GetWishes().EditTextAt(now_);
}

bool ObjectTool::hasMoved() const {
  return (frame_.GetSevoView().ClientToDoc(now_) - pressed_).manhattanLength() >= QApplication::startDragDistance();
}

bool ObjectTool::OnMouse(QMouseEvent& event) {
  now_ = event.position().toPoint();
  if (event.type() == QEvent::MouseMove && !event.buttons())
    hoverTimer_.start();
  else
    endHover();
  const bool left = event.button() == Qt::LeftButton;
  if (left && (event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick))
    press(event);
  else if (event.type() == QEvent::MouseButtonRelease && left)
    release(event);
  else if (event.type() != QEvent::MouseMove)
    return false;
  else if (drag_ == Drag::Guide && hasMoved())
    frame_.GetSwitches().ShowGuide(guide_, now_);
  if (drag_ == Drag::Move || drag_ == Drag::Handle) frame_.GetStatusBar().ShowObjects(GetStatus());
  frame_.GetSevoView().viewport()->update();
  return true;
}

// The place of the upper left corner from that of the page, the new size, or the angle.
QString ObjectTool::GetStatus() const {
  if (selected_.empty()) return {};
  const bool drags = drag_ == Drag::Move || drag_ == Drag::Handle;
  if (!drags || !hasMoved()) return MainStatusBar::GetSizeText(GetBounds().size());
  const DKMatrix drag = dragMatrix(now_);
  const Quad now = dkQuadTransform(dragged_.quad(), drag);
  const auto degrees = [](double angle) { return QString::number(angle, 'f', 1) + QChar(0xB0); };
  if (drag_ == Drag::Move) {
    const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
    const Rect box = rectFromQuad(now);
    return translated("X: %1, Y: %2 %3")
        .arg(box.left / unit.points, 0, 'f', unit.decimals)
        .arg((dkPageGetShownHeight(page()) - box.top) / unit.points, 0, 'f', unit.decimals)
        .arg(QString::fromUtf8(unit.abbreviation));
  }
  if (dragged_.IsLine()) return degrees(pointAngleDeg(now.p[0], now.p[2]));
  if (rotates())
    return degrees(grip_.on == CSevoSelectRect::Grip::Corner ? radToDeg(dkMatrixGetAngle(drag)) : quadGetSkew(now));
  double width, height;
  quadGetSize(now, width, height);
  return MainStatusBar::GetSizeText({width, height});
}

const char* ObjectTool::GetHint(int tool) const {
  return tool == CTalvekSevoView::RotateTool
             ? "Drag a corner to turn the selected objects, a side to slant them; Shift keeps to steps of 15 degrees"
             : "Click an object to select it, Shift+click for more, Alt+click for what lies beneath; drag it to "
               "move it, with Ctrl a copy of it";
}

// Selecting and copying is always possible, turning is not.
int ObjectTool::GetPermission(int tool) const {
  return tool == CTalvekSevoView::RotateTool ? DK_PERM_MODIFY : 0;
}

const char* ObjectTool::GetContextMenu(int tool, QPoint client) {
  if (tool != CTalvekSevoView::ObjectTool) return nullptr;
  Select(client, false);
  return "object";
}

QCursor ObjectTool::GetCursor(QPoint client, Qt::KeyboardModifiers keys) const {
  if (drag_ == Drag::Move && keys & Qt::ControlModifier) return Qt::DragCopyCursor;
  if (drag_ == Drag::Move || drag_ == Drag::Handle) {
    const Qt::CursorShape shape = dragged_.GetCursor(grip_);
    return shape == Qt::OpenHandCursor ? Qt::ClosedHandCursor : shape;
  }
  const CSevoSelectRect rect = around();
  const CSevoSelectRect::Grip grip = rect.HitTest(frame_.GetSevoView(), client);
  if (CSevoSelectRect::IsHandle(grip)) return rect.GetCursor(grip);
  const ViewSwitches::Guide guide = drag_ == Drag::Guide ? guide_ : frame_.GetSwitches().GuideAt(client);
  if (guide.page >= 0) return guide.vertical ? Qt::SplitHCursor : Qt::SplitVCursor;
  return isOverSelected(client) ? Qt::SizeAllCursor : Qt::ArrowCursor;
}

bool ObjectTool::OnKey(QKeyEvent& event) {
  if (selected_.empty()) return false;
  const double step = event.modifiers() & Qt::ShiftModifier ? 10 : 1;
  const auto move = [&](double x, double y) {
    nudge(x * step, y * step);
    return true;
  };
  switch (event.key()) {
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
      return CommandRouter::get().Run(3123);
    case Qt::Key_Escape:  // first it gives up a drag, then the selection
      if (drag_ == Drag::None || drag_ == Drag::Guide) Leave();
      drag_ = Drag::None;
      frame_.GetSevoView().viewport()->update();
      return true;
    case Qt::Key_Left:
      return move(-1, 0);
    case Qt::Key_Right:
      return move(1, 0);
    case Qt::Key_Up:
      return move(0, 1);
    case Qt::Key_Down:
      return move(0, -1);
    default:
      return false;
  }
}

// Steps that follow each other within a second are one for Undo, as while a key is held down.
void ObjectTool::nudge(double x, double y) {
  constexpr int kPause = 1000;  // milliseconds
  const bool goesOn = nudged_.isValid() && nudged_.elapsed() < kPause && nudgedState_ == GetDocState();
  TransformEach(goesOn ? nullptr : "Move Objects", [=](const DKVisual*) { return dkMatrixTranslation(x, y); });
  nudgedState_ = GetDocState();
  nudged_.start();
}

// The objects as they look on the page, there where they would be put down. Paper is left out.
void ObjectTool::paintMoving(QPainter& painter, const DKMatrix& drag) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QPointF from = view.column().FromPage(page_, {0, 0}) - QPointF(view.GetScrollPosition());
  const double zoom = view.column().zoom();
  painter.save();
  painter.setCompositionMode(QPainter::CompositionMode_Multiply);
  // The page's axis points upward.
  painter.translate(from);
  painter.setTransform(QTransform(drag.a, -drag.b, -drag.c, drag.d, drag.e * zoom, -drag.f * zoom), true);
  painter.translate(-from);
  QPainterPath objects;
  for (const Quad& frame : places().frames) objects.addPolygon(CSevoSelectRect::ToClient(view, page_, frame));
  objects.setFillRule(Qt::WindingFill);
  painter.setClipPath(objects, Qt::IntersectClip);
  view.PaintPicture(painter, page_);
  painter.restore();
}

void ObjectTool::Paint(QPainter& painter, int index) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  if (const QPoint pressed = view.DocToClient(pressed_); drag_ == Drag::Mark && now_ != pressed) {
    painter.setPen(QPen(view.palette().highlight().color(), 1, Qt::DashLine));
    painter.drawRect(QRect(pressed, now_).normalized());
  }
  if (index == hoverPage_) {
    QColor faint = view.palette().highlight().color();
    faint.setAlpha(130);
    painter.setPen(faint);
    painter.drawPolygon(CSevoSelectRect::ToClient(view, index, hoverFrame_));
  }
  if (index != page_ || selected_.empty()) return;
  const bool dragging = (drag_ == Drag::Move || drag_ == Drag::Handle) && hasMoved();
  const DKMatrix drag = dragging ? dragMatrix(now_) : DKMatrix();
  if (dragging) {
    paintMoving(painter, drag);
    if (!rotates()) frame_.GetSwitches().PaintCaught(painter, index, boxOf(dkQuadTransform(dragged_.quad(), drag)));
  }
  const bool chosen = view.GetToolCommands() == this;  // the pipette only shows what is selected
  // The colour and width of a line could not be seen under a frame.
  const bool line = chosen && selected_.size() == 1 && IsLine(selected_[0]);
  CSevoSelectRect rect;
  for (const Quad& frame : line ? std::vector<Quad>() : places().frames) {
    rect.SetUp(page_, frame, CSevoSelectRect::None);
    rect.Paint(view, painter, drag);
  }
  if (chosen && !dragging) around().PaintHandles(view, painter);
}

// ---- Edits

bool ObjectTool::Edit(const char* name, const std::function<int(DKPage* page, DKVisual* visual)>& change) {
  if (selected_.empty()) return false;
  return EditPage(page_, name, [&](DKPage* page) {
    int error = 0;
    for (DKVisual* each : selected_) error = error ? error : change(page, each);
    return error;
  });
}

bool ObjectTool::EditPage(int index, const char* name, const std::function<int(DKPage* page)>& change) {
  endHover();
  return frame_.GetActiveDocument().Edit(
      name, DK_PERM_MODIFY, {DocChange::Look | DocChange::Text, index, index},
      [&] { return change(dkDocGetPage(GetActiveDKDoc(), index)); }, "The objects could not be changed.");
}

// A text that is put over another one pushes it. Whoever looks at the page later knows that by the place that its frame
// had, so the frames are found before anything moves.
static void findFrames(DKPage* page, const std::vector<DKVisual*>& objects) {
  const auto hasFrame = [](const DKVisual* each) {
    return each->kind != DKVisualKind::Text || static_cast<const DKText*>(each)->layout;
  };
  std::vector<DKTLStory*> stories;
  if (!std::all_of(objects.begin(), objects.end(), hasFrame) && vnkPageBeginEdit(page, stories)) vnkErrorClear();
}

void ObjectTool::TransformEach(const char* name, const std::function<DKMatrix(const DKVisual* each)>& matrixFor,
                               int how) {
  std::vector<DKVisual*> copies;
  if (!(how & Copy) && page()) findFrames(page(), GetChangeable());
  const bool done = !selected_.empty() && EditPage(page_, name, [&](DKPage* page) {
    // What moves alike moves together, with the clips around it.
    std::vector<std::pair<DKMatrix, std::vector<DKVisual*>>> moves;
    for (DKVisual* each : selected_) {
      const DKMatrix shown =
          KeepLockedEdges(matrixFor(each), dkQuadTransform(dkVisGetFrame(each), dkPageGetMatrix(page)));
      if (how & Copy) {
        if (const int error = dkVisDuplicate(page, each, each)) return error;
        copies.push_back(each);
      }
      if (moves.empty() || moves.back().first != shown) moves.push_back({shown, {}});
      moves.back().second.push_back(each);
    }
    for (const auto& [shown, objects] : moves) {
      const double lineScale = how & KeepLines ? 1 : dkMatrixGetLineScale(shown);
      if (const int error = dkVisListTransform(page, objects, dkPageFromShown(page, shown), lineScale)) return error;
    }
    return 0;
  });
  if (done && how & Copy) SetSelected(std::move(copies));
}

void ObjectTool::OnUpdateTool(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen() &&
            (frame_.GetSevoView().GetToolMode() == CTalvekSevoView::ObjectTool || rotates()));
}

void ObjectTool::OnUpdateSelected(CCmdUI& ui) {
  ui.Enable(!(ui.m_nID == 3123 ? GetChangeable() : selected_).empty());
}

void ObjectTool::OnDelete() {
  Remove("Delete Objects");
}

void ObjectTool::Remove(const char* name) {
  bool begun = false;
  Edit(name, [&begun](DKPage* page, DKVisual* each) {
    begun = true;
    return dkPageRemoveVisObject(page, each);
  });
  if (begun) Leave();
}

void ObjectTool::OnSelectAll() {
  Leave();
  selectOnPage(frame_.GetSevoView().GetCurrentPage(), [](const DKVisual*) { return true; });
}

QRect ObjectTool::GetSubject() const {
  return selected_.empty() ? QRect() : frame_.GetSevoView().PageRectToClient(page_, GetBounds());
}

void ObjectTool::OnSelectNone() {
  Leave();
}
