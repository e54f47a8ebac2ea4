#include "editor/signing/signaturetool.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/security/dksign.h"
#include "dkd/security/dksignlooks.h"
#include "editor/signing/signdialog.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/docsignatures.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"

static constexpr char kWhere[] = "Please drag out the area where you would like your digital signature to appear.";

// Nothing else tells what comes next, and few people look at the status bar.
SignatureTool::SignatureTool(CMainFrame& frame) : frame_(frame), tracker_(frame.GetSevoView()) {
  CTalvekSevoView& view = frame.GetSevoView();
  QObject::connect(&view, &CTalvekSevoView::ToolChanged, &view, [this, &view] {
    HideNotice(notice_);
    if (view.GetTool(view.GetToolMode()) != this) return;
    const char* next = "After doing so you will be taken to the next step of the digital signing process.";
    notice_ = ShowNotice(translated(kWhere) + u' ' + translated(next));
  });
}

const char* SignatureTool::GetHint(int) const {
  return kWhere;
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
  if (event.key() != Qt::Key_Escape) return false;
  if (tracker_.IsRunning())
    Leave();
  else
    frame_.GetSevoView().SetToolMode(CTalvekSevoView::HandTool);  // nobody signs by the way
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

// Those who have signed before vouch for what is seen there, so their signatures would be invalid.
bool SignatureTool::isFree(DKPage* page, const Rect& place) const {
  DKLaterLooks later;
  later.anything = place;
  std::string hidden;
  return !frame_.GetActiveDocument().GetSignatures().AreIntact() ||
         (dkPageFindOtherLook(page, page, later, nullptr, hidden) == 0 && hidden.empty());
}

// What is written right beside their words could read on with them.
bool SignatureTool::isApart(int page, const Rect& place, const SignDialog& dialog) const {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  std::string changed;
  return !document.GetSignatures().AreIntact() ||
         dkDocFindChangedBySigning(document.GetDKDoc(), page, place, dialog.GetIdentity(), dialog.GetLook(), changed) ||
         changed.empty();
}

static bool signAnyway() {
  return askToGoOn(
      translated("Your signature would cover what others have signed, and so invalidate their signatures."),
      translated("&Another Place"), translated("&Sign Anyway"));
}

// Who has the key and its password is the signer himself: he needs nobody to vouch for him.
static void trustOwn(DocSignatures& signatures, const DKIdentity& identity) {
  const std::string own = identity.Describe().der;
  const std::vector<DKCertificate> known = signatures.GetTrust().List(DKTrustGroup::UserSelfSigned);
  if (std::ranges::find(known, own, &DKCertificate::der) != known.end()) return;
  const auto add = [&](SignatureTrust& trust) {
    return trust.Add(own, DKTrustGroup::UserSelfSigned) ? 0 : VNK_PARSING;
  };
  if (signatures.ChangeTrust(add)) vnkErrorClear();  // he can still do so in the pane
}

// Who has signed goes on reading; who has not can drag again.
void SignatureTool::sign() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  DKPage* page = dkDocGetPage(document.GetDKDoc(), tracker_.page());
  const Rect paper{dkPageGetShownHeight(page), 0, 0, dkPageGetShownWidth(page)};
  DKMatrix toPage;
  Rect place;
  if (document.MayEdit(DK_PERM_FILL_FORMS) && rectIntersect(place, toRect(tracker_.GetRect()), paper) &&
      calcInverseMatrix(toPage, dkPageGetMatrix(page))) {
    place = dkRectTransform(place, toPage);
    SignDialog dialog(&frame_);
    const bool free = isFree(page, place);
    if ((free || signAnyway()) && dialog.DoModal() == QDialog::Accepted &&
        (!free || isApart(tracker_.page(), place, dialog) || signAnyway()) &&
        document.Sign(tracker_.page(), place, dialog.GetIdentity(), dialog.GetLook())) {
      trustOwn(document.GetSignatures(), dialog.GetIdentity());
      frame_.GetSevoView().SetToolMode(CTalvekSevoView::HandTool);
    }
  }
  Leave();
}
