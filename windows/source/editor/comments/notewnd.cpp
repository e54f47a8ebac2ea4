/*
 * Shows the text of comments in small windows over the pages, with the answers to them, and stores
 * in the document what is typed there. NoteWindows keeps a list of notes, gives those that are
 * open and on visible pages a CNoteWnd, and takes the windows away again as the user scrolls. Keys
 * start a timer in the window, whose Write() edits the document through CAnnotMaster; the
 * resulting Edited signal comes back to NoteWindows, which reads the comments into the windows
 * anew. Since an edit can thus re-enter both classes, state is changed before the call that edits.
 * When content is loaded again, noteIdentities() must have run before the old objects go, so that
 * findAgain() can match the new ones.
 */
#include "editor/comments/notewnd.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QPainter>
#include <QScrollBar>
#include <QToolButton>
#include <algorithm>

#include "dkd/form/dkannot.h"
#include "dkd/object/dknames.h"
#include "editor/comments/commentdialogs.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/command.h"
#include "platform/icons.h"
#include "platform/memofield.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/qttext.h"

namespace {

constexpr int kRest = 1000;                  // milliseconds without a key until the text goes into the document
// kLeast is the smallest width and height of a window, and also how much of its width stays in
// view when it is dragged to a side.
constexpr int kLeast = 65, kStandard = 200;  // pixels
constexpr int kGrip = 14;
constexpr double kBesidePage = 10;         // points
constexpr std::size_t kMostWindows = 100;  // of comments that a file has open

const DKName kOpen = dkNameCreate("Open");

// Decides between white and black writing on the title bar. Pure red weighs 0.3 and counts as
// dark, pure green 0.6 and counts as light.
bool isDark(const QColor& colour) {
  return 0.3 * colour.redF() + 0.6 * colour.greenF() + 0.1 * colour.blueF() < 0.5;
}

// The state of the popup goes before that of the comment itself, which is asked only if there is
// no popup.
bool isOpenInFile(const DKDict* annot) {
  const DKDict* popup = dkDictGetDict(annot, DKN.Popup);
  return dkDictGet(popup ? popup : annot, kOpen).asBool();
}

}  // namespace

// The result is an upper left corner in the coordinates of the shown page, where y grows upwards,
// with a size that place() takes as pixels, so that zooming moves a window but doesn't resize it.
// Beside a page 612 wide, the left edge is at 622.
QRectF GetPlaceBesidePage(const DKPage* page, double top) {
  return {dkPageGetShownWidth(page) + kBesidePage, top, kStandard, kStandard};
}

// ---- One window

CNoteWnd::CNoteWnd(CAnnotMaster& master, const Comment& comment, QWidget* parent)
    : QFrame(parent),
      master_(master),
      text_(new MemoField(this)),
      answers_(new MemoField(this)),
      answer_(new MemoField(this)),
      close_(new QToolButton(this)) {
  setObjectName("note");
  setMouseTracking(true);
  setAutoFillBackground(true);
  for (QPlainTextEdit* field : {text_, answers_, answer_}) {
    field->setFrameShape(NoFrame);
    field->installEventFilter(this);
  }
  text_->setAccessibleName(translated("Note"));
  answers_->setAccessibleName(translated("Answers"));
  answers_->setReadOnly(true);
  answer_->setAccessibleName(translated("Reply"));
  answer_->setPlaceholderText(translated("Reply"));
  answer_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);  // it keeps the caret in sight
  close_->setAutoRaise(true);
  close_->setFocusPolicy(Qt::NoFocus);
  close_->setToolTip(translated("Close Note"));
  rest_.setSingleShot(true);
  connect(close_, &QToolButton::clicked, this, &CNoteWnd::Closed);
  // While the program is busy the text has to wait, and the timer is started once more instead of
  // editing in the middle of something else.
  connect(&rest_, &QTimer::timeout, this, [this] { CBusyScope::busy() ? rest_.start(kRest) : Write(); });
  connect(text_, &QPlainTextEdit::textChanged, this, [this] {
    const QString author = toQt(dkAnnotGetTitle(comment_.annot));
    // Said once per run of typing, at the first change, as typed_ is still false then.
    // SetComment() blocks the signal when it fills the field, so that text from the document
    // doesn't count as typed.
    if (!typed_ && !answer_->isHidden() && !author.isEmpty() && author != getUserName())
      SetStatusText(translated("These are the words of %1. Your own go below them, under \"Reply\".").arg(author));
    typed_ = true;
    writeSoon();
  });
  connect(answer_, &QPlainTextEdit::textChanged, this, &CNoteWnd::writeSoon);
  SetComment(comment);
}

