/*
 * Turns clicks, drags and keys into a caret, marked text, a new text box or a followed link.
 * OnMouse offers each event to the comments first, then to the frames, and what is left goes
 * through press, dragTo and release. Two kinds of marking take turns: editor_ has the caret and
 * what is marked in text that flows on, selection_ has what goes beyond that. GetCommands, Paint
 * and OnKey decide by the same state whether a selected note, the editor or this tool is meant.
 * AddText puts the tool into the frame, together with the commands that work on its editor.
 */
#include "editor/text/texttool.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>

#include "commandnames.h"
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/basics/unreadable.h"
#include "corvan2/page/markedtext.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/text/charpalette.h"
#include "editor/text/formatcommands.h"
#include "editor/text/linktexttool.h"
#include "editor/text/ordertool.h"
#include "editor/text/pagenumbers.h"
#include "editor/text/paracommands.h"
#include "editor/text/problemreport.h"
#include "editor/text/spelling.h"
#include "editor/text/textclipboard.h"
#include "editor/text/textfitting.h"
#include "editor/text/textobjects.h"
#include "editor/text/textplus.h"
#include "editor/text/texttag.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"

namespace {

QString withHelp(const char* fault, int command, const char* help) {
  return CommandRouter::IsBuilt(command) ? translated(fault) + u' ' + translated(help) : translated(fault);
}

// Who clicks on letters wants to change them, and not to write over them.
QString whyNotText(DKPage* page, QPointF shown) {
  DKMatrix toPage;
  // The click is given on the page as it is shown, but letters are looked for in the page's own
  // coordinates. A matrix without an inverse gives no reason at all.
  if (!calcInverseMatrix(toPage, dkPageGetMatrix(page))) return {};
  switch (vnkPageFindUnreadable(page, dkPointTransform({shown.x(), shown.y()}, toPage))) {
    case VNKUnreadable::Picture:
      return withHelp("This is a picture of text.", Cmd::RecogniseText, "Recognise Text makes it text.");
    case VNKUnreadable::Letters:
      return withHelp("Other programs can't read these letters.", Cmd::RemapFonts, "Remap Fonts helps.");
    default:
      return {};
  }
}

// Notes stand on their page as icons: a click there means them, and not the text below.
bool isOnNote(const CTalvekSevoView& view, QPoint client) {
  Point point;
  const DKPage* page = CBusyScope::busy() ? nullptr : view.GetDKPage(view.PointToPageSpace(client, point));
  // Counts down, because later annotations lie on top. The first one hit decides: a highlight over
  // a note makes the answer false, while popups are passed over.
  for (int i = page ? dkPageGetAnnotCount(page) : 0; i-- > 0;) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    const DKName kind = annot ? dkDictGetName(annot, DKN.Subtype) : nullptr;
    if (kind && kind != DKN.Popup && dkAnnotIsAt(page, annot, point, view.GetZoomScale()))
      return kind == DKN.Text || kind->view() == "FileAttachment";
  }
  return false;
}

// A scan is all of its page, and is meant by nobody who clicks there.
bool isOnPicture(const CTalvekSevoView& view, QPoint client) {
  Point point;
  DKPage* page = CBusyScope::busy() ? nullptr : view.GetDKPage(view.PointToPageSpace(client, point));
  const DKVisual* hit = page ? dkPageFindObjectAt(page, point, view.column().zoom()) : nullptr;
  // The picture must cover less than half of the page. On a page of 600 by 800, one of 500 by 400
  // counts (400000 < 480000), and one of 600 by 400 doesn't.
  return hit && hit->kind == DKVisualKind::Image && 2 * rectArea(hit->bbox) < rectArea(page->cropBox);
}

bool mayCopy(CMainFrame& frame) {
  return frame.GetActiveDocument().CheckPermission(DK_PERM_COPY);
}

}  // namespace

