#include "editor/objects/objecttool.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisplaces.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

constexpr double kTurn = M_PI / 12;  // between the angles that Shift allows
constexpr std::size_t kMostFrames = 500;
constexpr int kHoverDelay = 60;  // milliseconds that the mouse has to rest

}  // namespace

ObjectTool::ObjectTool(CMainFrame& frame) : frame_(frame) {
  using Me = ObjectTool;
  Command(3123, "OnMouseSelect", &Me::OnDelete, &Me::OnUpdateSelected);
  Command(3203, "OnMouseSelect", &Me::OnSelectAll, &Me::OnUpdateTool);
  Command(3059, nullptr, &Me::OnSelectNone, &Me::OnUpdateSelected);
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
  QObject::connect(&frame, &CMainFrame::SelectObject, &hoverTimer_, [this](int page, DKVisual* object) {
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
  selected_.clear();
  page_ = -1;
  drag_ = Drag::None;
  frame_.GetSevoView().viewport()->update();
}

void ObjectTool::Select(QPoint client, bool add) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const int index = view.PointToPageSpace(client, point);
  DKVisual* hit = nullptr;
  if (index >= 0) hit = dkPageFindObjectAt(dkDocGetPage(GetActiveDKDoc(), index), point, view.column().zoom());
  nudged_.invalidate();
  const auto known = std::find(selected_.begin(), selected_.end(), hit);
  if (!add && hit && known != selected_.end()) return;  // the others are to be dragged along
  if (!add || index != page_) selected_.clear();
  page_ = index;
  if (hit && (!add || known == selected_.end()))
    selected_.push_back(hit);
  else if (hit)
    selected_.erase(known);
  if (selected_.empty()) page_ = -1;
  frame_.GetSevoView().viewport()->update();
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
  hoverFrame_ = dkQuadTransform(dkVisGetQuad(hit), dkPageGetMatrix(page));
  view.viewport()->update();
}

void ObjectTool::endHover() {
  hoverTimer_.stop();
  if (std::exchange(hoverPage_, -1) >= 0) frame_.GetSevoView().viewport()->update();
}

// Objects that the marked rectangle touches. It may begin and end beside the page, and be as flat as a line.
void ObjectTool::selectMarked() {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QRect drawn = QRect(pressed_, view.ClientToDoc(now_)).normalized().adjusted(-2, -2, 2, 2);
  QRectF area;
  const int index = view.RectToPage(drawn, area);
  DKMatrix toPage;
  if (index < 0 || !calcInverseMatrix(toPage, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), index)))) return Leave();
  const Rect marked = dkRectTransform({area.bottom(), area.left(), area.top(), area.right()}, toPage);
  selectOnPage(index, [&](const DKVisual* each) { return dkVisHitRect(each, marked); });
}

// Groups come before what is in them, which goes with them.
void ObjectTool::selectOnPage(int index, const std::function<bool(const DKVisual* each)>& wanted) {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  std::vector<DKVisual*> objects;
  const auto goesWithGroup = [&objects](const DKVisual* each) {
    const DKVisual* last = objects.empty() ? nullptr : objects.back();
    return last && last->kind == DKVisualKind::Group && dkVisHasAncestor(each, static_cast<const DKGroup*>(last));
  };
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (!goesWithGroup(each) && dkPageObjectIsPickable(page, each) && wanted(each)) objects.push_back(each);
  }
  SetSelected(std::move(objects), index);
}

QRectF ObjectTool::GetBox(const DKVisual* visual) const {
  const Rect box = rectFromQuad(dkQuadTransform(dkVisGetQuad(visual), dkPageGetMatrix(page())));
  return {box.left, box.bottom, box.width(), box.height()};
}

QRectF ObjectTool::GetBounds() const {
  QRectF all;
  for (const DKVisual* each : selected_) all |= GetBox(each);
  return all;
}