// Also runs after edits and reloads, while somebody may be writing. It therefore must not touch a
// field whose typed text has yet to be stored.
void CNoteWnd::SetComment(const Comment& comment) {
  comment_ = comment;
  const DKDict* annot = comment.annot;
  const CommentProperties properties = CommentProperties::Of(annot);
  const QString author = QString::fromStdU16String(properties.author);
  const QString subject = QString::fromStdU16String(properties.title);
  // Gives "author: subject", or the one that isn't empty without a colon.
  title_ = author + (author.isEmpty() || subject.isEmpty() ? QString() : QStringLiteral(": ")) + subject;
  dates_ = {GetCommentDate(annot, false), GetCommentDate(annot)};
  const DKRGB colour = dkAnnotGetColour(annot).value_or(DKRGB{1, 1, 1});
  colour_ = QColor::fromRgbF(colour.r, colour.g, colour.b);
  close_->setStyleSheet(QStringLiteral("color: %1").arg(isDark(colour_) ? "white" : "black"));
  close_->setText(QStringLiteral("×"));
  text_->setReadOnly(!master_.MayChange());
  const QString text = ShowLines(dkAnnotGetContents(annot));
  // With typed_ set, the field is newer than the document and stays. Equal text isn't set again
  // either, since that would throw the caret back to the start.
  if (!typed_ && text != text_->toPlainText()) {
    const QSignalBlocker quiet(text_);
    text_->setPlainText(text);
  }
  showAnswers();
  QWidget::update();
}

// An own comment that nobody has answered has no room for a reply.
void CNoteWnd::showAnswers() {
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), comment_.page);
  // The answer that is still being written is in the document already but stands in the field
  // below, so it is left out of the list above.
  const DKDict* own = findOwnAnswer();
  QStringList lines;
  for (const DKDict* each : page ? dkAnnotGetAnswers(page, comment_.annot) : std::vector<DKDict*>()) {
    const QString author = toQt(dkAnnotGetTitle(each));
    if (each != own)
      lines << (author.isEmpty() ? author : author + QStringLiteral(": ")) + ShowLines(dkAnnotGetContents(each));
  }
  if (const QString text = lines.join(u'\n'); text != answers_->toPlainText()) answers_->setPlainText(text);
  answers_->setHidden(lines.isEmpty());
  const QString author = toQt(dkAnnotGetTitle(comment_.annot));
  const bool answers = !lines.isEmpty() || own || (!author.isEmpty() && author != getUserName());
  // A field that has the focus stays visible even if there is no other reason for it, as after
  // Focus() has shown it on an own comment without answers.
  answer_->setVisible(master_.MayChange() && (answers || answer_->hasFocus()));
  arrange();
}

// Undo and saves make other objects of it.
DKDict* CNoteWnd::findOwnAnswer() const {
  // The answer is known only by its text, written_. The search runs from the end, so that of two
  // answers that both say "Yes" the last is taken. An empty written_ means that no answer is under
  // way.
  const DKPage* page = written_.empty() ? nullptr : dkDocGetPage(GetActiveDKDoc(), comment_.page);
  if (!page) return nullptr;
  const std::vector<DKDict*> answers = dkAnnotGetAnswers(page, comment_.annot);
  const auto found = std::find_if(answers.rbegin(), answers.rend(),
                                  [this](const DKDict* each) { return dkAnnotGetContents(each) == written_; });
  return found == answers.rend() ? nullptr : *found;
}

