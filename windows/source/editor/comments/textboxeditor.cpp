/*
 * Lets the user type into a text box on the page, through a widget laid over it. open() sets
 * comment_, and while that is set the box counts as open. takeText() then writes what was typed
 * into the document, and showText() reads it back, so the input shows what the document has.
 * leave() ends the visit and clears away a box that was emptied, while close() only lets go of it.
 * loading_ keeps the editor from answering the changes it makes itself, and keepPlace() and
 * returnToPlace() carry a visit over a reload of the document.
 */
#include "editor/comments/textboxeditor.h"

#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotstyle.h"
#include "editor/comments/commentdialogs.h"
#include "platform/resource.h"
#include "sevo/document/docidle.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/pagetextinput.h"
#include "sevo/view/view.h"

namespace {

constexpr char kAdd[] = "Add Text Box", kEdit[] = "Edit Text Box";

}  // namespace

class TextBoxEditor::Input : public PageTextInput {
 public:
  explicit Input(TextBoxEditor& editor) : PageTextInput(editor), editor_(editor) {}

 protected:
  QPointF toParent(Point point) const override { return editor_.toLocal(point); }
  bool takesLines() const override { return true; }
  // Escape and Tab end the visit and are used up here. Other keys go on to MoveByKey().
  bool onKey(QKeyEvent& event) override {
    if (event.key() != Qt::Key_Escape && event.key() != Qt::Key_Tab) return MoveByKey(event);
    editor_.leave(Now);
    return true;
  }
  // A menu or another window takes the keyboard only for a while.
  void onFocusOut(QFocusEvent* event) override {
    // A click elsewhere leaves at once, and other losses of the focus clean up later. When close()
    // itself moves the focus away, comment_ is empty already, so the leave() that follows from
    // here does nothing.
    const Qt::FocusReason reason = event->reason();
    if (reason != Qt::PopupFocusReason && reason != Qt::MenuBarFocusReason && reason != Qt::ActiveWindowFocusReason)
      editor_.leave(reason == Qt::MouseFocusReason ? Now : Later);
  }

 private:
  TextBoxEditor& editor_;
};

// Text boxes answer the tools that edit what pages say, and hear when nothing is to be edited any longer.
class TextBoxEditor::Boxes : public PageItemKind {
 public:
  explicit Boxes(TextBoxEditor& editor) : editor_(editor) {}
  bool Hit(const PageItem& item) const override {
    return IsTextBox({item.index, item.annot}) && dkAnnotIsAt(item.page, item.annot, item.point, item.zoom);
  }
  // With the object tool a text box is not one to type into.
  bool IsFilledIn(const PageItem& item) const override {
    return IsTextBox({item.index, item.annot}) && editor_.master_.MayChange() &&
           editor_.frame_.GetSevoView().GetToolMode() != CTalvekSevoView::ObjectTool;
  }
  void Leave() override { editor_.leave(Later); }

 private:
  TextBoxEditor& editor_;
};

TextBoxEditor::TextBoxEditor(CMainFrame& frame, CAnnotMaster& master)
    : QWidget(frame.GetSevoView().viewport()), frame_(frame), master_(master), input_(new Input(*this)) {
  hide();
  setObjectName("textBox");
  // Whoever gives the focus to this widget gives it to the input, as open() does with setFocus().
  setFocusProxy(input_);
  setCursor(Qt::IBeamCursor);
  input_->setAccessibleName(translated("Text box"));
  connect(input_, &QPlainTextEdit::textChanged, this, &TextBoxEditor::takeText);
  connect(&master, &CAnnotMaster::OpenNote, this, &TextBoxEditor::open);
  CTalvekSevoView& view = frame.GetSevoView();
  view.GetItems().Add(std::make_unique<Boxes>(*this));
  connect(&view, &CTalvekSevoView::PositionChanged, this, &TextBoxEditor::place);
  connect(&view, &CTalvekSevoView::ToolChanged, this, [this] { leave(Later); });
  for (const QScrollBar* bar : {view.horizontalScrollBar(), view.verticalScrollBar()})
    connect(bar, &QScrollBar::valueChanged, this, &TextBoxEditor::place);
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::Edited, this, &TextBoxEditor::onEdited);
  connect(&document, &CTalvekSevoDoc::ContentGoing, this, &TextBoxEditor::keepPlace);
  // Only a reload of the same document brings the box back. After another kind of load there is
  // nothing to return to.
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how != CTalvekSevoDoc::Load::Again) returns_ = false;
  });
  // There is room for one function only, so the one set before is wrapped and still called. It
  // goes first, because returnToPlace() asks the master what is selected.
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    if (others) others(selection);
    returnToPlace();
  };
}