std::vector<Quad> ObjectTool::frames() const {
  std::vector<Quad> frames;
  if (selected_.size() > kMostFrames) {
    const QRectF all = GetBounds();
    return {quadFromRect({all.bottom(), all.left(), all.top(), all.right()})};
  }
  const DKMatrix shown = dkPageGetMatrix(page());
  for (const DKVisual* each : selected_) frames.push_back(dkQuadTransform(dkVisGetQuad(each), shown));
  return frames;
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
  CSevoSelectRect rect;
  if (selected_.empty()) return rect;
  const QRectF all = GetBounds();
  const bool single = selected_.size() == 1;
  rect.SetUp(page_, single ? frames()[0] : quadFromRect({all.bottom(), all.left(), all.top(), all.right()}),
             rotates() || MayScale() ? CSevoSelectRect::Corners : CSevoSelectRect::None);
  return rect;
}

bool ObjectTool::isOverSelected(QPoint client) const {
  QPointF place;
  if (selected_.empty() || frame_.GetSevoView().PointToPage(client, place) != page_) return false;
  const std::vector<Quad> all = frames();
  return std::any_of(all.begin(), all.end(), [&](const Quad& frame) {
    return quadContainsPoint(frame, {place.x(), place.y()});
  });
}

bool ObjectTool::rotates() const {
  return frame_.GetSevoView().GetToolMode() == CTalvekSevoView::RotateTool;
}

// In points of the page as it is shown. The rotate tool turns objects about their middle.
DKMatrix ObjectTool::dragMatrix(QPoint client) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const Qt::KeyboardModifiers keys = QApplication::keyboardModifiers();
  if (drag_ != Drag::Rotate) return dragged_.Follow(view, client, keys);
  const QPointF middle = GetBounds().center();
  const QPointF before = view.column().ToPage(page_, pressed_) - middle;
  const QPointF after = view.column().ToPage(page_, view.ClientToDoc(client)) - middle;
  double angle = std::atan2(after.y(), after.x()) - std::atan2(before.y(), before.x());
  if (keys & Qt::ShiftModifier) angle = std::round(angle / kTurn) * kTurn;
  return dkMatrixRotateAbout(angle, {middle.x(), middle.y()});
}

bool ObjectTool::OnMouse(QMouseEvent& event) {
  now_ = event.position().toPoint();
  CTalvekSevoView& view = frame_.GetSevoView();
  const bool moved = (view.ClientToDoc(now_) - pressed_).manhattanLength() >= QApplication::startDragDistance();
  if (event.type() == QEvent::MouseMove && !event.buttons())
    hoverTimer_.start();
  else
    endHover();
  const bool left = event.button() == Qt::LeftButton;
  if (left && (event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick)) {
    twice_ = event.type() == QEvent::MouseButtonDblClick;
    pressed_ = view.ClientToDoc(now_);
    grip_ = around().HitTest(view, now_);
    const bool handle = CSevoSelectRect::IsHandle(grip_);
    guide_ = handle ? ViewSwitches::Guide() : frame_.GetSwitches().GuideAt(now_);
    if (!handle && guide_.page < 0) Select(now_, event.modifiers() & Qt::ShiftModifier);
    drag_ = guide_.page >= 0    ? Drag::Guide
            : handle            ? (rotates() ? Drag::Rotate : Drag::Scale)
            : selected_.empty() ? Drag::Mark
                                : Drag::Move;
    if (drag_ == Drag::Move) grip_ = {CSevoSelectRect::Grip::Inside};
    dragged_ = around();
    dragged_.Begin(grip_, pressed_);
  } else if (event.type() == QEvent::MouseButtonRelease && left) {
    const Drag drag = drag_;
    if (moved && drag == Drag::Mark) selectMarked();
    if (drag == Drag::Guide && !frame_.GetSwitches().PlaceGuide(guide_, now_))
      Select(now_, event.modifiers() & Qt::ShiftModifier);
    if (moved && (drag == Drag::Move || drag == Drag::Scale || drag == Drag::Rotate))
      TransformEach(drag == Drag::Move    ? "Move Objects"
                    : drag == Drag::Scale ? "Scale Objects"
                                          : "Rotate Objects",
                    [=, m = dragMatrix(now_)](const DKVisual*) { return m; });
    drag_ = Drag::None;
    // Only now, for the second press can as well begin a drag.
    const bool text = selected_.size() == 1 && selected_[0]->kind == DKVisualKind::Text;
    if (std::exchange(twice_, false) && !moved && drag == Drag::Move && text) Q_EMIT frame_.EditTextAt(now_);
  } else if (event.type() != QEvent::MouseMove) {
    return false;
  } else if (drag_ == Drag::Guide && moved) {
    frame_.GetSwitches().ShowGuide(guide_, now_);
  }
  view.viewport()->update();
  return true;
}