TextTool::TextTool(CMainFrame& frame)
    : frame_(frame), editor_(frame), frames_(frame, editor_), selection_(frame.GetSevoView()) {
  using Me = TextTool;
  // These work on selection_ alone. While the editor is open, GetCommands sends commands to it
  // instead.
  Command(Cmd::Copy, &Me::OnCopy, &Me::OnUpdateSelected);
  Command(Cmd::Cut, &Me::OnCut, &Me::OnUpdateDelete);
  Command(Cmd::DeleteSelection, &Me::OnDelete, &Me::OnUpdateDelete);
  Command(Cmd::SelectAll, &Me::OnSelectAll, frame_.WhenOpen());
  Command(Cmd::SelectNone, &Me::OnSelectNone, &Me::OnUpdateSelected);
  for (const int id : {Cmd::ObjectColours, Cmd::ColourOfObjects}) Command(id, &Me::OnColour, &Me::OnUpdateDelete);
  editor_.selectPage = [this] { OnSelectAll(); };
  editor_.editTag = [this] { EditTextTag(frame_, editor_); };
  // A save and Undo leave the caret where it is; whoever selects objects is asked where nothing is typed.
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  // The function that was there before is kept in `others` and still asked when there is no caret,
  // so the order in which tools are added forms a chain.
  document.getSelection = [this, others = document.getSelection] {
    const TextEditor::Mark& mark = editor_.GetMark();
    if (editor_.IsOpen()) return DocSelection{mark.page, {}, true, mark.at, mark.length, mark.paragraph};
    return others ? others() : DocSelection();
  };
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    const CTalvekSevoView& view = frame_.GetSevoView();
    if (!selection.typing && others) others(selection);
    // The caret is put back only if this is still the tool in use; in another tool it would open
    // the editor unseen.
    if (selection.typing && view.GetTool(view.GetToolMode()) == this)
      editor_.SetMarkSoon({selection.page, selection.caret, selection.marked, selection.paragraph});
  };
  QObject::connect(&document, &CTalvekSevoDoc::Edited, &frame, [this](const DocChange& change) {
    if (change.Has(DocChange::Look | DocChange::Text | DocChange::PageList)) selection_.Renew();
  });
  QObject::connect(&GetWishes(), &Wishes::EditTextAt, &frame, [this](QPoint client) {
    // The mode comes first: changing tools makes the old one leave, and the click must find this
    // one in use.
    frame_.GetSevoView().SetToolMode(CTalvekSevoView::TextTool);
    edit(client);
  });
  QObject::connect(&frame, &CMainFrame::AskSelection, &frame, [this](OEMSelection& selection) {
    if (GetEdited()) selection = OEM_TYPING;
  });
}

void TextTool::Leave() {
  // Asked before Close(), while the editor still knows that its text is new and on which page.
  // drawn_ keeps the box from the last drag.
  if (editor_.IsNew() && drew_ && offerBox) offerBox(editor_.GetPage(), drawn_);
  editor_.Close();
  selection_.Clear();
  leaveNote();
  marking_ = false;
}

bool TextTool::EndPendingEdit() {
  editor_.EndTyping();
  return true;
}

void TextTool::Paint(QPainter& painter, int page) {
  if (drawnPage_ == page) {
    const Rect box{drawn_.bottom(), drawn_.left(), drawn_.top(), drawn_.right()};
    painter.setPen(QPen(frame_.GetSevoView().palette().highlight().color(), 1, Qt::DashLine));
    painter.drawPolygon(CSevoSelectRect::ToClient(frame_.GetSevoView(), page, quadFromRect(box)));
  }
  // A marking across frames is painted alone, without frames, caret or note.
  if (!selection_.IsEmpty()) return selection_.Paint(painter, page);
  frames_.Paint(painter, page);
  editor_.Paint(painter, page);
  if (ViewTool* note = selectedNote()) note->Paint(painter, page);
}

// ---- The mouse

