#include "editor/fields/fieldtool.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/fields/fieldproperties.h"
#include "global/vnkerror.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

constexpr double kSmallest = 2;  // points of a new field

DKFieldKind kindOf(int tool) {
  switch (tool) {
    case FieldTool::Button:
      return DKFieldKind::Button;
    case FieldTool::CheckBox:
      return DKFieldKind::CheckBox;
    case FieldTool::Combo:
      return DKFieldKind::Combo;
    case FieldTool::Radio:
      return DKFieldKind::Radio;
    case FieldTool::List:
      return DKFieldKind::List;
    default:
      return DKFieldKind::Text;
  }
}

}  // namespace

RectTracker::Answer FieldTracker::OnMouse(const QMouseEvent& event) {
  if (!square) return RectTracker::OnMouse(event);
  const QMouseEvent straight(event.type(), event.position(), event.globalPosition(), event.button(), event.buttons(),
                             event.modifiers() | Qt::ShiftModifier);
  return RectTracker::OnMouse(straight);
}

FieldTool::FieldTool(CMainFrame& frame) : frame_(frame), tracker_(frame.GetSevoView()) {
  using Me = FieldTool;
  Command(57634, nullptr, &Me::OnCopy, &Me::OnUpdateSelected);
  Command(57635, nullptr, &Me::OnCut, &Me::OnUpdateSelected);
  Command(57637, nullptr, &Me::OnPaste, &Me::OnUpdatePaste);
  Command(3123, nullptr, &Me::OnDelete, &Me::OnUpdateSelected);
  Command(40049, "OnFormEdit", &Me::OnProperties, &Me::OnUpdateSelected);
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  QObject::connect(&document, &CTalvekSevoDoc::ContentGoing, &connections_, [this] {
    kept_ = {page_, selected_ ? dkPageFindAnnot(frame_.GetSevoView().GetDKPage(page_), selected_) : -1};
  });
  QObject::connect(&document, &CTalvekSevoDoc::ContentLoaded, &connections_, [this](CTalvekSevoDoc::Load how) {
    if (how == CTalvekSevoDoc::Load::Again) return;
    kept_ = {-1, -1};
    copied_ = {};
  });
  // Somebody else may have deleted the field.
  QObject::connect(&document, &CTalvekSevoDoc::Edited, &connections_, [this] {
    const DKPage* page = frame_.GetSevoView().GetDKPage(page_);
    if (selected_ && (!page || dkPageFindAnnot(page, selected_) < 0)) select(-1, nullptr);
  });
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    if (others) others(selection);
    const auto [index, place] = std::exchange(kept_, {-1, -1});
    const CTalvekSevoView& view = frame_.GetSevoView();
    const DKPage* page = view.GetTool(view.GetToolMode()) == this ? view.GetDKPage(index) : nullptr;
    if (!page || place < 0 || place >= dkPageGetAnnotCount(page)) return;
    DKDict* annot = dkPageGetAnnot(page, place);
    if (annot && dkAcroFormGetKind(annot) != DKFieldKind::None) select(index, annot);
  };
}

// ---- What is selected

void FieldTool::select(int page, DKDict* widget) {
  page_ = widget ? page : -1;
  selected_ = widget;
  dragging_ = false;
  nudged_.invalidate();
  frame_.GetSevoView().viewport()->update();
}

// The topmost field; those that are hidden too. Signatures are made and changed otherwise.
DKDict* FieldTool::widgetAt(QPoint client, int& index) const {
  Point point;
  index = frame_.GetSevoView().PointToPageSpace(client, point);
  DKPage* page = frame_.GetSevoView().GetDKPage(index);
  const std::vector<DKDict*> widgets = page ? dkPageGetWidgets(page) : std::vector<DKDict*>();
  for (auto each = widgets.rbegin(); each != widgets.rend(); ++each) {
    Rect rect;
    if (dkAcroFormGetKind(*each) != DKFieldKind::Signature && dkAnnotGetRect(*each, rect) && rectHasPoint(rect, point))
      return *each;
  }
  return nullptr;
}

CSevoSelectRect FieldTool::around() const {
  CSevoSelectRect rect;
  const QRectF place = selected_ ? GetShownRect(frame_.GetSevoView().GetDKPage(page_), selected_) : QRectF();
  const Quad quad = quadFromRect({place.bottom(), place.left(), place.top(), place.right()});
  if (selected_) rect.SetUp(page_, quad, CSevoSelectRect::All);
  return rect;
}

void FieldTool::Leave() {
  tracker_.Cancel();
  select(-1, nullptr);
}

// ---- The mouse

