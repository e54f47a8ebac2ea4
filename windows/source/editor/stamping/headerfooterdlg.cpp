/*
 * Gathers six texts, three for the header and three for the footer, with the options that apply to
 * them, and turns them into a HeaderFooterRun. Bates numbers, page numbers and dates stand in the
 * texts as bracketed fields, which buttons insert and mark. Each group of options lives in a small
 * dialog that is made at the start and kept, so GetRun has values even for those that were never
 * opened. active_ remembers the text box in use while the focus is on a button, and update()
 * brings the buttons in line after each change.
 */
#include "editor/stamping/headerfooterdlg.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

#include "dkd/document/dkdocpages.h"
#include "platform/resource.h"
#include "utils/msgbox.h"

namespace {

// The text boxes in their order, from the left of the header to the right of the footer.
constexpr struct {
  // The place in this table is also the index into texts_, and the first half is the header. Rows
  // can be neither added nor moved without regard to both.
  const char* control;
  HeaderFooterItem::Position position;
  Qt::Alignment align;
} kPlaces[] = {
    {"text0", HeaderFooterItem::TopLeft, Qt::AlignLeft},
    {"text1", HeaderFooterItem::TopCentre, Qt::AlignHCenter},
    {"text2", HeaderFooterItem::TopRight, Qt::AlignRight},
    {"text3", HeaderFooterItem::BottomLeft, Qt::AlignLeft},
    {"text4", HeaderFooterItem::BottomCentre, Qt::AlignHCenter},
    {"text5", HeaderFooterItem::BottomRight, Qt::AlignRight},
};

// By their kind.
const QString kFields[] = {QStringLiteral("[BATES]"), QStringLiteral("[PAGENUM]"), QStringLiteral("[DATE]")};

}  // namespace

HeaderFooterDlg::HeaderFooterDlg(QWidget* parent)
    : CDialog("HeaderFooter", parent),
      active_(Item<QLineEdit>("text0")),
      range_(std::make_unique<CPageRangeFile>(this)),
      font_(std::make_unique<HeaderFontColour>(this)),
      margins_(std::make_unique<HeaderMargin>(this)),
      bates_(std::make_unique<CBatesOptions>(this)),
      pageNumber_(std::make_unique<CPageNumDateFormat>(this)),
      date_(std::make_unique<CPageDateFormat>(this)) {
  for (std::size_t i = 0; i < std::size(kPlaces); ++i) {
    auto* edit = Item<QLineEdit>(kPlaces[i].control);
    Bind(kPlaces[i].control, texts_[i], kPlaces[i].control);
    edit->setAlignment(kPlaces[i].align);
    const char* row = i < std::size(kPlaces) / 2 ? "Header" : "Footer";
    // Gives screen readers a name for boxes without labels: index 4 is in the second half and
    // becomes "Footer 2", from 4 % 3 + 1.
    edit->setAccessibleName(translated(row) + u' ' + QString::number(i % (std::size(kPlaces) / 2) + 1));
    edit->installEventFilter(this);
    // Marking, caret and text each decide on their own whether the options button applies, so all
    // three signals are needed.
    connect(edit, &QLineEdit::selectionChanged, this, [this] { update(); });
    connect(edit, &QLineEdit::cursorPositionChanged, this, [this] { update(); });
    connect(edit, &QLineEdit::textChanged, this, [this] { update(); });
  }
  connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
    auto* edit = qobject_cast<QLineEdit*>(now);
    // The signal comes for the whole application. Text boxes in the option dialogs have another
    // window and must not become active_; buttons and a lost focus leave it as it is.
    if (!edit || edit->window() != this) return;
    active_ = edit;
    update();
  });
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("bates", [this] { insertField(Bates); });
  onClick("pageNumber", [this] { insertField(PageNumber); });
  onClick("date", [this] { insertField(Date); });
  onClick("options", [this] { showOptions(); });
  // A line edit drops its marking when a click takes the focus from it, and they work on what is marked.
  for (const char* button : {"bates", "pageNumber", "date", "options"})
    Item<QPushButton>(button)->setFocusPolicy(Qt::TabFocus);
  onClick("range", [this] { ask(range_); });
  onClick("font", [this] { ask(font_); });
  onClick("margins", [this] { ask(margins_); });
  update();
}

void HeaderFooterDlg::update() {
  Enable({"options"}, fieldAtCaret() != None);
  // Asks the boxes themselves, since texts_ does not follow each key press. Without any text there
  // is nothing to stamp, and OK stays off.
  Enable({"ok"}, std::ranges::any_of(
                     kPlaces, [this](const auto& place) { return !Item<QLineEdit>(place.control)->text().isEmpty(); }));
  Item<QPushButton>("range")->setText(range_->GetText());
  Item<QPushButton>("font")->setText(font_->GetText());
  Item<QPushButton>("margins")->setText(margins_->GetText());
}

