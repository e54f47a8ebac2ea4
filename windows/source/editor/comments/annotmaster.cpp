/*
 * Keeps track of the selected comment and carries out the changes to comments as steps for Undo.
 * Clicks are turned into a comment by FindAt and handed to Select, which tells the rest through a
 * signal. Changes go through the Edit of the document, with a permission, the area to draw anew
 * and a function that does the work and returns 0 on success. Changes to an existing comment pass
 * through Edit here, which can join repeated ones into one step. Styles chosen for one comment are
 * kept for the next of its kind.
 */
#include "editor/comments/annotmaster.h"

#include <algorithm>
#include <cmath>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotcopy.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/comments/commentdialogs.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/colourpicker.h"
#include "utils/pagerect.h"

namespace {

constexpr double kReach = 5;   // pixels beside a line that still hit it
constexpr double kAround = 2;  // points around a comment that are drawn anew with it

bool isHighlight(DKName subtype) {
  return subtype->view() == "Highlight";
}

bool isDrawnWithLines(DKName subtype) {
  constexpr std::string_view kDrawn[] = {"Square", "Circle", "Line", "Polygon", "PolyLine", "Ink"};
  return std::ranges::find(kDrawn, subtype->view()) != std::end(kDrawn);
}

// Looks the page up in the active document each time, so no page pointer is kept over an Undo or a
// save. No comment gives no page.
DKPage* pageOf(const Comment& comment) {
  return comment ? dkDocGetPage(GetActiveDKDoc(), comment.page) : nullptr;
}

}  // namespace

bool IsTextBox(const Comment& comment) {
  return comment && dkDictGet(comment.annot, DKN.Subtype).isName(DKN.FreeText);
}

CAnnotMaster::CAnnotMaster(CMainFrame& frame) : QObject(&frame), frame_(frame) {
  styles_[DKN.Text] = {{1, 1, 0}};
  styles_[DKN.FreeText] = {{0, 0, 0}, DKRGB{1, 1, 1}};  // readable wherever it stands
  // The profile holds whole percents and the styles hold fractions: the defaults 100, 100, 0
  // become 1, 1, 0, which is yellow.
  const auto percent = [](const char* key, int otherwise) {
    return static_cast<float>(profile().value(QStringLiteral("Highlight/") + key, otherwise).toInt()) / 100;
  };
  styles_[dkNameCreate("Highlight")] = {
      {percent("highlightR", 100), percent("highlightG", 100), percent("highlightB", 0)}};
  highlightOpacity = static_cast<double>(percent("highlightOpacity", 100));

  // The place in the list of the page is the same before a save and after it, and in each state that Undo brings back.
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  // The handler that was there before is kept and asked when no comment is selected, so that other
  // kinds of selection still work.
  document.getSelection = [this, others = document.getSelection] {
    if (!selected_) return others ? others() : DocSelection();
    DocSelection selection{selected_.page};
    selection.comment = dkPageFindAnnot(pageOf(selected_), selected_.annot);
    return selection;
  };
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    if (others) others(selection);
    // The stored place may not exist in the state that came back, so it is checked against both
    // ends: below 0 means no comment, and it must be less than the count of the page.
    const DKPage* page = selection.comment < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), selection.page);
    DKDict* annot =
        page && selection.comment < dkPageGetAnnotCount(page) ? dkPageGetAnnot(page, selection.comment) : nullptr;
    if (dkAnnotIsComment(annot)) Select({selection.page, annot});
  };
  // The selection points into the content that is about to go, so it has to be dropped before that
  // happens.
  connect(&document, &CTalvekSevoDoc::ContentGoing, this, [this] { Select({}); });
}

CAnnotMaster::Style& CAnnotMaster::GetStyle(DKName subtype) {
  // An entry that exists is left as it is; a kind met for the first time starts in red without a
  // filling. The reference stays valid when other kinds are added, as a std::map doesn't move its
  // entries.
  return styles_.try_emplace(subtype, Style{{1, 0, 0}}).first->second;
}

// ---- The selection

