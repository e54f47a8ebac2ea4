/*
 * Turns a comment into values that dialogs can edit, and writes the chosen values back.
 * CommentProperties::Of reads the annotation, CommentDialog edits copies of these values, and its
 * Get starts from the old set, so that Apply writes only what differs. One table gives each kind
 * its name, form and title, and the dialog binds optional fields only where the form has them.
 * Text goes through ShowLines on its way in and StoreLines on its way out, but keeps its stored
 * form if nobody changed it.
 */
#include "editor/comments/commentdialogs.h"

#include <QComboBox>
#include <QDateTime>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QLocale>
#include <QPlainTextEdit>
#include <QPushButton>
#include <algorithm>
#include <cmath>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "editor/comments/commentlook.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/colourbutton.h"
#include "utils/opacityrow.h"
#include "utils/qttext.h"

namespace {

// Holds what the dialog calls the title. The author is stored under DKN.T, although the functions
// that read it speak of a title.
const DKName kSubj = dkNameCreate("Subj");

// Used both as the text and as the data of a row, so these are shown as they are stored, without
// translation.
constexpr const char* kNoteIcons[] = {"Comment", "Help", "Insert", "Key", "NewParagraph", "Note", "Paragraph"};

struct Kind {
  const char* subtype;
  const char* name;
  const char* form;
  const char* title;  ///< where the form has that of several kinds
};
// The highlight has to stay last, since formOf takes the last entry for kinds that are not listed.
constexpr Kind kKinds[] = {
    {"Text", "Note", "NoteProperties", nullptr},
    {"Stamp", "Stamp", "StampProperties", nullptr},
    {"FreeText", "Text box", "TextBoxProperties", nullptr},
    {"Square", "Rectangle", "ShapeProperties", "Rectangle Properties"},
    {"Circle", "Ellipse", "ShapeProperties", "Ellipse Properties"},
    {"Polygon", "Polygon", "ShapeProperties", "Polygon Properties"},
    {"PolyLine", "Polygon", "ShapeProperties", "Polygon Properties"},
    {"Ink", "Scribble", "ShapeProperties", "Scribble Properties"},
    {"Line", "Line", "ShapeProperties", "Line Properties"},
    {"Underline", "Underlined text", "HighlightProperties", "Underline Properties"},
    {"StrikeOut", "Struck out text", "HighlightProperties", "Strikethrough Properties"},
    {"Squiggly", "Underlined text", "HighlightProperties", "Underline Properties"},
    {"Caret", "Insertion mark", "HighlightProperties", "Caret Properties"},
    {"Highlight", "Highlighted text", "HighlightProperties", nullptr},
};

// Null for an annotation without a subtype, just as for one of a kind not listed.
const Kind* kindOf(const DKDict* annot) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const Kind* kind =
      std::ranges::find_if(kKinds, [subtype](const Kind& each) { return subtype && subtype->view() == each.subtype; });
  return kind == std::end(kKinds) ? nullptr : kind;
}

// Kinds that are not known have what highlights have.
const Kind& formOf(const DKDict* annot) {
  const Kind* kind = kindOf(annot);
  return kind ? *kind : *std::prev(std::end(kKinds));
}

}  // namespace

QString GetCommentKind(const DKDict* annot) {
  const Kind* kind = kindOf(annot);
  // Goes before the name from the table, because an answer has a subtype too: one stored as "Text"
  // would otherwise be called a note.
  if (dkAnnotIsAnswer(annot)) return translated("Answer");
  return kind ? translated(kind->name) : toQt(utf8toistr(dkDictGetName(annot, DKN.Subtype)->view()));
}

QString ShowLines(const istr& text) {
  // The pairs must go first. If single returns were replaced before them, "a\r\nb" would become
  // "a\n\nb", with one line too many.
  return QString::fromStdU16String(text).replace(QStringLiteral("\r\n"), QStringLiteral("\n")).replace(u'\r', u'\n');
}

istr StoreLines(const QString& text) {
  // Text that was stored with "\r\n" does not come back the same from here, so the dialogs call
  // this only for text that was changed.
  return QString(text).replace(u'\n', u'\r').toStdU16String();
}

// ---- What can be chosen

CommentProperties CommentProperties::Of(const DKDict* annot) {
  CommentProperties properties;
  const DKName name = dkDictGetName(annot, DKN.Name);
  if (name) properties.name = name->view();
  properties.colour = dkAnnotItemGetStrokeColour(annot);
  properties.interior = dkAnnotItemGetFillColour(annot);
  properties.lineWidth = dkAnnotGetLineWidth(annot);
  properties.opacity = dkAnnotItemGetOpacity(annot);
  properties.title = dkString2ichar(dkDictGet(annot, kSubj).asString());
  properties.author = dkAnnotGetTitle(annot);
  properties.contents = dkAnnotGetContents(annot);
  return properties;
}

