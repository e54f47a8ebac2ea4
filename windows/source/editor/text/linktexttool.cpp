/*
 * Links text boxes so that text flows from one to the next, and takes them apart again. The
 * selection is kept as a page and a point, and find() looks up the story there whenever one is
 * needed, because a change can regroup the boxes. Changes to stories go through edit(), which runs
 * them as one named edit of the document. An edit empties the cached outlines; the next Paint then
 * misses them and starts a timer, and refresh() reads the visible pages and asks for another
 * Paint.
 */
#include "editor/text/linktexttool.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/textchange.h"
#include "editor/text/textframes.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

constexpr double kAround = 3;      // points between text and its outline
constexpr double kLeastSide = 15;  // points of a new box
constexpr int kWait = 50;          // milliseconds until it is tried again to read a page

// The box grows before it is turned, so the margin follows slanting text too. Hits and drawing
// both use this outline, so a click just beside the letters still counts.
Quad outlineOf(const DKTLGalley& galley) {
  Rect box = galley.box;
  rectGrow(box, kAround, kAround);
  return dkQuadTransform(quadFromRect(box), galley.turn);
}

}  // namespace

LinkTextTool::LinkTextTool(CMainFrame& frame) : frame_(frame) {
  using Me = LinkTextTool;
  // OnSplit serves the whole range of ids: SplitParagraphs splits, the others merge.
  CommandRange(Cmd::SplitParagraphs, Cmd::MergeVertically, &Me::OnSplit, &Me::OnUpdate);
  Command(Cmd::Disconnect, &Me::OnUnlink, &Me::OnUpdate);
  Command(Cmd::SelectNone, &Me::OnSelectNone, &Me::OnUpdateSelected);
  refresh_.setSingleShot(true);
  QObject::connect(&refresh_, &QTimer::timeout, &frame,
                   [this] { CBusyScope::busy() ? refresh_.start(kWait) : refresh(); });
  QObject::connect(&frame.GetSevoView(), &CTalvekSevoView::ToolChanged, &frame, [this] {
    if (frame_.GetSevoView().GetToolMode() != CTalvekSevoView::LinkTextTool) empty_.first = -1;
  });
  QObject::connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, &frame, [this](const DocChange& what) {
    // The empty box is kept by page index, which may mean another page once the list of pages has
    // changed.
    if (what.Has(DocChange::PageList)) empty_.first = -1;
    outlines_.clear();
    frame_.GetSevoView().viewport()->update();
  });
}

void LinkTextTool::Leave() {
  selected_ = {};
  outlines_.clear();
  frame_.GetSevoView().viewport()->update();
}

const char* LinkTextTool::GetHint(int) const {
  return "Click text boxes one after the other: text without room flows on. Click a linked one to take it out";
}

int LinkTextTool::GetPermission(int) const {
  return DK_PERM_MODIFY;
}

// ---- Frames

LinkTextTool::Place LinkTextTool::placeAt(QPoint client) const {
  Place place;
  place.page = frame_.GetSevoView().PointToPageSpace(client, place.middle);
  return place;
}

// The smallest frame at a place: some lie within others.
LinkTextTool::Found LinkTextTool::find(const Place& place) const {
  DKPage* page = frame_.GetSevoView().GetDKPage(place.page);
  std::vector<DKTLStory*> stories;
  // A page that can't be read counts as one without text boxes. The error is cleared, since
  // looking for a box is no failed command.
  if (!page || vnkPageBeginEdit(page, stories)) return vnkErrorClear(), Found();
  Found found;
  double least = 0;
  for (DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
      const DKTLGalley& galley = story->galleys[i];
      const double area = rectArea(galley.box);
      // A story can run over several pages, and a box on another page must not be hit by a point
      // of this one.
      if (galley.page != page || !quadContainsPoint(outlineOf(galley), place.middle)) continue;
      // With boxes of 5000 and 800 square points around the point, the one of 800 wins in either
      // order; of two equally large ones the first stays.
      if (found.story && area >= least) continue;
      found = {story, i};
      least = area;
    }
  }
  return found;
}

