/*
 * Shows the beads of all articles as boxes and lets people draw, continue, edit and delete them.
 * The list of beads is the source for painting, hit boxes and commands, and find leads from a
 * selected dictionary back to its thread and index. Drawing goes through add, where goesOn_
 * decides whether the rectangle joins an existing thread. The dialogs only collect choices; their
 * Apply runs inside an edit of the document.
 */
#include "editor/links/articletool.h"

#include <QPainter>
#include <algorithm>

#include "commandnames.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/links/articledialogs.h"
#include "editor/links/markpainting.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"

ArticleTool::ArticleTool(CMainFrame& frame) : BoxTool(frame.GetSevoView(), frame.GetActiveDocument()), frame_(frame) {
  using Me = ArticleTool;
  Command(Cmd::ArticleProperties, &Me::showProperties, &Me::OnUpdateArticle);
  Command(Cmd::DeleteArticle, &Me::OnDeleteParts, &Me::OnUpdateArticle);
}

// ---- What there is

const std::vector<DKBeadPlace>& ArticleTool::beads() const {
  return listOnce(document_.GetDKDoc(), dkDocGetBeads);
}

const DKBeadPlace* ArticleTool::find(const DKDict* bead) const {
  const auto found = std::ranges::find(beads(), bead, &DKBeadPlace::bead);
  return found == beads().end() ? nullptr : &*found;
}

std::vector<DKDict*> ArticleTool::getBoxes(int page) const {
  std::vector<DKDict*> boxes;
  for (const DKBeadPlace& each : beads()) {
    if (each.page == page) boxes.push_back(each.bead);
  }
  return boxes;
}

const char* ArticleTool::GetHint(int) const {
  return "Drag to draw the next part of an article; click beside it to begin another one";
}

const char* ArticleTool::GetContextMenu(int, QPoint client) {
  return selectAt(client) ? "article" : nullptr;
}

// ---- The mouse

QRect ArticleTool::plusOf(const QRect& place) const {
  constexpr int kSize = 20;  // pixels
  // The square lies inside the lower right corner, about 10 pixels from the right edge. For a
  // place whose right() is 99 and bottom() is 59 it begins at 69, 39. Painting and clicking both
  // use it, so the sign is where it can be hit.
  return {place.right() - 3 * kSize / 2, place.bottom() - kSize, kSize, kSize};
}

bool ArticleTool::pressed(QPoint client) {
  // The "+" lies within its box, so it has to be tested before the boxes are. True tells the
  // caller that the press is used up.
  if (selected() && plusOf(placeOf(page(), selected())).contains(client)) return goesOn_ = true;
  int page;
  const DKDict* bead = boxAt(client, page);
  // Pressing another bead ends the continuation. Pressing the selected one, or no bead, leaves the
  // flag as it was.
  if (bead && bead != selected()) goesOn_ = false;
  return false;
}

void ArticleTool::paintBox(QPainter& painter, int page, const DKDict* box) {
  static const QColor kColour(80, 200, 220);
  const DKBeadPlace* bead = find(box);
  if (!bead) return;
  const QRect place = placeOf(page, box);
  const QString title = QString::fromStdU16String(dkThreadGetiInfo(bead->thread, DKN.Title)).left(80);
  const QString numbers = QStringLiteral("%1-%2").arg(bead->threadIndex + 1).arg(bead->index + 1);
  // The numbers go in first and %3 stays for the title, so a "%1" within a title isn't replaced.
  // Thread index 0 and bead index 2 give "1-%3-3", then "1-News-3".
  const QString label = QStringLiteral("%1-%3-%2").arg(bead->threadIndex + 1).arg(bead->index + 1);
  PaintMarked(painter, place, kColour, label.arg(title.isEmpty() ? QStringLiteral("Untitled") : title), Qt::AlignTop,
              numbers);
  if (box != selected()) return;
  const QRect plus = plusOf(place).adjusted(4, 4, -4, -4);
  painter.setPen(QPen(goesOn_ ? view_.palette().highlight().color() : kColour.darker(), 3));
  painter.drawLine(plus.center().x(), plus.top(), plus.center().x(), plus.bottom());
  painter.drawLine(plus.left(), plus.center().y(), plus.right(), plus.center().y());
}

// ---- Edits

void ArticleTool::add(int page, const Rect& rect) {
  // Without the flag, or when before_ is no longer in the list, the thread passed on is null and
  // the bead continues no known article.
  const DKBeadPlace* before = goesOn_ ? find(before_) : nullptr;
  DKDict* thread = before ? before->thread : nullptr;
  DKDict* bead = nullptr;
  edit("Add Article Part", page, rect, [&] {
    bead = dkThreadInsertBead(thread, view_.GetDKPage(page), rect, before_);
    return 0;
  });
  // The edit may have been refused or the insertion may have failed; bead is still null then, and
  // selection and flag stay unchanged.
  if (!bead) return;
  select(page, bead);
  goesOn_ = true;
}

void ArticleTool::remove() {
  // Needs a selected bead that is in the list. The place is copied, since the list it comes from
  // describes the document before the edit.
  const DKBeadPlace bead = *find(selected());
  editSelected("Delete Article Part",
               [&] { return dkThreadDeleteBeads(document_.GetDKDoc(), bead.thread, bead.index, bead.index); });
}

void ArticleTool::OnUpdateArticle(CCmdUI& ui) {
  ui.Enable(canChange());
}

void ArticleTool::showProperties() {
  const DKBeadPlace bead = *find(selected());
  CTalArticlePrefs dialog(document_.GetDKDoc(), bead, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  // The change covers the pages up to the last one that the bead is repeated on, or just its own
  // page without repetition.
  document_.Edit("Article Properties", DK_PERM_MODIFY, {DocChange::Annots, bead.page, dialog.GetLastPage()},
                 [&] { return dialog.Apply(); });
}

void ArticleTool::OnDeleteParts() {
  const DKBeadPlace bead = *find(selected());
  CArticleDeleteDialog dialog(document_.GetDKDoc(), bead, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  document_.Edit("Delete Article Parts", DK_PERM_MODIFY, {DocChange::Annots, bead.page, bead.page},
                 [&] { return dialog.Apply(); });
}
