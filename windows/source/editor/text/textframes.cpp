/*
 * Lets the frames of edited text be dragged by their edges, and carries out the commands that
 * split, join, unlink and rebuild them. hitTest finds the edge under a point, both for the cursor
 * and for Press, which keeps the frame's number and its rectangle as the drag begins. DragTo works
 * out a new box from that rectangle and hands it to the editor, and Release ends the run. The
 * commands act on the story of the editor's selection through editor_.Change; rebuilding goes
 * through the document instead.
 */
#include "editor/text/textframes.h"

#include <QApplication>
#include <QPainter>
#include <QPolygonF>
#include <cmath>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rebuildbox.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/textchange.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

constexpr double kSame = 0.01;                 // points
constexpr double kInside = 1.5, kOutside = 5;  // pixels on either side of an edge from which it is taken
constexpr double kLetters = 3.5;               // likewise, beside letters, that mean these

// How far a point lies outside an edge; nothing beyond its ends. Corners go round as those of a Quad do.
std::optional<double> beyond(const QPolygonF& corners, int side, QPointF point) {
  const QPointF from = corners[side], to = corners[(side + 1) % 4], middle = corners.boundingRect().center();
  const double length = QLineF(from, to).length();
  // An edge shorter than a pixel has no direction worth using, and a length of 0 would be divided
  // by below.
  if (length < 1) return {};
  const QPointF along = (to - from) / length, out(along.y(), -along.x());
  const double at = QPointF::dotProduct(point - from, along), off = QPointF::dotProduct(point - from, out);
  if (at < -kOutside || at > length + kOutside) return {};
  // The middle of the shape tells which side is inside. With an edge from (0, 0) to (100, 0) and
  // the middle at (50, 20), out is (0, -1) and the middle lies at -20; a point at (30, -4) is then
  // 4 outside.
  return QPointF::dotProduct(middle - from, out) < 0 ? off : -off;
}

}  // namespace

TextFrames::TextFrames(CMainFrame& frame, TextEditor& editor) : frame_(frame), editor_(editor) {
  CommandRange(Cmd::SplitParagraphs, Cmd::MergeVertically, &TextFrames::OnSplit, &TextFrames::OnUpdate);
  Command(Cmd::Disconnect, &TextFrames::OnUnlink, &TextFrames::OnUpdate);
  // OnRebuild serves two commands and tells them apart by the id, which a range passes on, even a
  // range of one.
  for (const int id : {Cmd::Rebuild, Cmd::RebuildWithSelectedText})
    CommandRange(id, id, &TextFrames::OnRebuild, &TextFrames::OnUpdateRebuild);
}

// Letters near an edge are for the caret: only what lies outside of them takes hold of it.
TextFrames::Hit TextFrames::hitTest(QPoint client) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const auto& frames = editor_.GetFrames();
  // The gap shrinks with the zoom. Where it covers 1 pixel, a point must lie at least 2.5 outside
  // the edge; from 5 pixels on, the limit stays at 1.5 inside.
  const double least = std::max(-kInside, kLetters - TextEditor::kFrameGap * view.column().zoom());
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const DKPage* page = view.GetDKPage(frames[i].page);
    if (!page) continue;
    Hit hit{static_cast<int>(i), {}, {}};
    hit.rect.SetUp(frames[i].page, dkQuadTransform(frames[i].quad, dkPageGetMatrix(page)), CSevoSelectRect::All);
    const QPolygonF corners = CSevoSelectRect::ToClient(view, frames[i].page, hit.rect.quad());
    for (int side = 0; side < 4; ++side) {
      const std::optional<double> off = beyond(corners, side, client);
      if (!off || *off < least || *off > kOutside) continue;
      hit.grip = hit.rect.HitTest(view, client);
      // A handle at the point goes before the plain side, so a corner can be taken although a side
      // was found first.
      if (!CSevoSelectRect::IsHandle(hit.grip)) hit.grip = {CSevoSelectRect::Grip::Side, side};
      return hit;
    }
  }
  return {};
}

std::optional<QCursor> TextFrames::GetCursor(QPoint client) const {
  const Hit hit = hitTest(client);
  return hit.frame < 0 ? std::nullopt : std::optional<QCursor>(hit.rect.GetCursor(hit.grip));
}

bool TextFrames::Press(QPoint client) {
  const Hit hit = hitTest(client);
  if (hit.frame < 0 || !editor_.CanChange()) return false;
  held_ = hit.frame;
  rect_ = hit.rect;
  pressed_ = client;
  moved_ = false;
  rect_.Begin(hit.grip, frame_.GetSevoView().ClientToDoc(client));
  return true;
}

void TextFrames::DragTo(QPoint client, Qt::KeyboardModifiers keys) {
  // The threshold counts until the first change has gone through. After that small moves count
  // too, so an edge can be brought back to where it began.
  if (!moved_ && (client - pressed_).manhattanLength() < QApplication::startDragDistance()) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  const DKPage* page = view.GetDKPage(rect_.page());
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  const Quad began = dkQuadTransform(rect_.quad(), toPage);
  // Follow's matrix is applied to the rectangle from the start of the drag, so moves don't add up.
  // Both quads go from the page as shown back into page space.
  const Quad quad = dkQuadTransform(dkQuadTransform(rect_.quad(), rect_.Follow(view, client, keys)), toPage);
  const auto resize = [&](DKTLSelection& range) {
    DKMatrix upright;
    const auto number = static_cast<std::uint32_t>(held_);
    if (number >= range.story->galleys.size() || !calcInverseMatrix(upright, range.story->galleys[number].turn))
      return 0;
    // Undoes the turn of the frame, since its box is kept upright, and takes off the gap between
    // the frame and that box.
    const auto boxOf = [&](const Quad& each) {
      Rect box = rectFromQuad(dkQuadTransform(each, upright));
      rectGrow(box, -TextEditor::kFrameGap, -TextEditor::kFrameGap);
      return box;
    };
    const Rect box = boxOf(quad), before = boxOf(began);
    // A frame that is only made narrower has grown with its text since the drag began, and does so from there again.
    Rect& now = range.story->galleys[number].box;
    // Say the bottom began at 100 and narrowing let the box grow down to 80. While the drag leaves
    // the bottom edge alone, it is put back to 100 before the resize, so growth is worked out from
    // 100 rather than from 80.
    if (std::fabs(box.bottom - before.bottom) < kSame) now.bottom = box.bottom;
    return dkTLGalleyResize(*range.story, number, box);
  };
  // moved_ is false for the first change of a drag and true for later ones. A change that fails
  // lets go of the edge, so IsHeld turns false before the mouse is released.
  if (!editor_.Drag("Resize Text Box", moved_, resize)) return void(held_ = -1);
  moved_ = true;
}