void LinkTextTool::refresh() {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const auto [first, last] = view.GetVisiblePages();
  // Stories are compared by pointer below, so this needs vnkPageBeginEdit to hand out the same
  // story again as long as nothing changes.
  const DKTLStory* selected = HasSelection() ? find(selected_).story : nullptr;
  outlines_.clear();
  for (int i = first; i <= last; ++i) {
    DKPage* page = view.GetDKPage(i);
    std::vector<DKTLStory*> stories;
    // The entry is made before the page is read. A page that fails thus keeps an empty list, and
    // Paint does not start the timer for it over and over.
    std::vector<Outline>& outlines = outlines_[i];
    if (!page || vnkPageBeginEdit(page, stories)) {
      vnkErrorClear();
      continue;
    }
    for (const DKTLStory* story : stories) {
      int number = 0;
      for (const DKTLGalley& galley : story->galleys) {
        // Boxes on other pages are counted before they are skipped: if the first lies on the page
        // before, the one here gets number 2.
        ++number;
        if (galley.page != page) continue;
        // Quads are stored in the space of the page as shown, so GetCursor has to transform its
        // point before it compares. Number 0 marks a box outside the selected text.
        outlines.push_back({dkQuadTransform(outlineOf(galley), dkPageGetMatrix(page)), story == selected ? number : 0,
                            galley.overset});
      }
    }
  }
  view.viewport()->update();
}

// Boxes of the selected text have their numbers in it.
void LinkTextTool::Paint(QPainter& painter, int page) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const auto known = outlines_.find(page);
  // Reading the page is left to the timer, so it happens after painting and not in the middle of
  // it.
  if (known == outlines_.end()) return refresh_.start(0);
  painter.setRenderHint(QPainter::Antialiasing);
  const QColor colour = view.palette().highlight().color();
  if (empty_.first == page) {
    painter.setPen(QPen(colour, 1, Qt::DashLine));
    painter.drawRect(view.PageRectToClient(page, empty_.second));
  }
  const QFontMetrics letters(view.font());
  const int side = letters.height() + 4;
  for (const Outline& each : known->second) {
    const QPolygonF frame = CSevoSelectRect::ToClient(view, page, each.quad);
    QColor fill = colour;
    fill.setAlpha(each.number ? 40 : 0);
    // Red marks a box whose text does not fit; the thicker line marks the selected text.
    painter.setPen(QPen(each.overset ? QColor(Qt::red) : colour, each.number ? 2 : 1));
    painter.setBrush(fill);
    painter.drawPolygon(frame);
    if (!each.number) continue;
    // The number sits in a circle centred on the second corner of the frame: with letters 16
    // pixels high it is 20 wide and starts 10 to the left and above.
    const QRectF badge(frame[1] - QPointF(side / 2.0, side / 2.0), QSizeF(side, side));
    painter.setPen(Qt::NoPen);
    painter.setBrush(colour);
    painter.drawEllipse(badge);
    painter.setPen(view.palette().highlightedText().color());
    painter.drawText(badge, Qt::AlignCenter, QString::number(each.number));
  }
}

// ---- The mouse

QCursor LinkTextTool::GetCursor(QPoint client, Qt::KeyboardModifiers) const {
  const Place place = placeAt(client);
  // Moving the mouse only consults the cached outlines and reads no page; until they are there the
  // arrow stays.
  const auto known = outlines_.find(place.page);
  const DKPage* page = frame_.GetSevoView().GetDKPage(place.page);
  if (known == outlines_.end() || !page) return Qt::ArrowCursor;
  const Point shown = dkPointTransform(place.middle, dkPageGetMatrix(page));
  const bool over = std::any_of(known->second.begin(), known->second.end(),
                                [&](const Outline& each) { return quadContainsPoint(each.quad, shown); });
  return over || (HasSelection() && isEmptyBox(client)) ? Qt::PointingHandCursor
         : HasSelection()                               ? Qt::CrossCursor
                                                        : Qt::ArrowCursor;
}

bool LinkTextTool::OnMouse(QMouseEvent& event) {
  // The second press of a double click counts as a click of its own, so quick clicks on two boxes
  // are both taken.
  const bool pressed = event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick;
  if (!pressed || event.button() != Qt::LeftButton) return false;
  const QPoint client = event.position().toPoint();
  const Place place = placeAt(client);
  if (find(place).story)
    click(place);
  else if (!isEmptyBox(client))
    return false;
  else if (HasSelection())
    flowInto(empty_.first, empty_.second);
  return true;
}

bool LinkTextTool::isEmptyBox(QPoint client) const {
  return empty_.first >= 0 && frame_.GetSevoView().PageRectToClient(empty_.first, empty_.second).contains(client);
}

bool LinkTextTool::OnKey(QKeyEvent& event) {
  if (event.key() != Qt::Key_Escape || !HasSelection()) return false;
  OnSelectNone();
  return true;
}