// Keeps one answer in step with the field: the first text makes a new one, further text changes
// it, and emptying the field deletes it. Surrounding blanks don't count.
void CNoteWnd::writeAnswer() {
  const istr text = StoreLines(answer_->toPlainText().trimmed());
  if (text == written_ || !comment_) return;
  // Must be looked up before written_ changes below, because it is found by the old text.
  DKDict* known = findOwnAnswer();
  const auto write = [&](DKPage* page) {
    if (known) return text.empty() ? dkAnnotItemDelete(page, known) : dkAnnotItemSetContents(page, known, text);
    DKNewComment answer;
    answer.subtype = DKN.Text;
    answer.answered = comment_.annot;
    answer.author = getUserName().toStdU16String();
    answer.contents = text;
    if (const std::optional<DKRGB> colour = dkAnnotGetColour(comment_.annot)) answer.colour = *colour;
    return dkAnnotGetRect(comment_.annot, answer.rect) && dkAnnotItemNew(page, answer) ? 0
                                                                                       : vnkErrorOr(VNK_INVALID_DATA);
  };
  // Set before the edit, which leads back to Write() and showAnswers(): the first then finds
  // nothing left to store, and the second recognises the answer by its new text. If the edit
  // fails, the old text must return, or later searches would look for words that the document
  // doesn't have.
  const istr before = std::exchange(written_, text);
  if (!master_.Edit("Reply", comment_, write, CAnnotMaster::Typed)) written_ = before;
}

// An unchanged document can't be saved, so that the first letter goes into it at once.
void CNoteWnd::writeSoon() {
  rest_.start(GetMainFrame()->GetActiveDocument().IsModified() ? kRest : 0);
}

// Stores both fields at once instead of waiting for the timer. The reply goes first, while typed_
// still protects the text of the note from being replaced when that edit refreshes the window.
void CNoteWnd::Write() {
  rest_.stop();
  writeAnswer();
  // Cleared before the edit, so that the nested call that the edit causes doesn't store the same
  // text again.
  if (!std::exchange(typed_, false) || !comment_) return;
  const istr text = StoreLines(text_->toPlainText());
  // Text that was typed and taken back makes no step for Undo.
  if (text == dkAnnotGetContents(comment_.annot)) return;
  const bool done = master_.Edit(
      "Edit Comment", comment_, [&](DKPage* page) { return dkAnnotItemSetContents(page, comment_.annot, text); },
      CAnnotMaster::Typed);
  if (!done && comment_) SetComment(comment_);  // which shows the old text again
}

void CNoteWnd::Focus(bool toAnswer) {
  QPlainTextEdit* field = toAnswer ? answer_ : text_;
  // A hidden field can't take the focus, and the reply field may be hidden until now.
  field->setVisible(true);
  field->setFocus();
  field->moveCursor(QTextCursor::End);
  arrange();
}

bool CNoteWnd::IsTyping() const {
  return text_->hasFocus() || answer_->hasFocus();
}

// Drops the window without storing anything, so callers that want the text kept call Write()
// first. The comment is forgotten before hide(), because hiding takes the focus away and the
// Write() that follows must find nothing to do. Deletion waits for the event loop, as a signal of
// this very window may have led here.
void CNoteWnd::Discard() {
  comment_ = {};
  typed_ = false;
  hide();
  deleteLater();
}

// What was typed is one step until the user does something else. Return ends an answer, which is read above then.
bool CNoteWnd::eventFilter(QObject* field, QEvent* event) {
  const auto goesOn = [event] {  // in this field, after a menu or in another window
    const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
    return reason == Qt::ActiveWindowFocusReason || reason == Qt::PopupFocusReason;
  };
  if (event->type() == QEvent::FocusIn) {
    raise();
    master_.Select(comment_);
    // Put off until the focus event has been dealt with, so that nothing it brings up gets in the
    // way of the change of focus.
    if (field == answer_ && !goesOn()) QTimer::singleShot(0, this, [] { CAnnotMaster::KnowsUserName(); });
    arrange();
  }
  if (event->type() == QEvent::FocusOut) {
    // The last words must be stored before EndRun(), so that they still belong to the step that it
    // ends.
    Write();
    master_.EndRun();
    if (!goesOn()) endAnswer();
  }
  if (event->type() != QEvent::KeyPress) return false;
  const auto& key = *static_cast<QKeyEvent*>(event);
  const bool returns = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
  // Giving the focus to the page stores the text by way of FocusOut, so Escape doesn't discard it.
  if (key.key() == Qt::Key_Escape) return parentWidget()->setFocus(), true;
  // Shift+Return goes on to the field and breaks the line, as does a plain Return in the text of
  // the note.
  if (field != answer_ || !returns || key.modifiers() & Qt::ShiftModifier) return false;
  Write();
  master_.EndRun();
  return endAnswer(), true;
}

