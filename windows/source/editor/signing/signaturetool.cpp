#include "editor/signing/signaturetool.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/security/dksign.h"
#include "editor/signing/signdialog.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/pagerect.h"

SignatureTool::SignatureTool(CMainFrame& frame) : frame_(frame), tracker_(frame.GetSevoView()) {}

const char* SignatureTool::GetHint(int) const {
  return "Please drag out the area where you would like your digital signature to appear.";
}

int SignatureTool::GetPermission(int) const {
  return DK_PERM_FILL_FORMS;
}

bool SignatureTool::OnMouse(QMouseEvent& event) {
  const RectTracker::Answer answer = tracker_.OnMouse(event);
  if (answer != RectTracker::Ignored) frame_.GetSevoView().viewport()->update();
  if (answer == RectTracker::Finished) sign();
  return answer != RectTracker::Ignored;
}

bool SignatureTool::OnKey(QKeyEvent& event) {
  if (event.key() != Qt::Key_Escape || !tracker_.IsRunning()) return false;
  Leave();
  return true;
}

void SignatureTool::Leave() {
  tracker_.Cancel();
  frame_.GetSevoView().viewport()->update();
}

QRect SignatureTool::GetSubject() const {
  if (tracker_.page() < 0) return {};
  return frame_.GetSevoView().PageRectToClient(tracker_.page(), tracker_.GetRect());
}

// The place is to be seen until the document is signed there.
void SignatureTool::Paint(QPainter& painter, int page) {
  if (page != tracker_.page()) return;
  painter.setPen(QPen(frame_.GetSevoView().palette().highlight().color(), 1, Qt::DashLine));
  painter.setBrush(Qt::NoBrush);
  painter.drawRect(GetSubject());
}

// Who has signed goes on reading; who has not can drag again.
void SignatureTool::sign() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const int page = tracker_.page();
  const Rect shown = toRect(tracker_.GetRect());
  DKMatrix toPage;
  SignDialog dialog(&frame_);
  const bool wanted = document.MayEdit(DK_PERM_FILL_FORMS) && dialog.DoModal() == QDialog::Accepted &&
                      calcInverseMatrix(toPage, dkPageGetMatrix(dkDocGetPage(document.GetDKDoc(), page)));
  if (wanted && document.Sign(page, dkRectTransform(shown, toPage), dialog.GetIdentity(), dialog.GetLook()))
    frame_.GetSevoView().SetToolMode(CTalvekSevoView::HandTool);
  Leave();
}