// The text is left for a note that `select` has the comments select.
bool TextTool::selectNote(const std::function<void(ViewTool& comments)>& select) {
  ViewTool* comments = frame_.GetSevoView().GetTool(kNoteTool);
  if (!comments) return false;
  // The text is closed before `select` runs, and stays closed even if no note gets selected.
  editor_.Close();
  selection_.Clear();
  select(*comments);
  // A comments tool without commands has nothing selected, so the result tells whether the click
  // really got a note.
  onNote_ = comments->GetCommands() != nullptr;
  return onNote_;
}

// Who has its keys and commands; nullptr while none is selected.
ViewTool* TextTool::selectedNote() const {
  // onNote_ may still be set when text has been entered or marked by another way; then the text
  // goes first.
  ViewTool* comments =
      onNote_ && !editor_.IsOpen() && selection_.IsEmpty() ? frame_.GetSevoView().GetTool(kNoteTool) : nullptr;
  return comments && comments->GetCommands() ? comments : nullptr;
}

void TextTool::leaveNote() {
  // The flag is cleared before the call, so Leave() is called once for each selected note. The
  // tool exists here, as selectNote sets the flag only after finding it.
  if (std::exchange(onNote_, false)) frame_.GetSevoView().GetTool(kNoteTool)->Leave();
}

// A click on a note selects it, and a double click on any comment opens it, as with the hand.
bool TextTool::givesComments(QMouseEvent& event) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  ViewTool* comments = view.GetTool(kNoteTool);
  const bool left = event.button() == Qt::LeftButton && !frames_.IsHeld();
  if (event.type() == QEvent::MouseButtonDblClick && left) {
    given_ = comments && comments->OnMouse(event);
  } else if (event.type() == QEvent::MouseButtonPress && left) {
    // With a modifier key the press is left to the text, for Shift extends and Ctrl follows links.
    // given_ can't become true without a comments tool, so the later moves may use the pointer.
    given_ = !event.modifiers() && isOnNote(view, event.position().toPoint()) &&
             selectNote([&](ViewTool& tool) { tool.OnMouse(event); });
    if (!given_) leaveNote();
  } else if (given_) {
    comments->OnMouse(event);
  }
  // The release itself still goes to the comments, and with it their hold on the mouse ends.
  return event.type() == QEvent::MouseButtonRelease ? std::exchange(given_, false) : given_;
}

bool TextTool::OnMouse(QMouseEvent& event) {
  if (givesComments(event)) return true;
  const QPoint place = event.position().toPoint();
  if (frames_.IsHeld()) {
    if (event.type() == QEvent::MouseMove) return frames_.DragTo(place, event.modifiers()), true;
    // An edge that was only clicked stands for the text beside it.
    if (event.type() != QEvent::MouseButtonRelease || frames_.Release()) return true;
    // The release is used as a press too: press() sets marking_, and the same event then runs into
    // release() below. Together that makes a whole click.
    press(event);
  } else if (event.type() == QEvent::MouseButtonPress && event.button() == Qt::LeftButton && !event.modifiers() &&
             frames_.Press(place)) {
    return true;
  }
  if (event.type() == QEvent::MouseMove) {
    // Moves count only between press and release; others are left to whoever wants them.
    if (marking_) dragTo(place);
    return marking_;
  }
  if (event.button() != Qt::LeftButton) return false;
  if (event.type() == QEvent::MouseButtonRelease) {
    // The link is looked up again where the button is let go, so moving off it before that follows
    // nothing.
    if (std::exchange(following_, false)) frame_.GetSevoView().FollowLink(linkAt(place));
    if (std::exchange(marking_, false)) release(place);
  } else {
    // A press either follows a link or marks text. Ctrl beside a link is treated as an ordinary
    // press.
    following_ = event.modifiers() & Qt::ControlModifier && linkAt(place).kind != DKLink::None;
    if (!following_) press(event);
  }
  return true;
}