// ---- Coming and going

// By value: what is selected changes on the way.
void TextBoxEditor::open(Comment comment) {
  if (!IsTextBox(comment) || comment == comment_ || !master_.MayChange()) return;
  CTalvekSevoView& view = frame_.GetSevoView();
  const ViewTool* tool = view.GetTool(view.GetToolMode());
  if (tool && tool->FillsFields()) view.LeaveEditingState();  // the page's text has no caret then
  // Has to come before the fields below are set anew, for leave() still reads those of the former
  // box. It copies what it needs for later.
  leave(Later);
  comment_ = comment;
  // A box that was just added counts as changed before anything is typed. So it goes when it is
  // left empty, and its typing is named like the step that added it.
  changed_ = master_.IsLastEdit(kAdd, comment);
  step_ = changed_ ? kAdd : kEdit;
  master_.Select(comment);
  showText();
  // Taken from the input and not from the annotation, so that it has the same line ends as what
  // takeText() stores.
  before_ = StoreLines(input_->GetText());
  input_->moveCursor(QTextCursor::End);
  show();
  setFocus();
}

void TextBoxEditor::close() {
  // First of all, since moving the focus calls leave() again, which must find no box.
  comment_ = {};
  if (input_->hasFocus()) frame_.GetSevoView().setFocus();
  hide();
}

// A box that was emptied gets its text back, and one that never had any goes. That happens at once only where nobody is
// in the middle of something, for the document is loaded anew then. What begins with a press of the mouse has to find
// it done.
void TextBoxEditor::leave(When when) {
  // A copy, because close() empties comment_.
  const Comment left = comment_;
  if (!left) return;
  const bool isLast = master_.IsLastEdit(step_, left);
  close();
  master_.EndRun();
  if (!changed_ || !dkAnnotGetContents(left.annot).empty()) return;
  // All is captured by value, since another box may be open when this runs. If the last step is
  // this visit's, dropping it takes away a new box or brings the old text back. Otherwise a box
  // that began empty is deleted, and one that began with "abc" gets "abc" again by a further edit.
  const auto forget = [this, left, isLast, before = before_] {
    if (isLast)
      frame_.GetActiveDocument().ForgetUndoStep();
    else if (before.empty())
      master_.Delete({left});
    else
      master_.Edit(kEdit, left, [&](DKPage* page) { return dkAnnotItemSetContents(page, left.annot, before); });
  };
  when == Now ? forget() : RunUnlessChanged(this, forget);
}

// ---- The text

void TextBoxEditor::showText() {
  // setPlainText() sends textChanged, which takeText() must not take for typing.
  loading_ = true;
  const DKPage* page = frame_.GetSevoView().GetDKPage(comment_.page);
  const QString text = ShowLines(dkAnnotItemGetShownText(page, comment_.annot));
  // Setting the text puts the caret at the start, so it is set only when it differs, and the
  // selection is put back after it.
  if (text != input_->GetText()) {
    const std::pair<int, int> marked = input_->GetMarked();
    input_->setPlainText(text);
    input_->SetMarked(marked);
  }
  loading_ = false;
  // As the input counts: line ends in files can be two signs.
  input_->SetPlaces(
      dkAnnotGetCaretPlaces(comment_.annot, text.toStdU16String(), dkAnnotItemGetTextStyle(page, comment_.annot)));
  place();
}

void TextBoxEditor::takeText() {
  if (loading_ || !comment_) return;
  // The edit makes the document send Edited, and onEdited() must not read the text back before the
  // edit is done.
  loading_ = true;
  const istr text = StoreLines(input_->GetText());
  changed_ |= master_.Edit(
      step_, comment_, [&](DKPage* page) { return dkAnnotItemSetContents(page, comment_.annot, text); },
      CAnnotMaster::Typed);
  loading_ = false;
  // The box may have been closed while the edit was made.
  if (!comment_) return;
  showText();  // the old one where it was refused
  showCaret();
}