bool TextFrames::Release() {
  held_ = -1;
  editor_.EndRun();
  return moved_;
}

void TextFrames::Paint(QPainter& painter, int page) const {
  const int current = editor_.GetFrame();
  const auto& frames = editor_.GetFrames();
  // -1 means that no frame is current, which must be ruled out before the number serves as an
  // index.
  if (current < 0 || frames[static_cast<std::size_t>(current)].page != page) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  CSevoSelectRect rect;
  const Quad& quad = frames[static_cast<std::size_t>(current)].quad;
  rect.SetUp(page, dkQuadTransform(quad, dkPageGetMatrix(view.GetDKPage(page))), CSevoSelectRect::All);
  rect.PaintHandles(view, painter);
}

// ---- Commands

void TextFrames::OnUpdate(CCmdUI& ui) {
  const DKTLSelection* selection = editor_.CanChange() ? editor_.GetSelection() : nullptr;
  // Splitting needs a second paragraph in the story, while merging and unlinking need a second
  // frame.
  ui.Enable(selection && (ui.m_nID == Cmd::SplitParagraphs ? selection->story->paras.size() > 1
                                                           : selection->story->galleys.size() > 1));
}

int SplitTextBox(DKTLStory& story, std::uint32_t number) {
  story.flow = nullptr;
  return dkTLGalleySplitParas(story, number);
}

// VNK_NOT_IN_SCOPE counts as nothing to join, not as a failure: the error is cleared, the notice
// shown and 0 returned. Other errors go back without a notice. When joining works but 2 boxes stay
// apart, the notice gives 2; with 0 apart there is none.
int MergeTextBoxes(DKTLStory& story) {
  int apart = 0;
  story.flow = nullptr;
  const int error = dkTLChainJoinGalleys(story, apart);
  const bool none = error == VNK_NOT_IN_SCOPE;
  if (none) vnkErrorClear();
  if (none || (!error && apart))
    ShowNoticeOfEdit(translated("Text boxes that don't lie below each other stay apart: %1").arg(apart));
  return none ? 0 : error;
}

void TextFrames::OnSplit(int id) {
  const auto number = static_cast<std::uint32_t>(editor_.GetFrame());
  editor_.Change(id == Cmd::SplitParagraphs ? "Split Text Box" : "Merge Text Boxes", [&](DKTLSelection& range) {
    return id == Cmd::SplitParagraphs ? SplitTextBox(*range.story, number) : MergeTextBoxes(*range.story);
  });
}

// The caret goes with its text.
void TextFrames::OnUnlink() {
  const auto number = static_cast<std::uint32_t>(editor_.GetFrame());
  // Taken before the change, as positions in the old story may no longer fit once the frame has
  // left it.
  const TextEditor::Mark mark = editor_.GetMark();
  const auto unlink = [number](DKTLSelection& range) {
    // An empty range at 0 fits a story however short it becomes.
    range = {range.story, 0, 0, false};
    return vnkUnlinkGalley(*range.story, number);
  };
  if (editor_.Change("Unlink Text", unlink)) editor_.SetMark(mark);
}

void TextFrames::OnUpdateRebuild(CCmdUI& ui) {
  const DKTLSelection* selection = editor_.CanChange() ? editor_.GetSelection() : nullptr;
  const int frame = editor_.GetFrame();
  if (!selection || frame < 0) return ui.Enable(false);
  ui.Enable(ui.m_nID == Cmd::RebuildWithSelectedText
                ? !selection->empty()
                : vnkGalleyHasOtherText(*selection->story, static_cast<std::uint32_t>(frame)));
}

void TextFrames::OnRebuild(int id) {
  const DKTLSelection* selection = editor_.GetSelection();
  if (!selection || editor_.GetFrame() < 0) return;
  const DKTLGalley& galley = selection->story->galleys[static_cast<std::size_t>(editor_.GetFrame())];
  DKPage* page = galley.page;
  // Areas are in page space: the whole turned box of the frame, or the boxes of the selected text.
  // Selected text on other pages is left out, since one page is rebuilt.
  std::vector<Quad> areas;
  if (id == Cmd::Rebuild) areas.push_back(dkQuadTransform(quadFromRect(galley.box), galley.turn));
  for (const DKTLPageQuad& each : dkTLSelectionGetBBoxes(*selection))
    if (id == Cmd::RebuildWithSelectedText && each.page == page) areas.push_back(each.quad);
  const int index = dkDocFindPage(page->doc, page->ref);
  frame_.GetActiveDocument().Edit(
      "Rebuild Text Box", DK_PERM_MODIFY, {DocChange::Look | DocChange::Text, index, index},
      [&] { return vnkPageRebuildBox(page, areas); }, "This text box can't be rebuilt.");
}