void CNoteWnd::endAnswer() {
  // Both are emptied together: clearing the field starts the timer, and an empty field beside a
  // filled written_ would then be taken as a wish to delete the answer just finished.
  written_.clear();
  answer_->clear();
  if (comment_) showAnswers();
}

QRect CNoteWnd::titleBar() const {
  return {0, 0, width(), std::max(fontMetrics().height() + 4, 18)};
}

QRect CNoteWnd::grip() const {
  return {width() - kGrip, height() - kGrip, kGrip, kGrip};
}

void CNoteWnd::resizeEvent(QResizeEvent*) {
  const int top = titleBar().height();
  close_->setGeometry(1, 1, top - 2, top - 2);
  arrange();
}

// The comment, its answers, and a field for another one that grows while somebody writes in it.
void CNoteWnd::arrange() {
  // Space goes to the reply first, then to the answers, and the text gets the rest. At height 200,
  // title 20, line height 15 and margins 10, room is 166. A focused reply takes 3 * 15 + 10 = 55,
  // two lines of answers take 40, and the text keeps 166 - 55 - 40 - 1 = 70. The single pixels
  // taken off leave gaps for the dividing lines that paintEvent() draws.
  const int top = titleBar().height(), room = height() - top - kGrip, line = fontMetrics().lineSpacing();
  const int margins = 2 * static_cast<int>(answer_->document()->documentMargin()) + 2;
  const int own = answer_->isHidden() ? 0 : std::min((answer_->hasFocus() ? 3 : 1) * line + margins, room / 2);
  // The layout of a plain text field gives its height in lines, not in pixels.
  const int lines = static_cast<int>(answers_->document()->size().height());
  const int others = answers_->isHidden() ? 0 : std::min(lines * line + margins, (room - own) / 2);
  text_->setGeometry(1, top, width() - 2, room - own - others - 1);
  answers_->setGeometry(1, top + room - own - others, width() - 2, others - 1);
  answer_->setGeometry(1, top + room - own, width() - 2, own);
  QWidget::update();
}

void CNoteWnd::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QRect title = titleBar();
  painter.fillRect(rect(), palette().base());
  painter.fillRect(title, colour_);
  painter.setPen(isDark(colour_) ? Qt::white : Qt::black);
  const QRect room = title.adjusted(title.height() + 2, 0, -4, 0);
  QString text = title_;
  // Each date is tried with the bare title, so they don't add up: the second replaces the first if
  // it fits too. If neither does, the title stands alone and is cut short where necessary.
  for (const QString& date : dates_) {  // as much of it as there is room for
    const QString whole = title_ + QStringLiteral("   ") + date;
    if (fontMetrics().horizontalAdvance(whole) <= room.width()) text = whole;
  }
  painter.drawText(room, Qt::AlignVCenter | Qt::AlignLeft | Qt::TextSingleLine,
                   fontMetrics().elidedText(text, Qt::ElideRight, room.width()));
  painter.setPen(palette().mid().color());
  for (const QWidget* field : {answers_, answer_})
    if (!field->isHidden()) painter.drawLine(1, field->y() - 1, width() - 2, field->y() - 1);
  // Three slanting strokes mark the grip, with i at 3, 7 and 11.
  for (int i = 3; i < kGrip; i += 4) painter.drawLine(width() - i, height() - 3, width() - 3, height() - i);
  painter.setPen(palette().dark().color());
  painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