void TextBoxEditor::showCaret() {
  CTalvekSevoView& view = frame_.GetSevoView();
  const QRect caret = input_->GetCaretRect().toAlignedRect().translated(pos());
  // From pixels of the viewport to the document, and from there to the page. The corners can
  // change sides on the way, hence normalized().
  const auto toPage = [&](QPoint client) { return view.column().ToPage(comment_.page, view.ClientToDoc(client)); };
  view.EnsureRectVisible(comment_.page, QRectF(toPage(caret.topLeft()), toPage(caret.bottomRight())).normalized());
}

// Somebody else has changed the box, or taken it away.
void TextBoxEditor::onEdited() {
  if (loading_ || !comment_) return;
  const DKPage* page = frame_.GetSevoView().GetDKPage(comment_.page);
  // close() and not leave(): where the box is gone, there is nothing to delete or to fill again.
  page&& dkPageFindAnnot(page, comment_.annot) >= 0 ? showText() : close();
}

// ---- The document is saved, or a step is undone

void TextBoxEditor::keepPlace() {
  // The selection is read before close(). changed_ and before_ outlast close(), and
  // returnToPlace() needs them.
  returns_ = bool(comment_);
  marked_ = input_->GetMarked();
  if (comment_) close();
}

void TextBoxEditor::returnToPlace() {
  // The flag is used up by the first selection after the reload, whether or not it is a text box.
  if (!std::exchange(returns_, false) || !IsTextBox(master_.GetSelected())) return;
  // open() sets both anew, but the visit goes on: a box that held "abc" when it was first opened
  // and is emptied after a save still gets "abc" back.
  const bool changed = changed_;
  const istr before = before_;
  open(master_.GetSelected());
  changed_ |= changed;
  before_ = before;
  input_->SetMarked(marked_);
}

// ---- Places

void TextBoxEditor::place() {
  if (!comment_) return;
  constexpr int kAround = 2;  // pixels, for a caret at the edge
  const QRect box = frame_.GetSevoView().PageRectToClient(comment_.page, master_.GetBox(comment_));
  // A box at (100, 50) of 200 by 40 pixels gets a widget at (98, 48) of 204 by 44. toLocal() and
  // pagePoint() reckon with pos(), so they stay right with the border.
  setGeometry(box.adjusted(-kAround, -kAround, kAround, kAround));
}

// From the page's own coordinates to pixels of this widget: the matrix gives the page as it is
// shown, the column its place in the document, then scrolling and the widget's corner are taken
// off. pagePoint() goes the same way back.
QPointF TextBoxEditor::toLocal(Point point) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const DKPage* page = view.GetDKPage(comment_.page);
  if (!page) return {};
  const Point shown = dkPointTransform(point, dkPageGetMatrix(page));
  return view.column().FromPage(comment_.page, {shown.x, shown.y}) - QPointF(view.GetScrollPosition() + pos());
}

// On the page of the box, also where the mouse is beyond it.
Point TextBoxEditor::pagePoint(QPoint local) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const DKPage* page = view.GetDKPage(comment_.page);
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return {};
  const QPointF shown = view.column().ToPage(comment_.page, view.ClientToDoc(local + pos()));
  return dkPointTransform({shown.x(), shown.y()}, toPage);
}

// ---- Events

void TextBoxEditor::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton)
    input_->Click(pagePoint(event->position().toPoint()), event->modifiers() & Qt::ShiftModifier);
}

void TextBoxEditor::mouseMoveEvent(QMouseEvent* event) {
  if (event->buttons() & Qt::LeftButton) input_->DragTo(pagePoint(event->position().toPoint()));
}

// Qt sends a press before the double click, so Click() has put the caret there already.
void TextBoxEditor::mouseDoubleClickEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) input_->DoubleClick();
}

void TextBoxEditor::contextMenuEvent(QContextMenuEvent* event) {
  // popup() returns at once. The focus goes with a popup's reason, on which the box stays open.
  frame_.PopupMenu(QStringLiteral("text"))->popup(event->globalPos());
}

void TextBoxEditor::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  input_->Paint(painter);
}