bool FieldTool::OnMouse(QMouseEvent& event) {
  CTalvekSevoView& view = frame_.GetSevoView();
  const bool left = event.button() == Qt::LeftButton;
  now_ = event.position().toPoint();
  keys_ = event.modifiers();
  if (event.type() == QEvent::MouseButtonDblClick && left && around().HitTest(view, now_).on)
    return CommandRouter::get().Run(40049);
  if (event.type() == QEvent::MouseButtonPress && left && takeHold()) return true;
  if (dragging_) {
    view.viewport()->update();
    if (event.type() == QEvent::MouseButtonRelease) putDown();
    return true;
  }
  tracker_.square = dkFieldIsBox(kindOf(view.GetToolMode()));
  const RectTracker::Answer answer = tracker_.OnMouse(event);
  if (answer == RectTracker::Finished) add();
  if (answer != RectTracker::Ignored) view.viewport()->update();
  return answer != RectTracker::Ignored;
}

// Of a handle of the selected field, or of another field, which is selected then. False beside them.
bool FieldTool::takeHold() {
  CTalvekSevoView& view = frame_.GetSevoView();
  CSevoSelectRect::Grip grip = around().HitTest(view, now_);
  if (!CSevoSelectRect::IsHandle(grip)) {
    int page;
    joined_ = selected_;
    DKDict* widget = widgetAt(now_, page);
    if (widget != selected_) select(page, widget);
    if (!widget) return false;
    grip = {CSevoSelectRect::Grip::Inside};
  }
  pressed_ = view.ClientToDoc(now_);
  dragged_ = around();
  dragged_.Begin(grip, pressed_);
  return dragging_ = true;
}

void FieldTool::putDown() {
  const CTalvekSevoView& view = frame_.GetSevoView();
  dragging_ = false;
  if ((view.ClientToDoc(now_) - pressed_).manhattanLength() >= QApplication::startDragDistance())
    place(dragged_.Follow(view, now_, keys_), "Move Form Field");
}

QCursor FieldTool::GetCursor(QPoint client, Qt::KeyboardModifiers) const {
  const CSevoSelectRect rect = around();
  const CSevoSelectRect::Grip grip = rect.HitTest(frame_.GetSevoView(), client);
  int page;
  if (grip.on != CSevoSelectRect::Grip::Outside) return rect.GetCursor(grip);
  return widgetAt(client, page) ? Qt::PointingHandCursor : Qt::CrossCursor;
}

const char* FieldTool::GetHint(int tool) const {
  return dkFieldIsBox(kindOf(tool)) ? "Drag to draw a box; click one to select it, double-click for its properties"
                                    : "Drag to draw a field; click one to select it, double-click for its properties";
}

int FieldTool::GetPermission(int) const {
  return DK_PERM_MODIFY;
}

const char* FieldTool::GetContextMenu(int, QPoint client) {
  int page;
  DKDict* widget = widgetAt(client, page);
  if (widget != selected_) select(page, widget);
  return "field";
}

void FieldTool::Paint(QPainter& painter, int index) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  DKPage* page = view.GetDKPage(index);
  if (!page) return;
  // All fields can be seen, whatever they look like.
  QColor faint = view.palette().highlight().color();
  faint.setAlpha(130);
  painter.setPen(faint);
  for (const DKDict* widget : dkPageGetWidgets(page)) {
    if (widget != selected_) painter.drawRect(view.PageRectToClient(index, GetShownRect(page, widget)));
  }
  if (index == tracker_.page() && tracker_.IsRunning()) {
    painter.setPen(Qt::black);
    painter.drawRect(view.PageRectToClient(index, tracker_.GetRect()));
  }
  if (index != page_ || !selected_) return;
  const CSevoSelectRect rect = around();
  rect.Paint(view, painter, dragging_ ? dragged_.Follow(view, now_, keys_) : DKMatrix());
  if (!dragging_) rect.PaintHandles(view, painter);
}

// ---- Keys

bool FieldTool::OnKey(QKeyEvent& event) {
  const double step = event.modifiers() & Qt::ShiftModifier ? 10 : 1;
  if (event.key() == Qt::Key_Escape && tracker_.IsRunning()) {
    tracker_.Cancel();
    frame_.GetSevoView().viewport()->update();
    return true;
  }
  if (!selected_) return false;
  switch (event.key()) {
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
      return CommandRouter::get().Run(3123);
    case Qt::Key_Return:
    case Qt::Key_Enter:
      return CommandRouter::get().Run(40049);
    case Qt::Key_Escape:  // first it gives up a drag, then the selection
      dragging_ ? void(dragging_ = false) : select(-1, nullptr);
      frame_.GetSevoView().viewport()->update();
      return true;
    case Qt::Key_Left:
      return nudge(-step, 0), true;
    case Qt::Key_Right:
      return nudge(step, 0), true;
    case Qt::Key_Up:
      return nudge(0, step), true;
    case Qt::Key_Down:
      return nudge(0, -step), true;
    default:
      return false;
  }
}