void CNoteWnd::mousePressEvent(QMouseEvent* event) {
  const QPoint at = event->position().toPoint();
  raise();
  master_.Select(comment_);
  if (event->button() != Qt::LeftButton) return;
  drag_ = grip().contains(at) ? Drag::Resize : titleBar().contains(at) ? Drag::Move : Drag::None;
  // Global coordinates, because the window moves along under the mouse and positions within it
  // would shift with every step. Moves are reckoned from before_, so that a drag held back at an
  // edge doesn't lose its hold.
  pressed_ = event->globalPosition().toPoint();
  before_ = geometry();
}

// Enough of it stays in sight to take hold of it again.
void CNoteWnd::mouseMoveEvent(QMouseEvent* event) {
  const QPoint by = event->globalPosition().toPoint() - pressed_;
  if (drag_ == Drag::Move) {
    const QRect room = parentWidget()->rect();
    const QPoint to = before_.topLeft() + by;
    // In a view 800 wide, a window of 200 can go from -135 to 734, which leaves at least 65 pixels
    // of it in view. Downwards the title bar stays visible. The upper limits are kept at 0 or
    // more, as std::clamp needs them not to be below the lower ones.
    move(std::clamp(to.x(), kLeast - width(), std::max(room.right() - kLeast, 0)),
         std::clamp(to.y(), 0, std::max(room.bottom() - titleBar().height(), 0)));
  } else if (drag_ == Drag::Resize) {
    resize(std::max(before_.width() + by.x(), kLeast), std::max(before_.height() + by.y(), kLeast));
  } else {
    const QPoint at = event->position().toPoint();
    setCursor(grip().contains(at) ? Qt::SizeFDiagCursor : Qt::ArrowCursor);
  }
}

void CNoteWnd::mouseReleaseEvent(QMouseEvent*) {
  // A mere click doesn't count as placing, so that the window goes on following its comment.
  if (std::exchange(drag_, Drag::None) != Drag::None && geometry() != before_) Q_EMIT Placed();
}

void CNoteWnd::contextMenuEvent(QContextMenuEvent* event) {
  QMenu menu(this);
  const QAction* close = menu.addAction(translated("&Close Note"));
  menu.addSeparator();
  QAction* properties = menu.addAction(translated("P&roperties..."));
  QAction* remove = menu.addAction(translated("&Delete"));
  for (QAction* each : {properties, remove}) each->setEnabled(master_.MayChange());
  const QAction* chosen = menu.exec(event->globalPos());
  // A copy, since closing or deleting can lead to Discard(), which empties comment_ while the call
  // is still using it.
  const Comment comment = comment_;
  if (chosen == close) Q_EMIT Closed();
  if (chosen == properties) master_.ShowProperties(comment);
  if (chosen == remove) master_.Delete({comment});
}

// ---- What is read while no window is open

namespace {

// Whatever else than links and fields somebody has put on a page, with what was written about it.
class NoteTips : public PageItemKind {
 public:
  explicit NoteTips(const NoteWindows& windows) : windows_(windows) {}
  bool Hit(const PageItem& item) const override {
    const DKName subtype = dkDictGetName(item.annot, DKN.Subtype);
    return subtype != DKN.Widget && subtype != DKN.Link && dkAnnotIsAt(item.page, item.annot, item.point, item.zoom);
  }
  QString GetTip(const PageItem& item) const override {
    // While the window is open, the same words needn't appear a second time as a tip.
    if (windows_.IsOpen({item.index, item.annot})) return {};
    QString tip = tipOf(item.annot);
    for (const DKDict* answer : dkAnnotGetAnswers(item.page, item.annot)) tip += tipOf(answer);
    return tip;
  }

 private:
  static QString tipOf(const DKDict* annot) {
    const QString text = MakeTip(QString::fromStdU16String(dkAnnotGetContents(annot)));
    const QString author = QString::fromStdU16String(dkAnnotGetTitle(annot));
    if (text.isEmpty() || author.isEmpty()) return text;
    // The name is escaped because the tip is marked up, and a "<" in it would otherwise be read as
    // a tag.
    return QStringLiteral("<b>%1</b>").arg(author.toHtmlEscaped()) + text;
  }

