#include "editor/text/ordertool.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

constexpr int kOrder = 3249;   // the command
constexpr double kReach = 12;  // pixels from the text of a box
constexpr char kStep[] = "Order Text Boxes";

OrderTool::OrderTool(CMainFrame& frame) : frame_(frame) {
  Command(kOrder, &OrderTool::OnOrder, &OrderTool::OnUpdateOrder);
}

bool OrderTool::isChosen() const {
  return frame_.GetSevoView().GetToolMode() == kNumber;
}

void OrderTool::OnUpdateOrder(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
  ui.SetCheck(isChosen());
}

// It begins anew each time; the same command ends it.
void OrderTool::OnOrder() {
  CTalvekSevoView& view = frame_.GetSevoView();
  if (isChosen()) return view.SetToolMode(before_);
  before_ = view.GetToolMode();
  DKDoc* doc = GetActiveDKDoc();
  const bool cleared =
      frame_.GetActiveDocument().EditSlowly(kStep, DK_PERM_MODIFY, {DocChange::Facts},
                                            [doc](VNKProgress* progress) { return vnkDocUnmarkFrames(doc, progress); });
  if (!cleared) return;
  pages_.clear();
  view.SetToolMode(kNumber);
}

const std::vector<VNKMarkedFrame>& OrderTool::marksOf(int index) {
  DKPage* page = frame_.GetSevoView().GetDKPage(index);
  const auto [known, fresh] = pages_.try_emplace(index);
  if (page && (fresh || known->second.changes != page->changeCount))
    known->second = {page->changeCount, vnkPageGetMarkedFrames(page)};
  return known->second.marks;
}

// A box that has a number keeps it.
bool OrderTool::OnMouse(QMouseEvent& event) {
  if (event.button() != Qt::LeftButton || event.type() == QEvent::MouseMove) return false;
  if (event.type() == QEvent::MouseButtonRelease) return true;
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const int index = view.PointToPageSpace(event.position().toPoint(), point);
  DKPage* page = view.GetDKPage(index);
  if (!page) return true;
  const auto find = [&] { return vnkPageFindFrame(page, point, kReach / view.column().zoom()); };
  const VNKFrame frame = find();
  if (!frame.story || vnkFrameGetMark(frame)) return true;
  std::int64_t last = 0;
  for (const auto& [number, known] : pages_) {
    for (const VNKMarkedFrame& each : marksOf(number)) last = std::max(last, each.number);
  }
  frame_.GetActiveDocument().Edit(kStep, DK_PERM_MODIFY, {DocChange::Facts, index, index}, [&] {
    vnkFrameMark(find(), last + 1);
    return 0;
  });
  marksOf(index);
  frame_.GetSevoView().viewport()->update();
  return true;
}

const char* OrderTool::GetHint(int) const {
  return "Click on each text box to give it the next number; finish by choosing Text > Tag > Ordering again";
}

int OrderTool::GetPermission(int) const {
  return DK_PERM_MODIFY;
}

void OrderTool::Paint(QPainter& painter, int index) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const DKPage* page = view.GetDKPage(index);
  if (!page) return;
  painter.save();
  QFont font = view.font();
  font.setBold(true);
  painter.setFont(font);
  for (const VNKMarkedFrame& each : marksOf(index)) {
    const QPolygonF frame = CSevoSelectRect::ToClient(view, index, dkQuadTransform(each.quad, dkPageGetMatrix(page)));
    const QString number = QString::number(each.number);
    const int high = painter.fontMetrics().height() + 2;
    QRect badge(frame.boundingRect().topLeft().toPoint(),
                QSize(std::max(painter.fontMetrics().horizontalAdvance(number) + 8, high), high));
    painter.setPen(view.palette().highlight().color());
    painter.setBrush(Qt::NoBrush);
    painter.drawPolygon(frame);
    painter.fillRect(badge, view.palette().highlight());
    painter.setPen(view.palette().highlightedText().color());
    painter.drawText(badge, Qt::AlignCenter, number);
  }
  painter.restore();
}
