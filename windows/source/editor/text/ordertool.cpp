/*
 * Numbers text boxes by clicks. The command takes the document's marks away, empties the cache and
 * sets the tool; the same command in this mode brings back the tool in before_. A click has the
 * library mark the box under it, and Paint draws the marks of a page. Both read them through
 * marksOf, which keeps them by page until the page's changeCount differs.
 */
#include "editor/text/ordertool.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

constexpr char kStep[] = "Order Text Boxes";

OrderTool::OrderTool(CMainFrame& frame) : frame_(frame) {
  Command(Cmd::Ordering, &OrderTool::OnOrder, &OrderTool::OnUpdateOrder);
}

// The view is asked and no flag is kept, so choosing another tool ends the ordering too, and the
// command then begins anew.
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
      frame_.GetActiveDocument().EditSlowly(kStep, DK_PERM_MODIFY, {DocChange::Facts}, [doc](VNKProgress* progress) {
        int count = 0;
        return vnkDocRemoveMarks(doc, progress, count);
      });
  // If the old marks could not be removed, the tool that was set stays.
  if (!cleared) return;
  pages_.clear();
  view.SetToolMode(kNumber);
}

const std::vector<VNKMarkedBox>& OrderTool::marksOf(int index) {
  DKPage* page = frame_.GetSevoView().GetDKPage(index);
  const auto [known, fresh] = pages_.try_emplace(index);
  // Each repaint asks, so a page is read again only when it is new here or has changed. Without a
  // page, a new entry stays empty.
  if (page && (fresh || known->second.changes != page->changeCount))
    known->second = {page->changeCount, vnkPageGetMarked(page)};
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
  const auto isHere = [&](const VNKMarkedBox& each) { return quadContainsPoint(each.frame, point); };
  // vnkPageToggleMark would take away a mark that is there, so a click inside a marked frame stops
  // here.
  if (!page || std::ranges::any_of(marksOf(index), isHere)) return true;
  int error = 0;
  frame_.GetActiveDocument().Edit(kStep, DK_PERM_MODIFY, {DocChange::Facts, index, index}, [&] {
    error = vnkPageToggleMark(page, point);
    // A point with nothing to mark is no failure: Edit gets 0, and the library's error is cleared
    // afterwards.
    return error == VNK_DOES_NOT_EXIST ? 0 : error;
  });
  if (error == VNK_DOES_NOT_EXIST) vnkErrorClear();
  frame_.GetSevoView().viewport()->update();
  return true;
}

const char* OrderTool::GetHint(int) const {
  return "Click text boxes in the order that they are to have; Text > Tag > Ordering ends it";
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
  for (const VNKMarkedBox& each : marksOf(index)) {
    const QPolygonF frame = CSevoSelectRect::ToClient(view, index, dkQuadTransform(each.frame, dkPageGetMatrix(page)));
    const QString number = QString::number(each.mark);
    const int high = painter.fontMetrics().height() + 2;
    // The badge is never narrower than high. With high at 20, a number 8 wide gets a square of 20,
    // one 16 wide gets 24 by 20.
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