Comment CAnnotMaster::FindAt(QPoint client) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  // While the program is busy the index is -1, which is meant to find no page, so the loop doesn't
  // run.
  const int index = CBusyScope::busy() ? -1 : view.PointToPageSpace(client, point);
  const DKPage* page = view.GetDKPage(index);
  // Pixels become points of the page, so the reach feels the same at each zoom: at a zoom of 2 it
  // is 2.5 points.
  const double reach = kReach / view.column().zoom();
  // Goes from the last to the first, because later annotations are drawn over earlier ones and the
  // topmost has to win. Something else on top, such as a link or a field, ends the search with no
  // comment; popups are passed over.
  for (int i = page ? dkPageGetAnnotCount(page) : 0; i-- > 0;) {
    DKDict* annot = dkPageGetAnnot(page, i);
    if (dkAnnotIsComment(annot)) {
      if (dkAnnotItemHitTest(page, annot, point, reach, view.GetZoomScale())) return {index, annot};
    } else if (annot && !dkDictGet(annot, DKN.Subtype).isName(DKN.Popup) &&
               dkAnnotIsAt(page, annot, point, view.GetZoomScale())) {
      return {};
    }
  }
  return {};
}

void CAnnotMaster::Select(const Comment& comment) {
  // Selecting the same comment again neither draws nor emits, so listeners may call back in here
  // without a loop.
  if (comment == selected_) return;
  selected_ = comment;
  // Another comment was chosen, so the next arrow key starts a step of its own.
  nudged_.invalidate();
  frame_.GetSevoView().viewport()->update();
  Q_EMIT Selected(selected_);
}

QRectF CAnnotMaster::GetBox(const Comment& comment) const {
  const DKPage* page = pageOf(comment);
  Rect rect;
  // What is seen comes first; the rectangle in the file is used only when that can't be found.
  // With neither, the box is empty.
  if (!page || (!dkAnnotGetSeenRect(page, comment.annot, rect, frame_.GetSevoView().GetZoomScale()) &&
                !dkAnnotGetRect(comment.annot, rect)))
    return {};
  return toQRectF(dkRectTransform(rect, dkPageGetMatrix(page)));
}

Rect CAnnotMaster::GetRect(const Comment& comment) const {
  const DKPage* page = pageOf(comment);
  Rect rect;
  return page && dkAnnotGetRect(comment.annot, rect) ? dkRectTransform(rect, dkPageGetMatrix(page)) : Rect();
}

// ---- Changes

bool CAnnotMaster::MayChange() const {
  return frame_.GetActiveDocument().CheckPermission(DK_PERM_ANNOTATE);
}

// Only where the comment is the page looks otherwise, so that it is right at once.
DocChange CAnnotMaster::changeOf(const Comment& comment) const {
  const QRectF box = GetBox(comment);
  DocChange what{DocChange::Annots, comment.page, comment.page};
  // Without a box, as for a comment not made yet, the area stays unset. A box from 10, 20 to 110,
  // 40 gives an area from 8, 18 to 112, 42.
  if (!box.isEmpty()) what.area = box.adjusted(-kAround, -kAround, kAround, kAround);
  what.atOnce = true;
  return what;
}

CAnnotMaster::Step CAnnotMaster::stepNow(const char* name, const Comment& comment) {
  // The serial and the change count tie the step to one state of one document. Any edit that
  // raises the count makes a later comparison fail, even with the same name and comment.
  return {name, comment, GetActiveDKDoc()->serial, GetActiveDKDoc()->changes};
}

bool CAnnotMaster::IsLastEdit(const char* name, const Comment& comment) const {
  return last_ == stepNow(name, comment);
}