void TextTool::press(const QMouseEvent& event) {
  const QPoint place = event.position().toPoint(), document = frame_.GetSevoView().ClientToDoc(place);
  // Compared in the document, so a scroll between two clicks counts as a distance. pressed_ is
  // still the place of the previous press here.
  const bool near = (document - pressed_).manhattanLength() < QApplication::startDragDistance();
  const bool third = near && doubled_.isValid() && doubled_.elapsed() < QApplication::doubleClickInterval();
  // Used up by this press, so a fourth click can't pass for a third. A click sets the caret, the
  // double click takes the word, and a near press soon after it takes the paragraph.
  doubled_.invalidate();
  TextEditor::Unit unit = third ? TextEditor::Paragraph : TextEditor::Character;
  if (event.type() == QEvent::MouseButtonDblClick) {
    unit = TextEditor::Word;
    doubled_.start();
  }
  const bool extend = event.modifiers() & Qt::ShiftModifier;
  marking_ = true;
  dragged_ = false;
  // pressed_ keeps the old place, as the marking still starts there.
  if (extend && !selection_.IsEmpty()) return selection_.ExtendTo(place);
  pressed_ = document;
  selection_.Clear();
  // An empty cell isn't the end of the text in the next one, however near that is, nor is a locked field.
  const bool isApart = emptyCellAt(place) || !whyLocked(place).isEmpty();
  // With Shift the editor is tried even over an empty cell or a locked field, since the click then
  // extends what is marked. Where it finds no text, it is closed and an empty marking starts at
  // the click.
  if ((extend || !isApart) && editor_.Click(place, unit, extend)) return;
  editor_.Close();
  selection_.Begin(place);
}

// What is marked beyond the text that flows on from the click is marked for copying.
void TextTool::dragTo(QPoint client) {
  constexpr int kLetter = 4;  // pixels; a narrow one can be marked, too
  const CTalvekSevoView& view = frame_.GetSevoView();
  const int least = editor_.IsOpen() ? kLetter : QApplication::startDragDistance();
  // Once far enough, it stays a drag, even when the pointer comes back to where it began.
  dragged_ |= (view.ClientToDoc(client) - pressed_).manhattanLength() >= least;
  if (!dragged_) return;
  // The editor is tried on every move. When the pointer returns to its text, the wider marking is
  // dropped and the editor's own counts again.
  if (editor_.IsOpen() && editor_.DragTo(client, !selection_.IsEmpty())) {
    if (!selection_.IsEmpty()) selection_.Clear();
    return;
  }
  if (drawBox(client)) return;
  // Turned back into pixels only now, because the view may have scrolled since the press.
  if (selection_.IsEmpty()) selection_.Begin(view.DocToClient(pressed_));
  selection_.ExtendTo(client);
}

// From an empty place, for as long as no text comes into the box.
bool TextTool::drawBox(QPoint client) {
  constexpr double kLeast = 10;  // points
  CTalvekSevoView& view = frame_.GetSevoView();
  // Decided afresh with each move: a box that shrinks or comes to include text is no longer one,
  // and release() then sees -1.
  drawnPage_ = -1;
  if (editor_.IsOpen() || !frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)) return false;
  const int page = view.RectToPage(QRect(pressed_, view.ClientToDoc(client)).normalized(), drawn_);
  // Both sides must reach 10 points, so a flat drag of 200 by 9 makes no box and goes on as a
  // marking.
  if (page < 0 || drawn_.width() < kLeast || drawn_.height() < kLeast || selection_.HasTextIn(page, drawn_))
    return false;
  drawnPage_ = page;
  selection_.Clear();
  view.viewport()->update();
  return true;
}

std::optional<VNKEmptyCell> TextTool::emptyCellAt(QPoint client) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  DKPage* page = view.GetDKPage(view.PointToPageSpace(client, point));
  if (!page) return {};
  // Cells that the editor made itself are asked for first, then those that are found on the page.
  const std::optional<VNKEmptyCell> made = editor_.FindNewCell(page, point);
  return made ? made : vnkPageFindEmptyCell(page, point);
}