// Steps that follow each other within a second are one for Undo, as while a key is held down.
void FieldTool::nudge(double x, double y) {
  constexpr int kPause = 1000;  // milliseconds
  const bool goesOn = nudged_.isValid() && nudged_.elapsed() < kPause;
  place(dkMatrixTranslation(x, y), goesOn ? nullptr : "Move Form Field");
  nudged_.start();
}

// ---- Edits

bool FieldTool::edit(const char* name, int page, const std::function<int()>& change) {
  return frame_.GetActiveDocument().Edit(name, DK_PERM_MODIFY, {DocChange::Annots, page, page}, change,
                                         "The form could not be changed.");
}

void FieldTool::add() {
  const int index = tracker_.page();
  const QRectF drawn = tracker_.GetRect();
  const DKFieldKind kind = kindOf(frame_.GetSevoView().GetToolMode());
  tracker_.Cancel();
  DKPage* page = frame_.GetSevoView().GetDKPage(index);
  DKMatrix toPage;
  if (drawn.width() < kSmallest || drawn.height() < kSmallest || !calcInverseMatrix(toPage, dkPageGetMatrix(page)))
    return;
  const Rect rect = dkRectTransform({drawn.bottom(), drawn.left(), drawn.top(), drawn.right()}, toPage);
  DKDict* widget = nullptr;
  edit("Add Form Field", index, [&] {
    widget = dkPageAddWidget(page, loadNewFieldDefaults(kind), kind, rect, joined_);
    return widget ? 0 : vnkErrorOr(VNK_INVALID_ARGUMENT);
  });
  if (widget) select(index, widget);
}

// Fields whose size changes are drawn anew, so that their letters keep theirs.
void FieldTool::place(const DKMatrix& drag, const char* name) {
  DKPage* page = frame_.GetSevoView().GetDKPage(page_);
  DKMatrix toPage;
  if (dkMatrixIsIdentity(drag) || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  edit(name, page_, [&] {
    Rect before;
    dkAnnotGetRect(selected_, before);
    const Rect after = dkRectTransform(before, dkMatrixConcat(dkMatrixConcat(dkPageGetMatrix(page), drag), toPage));
    dkAnnotSetRect(selected_, after);
    const bool same =
        std::abs(before.width() - after.width()) < 0.01 && std::abs(before.height() - after.height()) < 0.01;
    return same || dkFieldIsBox(dkAcroFormGetKind(selected_)) ? 0
                                                              : dkAcroFormUpdateAppearanceStream(page->doc, selected_);
  });
}

// ---- Commands

void FieldTool::OnUpdateSelected(CCmdUI& ui) {
  ui.Enable(selected_ && (ui.m_nID == 57634 || frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)));
}

void FieldTool::OnUpdatePaste(CCmdUI& ui) {
  ui.Enable(copied_.widget && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void FieldTool::OnCopy() {
  copied_ = dkAcroFormCopyWidgetDict(GetActiveDKDoc(), selected_);
}

void FieldTool::OnCut() {
  OnCopy();
  OnDelete();
}

void FieldTool::OnDelete() {
  DKPage* page = frame_.GetSevoView().GetDKPage(page_);
  edit("Delete Form Field", page_, [&] { return dkPageRemoveAcroForm(page, selected_); });
}

// In the middle of what is seen of the page, and beside a copy that lies there already.
void FieldTool::OnPaste() {
  constexpr double kBeside = 12;
  CTalvekSevoView& view = frame_.GetSevoView();
  const int index = view.GetCurrentPage();
  DKPage* page = view.GetDKPage(index);
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  QPointF centre = view.GetSeenPart(index).center();
  const auto taken = [&](QPointF point) {
    const std::vector<DKDict*> widgets = dkPageGetWidgets(page);
    return std::any_of(widgets.begin(), widgets.end(), [&](const DKDict* each) {
      return (GetShownRect(page, each).center() - point).manhattanLength() < 1;
    });
  };
  while (taken(centre)) centre += QPointF(kBeside, -kBeside);
  DKDict* widget = nullptr;
  edit("Paste Form Field", index, [&] {
    widget = dkDocPasteWidget(page, copied_, dkPointTransform({centre.x(), centre.y()}, toPage));
    return widget ? 0 : vnkErrorOr(VNK_INVALID_ARGUMENT);
  });
  if (widget) select(index, widget);
}

void FieldTool::OnProperties() {
  if (!frame_.GetActiveDocument().MayEdit(DK_PERM_MODIFY)) return;
  EditFieldProperties(frame_, page_, selected_);
  frame_.GetSevoView().viewport()->update();
}