int CommentProperties::Apply(const CommentProperties& before, DKPage* page, DKDict* annot) const {
  int error = 0;
  // After the first error nothing more is written. What was applied before it stays; nothing is
  // taken back here.
  const auto change = [&error](bool differs, const auto& apply) {
    if (differs && !error) error = apply();
  };
  change(name != before.name, [&] { return dkAnnotItemSetIconName(page, annot, name); });
  change(contents != before.contents, [&] { return dkAnnotItemSetContents(page, annot, contents); });
  // An empty value is passed on too, and so takes the fill away. The stroke colour below can be
  // changed but not removed.
  change(interior != before.interior, [&] { return dkAnnotItemSetFillColour(page, annot, interior); });
  change(colour && colour != before.colour, [&] { return dkAnnotItemSetStrokeColour(page, annot, *colour); });
  // Exact comparison of doubles works because CommentDialog::Get hands back the old values where
  // the user changed nothing.
  change(lineWidth != before.lineWidth, [&] { return dkAnnotItemSetLineWidth(page, annot, lineWidth); });
  change(opacity != before.opacity, [&] { return dkAnnotItemSetOpacity(page, annot, opacity); });
  change(title != before.title, [&] { return dkAnnotItemSetText(page, annot, kSubj, title); });
  change(author != before.author, [&] { return dkAnnotItemSetText(page, annot, DKN.T, author); });
  return error;
}

QString GetCommentDate(const DKDict* annot, bool withTime) {
  const std::string_view stored = dkDictGet(annot, DKN.M).asString();
  std::int64_t seconds = 0;
  // A date that can't be read is shown as it is stored.
  if (!pdDateParse(stored, seconds)) return QString::fromUtf8(stored.data(), static_cast<qsizetype>(stored.size()));
  // Gives local time, so the date is that of the user's time zone.
  const QDateTime date = QDateTime::fromSecsSinceEpoch(seconds);
  return withTime ? QLocale().toString(date, QLocale::ShortFormat)
                  : QLocale().toString(date.date(), QLocale::ShortFormat);
}

// ---- The dialogs

CommentTextDialog::CommentTextDialog(const DKDict* annot, QWidget* parent)
    : CDialog("CommentContents", parent),
      stored_(dkAnnotGetContents(annot)),
      before_(ShowLines(stored_)),
      text_(before_) {
  if (const DKName kind = dkDictGetName(annot, DKN.Subtype)) setWindowTitle(toQt(utf8toistr(kind->view())));
  Bind("contents", text_);
  connect(Item<QPushButton>("properties"), &QPushButton::clicked, this, [this] {
    // Takes the typed text into `text_` before the dialog ends. It ends as accepted, so that
    // CommentsPane::openText stores the text first and then opens the properties.
    Read();
    wantsProperties = true;
    End(Accepted);
  });
}

// `before_` must stay declared ahead of the other members, as they are initialised from it.
// Opacity is edited in whole percent: 0.456 is shown as 46.
CommentDialog::CommentDialog(const DKDict* annot, QWidget* parent)
    : CDialog(formOf(annot).form, parent),
      before_(CommentProperties::Of(annot)),
      title_(QString::fromStdU16String(before_.title)),
      author_(QString::fromStdU16String(before_.author)),
      contents_(ShowLines(before_.contents)),
      fill_(before_.interior.has_value()),
      width_(before_.lineWidth),
      opacity_(static_cast<int>(std::lround(before_.opacity * 100))) {
  if (const char* title = formOf(annot).title) setWindowTitle(translated(title));
  Bind("title", title_);
  Bind("author", author_);
  // Set but not bound, since Get takes no date from the form.
  Item<QLineEdit>("modified")->setText(GetCommentDate(annot));
  if (Has("contents")) Bind("contents", contents_);
  if (Has("name")) fillNames(annot);
  // Get asks chosen() to tell a colour picked by the user from the one set here.
  if (Has("colour") && before_.colour) Item<CColourButton>("colour")->SetColour(makeColourValue(*before_.colour));
  if (Has("interior")) {
    Bind("fill", fill_);
    Item<CColourButton>("interior")->SetColour(makeColourValue(before_.interior.value_or(DKRGB{1, 1, 1})));
    OnUser("interior", [this] {
      // A picked colour ticks the fill box too. Read comes first, or Show would put older values
      // over what was typed in other fields.
      Read();
      fill_ |= Item<CColourButton>("interior")->chosen();
      Show();
    });
    // What has no inside can't be filled.
    const std::vector<std::vector<Point>> strokes = dkAnnotGetStrokes(annot);
    // Whatever has strokes counts as open, except a polygon, whose outline closes.
    const bool open = !strokes.empty() && !dkDictGet(annot, DKN.Subtype).isName(dkNameCreate("Polygon"));
    Enable({"fill", "interior"}, !open);
  }
  if (Has("width")) Bind("width", width_);
  if (Has("opacity")) BindOpacity(*this, opacity_);
}

