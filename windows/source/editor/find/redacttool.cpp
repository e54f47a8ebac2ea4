/*
 * Turns the rectangle that the user draws over a page into a redaction of the area below it.
 * OnArea finds the page, brings the rectangle into the page's own coordinates and lets the
 * document carry out the change.
 */
#include "editor/find/redacttool.h"

#include <QRectF>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/security/dksecurity.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/redactstyle.h"

const char* RedactTool::GetHint(int) const {
  return "Drag over what is to be redacted: text, pictures and drawings below the box are gone for good";
}

int RedactTool::GetPermission(int) const {
  return DK_PERM_MODIFY;
}

void RedactTool::OnArea(const QRect& document) {
  QRectF drawn;
  const int index = frame_.GetSevoView().RectToPage(document, drawn);
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  DKMatrix toPage;
  // The matrix is inverted last, as that needs the page; without an inverse the rectangle can't be
  // placed.
  if (!page || !frame_.GetActiveDocument().MayEditPage(index) || !calcInverseMatrix(toPage, dkPageGetMatrix(page)))
    return;
  // bottom() is the greater y of a QRectF and goes first.
  const Quad area = dkQuadTransform(quadFromRect({drawn.bottom(), drawn.left(), drawn.top(), drawn.right()}), toPage);
  DocChange what{kRedactChanges, index, index};
  const auto change = [&] {
    if (const int error = dkPageRedactArea(page, vnkPageGetText(page, true), area, GetRedactStyle())) return error;
    if (dkDocRedactElsewhere(page->doc)) what.first = what.last = -1;
    return 0;
  };
  frame_.GetActiveDocument().Edit("Redact", DK_PERM_MODIFY, what, change, "The area could not be redacted.");
}