// Of a field that can't be filled in, unless it lies over a text of the page.
QString TextTool::whyLocked(QPoint client) {
  CTalvekSevoView& view = frame_.GetSevoView();
  const QString why = view.GetItems().GetObjection(client);
  QPointF point;
  // Without an objection no page is looked for, and the answer stays empty.
  const int page = why.isEmpty() ? -1 : view.PointToPage(client, point);
  return page < 0 || selection_.HasTextIn(page, QRectF(point, QSizeF(1, 1))) ? QString() : why;
}

void TextTool::beginText(QPoint client) {
  CTalvekSevoView& view = frame_.GetSevoView();
  QPointF point;
  const int index = view.PointToPage(client, point);
  DKPage* page = view.GetDKPage(index);
  // The line gets the size that new text has; an empty one means that there is no place for text
  // here.
  const QRectF line = page ? selection_.FindLineAt(index, point, TextEditor::GetNewSize()) : QRectF();
  if (line.isEmpty()) return;
  // The first reason that isn't empty is shown, so a locked field goes before unreadable letters.
  for (const QString& why : {whyLocked(client), whyNotText(page, point)})
    if (!why.isEmpty()) return view.RefuseLetters(why);
  // A cell goes before the free line, so the text is set within its borders.
  if (const std::optional<VNKEmptyCell> cell = emptyCellAt(client)) return editor_.BeginIn(index, *cell);
  editor_.Begin(index, line);
}

// Who began beside a text has marked it all the same, and types into it.
bool TextTool::enterMarked() {
  if (editor_.IsOpen() || selection_.IsEmpty() || !frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY))
    return false;
  const std::vector<DKTLSelection> marked = FindMarkedTexts(selection_.GetPlaces());
  // Only one text can take the caret. With several, the marking stays for copying and deleting.
  if (marked.size() != 1) return false;
  selection_.Clear();
  editor_.Enter(marked.front());
  return true;
}

void TextTool::release(QPoint client) {
  // What stays marked needs the editor closed, or GetCommands would still give Copy and Delete to
  // it.
  if (!enterMarked() && !selection_.IsEmpty()) editor_.Close();
  // Set anew at each release, so that Leave() offers a box only if the caret stands in one that
  // was just drawn.
  drew_ = drawnPage_ >= 0;
  if (drew_) return editor_.Begin(std::exchange(drawnPage_, -1), drawn_);
  // Only a plain click on an empty place begins new text; a drag that marked nothing leaves the
  // page as it is.
  if (selection_.IsEmpty() && !editor_.IsOpen() && !dragged_) {
    beginText(client);
    return;
  }
  const bool marked = !selection_.IsEmpty() || editor_.HasSelection();
  // Some systems have a second clipboard for whatever is marked, pasted with the middle button. It
  // is filled without any command, so the permission to copy is asked for here.
  if (!marked || !QApplication::clipboard()->supportsSelection() || !mayCopy(frame_)) return;
  const QString text =
      selection_.IsEmpty() ? editor_.GetSelectedText() : QString::fromStdU16String(selection_.GetText());
  QApplication::clipboard()->setText(text, QClipboard::Selection);
}

void TextTool::edit(QPoint client) {
  editor_.Click(client, TextEditor::Character, false);
}

MarkedText TextTool::GetMarkedText() {
  // The wider marking goes before that of the editor, as in Paint().
  if (!selection_.IsEmpty()) return {QString::fromStdU16String(selection_.GetText()), selection_.GetPlaces()};
  if (!editor_.HasSelection()) return {};
  return {editor_.GetSelectedText(), editor_.GetMarked()};
}

// ---- Links

const char* TextTool::GetHint(int) const {
  return "Click a text to type in it, drag to mark text, Ctrl+click a link to follow it";
}

DKLink TextTool::linkAt(QPoint client) const {
  return frame_.GetSevoView().GetItems().GetLink(client);
}