// The names of the stamps are in the user's language; a stamp of the user's own is in no list.
void CommentDialog::fillNames(const DKDict* annot) {
  auto* list = Item<QComboBox>("name");
  std::string_view chosen = before_.name;
  if (dkDictGet(annot, DKN.Subtype).isName(DKN.Stamp)) {
    // Rows show the translated caption and carry the stored name as data, so that finding and
    // storing a stamp do not depend on the language.
    for (const DKStandardStamp& stamp : dkStampGetAll())
      list->addItem(DrawStampIcon(std::string(stamp.name)), translated(stamp.caption),
                    QByteArray(stamp.name.data(), static_cast<qsizetype>(stamp.name.size())));
    list->setIconSize({130, 18});
    const DKStandardStamp* known = dkStampFind(chosen);
    // The table's spelling is the one that the search at the end can find among the rows.
    if (known) chosen = known->name;
    // The title goes with the stamp until somebody writes another one.
    OnUser("name", [this, list, before = known ? translated(known->caption) : QString()]() mutable {
      // `before` is the caption of the stamp chosen last. After a change from "Approved" to
      // "Draft", a title "Approved" becomes "Draft", while "Seen by Monday" stays.
      Read();
      if (title_ == before) title_ = list->currentText();
      before = list->currentText();
      Show();
    });
  } else {
    for (const char* name : kNoteIcons) list->addItem(QString::fromLatin1(name), QByteArray(name));
    if (chosen.empty()) chosen = "Note";
    showIcons();
    OnUser("colour", [this] { showIcons(); });
  }
  // A name that has no row gives -1, which leaves the list without a choice. Get then finds no
  // data and keeps the old name.
  list->setCurrentIndex(list->findData(QByteArray(chosen.data(), static_cast<qsizetype>(chosen.size()))));
}

void CommentDialog::showIcons() {
  auto* list = Item<QComboBox>("name");
  auto* colour = Item<CColourButton>("colour");
  const DKRGB shown = colour->chosen() ? toDKRGB(colour->colour()) : before_.colour.value_or(DKRGB{1, 1, 1});
  for (int i = 0; i < list->count(); ++i)
    list->setItemIcon(i, DrawNoteIcon(list->itemData(i).toByteArray().toStdString(), shown));
}

CommentProperties CommentDialog::Get() const {
  // Begins with the old values, so that whatever the form lacks comes out unchanged.
  CommentProperties chosen = before_;
  if (Has("name")) {
    const QByteArray name = Item<QComboBox>("name")->currentData().toByteArray();
    const DKStandardStamp* known = dkStampFind(before_.name);  // with or without a prefix
    if (!name.isEmpty() && !(known && known->name == name.toStdString())) chosen.name = name.toStdString();
  }
  if (Has("colour") && Item<CColourButton>("colour")->chosen())
    chosen.colour = toDKRGB(Item<CColourButton>("colour")->colour());
  if (Has("interior")) {
    const auto* button = Item<CColourButton>("interior");
    // With the fill on, the button counts if a colour was picked or if there was no fill before.
    // Ticking the box alone thus fills with the white from the constructor; otherwise the old
    // colour stays exactly as it was.
    if (!fill_)
      chosen.interior.reset();
    else if (button->chosen() || !before_.interior)
      chosen.interior = toDKRGB(button->colour());
  }
  // The field may show a rounded width. If 1.3333 is shown as 1.33, the difference of 0.0033 is no
  // change; 1.34 is one.
  if (std::abs(width_ - before_.lineWidth) >= 0.005) chosen.lineWidth = width_;
  // Compared in percent, so an untouched 0.456 does not turn into 0.46.
  if (opacity_ != std::lround(before_.opacity * 100)) chosen.opacity = opacity_ / 100.0;
  chosen.title = title_.toStdU16String();
  chosen.author = author_.toStdU16String();
  // An emptied text box would be lost; its text stays then.
  if (Has("contents") && !contents_.isEmpty() && contents_ != ShowLines(before_.contents))
    chosen.contents = StoreLines(contents_);
  return chosen;
}

// ---- The user's name

CUserNameDlg::CUserNameDlg(QWidget* parent) : CDialog("UserName", parent), name_(getUserName()) {
  Bind("name", name_);
  const auto* field = Item<QLineEdit>("name");
  connect(field, &QLineEdit::textChanged, this, [this](const QString& text) {
    // A name of nothing but spaces can't be confirmed.
    buttons()->button(QDialogButtonBox::Ok)->setEnabled(!text.trimmed().isEmpty());
  });
}

void CUserNameDlg::OnOK() {
  setUserName(name_.trimmed());
  End(Accepted);
}