bool CAnnotMaster::Edit(const char* name, const Comment& comment, const std::function<int(DKPage* page)>& change,
                        Run run) {
  DKPage* page = pageOf(comment);
  if (!page) return false;
  DocChange what = changeOf(comment);
  what.typed = run == Typed;
  // A null name tells the document to go on with its last step. If the count was 8 after the last
  // move and is still 8, this move joins it; if something else has raised it to 9, a new step
  // begins.
  const bool goesOn = run != Single && IsLastEdit(name, comment);
  const bool done = frame_.GetActiveDocument().Edit(
      goesOn ? nullptr : name, DK_PERM_ANNOTATE, what,
      [&] {
        const int error = change(page);
        // Adds the new place to the old one, so that both are drawn when the comment moves. The
        // change may have taken the comment off its page, and then only the old place counts.
        if (dkPageFindAnnot(page, comment.annot) >= 0) what.area |= changeOf(comment).area;
        return error;
      },
      "The comment could not be changed.");
  // Taken after the change, so that it holds the count the next call will find. A failure clears
  // it, and the next change starts a new step.
  last_ = done ? stepNow(name, comment) : Step();
  return done;
}

Comment CAnnotMaster::Add(const char* name, int index, DKNewComment comment) {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!page) return {};
  const Style& style = GetStyle(comment.subtype);
  comment.colour = style.colour;
  // Marks on text, which have quads, get no filling.
  if (comment.quads.empty()) comment.interior = style.interior;
  if (comment.subtype != DKN.FreeText) {
    comment.lineWidth = lineWidth;
    // Highlights have an opacity of their own and notes are always opaque; the other kinds share
    // one. Text boxes keep the line width and opacity that the caller gave.
    comment.opacity = isHighlight(comment.subtype) ? highlightOpacity : comment.subtype == DKN.Text ? 1 : opacity;
  }
  if (comment.author.empty()) comment.author = getUserName().toStdU16String();
  Comment added{index};
  DocChange what = changeOf(added);
  const auto add = [&] {
    added.annot = dkAnnotItemNew(page, comment);
    // The place is known only once the annotation exists, so the area is filled in here and not
    // before the call.
    what.area = changeOf(added).area;
    // A null annotation must become an error code, because 0 would pass for success.
    return added ? 0 : vnkErrorOr(VNK_INVALID_DATA);
  };
  if (!frame_.GetActiveDocument().Edit(name, DK_PERM_ANNOTATE, what, add, "The comment could not be made.")) return {};
  Select(added);
  // A null name can't be made into the string of a step. When there is one, later edits with the
  // same name can join the making of the comment.
  if (name) last_ = stepNow(name, added);
  return added;
}

void CAnnotMaster::Duplicate(const Comment& comment, Point way) {
  Comment copy{comment.page};
  DocChange what = changeOf(copy);
  const auto add = [&] {
    const int error = dkAnnotItemDuplicate(pageOf(comment), comment.annot, way, copy.annot);
    what.area = changeOf(copy).area;
    return error;
  };
  if (frame_.GetActiveDocument().Edit("Copy Comment", DK_PERM_ANNOTATE, what, add, "The comment could not be copied."))
    Select(copy);
}

bool CAnnotMaster::Delete(const std::vector<Comment>& comments) {
  if (comments.empty()) return false;
  const auto [first, last] = std::ranges::minmax_element(comments, {}, &Comment::page);
  DocChange what = changeOf(comments[0]);
  // Several comments may lie on different pages, so the whole range from the first to the last is
  // marked, without an area.
  if (comments.size() > 1) what = {DocChange::Annots, first->page, last->page};
  const auto remove = [&] {
    int error = 0;
    // After the first error the rest are skipped, and that error is the one returned.
    for (const Comment& each : comments) error = error ? error : dkAnnotItemDelete(pageOf(each), each.annot);
    return error;
  };
  // Copied because the edit itself may change the selection. It is cleared afterwards only if it
  // is still the comment that was deleted.
  const Comment selected = selected_;
  if (!frame_.GetActiveDocument().Edit("Delete Comment", DK_PERM_ANNOTATE, what, remove,
                                       "The comments could not be deleted."))
    return false;
  if (std::ranges::find(comments, selected) != comments.end() && selected == selected_) Select({});
  return true;
}