QCursor TextTool::GetCursor(QPoint client, Qt::KeyboardModifiers keys) const {
  const ViewTool* comments = frame_.GetSevoView().GetTool(kNoteTool);
  // While a press belongs to the comments they choose the cursor, even when the pointer has left
  // the note.
  if (comments && (given_ || isOnNote(frame_.GetSevoView(), client))) return comments->GetCursor(client, keys);
  const bool follows = keys & Qt::ControlModifier && linkAt(client).kind != DKLink::None;
  // A link under Ctrl goes before the edge of a frame, as OnMouse leaves presses with a modifier
  // key to the link.
  if (const std::optional<QCursor> cursor = frames_.GetCursor(client); cursor && !follows) return *cursor;
  return follows ? Qt::PointingHandCursor : Qt::IBeamCursor;
}

QString TextTool::GetTip(QPoint client) const {
  const DKLink link = linkAt(client);
  if (link.kind == DKLink::None) return {};
  // Tips can show rich text, so signs such as < in an address or page name are escaped to appear
  // as they are.
  if (link.kind != DKLink::Place)
    return translated("Ctrl+click: %1").arg(QString::fromStdString(link.target).toHtmlEscaped());
  return translated("Ctrl+click: page %1").arg(GetPageName(GetActiveDKDoc(), link.dest.page).toHtmlEscaped());
}

// ---- Keys and commands

CCmdTarget* TextTool::GetCommands() {
  // A note first, then the editor, then this tool for what is marked beyond it.
  if (ViewTool* note = selectedNote()) return note->GetCommands();
  return editor_.IsOpen() ? static_cast<CCmdTarget*>(&editor_) : this;
}

QRect TextTool::GetSubject() const {
  if (const ViewTool* note = selectedNote()) return note->GetSubject();
  return editor_.IsOpen() ? editor_.GetSubject() : QRect();
}

const char* TextTool::GetMenuOfSelected(int tool, QPoint middle) {
  ViewTool* note = selectedNote();
  return note ? note->GetMenuOfSelected(tool, middle) : "text";
}

const char* TextTool::GetContextMenu(int tool, QPoint client) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const char* menu = nullptr;
  // The comments select the note and give their menu in one call. Its result is used only if a
  // note is really selected afterwards.
  if (isOnNote(view, client) && selectNote([&](ViewTool& comments) { menu = comments.GetContextMenu(tool, client); }))
    return menu;
  leaveNote();
  const MarkedText marked = GetMarkedText();
  const bool onMarked = std::any_of(marked.places.begin(), marked.places.end(), [&](const auto& each) {
    // The quads are in the page's own coordinates. They are turned as the page is shown first,
    // then brought to pixels to be compared with the click.
    const DKMatrix shown = dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), each.first));
    return std::any_of(each.second.begin(), each.second.end(), [&](const Quad& quad) {
      const Rect box = dkRectTransform(rectFromQuad(quad), shown);
      return view.PageRectToClient(each.first, {box.left, box.bottom, box.width(), box.height()}).contains(client);
    });
  });
  // Asked in this order because Run() changes the tool: marked text over a picture keeps the text
  // menu, and if the command can't run, the click goes on as one on text.
  if (!onMarked && isOnPicture(view, client) && CommandRouter::get().Run(Cmd::ObjectTool))
    return view.GetTool(CTalvekSevoView::ObjectTool)->GetContextMenu(CTalvekSevoView::ObjectTool, client);
  // A click on marked text leaves it marked, so the menu works on it. Elsewhere the caret moves,
  // and the old marking goes only if it found text.
  if (!onMarked && editor_.Click(client, TextEditor::Character, false)) selection_.Clear();
  return "text";
}

bool TextTool::OnKey(QKeyEvent& event) {
  if (ViewTool* note = selectedNote()) return note->OnKey(event);
  if (editor_.OnKey(event)) return true;
  if (selection_.IsEmpty()) return false;
  // Reached only when the editor has no use for the key, so both keys delete the marking as a
  // whole.
  if (event.key() == Qt::Key_Delete || event.key() == Qt::Key_Backspace) return OnDelete(), true;
  if (event.key() != Qt::Key_Escape) return false;
  selection_.Clear();
  return true;
}

void TextTool::OnUpdateSelected(CCmdUI& ui) {
  ui.Enable(!selection_.IsEmpty());
}