// ---- Fields in the texts

HeaderFooterDlg::Field HeaderFooterDlg::fieldAtCaret() const {
  // With nothing marked, the caret decides; otherwise the marked text does. In "Page [PAGENUM]"
  // the field begins at 5 and has 9 characters, so carets 5 to 13 are in it and 14 is behind it.
  // Leaving out the end makes a caret between two adjoining fields belong to the second.
  const QString text = active_->text(), marked = active_->selectedText();
  const auto caret = active_->cursorPosition();
  Field found = None;
  for (const Field field : {Bates, PageNumber, Date}) {
    const auto begin = text.indexOf(kFields[field]);
    const bool inside = begin >= 0 && begin <= caret && caret < begin + kFields[field].size();
    if (marked.isEmpty() ? !inside : !marked.contains(kFields[field])) continue;
    // Two kinds in the marked text leave open whose options are meant, so neither is chosen.
    if (found != None) return None;
    found = field;
  }
  return found;
}

// A text has each field once: another press marks it.
void HeaderFooterDlg::insertField(Field field) {
  // QLineEdit::insert replaces what is marked. The field ends up marked whether it is new or not,
  // which lets the options button work on it at once.
  if (!active_->text().contains(kFields[field])) active_->insert(kFields[field]);
  active_->setFocus();
  active_->setSelection(static_cast<int>(active_->text().indexOf(kFields[field])),
                        static_cast<int>(kFields[field].size()));
}

// A field is marked for its options. Who writes on wants it to stay: "Page 1 of 3".
bool HeaderFooterDlg::eventFilter(QObject* watched, QEvent* event) {
  auto* edit = qobject_cast<QLineEdit*>(watched);
  if (edit && event->type() == QEvent::KeyPress) {
    active_ = edit;
    const QString typed = static_cast<QKeyEvent*>(event)->text();
    // Backspace and Ctrl+C give no text or a control character. They do not count as writing and
    // still act on the marked field.
    const bool writes = !typed.isEmpty() && typed.front().isPrint();
    // Only a marking that is exactly one field is lifted. The key then goes on to the box as
    // usual, and its character lands behind the field instead of replacing it.
    if (writes && std::ranges::count(kFields, edit->selectedText()) > 0) edit->setCursorPosition(edit->selectionEnd());
  }
  return CDialog::eventFilter(watched, event);
}

void HeaderFooterDlg::showOptions() {
  // The field is looked up once, before a dialog opens and the focus moves.
  const Field field = fieldAtCaret();
  if (field == Bates) ask(bates_);
  if (field == PageNumber) ask(pageNumber_);
  if (field == Date) ask(date_);
}

// A dialog that was cancelled still holds what was typed: the next one begins with what is remembered.
template <class Dialog>
void HeaderFooterDlg::ask(std::unique_ptr<Dialog>& dialog) {
  // `dialog` refers to the member itself, so the new object takes the old one's place. An accepted
  // dialog lives on, because GetRun reads its values later.
  if (dialog->DoModal() != Accepted) dialog = std::make_unique<Dialog>(this);
  update();
}

// ---- The result

HeaderFooterRun HeaderFooterDlg::GetRun() const {
  // Page range, number formats and date hold for the whole run; font and margins are copied into
  // each item. Empty boxes make no item, so a run has from none to six.
  HeaderFooterRun run;
  range_->PutInto(run);
  bates_->PutInto(run);
  pageNumber_->PutInto(run);
  date_->PutInto(run);
  for (std::size_t i = 0; i < std::size(kPlaces); ++i) {
    if (texts_[i].isEmpty()) continue;
    HeaderFooterItem item;
    item.text = texts_[i].toStdU16String();
    item.position = kPlaces[i].position;
    font_->PutInto(item);
    margins_->PutInto(item);
    run.items.push_back(std::move(item));
  }
  return run;
}

// What nothing can show is said before any file is written.
void HeaderFooterDlg::OnOK() {
  // The check needs a document to look up fonts, and a blank one of a single small page will do.
  // If characters are missing, the dialog stays open so that the text or the font can be changed.
  const istr missing = dkHeaderFooterGetMissing(dkDocCreate(1, 1).get(), GetRun());
  if (missing.empty()) return End(Accepted);
  showMessage(translated("No font on this system has these characters: %1").arg(QString::fromStdU16String(missing)));
}