  const NoteWindows& windows_;
};

}  // namespace

// ---- All of them

NoteWindows::NoteWindows(CMainFrame& frame, CAnnotMaster& master) : QObject(&frame), frame_(frame), master_(master) {
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  CTalvekSevoView& view = frame.GetSevoView();
  // Before each edit, save and Undo.
  document.leaveEditingState = [this, others = document.leaveEditingState] {
    // Counted by index, since a Write() that edits can add or remove notes and would make
    // iterators invalid.
    for (std::size_t i = 0; i < notes_.size(); ++i) {
      if (notes_[i].window) notes_[i].window->Write();
    }
    // Where windows stand or whether they are open is no reason by itself to change an untouched
    // document; it is stored along with other changes. The handler found here before is called
    // last and decides the result.
    if (frame_.GetActiveDocument().IsModified()) writeStates();
    return !others || others();
  };
  connect(&master, &CAnnotMaster::OpenNote, this, [this](const Comment& comment) { open(comment); });
  connect(&master, &CAnnotMaster::AnswerNote, this, [this](const Comment& comment) { open(comment, true); });
  connect(&document, &CTalvekSevoDoc::ContentGoing, this, &NoteWindows::noteIdentities);
  // Loaded again means the same document with new objects, so windows are kept and matched. Any
  // other load starts with an empty list.
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this,
          [this](CTalvekSevoDoc::Load how) { how == CTalvekSevoDoc::Load::Again ? findAgain() : clear(); });
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, &NoteWindows::clear);
  connect(&document, &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
    if (!what.Has(DocChange::Annots | DocChange::PageList)) return;
    dropMissing(what.Has(DocChange::PageList));
    // An empty range, which makes the next update() search the visible pages for open comments
    // again.
    seen_ = {0, -1};
    update();
  });
  view.GetItems().Add(std::make_unique<NoteTips>(*this));
  connect(&view, &CTalvekSevoView::PositionChanged, this, &NoteWindows::update);
  for (const QScrollBar* bar : {view.horizontalScrollBar(), view.verticalScrollBar()}) {
    connect(bar, &QScrollBar::valueChanged, this, &NoteWindows::update);
    connect(bar, &QScrollBar::rangeChanged, this, &NoteWindows::update);
  }
}

NoteWindows::Note* NoteWindows::find(const Comment& comment) {
  const auto note = std::ranges::find(notes_, comment, &Note::comment);
  return note == notes_.end() ? nullptr : &*note;
}

bool NoteWindows::IsOpen(const Comment& comment) const {
  const auto note = std::ranges::find(notes_, comment, &Note::comment);
  return note != notes_.end() && note->open;
}

NoteWindows::Note& NoteWindows::add(const Comment& comment) {
  // A known note is returned as it is, so one that the user has closed doesn't open again when its
  // page comes back into view, whatever the file says. The reference is good only until the list
  // next grows or shrinks.
  if (Note* known = find(comment)) return *known;
  Note note{comment};
  note.place = placeInFile(comment);
  notes_.push_back(note);
  return notes_.back();
}

// A place that no scrolling could bring into sight is none, and some programs store an empty one in the page's corner.
QRectF NoteWindows::placeInFile(const Comment& comment) const {
  constexpr double kEmpty = 16;  // points: less than a line needs
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), comment.page);
  const double width = dkPageGetShownWidth(page), height = dkPageGetShownHeight(page);
  if (const std::optional<DKPopup> popup = dkAnnotItemGetPopup(comment.annot)) {
    const Rect box = dkRectTransform(popup->box, dkPageGetMatrix(page));
    const bool hasRoom = box.width() > kEmpty && box.height() > kEmpty;
    // The area allowed is the page with its own width added on both sides. For a page 612 wide
    // that is -612 to 1224, so a popup starting at 1300 is put beside the page instead.
    if (hasRoom && rectOverlap(box, {height, -width, 0, 2 * width}))
      return {box.left, box.top, std::max<double>(box.width(), kLeast), std::max<double>(box.height(), kLeast)};
  }
  return GetPlaceBesidePage(page, master_.GetBox(comment).bottom());
}