// Steps that follow each other within a second are one for Undo, as while a key is held down.
void CAnnotMaster::Nudge(double x, double y) {
  constexpr int kPause = 1000;  // milliseconds
  DKMatrix toPage;
  const DKPage* page = pageOf(selected_);
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  // Ending the run makes Edit start a new step. With keys at 0, 400, 900 and 2100 milliseconds,
  // the first three are one step and the fourth, 1200 after the third, is another.
  if (!nudged_.isValid() || nudged_.elapsed() > kPause) EndRun();
  const QPointF by = CSevoSelectRect::LimitToPage(page, GetRect(selected_), {x, y});
  // At the edge of the page nothing is left to move, and returning here avoids an empty step for
  // Undo.
  if (by.isNull()) return;
  // The way is given as the page is shown, but the comment is moved in page space. It is
  // transformed as a vector, so the offset of the matrix plays no part.
  const Point way = dkVectorTransform({by.x(), by.y()}, toPage);
  Edit(
      "Move Comment", selected_, [&](DKPage* on) { return dkAnnotItemMove(on, selected_.annot, way.x, way.y); },
      Repeated);
  nudged_.start();
}

// What was chosen holds for the next comments of the kind, too.
void CAnnotMaster::ShowProperties(const Comment& comment) {
  if (!pageOf(comment) || !frame_.GetActiveDocument().MayEdit(DK_PERM_ANNOTATE)) return;
  const CommentProperties before = CommentProperties::Of(comment.annot);
  CommentDialog dialog(comment.annot, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const CommentProperties after = dialog.Get();
  const DKName subtype = dkDictGetName(comment.annot, DKN.Subtype);
  // Pressing OK without a change makes no step for Undo, yet counts as done, so the look of this
  // comment still becomes that of new ones.
  const bool done = after == before || Edit("Edit Comment", comment,
                                            [&](DKPage* page) { return after.Apply(before, page, comment.annot); });
  if (done) rememberStyle(subtype, after);
}

void CAnnotMaster::ChooseColour(const Comment& comment) {
  if (!pageOf(comment)) return;
  CColourPicker picker(makeColourValue(dkAnnotItemGetStrokeColour(comment.annot).value_or(DKRGB())), &frame_);
  if (picker.DoModal() != QDialog::Accepted) return;
  const DKRGB colour = toDKRGB(picker.value);
  // Only the colour is remembered, and only if the edit went through; the other properties of the
  // style stay.
  if (Edit("Colour", comment, [&](DKPage* page) { return dkAnnotItemSetStrokeColour(page, comment.annot, colour); }))
    GetStyle(dkDictGetName(comment.annot, DKN.Subtype)).colour = colour;
}

void CAnnotMaster::rememberStyle(DKName subtype, const CommentProperties& chosen) {
  Style& style = GetStyle(subtype);
  if (chosen.colour) style.colour = *chosen.colour;
  // Taken over even when empty, so that choosing no filling is remembered too, while a missing
  // colour above keeps the old one.
  style.interior = chosen.interior;
  if (subtype == DKN.Text) {
    if (!chosen.name.empty()) noteIcon = chosen.name;
  } else if (subtype == DKN.Stamp) {
    stamp = chosen.name;
  } else if (isHighlight(subtype)) {
    highlightOpacity = chosen.opacity;
    const auto store = [](const char* key, double value) {
      // Rounds instead of cutting off: 0.29 times 100 comes out slightly below 29 and would be
      // stored as 28.
      profile().setValue(QStringLiteral("Highlight/") + key, static_cast<int>(std::lround(value * 100)));
    };
    store("highlightR", static_cast<double>(style.colour.r));
    store("highlightG", static_cast<double>(style.colour.g));
    store("highlightB", static_cast<double>(style.colour.b));
    store("highlightOpacity", chosen.opacity);
  } else if (subtype != DKN.FreeText) {
    // The line width is kept only from kinds drawn with lines, so that properties of other kinds
    // don't overwrite it.
    if (isDrawnWithLines(subtype)) lineWidth = chosen.lineWidth;
    opacity = chosen.opacity;
  }
}

bool CAnnotMaster::KnowsUserName() {
  // The dialog opens only when no name is stored, and cancelling it gives false.
  return !profile().value("GeneralInfo/UserName").toString().isEmpty() ||
         CUserNameDlg(GetMainFrame()).DoModal() == QDialog::Accepted;
}
