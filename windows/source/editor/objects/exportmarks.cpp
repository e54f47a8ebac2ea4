/*
 * Lets the user mark text boxes by clicking them and paints the numbers of the marked ones over
 * the page. The switch on_ rules both: while it is set, click() takes clicks from the object tool
 * and toggles marks through document edits, and paint() draws them. The tool calls both through
 * functions that the constructor gives it, and these hold `this`, so this object must live as long
 * as they can be called.
 */
#include "editor/objects/exportmarks.h"

#include <QPainter>

#include "commandnames.h"
#include "corvan2/doc/exportmarks.h"
#include "dkd/security/dksecurity.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

ExportMarks::ExportMarks(CMainFrame& frame, ObjectTool& tool) : frame_(frame) {
  Command(Cmd::MarkTextBoxesForExport, &ExportMarks::OnMark, &ExportMarks::OnUpdateMark);
  Command(Cmd::UnmarkAllTextBoxes, &ExportMarks::OnUnmarkAll, frame_.WhenAllowed(DK_PERM_MODIFY));
  tool.takesClick = [this](QPoint client) { return click(client); };
  tool.paintsMarks = [this](QPainter& painter, int page) { paint(painter, page); };
}

void ExportMarks::OnUpdateMark(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
  ui.SetCheck(on_);
}
void ExportMarks::OnMark() {
  on_ = !on_;
  // Clicks arrive only through the object tool, so it is chosen along with the mode. Switching the
  // mode off leaves the tool as it is.
  if (on_) CommandRouter::get().Run(Cmd::ObjectTool);
  frame_.GetSevoView().viewport()->update();
}

void ExportMarks::OnUnmarkAll() {
  if (!showMessage(translated("Clear the \"Mark For Export\" state of all text boxes throughout the document?"), true))
    return;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  int count = 0;
  // Page numbers count from 0 and the last is included: five pages give 0 to 4.
  const DocChange all{DocChange::Look, 0, dkDocGetPageCount(document.GetDKDoc()) - 1};
  document.EditSlowly("Unmark Text Boxes", DK_PERM_MODIFY, all,
                      [&](VNKProgress* progress) { return vnkDocRemoveMarks(document.GetDKDoc(), progress, count); });
}

bool ExportMarks::click(QPoint client) {
  // False leaves the click to the object tool. While the mode is on, the click is used up even
  // beside the pages.
  if (!on_) return false;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  Point point;
  const int index = frame_.GetSevoView().PointToPageSpace(client, point);
  if (index < 0 || !document.MayEditPage(index)) return true;
  document.Edit("Mark Text Box", DK_PERM_MODIFY, {DocChange::Look, index, index}, [&] {
    const int error = vnkPageToggleMark(dkDocGetPage(document.GetDKDoc(), index), point);
    // Turned into success and cleared, so that the edit doesn't fail over it.
    return error == VNK_DOES_NOT_EXIST ? vnkErrorClear(), 0 : error;  // a click beside the text
  });
  return true;
}

void ExportMarks::paint(QPainter& painter, int index) const {
  if (!on_) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  DKPage* page = dkDocGetPage(frame_.GetActiveDocument().GetDKDoc(), index);
  if (!page) return;
  const QColor colour = view.palette().highlight().color();
  for (const VNKMarkedBox& box : vnkPageGetMarked(page)) {
    // The frame goes through the page matrix as four corners, not as a rectangle, so a turned box
    // gets a turned outline.
    const QPolygonF frame = CSevoSelectRect::ToClient(view, index, dkQuadTransform(box.frame, dkPageGetMatrix(page)));
    painter.setPen(QPen(colour, 2));
    painter.setBrush(Qt::NoBrush);
    painter.drawPolygon(frame);
    const QString number = QString::number(box.mark);
    // The label starts at the top left of the upright bounds and is 8 wider and 2 higher than the
    // number: 14 by 12 becomes 22 by 14.
    QRectF label(frame.boundingRect().topLeft(), QSizeF(painter.fontMetrics().size(0, number)) + QSizeF(8, 2));
    painter.fillRect(label, colour);
    painter.setPen(view.palette().highlightedText().color());
    painter.drawText(label, Qt::AlignCenter, number);
  }
}