void NoteWindows::open(const Comment& comment, bool toAnswer) {
  if (!comment || (IsTextBox(comment) && !toAnswer)) return;  // whose text is on the page
  Note& note = add(comment);
  note.open = true;
  showWindow(note);
  note.window->Focus(toAnswer);
}

void NoteWindows::clear() {
  // Typed text isn't stored here, as the comments belong to content that is no longer there.
  for (const Note& note : notes_) {
    if (note.window) note.window->Discard();
  }
  notes_.clear();
  seen_ = {0, -1};
}

// ---- Windows on the pages in sight

void NoteWindows::update() {
  const auto [first, last] = frame_.GetSevoView().GetVisiblePages();
  if (!GetActiveDKDoc()) return;
  // The pages are searched only when other ones have come into view, not at each step of
  // scrolling. This comes before the loop because it can enlarge the list.
  if (seen_ != std::pair(first, last)) addOpenOnes(first, last);
  seen_ = {first, last};
  for (Note& note : notes_) {
    const bool seen = note.open && note.comment.page >= first && note.comment.page <= last;
    if (seen) {
      showWindow(note);
    } else if (note.window && !(note.open && note.window->IsTyping())) {
      CNoteWnd* window = std::exchange(note.window, nullptr);  // an edit leads here again
      window->Write();
      window->Discard();
    }
  }
}

void NoteWindows::addOpenOnes(int first, int last) {
  for (int number = first; number <= last; ++number) {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
    // The limit counts closed notes too, since they stay in the list. Notes that the user opens
    // don't pass through here and aren't limited.
    for (int i = 0; page && i < dkPageGetAnnotCount(page) && notes_.size() < kMostWindows; ++i) {
      DKDict* annot = dkPageGetAnnot(page, i);
      if (dkAnnotIsComment(annot) && isOpenInFile(annot)) add({number, annot});
    }
  }
}

void NoteWindows::showWindow(Note& note) {
  if (!note.window) {
    note.window = new CNoteWnd(master_, note.comment, frame_.GetSevoView().viewport());
    // The note is looked up by its window at each signal, because the list may have moved its
    // elements since, and a reference kept from now would dangle.
    const auto own = [this, window = note.window] { return &*std::ranges::find(notes_, window, &Note::window); };
    connect(note.window, &CNoteWnd::Closed, this, [this, own] {
      own()->open = false;
      // Takes the focus out of the fields first, which stores their text, before update() gets rid
      // of the window.
      frame_.GetSevoView().setFocus();
      update();
    });
    connect(note.window, &CNoteWnd::Placed, this, [this, own] {
      const CTalvekSevoView& view = frame_.GetSevoView();
      Note& moved = *own();
      const QRect window = moved.window->geometry();
      const QPointF corner = view.column().ToPage(moved.comment.page, view.ClientToDoc(window.topLeft()));
      moved.place = {corner, window.size()};
      // From now on the place is the user's: place() no longer adjusts it, dropMissing() no longer
      // renews it, and writeStates() stores it.
      moved.placed = true;
    });
  }
  place(note);
  note.window->show();
}

// A window that would be out of sight at the side comes in as far as it has to, but not over its comment.
void NoteWindows::place(const Note& note) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QPointF corner = view.column().FromPage(note.comment.page, note.place.topLeft());
  QRect window(view.DocToClient(corner.toPoint()), note.place.size().toSize());
  if (!note.placed) {
    // In a view 1000 wide, a window of 200 that would start at 950 starts at 800. If the view is
    // narrower than the window, its left edge goes to 0.
    const int most = view.viewport()->width() - window.width();
    window.moveLeft(std::clamp(window.left(), 0, std::max(most, 0)));
    const QRect comment = view.PageRectToClient(note.comment.page, master_.GetBox(note.comment));
    // Only moved down, to just below the comment, since the sideways position has been settled
    // above.
    if (window.intersects(comment)) window.moveTop(comment.bottom() + 4);
  }
  if (note.window->geometry() != window) note.window->setGeometry(window);
}