void LinkTextTool::click(const Place& place) {
  const Found clicked = find(place), selected = HasSelection() ? find(selected_) : Found();
  // This also holds when the selected place no longer has a text box: the click then starts a new
  // selection.
  if (!selected.story) {
    selected_ = place;
  } else if (clicked.story == selected.story) {
    // A text with a single box has nothing to take out, so clicking it again ends the selection.
    if (clicked.story->galleys.size() < 2) return OnSelectNone();
    return unlink(place);
  } else {
    edit("Link Text", [&](DKTLStory& story) {
      // Only the box that was clicked leaves its own text.
      if (clicked.story->galleys.size() > 1) {
        if (const int error = vnkUnlinkGalley(*clicked.story, clicked.galley)) return error;
      }
      // The box is looked up anew, as unlinking may have put it into another story than `clicked`
      // holds. Clicking the second of three linked boxes thus joins that one alone to the selected
      // text.
      DKTLStory* next = find(place).story;
      return next ? vnkLinkStories(story, *next) : vnkErrorSet(VNK_DOES_NOT_EXIST, "There is no text box");
    });
  }
  // A first click changes only the selection and no document, so no Edited signal would renew the
  // outlines.
  refresh_.start(0);
}

void LinkTextTool::unlink(const Place& place) {
  // If the box taken out is the selected one, both places find the same story afterwards and the
  // selection ends. If it is another, the selected place finds the rest of the text and stays.
  edit("Unlink Text", [&](DKTLStory& story) { return vnkUnlinkGalley(story, find(place).galley); });
  // What is left of the text stays selected.
  if (find(selected_).story == find(place).story) OnSelectNone();
}

void LinkTextTool::OnArea(const QRect& document) {
  QRectF part;
  const int page = frame_.GetSevoView().RectToPage(document, part);
  // Both sides must reach 15 points: an area of 14 by 200 is ignored.
  if (page >= 0 && part.width() >= kLeastSide && part.height() >= kLeastSide) flowInto(page, part);
}

void LinkTextTool::flowInto(int index, const QRectF& area) {
  DKPage* page = frame_.GetSevoView().GetDKPage(index);
  const Found selected = find(selected_);
  if (!page || !selected.story) return;
  // The bottom of a QRectF is its larger y, which is the upper edge where y grows upward.
  const Rect box{area.bottom(), area.left(), area.top(), area.right()};  // upward
  const DKTLGalley galley =
      vnkPageNewGalley(page, box, dkTLGalleyIsFromRight(selected.story->galleys[selected.galley]));
  // The empty box is forgotten only when the text really flowed into it; after a failure it can be
  // clicked again.
  if (edit("Link Text", [&](DKTLStory& story) { return vnkAddGalley(story, galley); })) empty_.first = -1;
}

// ---- Changes

bool LinkTextTool::edit(const char* name, const std::function<int(DKTLStory& story)>& change) {
  const Found selected = find(selected_);
  if (!selected.story) return false;
  // It starts with the selected page alone; NoteDamage gets it together with the damage once the
  // story has changed. An error returns before that.
  DocChange what{DocChange::Look | DocChange::Text, selected_.page, selected_.page, {}, true};
  return frame_.GetActiveDocument().Edit(
      name, DK_PERM_MODIFY, what,
      [&] {
        std::vector<DKTLDamage> damage;
        if (const int error = vnkChangeStory(*selected.story, change, &damage)) return error;
        NoteDamage(damage, what);
        return 0;
      },
      "These text boxes can't be linked.");
}

// ---- Commands

void LinkTextTool::OnUpdateSelected(CCmdUI& ui) {
  ui.Enable(HasSelection());
}

void LinkTextTool::OnUpdate(CCmdUI& ui) {
  const DKTLStory* story = HasSelection() ? find(selected_).story : nullptr;
  // Splitting needs two paragraphs, the other commands two boxes.
  ui.Enable(story && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) &&
            (ui.m_nID == Cmd::SplitParagraphs ? story->paras.size() : story->galleys.size()) > 1);
}

void LinkTextTool::OnSelectNone() {
  selected_ = {};
  // Without outlines the next Paint has them read again, now without numbers.
  outlines_.clear();
  frame_.GetSevoView().viewport()->update();
}

void LinkTextTool::OnUnlink() {
  // A copy is passed because unlink may reset `selected_` while it holds a reference to its place.
  unlink(Place(selected_));
}

void LinkTextTool::OnSplit(int id) {
  // With nothing selected this is an empty result, and edit() then returns before the index is
  // used.
  const std::uint32_t galley = find(selected_).galley;
  edit(id == Cmd::SplitParagraphs ? "Split Text Box" : "Merge Text Boxes", [&](DKTLStory& story) {
    return id == Cmd::SplitParagraphs ? SplitTextBox(story, galley) : MergeTextBoxes(story);
  });
}