const char* ObjectTool::GetHint(int tool) const {
  return tool == CTalvekSevoView::RotateTool
             ? "Drag a corner to turn the selected objects; Shift keeps to steps of 15 degrees"
             : "Click an object to select it, Shift+click for more; drag it to move it, or a corner to resize it";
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

QCursor ObjectTool::GetCursor(QPoint client, Qt::KeyboardModifiers) const {
  if (drag_ == Drag::Rotate) return Qt::ClosedHandCursor;
  if (drag_ == Drag::Move || drag_ == Drag::Scale) return dragged_.GetCursor(grip_);
  const CSevoSelectRect rect = around();
  const CSevoSelectRect::Grip grip = rect.HitTest(frame_.GetSevoView(), client);
  if (CSevoSelectRect::IsHandle(grip)) return rotates() ? Qt::OpenHandCursor : rect.GetCursor(grip);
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
  const auto state = [] { return std::pair(GetActiveDKDoc()->serial, GetActiveDKDoc()->changes); };
  const bool goesOn = nudged_.isValid() && nudged_.elapsed() < kPause && nudgedState_ == state();
  TransformEach(goesOn ? nullptr : "Move Objects", [=](const DKVisual*) { return dkMatrixTranslation(x, y); });
  nudgedState_ = state();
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
  for (const Quad& frame : frames()) objects.addPolygon(CSevoSelectRect::ToClient(view, page_, frame));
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
  const bool dragging = drag_ == Drag::Move || drag_ == Drag::Scale || drag_ == Drag::Rotate;
  const QRectF box = GetBounds();
  const Quad all = quadFromRect({box.bottom(), box.left(), box.top(), box.right()});
  const DKMatrix drag = dragging ? KeepLockedEdges(dragMatrix(now_), all) : DKMatrix();
  if (dragging) paintMoving(painter, drag);
  const bool chosen = view.GetToolCommands() == this;  // the pipette only shows what is selected
  // The colour and width of a line could not be seen under a frame.
  const bool line = chosen && selected_.size() == 1 && IsLine(selected_[0]);
  CSevoSelectRect rect;
  for (const Quad& frame : line ? std::vector<Quad>() : frames()) {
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

void ObjectTool::TransformEach(const char* name, const std::function<DKMatrix(const DKVisual* each)>& matrixFor,
                               bool scaleLines) {
  const DKMatrix toShown = page() ? dkPageGetMatrix(page()) : DKMatrix();
  DKMatrix back;
  if (!calcInverseMatrix(back, toShown)) return;
  Edit(name, [&](DKPage* page, DKVisual* each) {
    const DKMatrix shown = KeepLockedEdges(matrixFor(each), dkQuadTransform(dkVisGetQuad(each), toShown));
    const double lineScale = scaleLines ? std::sqrt(std::abs(shown.a * shown.d - shown.b * shown.c)) : 1;
    return dkVisualTransform(page, each, dkMatrixConcat(dkMatrixConcat(toShown, shown), back), lineScale);
  });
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

void ObjectTool::OnSelectNone() {
  Leave();
}