// ---- The file

void NoteWindows::writeStates() {
  if (!master_.MayChange()) return;
  for (const Note& note : notes_) {
    const std::optional<DKPopup> known = dkAnnotItemGetPopup(note.comment.annot);
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), note.comment.page);
    DKMatrix toPage;
    // A note that has no popup in the file and wasn't moved gets none, so just reading comments
    // adds nothing to them. Pages whose matrix can't be inverted are passed over.
    if ((!known && !note.placed) || !page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) continue;
    DKPopup popup{known ? known->box : Rect(), note.open};
    const QRectF& place = note.place;
    // The height is subtracted because y grows upwards: a place at top 700, left 622, 200 wide and
    // 150 high gives top 700, left 622, bottom 550, right 822. Otherwise the box from the file is
    // kept as it was.
    if (note.placed)
      popup.box = dkRectTransform(
          {place.top(), place.left(), place.top() - place.height(), place.left() + place.width()}, toPage);
    // Unchanged states aren't written again, which spares the document needless changes.
    if (!known || known->open != popup.open || !rectEqual(known->box, popup.box))
      dkAnnotItemSetPopup(page, note.comment.annot, popup);
  }
}

// ---- The same comments in another state of the document

void NoteWindows::noteIdentities() {
  // Notes down two ways to find each comment again, its position in the list of the page and its
  // reference, while the old objects still exist. An index of -1 marks one that couldn't be found
  // even now.
  for (Note& note : notes_) {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), note.comment.page);
    note.index = page ? dkPageFindAnnot(page, note.comment.annot) : -1;
    note.count = page ? dkPageGetAnnotCount(page) : 0;
    note.ref = note.comment.annot->ref;
  }
}

// A save can give objects other numbers, and keeps the lists of the pages. Undo can change a list, and keeps numbers.
void NoteWindows::findAgain() {
  for (Note& note : notes_) {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), note.comment.page);
    DKDict* annot = nullptr;
    for (int i = 0; page && !annot && i < dkPageGetAnnotCount(page); ++i) {
      DKDict* each = dkPageGetAnnot(page, i);
      // If a page had 5 annotations and has 5 again, the position decides; if it has 4 now, the
      // reference does.
      const bool same = dkPageGetAnnotCount(page) == note.count ? i == note.index : each && each->ref == note.ref;
      if (same && note.index >= 0 && dkAnnotIsComment(each)) annot = each;
    }
    // Stays null if nothing matched, and dropMissing() then removes the note with its window.
    note.comment.annot = annot;
    if (annot && note.window) note.window->SetComment(note.comment);
  }
  dropMissing(false);
  seen_ = {0, -1};
}

void NoteWindows::dropMissing(bool pagesMoved) {
  DKDoc* doc = GetActiveDKDoc();
  for (Note& note : notes_) {
    const auto isOn = [&](int page) {
      return note.comment && page < dkDocGetPageCount(doc) &&
             dkPageFindAnnot(dkDocGetPage(doc, page), note.comment.annot) >= 0;
    };
    if (isOn(note.comment.page)) {
      if (!note.placed) note.place = placeInFile(note.comment);  // windows move with their comments
      if (note.window) note.window->SetComment(note.comment);
      continue;
    }
    // When pages were added, removed or moved, the comment may be on another one: with a page
    // inserted before it, number 3 becomes 4. Without such a change the search is skipped and the
    // comment counts as gone.
    int page = 0;
    while (pagesMoved && page < dkDocGetPageCount(doc) && !isOn(page)) ++page;
    if (pagesMoved && page < dkDocGetPageCount(doc)) {
      note.comment.page = page;
    } else {
      if (note.window) std::exchange(note.window, nullptr)->Discard();
      note.comment.annot = nullptr;
    }
  }
  // Removed only after the loop, which would otherwise lose its place in the list.
  std::erase_if(notes_, [](const Note& note) { return !note.comment; });
}
