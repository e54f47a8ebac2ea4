/*
 * Lets the user draw, adjust and confirm a crop frame on one page of the view. A rectangle drawn
 * in the view arrives in OnArea, or Return without a frame puts one around the current page; both
 * go through show, as later drags and arrow keys do. During a drag frame_ keeps its old place and
 * the movement is only a transform, which is applied to it on release. Nothing here alters the
 * document: Return or a double click hands page and frame to the crop_ callback. A page_ of -1
 * means that there is no frame.
 */
#include "editor/pages/croptool.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <algorithm>

#include "dkd/security/dksecurity.h"
#include "sevo/document/document.h"
#include "sevo/view/view.h"
#include "utils/pagerect.h"

using Grip = CSevoSelectRect::Grip;

constexpr double kSmallest = 2;  // points of the frame

CropTool::CropTool(CTalvekSevoView& view, CTalvekSevoDoc& document, Crop crop) : view_(view), crop_(std::move(crop)) {
  // Pages that were cropped, turned or removed have no place for it any more.
  QObject::connect(&document, &CTalvekSevoDoc::Edited, &connections_, [this](const DocChange& what) {
    if (what.Has(DocChange::PageList)) show(-1, {});
  });
}

// As much of it as lies on the page.
void CropTool::show(int page, QRectF frame) {
  // GetHint depends only on whether there is a frame, so ToolChanged is for its coming and going,
  // not for its moves.
  const bool was = page_ >= 0;
  if (page >= 0) {
    frame &= QRectF({}, view_.column().points(page));
    if (frame.width() < kSmallest || frame.height() < kSmallest) return;
  }
  page_ = page;
  frame_ = frame;
  dragging_ = false;
  view_.viewport()->update();
  if (was != (page_ >= 0)) Q_EMIT view_.ToolChanged();  // the status bar tells what can be done now
}

CSevoSelectRect CropTool::around() const {
  CSevoSelectRect rect;
  if (page_ >= 0) rect.SetUp(page_, quadFromRect(toRect(frame_)), CSevoSelectRect::All);
  return rect;
}

// Where the frame would lie if the drag ended now. It starts from the unchanged frame_ each time,
// so rounding does not add up over many mouse moves.
QRectF CropTool::dragged() const {
  return toQRectF(dkRectTransform(toRect(frame_), rect_.Follow(view_, now_, keys_)));
}

void CropTool::OnArea(const QRect& document) {
  QRectF part;
  if (const int page = view_.RectToPage(document, part); page >= 0) show(page, part);
}

// Beside the frame a new one is drawn.
bool CropTool::OnMouse(QMouseEvent& event) {
  now_ = event.position().toPoint();
  keys_ = event.modifiers();
  if (dragging_) {
    if (event.type() == QEvent::MouseButtonRelease) show(page_, dragged());
    view_.viewport()->update();
    return true;
  }
  const Grip grip = around().HitTest(view_, now_);
  if (event.button() != Qt::LeftButton || grip.on == Grip::Outside) return false;
  // Qt sends press, release and then the double click, so the first press has already begun a drag
  // and the release has ended it.
  if (event.type() == QEvent::MouseButtonDblClick) return crop(), true;
  if (event.type() != QEvent::MouseButtonPress) return false;
  rect_ = around();
  rect_.Begin(grip, view_.ClientToDoc(now_));
  return dragging_ = true;
}

void CropTool::crop() {
  // A copy goes out because the callback may edit the pages: the Edited handler then resets frame_
  // while the callback could still be reading its reference.
  crop_(page_, QRectF(frame_));
}

// With the keys alone it begins around the whole page. Arrows move it, with Ctrl its right and lower sides.
bool CropTool::OnKey(QKeyEvent& event) {
  const bool accepts = event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
  if (page_ < 0) {
    const int page = view_.GetCurrentPage();
    if (accepts && page >= 0) show(page, QRectF({}, view_.column().points(page)));
    return accepts;
  }
  if (accepts) return crop(), true;
  if (event.key() == Qt::Key_Escape) {
    // During a drag Escape gives up just the drag, as frame_ still holds the place from before it;
    // the next Escape drops the frame.
    if (!std::exchange(dragging_, false)) show(-1, {});
    view_.viewport()->update();
    return true;
  }
  const double step = event.modifiers() & Qt::ShiftModifier ? 10 : 1;
  const int key = event.key();
  const double x = key == Qt::Key_Left ? -step : key == Qt::Key_Right ? step : 0;
  // Here y grows upwards, so top() of the frame is its lower side on the screen: Ctrl+Down takes 1
  // from it and makes the frame 1 point taller.
  const double y = key == Qt::Key_Down ? -step : key == Qt::Key_Up ? step : 0;
  if (x == 0 && y == 0) return false;
  const QSizeF page = view_.column().points(page_);
  QRectF frame = frame_;
  if (event.modifiers() & Qt::ControlModifier) {
    frame.adjust(0, y, x, 0);
  } else {
    // Stopped at the page's edges, since show would cut off what lies beyond and shrink the frame.
    // On a page 600 points wide a frame of 200 can have its left side from 0 to 400. The max keeps
    // the upper bound from falling below 0, which std::clamp does not allow.
    frame.moveLeft(std::clamp(frame.left() + x, 0.0, std::max(page.width() - frame.width(), 0.0)));
    frame.moveTop(std::clamp(frame.top() + y, 0.0, std::max(page.height() - frame.height(), 0.0)));
  }
  show(page_, frame);
  return true;
}

QCursor CropTool::GetCursor(QPoint client, Qt::KeyboardModifiers) const {
  const CSevoSelectRect rect = around();
  const Grip grip = rect.HitTest(view_, client);
  return grip.on == Grip::Outside ? QCursor(Qt::CrossCursor) : QCursor(rect.GetCursor(grip));
}

const char* CropTool::GetHint(int) const {
  return page_ < 0 ? "Drag around what is to stay of the page"
                   : "Return crops the page, Escape drops the frame; drag its handles or its middle to change it";
}

int CropTool::GetPermission(int) const {
  return DK_PERM_ASSEMBLE;
}

QRect CropTool::GetSubject() const {
  return page_ < 0 ? QRect() : view_.PageRectToClient(page_, frame_);
}

void CropTool::Paint(QPainter& painter, int page) {
  if (page != page_) return;
  const CSevoSelectRect rect = around();
  // The outline follows the mouse by the same transform that dragged() applies on release.
  rect.Paint(view_, painter, dragging_ ? rect_.Follow(view_, now_, keys_) : DKMatrix());
  if (!dragging_) rect.PaintHandles(view_, painter);
}