void TextTool::OnCopy() {
  if (MayCopyContent()) TextClipboard::Copy(selection_.GetCopy(), selection_.GetPlaced());
}

void TextTool::OnUpdateDelete(CCmdUI& ui) {
  ui.Enable(!selection_.IsEmpty() && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void TextTool::OnCut() {
  // Without the permission to copy nothing is deleted either, or the text would be lost.
  if (!MayCopyContent()) return;
  TextClipboard::Copy(selection_.GetCopy(), selection_.GetPlaced());
  OnDelete();
}

// From the last page on: what follows comes back to those before it.
void TextTool::OnDelete() {
  const std::map<int, DKTextRange> ranges = selection_.GetRanges();
  // Nothing marked makes no undo step.
  if (ranges.empty()) return;
  const auto remove = [&ranges] {
    for (auto each = ranges.rbegin(); each != ranges.rend(); ++each) {
      DKPage* page = dkDocGetPage(GetActiveDKDoc(), each->first);
      VNKMarkedText marked{vnkPageGetMarkedText(page), each->second};
      if (ranges.size() == 1) marked = vnkPageMark(page, std::move(marked.text), marked.range);
      // The first error ends the loop and is handed to Edit(); 0 means that each page went well.
      if (const int error = vnkPageDeleteText(page, marked.text, marked.range)) return error;
    }
    return 0;
  };
  // The permission is named here as well, since the Delete key comes without OnUpdateDelete.
  frame_.GetActiveDocument().Edit("Delete", DK_PERM_MODIFY, {DocChange::Look | DocChange::Text}, remove,
                                  "The text could not be changed.");
}

void TextTool::OnColour() {
  editor_.chooseColour();
}

void TextTool::OnSelectAll() {
  // The editor calls this too, by selectPage. It has to be closed, or it would keep the commands
  // from the marked page.
  editor_.Close();
  selection_.SelectPage(frame_.GetSevoView().GetCurrentPage());
}

void TextTool::OnSelectNone() {
  selection_.Clear();
}

void AddText(CMainFrame& frame) {
  TextTool& tool = frame.AddTool({{Cmd::TextEditTool, CTalvekSevoView::TextTool}}, std::make_unique<TextTool>(frame));
  TextPlusTool& plus =
      frame.AddTool({{Cmd::TextPlusTool, CTalvekSevoView::TextPlusTool}}, std::make_unique<TextPlusTool>(frame));
  // Paragraph and format commands serve the editors of both tools; the commands after them get
  // this tool's editor alone.
  const TextEditors editors(tool.GetEditor(), plus.GetEditor());
  frame.AddCommands(std::make_unique<ParaCommands>(frame, editors));
  frame.AddCommands(std::make_unique<FormatCommands>(frame, editors));
  frame.AddCommands(std::make_unique<FittingCommands>(frame, tool.GetEditor()));
  frame.AddCommands(std::make_unique<PageNumberCommands>(frame, tool.GetEditor()));
  frame.AddCommands(std::make_unique<CFlightCheckResults>(frame, tool.GetEditor()));
  frame.AddCommands(std::make_unique<SpellingCommands>(frame, tool.GetEditor()));
  frame.AddCommands(std::make_unique<InsertCharDialog>(frame, tool.GetEditor()));
  frame.AddCommandTarget(&tool.GetFrames());
  auto order = std::make_unique<OrderTool>(frame);
  // The view gets the plain pointer before the next line moves the ownership to the frame;
  // afterwards `order` would be empty.
  frame.GetSevoView().AddTool(OrderTool::kNumber, order.get());
  frame.AddCommands(std::move(order));
  LinkTextTool& links =
      frame.AddTool({{Cmd::LinkText, CTalvekSevoView::LinkTextTool}}, std::make_unique<LinkTextTool>(frame));
  // Set last, as it needs the link tool. The reference stays good as long as the frame keeps that
  // tool.
  tool.offerBox = [&links](int page, const QRectF& box) { links.OfferBox(page, box); };
}
