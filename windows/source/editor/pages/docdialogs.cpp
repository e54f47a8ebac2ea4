/*
 * Shows and changes what concerns a document as a whole: its properties, page labels, change log
 * and user restrictions. Each dialog reads from the DKDoc that it was given, and changes run as
 * callbacks inside an edit of the active document, which can refuse them. Page labels are written
 * at each press of a button, whereas properties and restrictions wait for OnOK and make no edit if
 * nothing differs from the document. The change log only reads.
 */
#include "editor/pages/docdialogs.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/document/dkrespages.h"
#include "dkd/document/dksettings.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "platform/command.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "sevo/document/document.h"
#include "utils/appservices.h"
#include "utils/pagecontrols.h"

namespace {

QString info(DKDoc* doc, const char* key) {
  return QString::fromStdU16String(dkDocGetInfo(doc, key));
}

// A date of the document in the user's language.
QString dateText(const std::string& date) {
  std::int64_t seconds = 0;
  // A date that cannot be parsed gives an empty text, and showLinks makes no link of an empty
  // text.
  if (!pdDateParse(date, seconds)) return {};
  return QLocale().toString(QDateTime::fromSecsSinceEpoch(seconds), QLocale::LongFormat);
}

QString yesNo(bool yes) {
  return translated(yes ? "Yes" : "No");
}

// Each name serves twice, as the key of the restriction in the document and as the name of a check
// box, so the UserRestrictions form must have a box for every entry. The properties say Yes as
// soon as one of them is set.
constexpr const char* kRestrictions[] = {"ApprovalRequired", "FlightCheckDocs", "NoSystemFonts",      "RestrictColours",
                                         "NoTextResize",     "LockLeft",        "PreserveAspectRatio"};

// In the order of the form's list.
constexpr char kLabelStyles[] = {0, 'D', 'R', 'r', 'A', 'a'};

// The way back from a stored style to its place in the list: 'r' gives 3. A style that is not in
// the table is shown as entry 1, the one for 'D'.
int labelStyleIndex(char style) {
  for (int i = 0; i < static_cast<int>(std::size(kLabelStyles)); ++i) {
    if (kLabelStyles[i] == style) return i;
  }
  return 1;
}

}  // namespace

QString securityText(const DKDoc* doc) {
  // A version without a case of its own, such as 4, does not settle the cipher, so dkDocIsAES128
  // decides between the last two texts.
  switch (dkDocGetEncryptionVersion(doc)) {
    case 0:
      return translated("None");
    case 1:
      return translated("Acrobat 3 onwards (40 bit RC4)");
    case 2:
      return translated("Acrobat 5 onwards (128 bit RC4)");
    case 3:
      return translated("Unpublished (128 bit RC4)");
    case 5:
      return translated("Acrobat X onwards (256 bit AES)");
    default:
      return translated(dkDocIsAES128(doc) ? "Acrobat 7 onwards (128 bit AES)" : "Acrobat 6 onwards (128 bit RC4)");
  }
}

// ---- Properties

DocPropsDialog::DocPropsDialog(DKDoc* doc, QWidget* parent) : CDialog("DocumentProperties", parent), doc_(doc) {
  const CTalvekSevoDoc& document = GetActiveDocument();
  const bool member = dkDocGetCollectionParent(doc) != nullptr;
  // The path names only a document that stands by itself and has one; a member of a portfolio, or
  // a document without a path, goes by its title.
  name_ = member || document.GetPathName().isEmpty() ? document.GetTitle() : document.GetPathName();
  if (member) Item<QLabel>("nameLabel")->setText(translated("Name in  Portfolio:"));
  const struct {
    const char *control, *key;
    QString& member;
  } texts[] = {{"title", "Title", title_},       {"subject", "Subject", subject_},
               {"author", "Author", author_},    {"keywords", "Keywords", keywords_},
               {"creator", "Creator", creator_}, {"producer", "Producer", producer_}};
  Bind("name", name_);
  // The table refers to the members themselves, so this fills title_ and the others, which OnOK
  // later compares with the document.
  for (const auto& text : texts) {
    text.member = info(doc_, text.key);
    Bind(text.control, text.member);
  }
  // A member of a portfolio has no file of its own to ask, so its source tells the size. For a
  // path without a file QFileInfo gives 0. As an example, 1572864 bytes are 1.5 MB or 1536 KB.
  const double bytes = static_cast<double>(member ? doc->source->size() : QFileInfo(document.GetPathName()).size());
  const auto show = [this](const char* control, const QString& text) { Item<QLabel>(control)->setText(text); };
  show("size", translated("%1 MB (%2 KB)").arg(WriteNumber(bytes / 1024 / 1024, 2), WriteNumber(bytes / 1024, 1)));
  show("created", dateText(info(doc_, "CreationDate").toStdString()));
  // The version is one number with the minor part as its last digit: 17 is shown as 1.7.
  show("version", QStringLiteral("%1.%2").arg(doc_->version / 10).arg(doc_->version % 10));
  show("pages", QString::number(dkDocGetPageCount(doc_)));
  show("linearised", yesNo(dkDocIsLinearized(doc_)));
  show("tagged", yesNo(dkDocIsMarked(doc_)));
  show("form", yesNo(dkDocHasFormFields(doc_)));
  show("resource", yesNo(!dkDocGetResourcePages(doc_).empty()));
  // Three answers: Yes for valid layout information, otherwise Invalid if the private dictionary
  // has a ModDate, and No if it has none.
  show("layout", dkDocLayoutInfoValid(doc_)
                     ? yesNo(true)
                     : translated(dkDictFind(dkDocGetPrivateDict(doc_, false), DKN.ModDate) ? "Invalid" : "No"));
  showLinks();
  item("title")->setFocus();  // the first that can be changed
}

// The windows about them are those of the shown document.
void DocPropsDialog::showLinks() {
  // Runs when the dialog opens and again after each command started from a link, because the
  // command may have changed the texts, the restrictions or the permissions shown here.
  const CTalvekSevoDoc& document = GetActiveDocument();
  const bool restricted = std::any_of(std::begin(kRestrictions), std::end(kRestrictions),
                                      [this](const char* name) { return dkDocGetUserRestriction(doc_, name); });
  const struct {
    const char* control;
    QString text;
    int command;
    const char* tip;
  } links[] = {
      {"modified", dateText(info(doc_, "ModDate").toStdString()), Cmd::ChangeLog, "Click to open 'Change Log'"},
      {"security", securityText(doc_), Cmd::DocumentSecurity, "Click to open 'Security'"},
      {"restrictions", yesNo(restricted), Cmd::UserRestrictions, "Click to open 'User Restrictions'"}};
  for (const auto& link : links) {
    auto* label = Item<QLabel>(link.control);
    const bool leads = doc_ == document.GetDKDoc() && !link.text.isEmpty();
    // The format is set explicitly, as a QLabel left to itself guesses whether a text is markup.
    // In the link the text is escaped, so that characters such as < and & appear as they are.
    label->setTextFormat(leads ? Qt::RichText : Qt::PlainText);
    label->setText(leads ? QStringLiteral("<a href=\"#\">%1</a>").arg(link.text.toHtmlEscaped()) : link.text);
    if (!leads) continue;
    label->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    label->setToolTip(translated(link.tip));
    connect(
        label, &QLabel::linkActivated, this,
        [this, id = link.command] {
          CommandRouter::get().Run(id);
          // Queued, so that the label's text is replaced only after the label has finished
          // delivering its own signal.
          QMetaObject::invokeMethod(this, &DocPropsDialog::showLinks, Qt::QueuedConnection);
        },
        Qt::SingleShotConnection);
  }
  // These are the four fields that OnOK writes. They need owner access to doc_ as well as the
  // shown document's permission to modify, and since this is evaluated after each command, a
  // change of security shows its effect while the dialog is open.
  Enable({"title", "subject", "author", "keywords"},
         dkDocHasOwnerAccess(doc_) && document.CheckPermission(DK_PERM_MODIFY));
}

void DocPropsDialog::OnOK() {
  const struct {
    const char* key;
    const QString& text;
  } texts[] = {{"Title", title_}, {"Subject", subject_}, {"Author", author_}, {"Keywords", keywords_}};
  // Compared with what the document holds now, not with a copy from when the dialog opened. Only
  // keys that differ are written, so the others keep their entries untouched.
  const auto changed = [this](const auto& each) { return each.text != info(doc_, each.key); };
  const auto change = [&] {
    for (const auto& each : texts) {
      if (changed(each)) dkDocSetInfo(doc_, each.key, each.text.toStdU16String());
    }
    return 0;
  };
  const bool any = std::any_of(std::begin(texts), std::end(texts), changed);
  CTalvekSevoDoc& document = GetActiveDocument();
  // Without a difference the dialog just closes. Otherwise the change goes through Edit if doc_ is
  // the shown document, or through EditPortfolio if it is the portfolio around it; when that
  // fails, the dialog stays open with what was typed.
  if (!any || (doc_ == document.GetDKDoc()
                   ? document.Edit("Document Properties", DK_PERM_MODIFY, {DocChange::Facts}, change)
                   : document.EditPortfolio("Document Properties", change, "The document could not be changed.")))
    End(Accepted);
}

// ---- Page labels

CPageLabels::CPageLabels(DKDoc* doc, int currentPage, QWidget* parent)
    : CDialog("PageLabels", parent), doc_(doc), list_(Item<QTreeWidget>("labels")), page_(currentPage + 1) {
  // The members hold values as the form has them: page_ counts from 1, while a label's start in
  // the document counts from 0, and style_ is a position in kLabelStyles, not the style's letter.
  Bind("page", page_);
  Bind("style", style_);
  Bind("start", start_);
  Bind("prefix", prefix_);
  limitPageNumber(*this, "page", "count", dkDocGetPageCount(doc));
  connect(Item<QPushButton>("add"), &QPushButton::clicked, this, [this] { add(); });
  connect(Item<QPushButton>("delete"), &QPushButton::clicked, this, [this] { remove(); });
  connect(list_, &QTreeWidget::itemSelectionChanged, this, [this] { selectRow(); });
  fillList(-1);
  // Return then adds the label being typed.
  Item<QPushButton>("add")->setDefault(true);
  item("prefix")->setFocus();
}

void CPageLabels::fillList(int selectedStart) {
  // Clearing the list and choosing a row would otherwise call selectRow, which overwrites the
  // fields of the form. For the same reason the delete button has to be set by hand at the end.
  const QSignalBlocker quiet(list_);
  list_->clear();
  for (const DKPageLabel& label : dkDocGetPageLabels(doc_)) {
    const QString style = Item<QComboBox>("style")->itemText(labelStyleIndex(label.style));
    auto* row = new QTreeWidgetItem(list_, {QString::number(label.start + 1), style, QString::number(label.first),
                                            QString::fromStdU16String(label.prefix)});
    // The start as the document counts it, by which selectRow and remove find the label again
    // without reading the displayed text.
    row->setData(0, Qt::UserRole, label.start);
    if (label.start == selectedStart) list_->setCurrentItem(row);
  }
  for (int column = 0; column < 3; ++column) list_->resizeColumnToContents(column);
  Enable({"delete"}, list_->currentItem());
}

void CPageLabels::selectRow() {
  const QTreeWidgetItem* row = list_->currentItem();
  Enable({"delete"}, row);
  if (!row) return;
  // The row holds display texts, so the values are taken from the document's label with the same
  // start.
  for (const DKPageLabel& label : dkDocGetPageLabels(doc_)) {
    if (label.start != row->data(0, Qt::UserRole).toInt()) continue;
    page_ = label.start + 1;
    style_ = labelStyleIndex(label.style);
    start_ = label.first;
    prefix_ = QString::fromStdU16String(label.prefix);
    Show();
  }
}

// Whether the edit succeeded is not passed on. Both callers refill the list from the document
// afterwards, so after a refused change the list shows the labels as they still are.
void CPageLabels::edit(const std::function<void()>& change) {
  GetActiveDocument().Edit("Page Labels", DK_PERM_ASSEMBLE, {DocChange::Facts}, [&] {
    change();
    return 0;
  });
}

void CPageLabels::add() {
  Read();
  // Page 5 with the third style, start 1 and prefix "A-" becomes {4, 'R', 1, "A-"}.
  edit([this] { dkDocSetPageLabel(doc_, {page_ - 1, kLabelStyles[style_], start_, prefix_.toStdU16String()}); });
  fillList(page_ - 1);
  Item<QLineEdit>("prefix")->setFocus();
  Item<QLineEdit>("prefix")->selectAll();
}

void CPageLabels::remove() {
  // The delete button is enabled only while there is a current row, so currentItem is not null
  // here.
  edit([this] { dkDocRemovePageLabel(doc_, list_->currentItem()->data(0, Qt::UserRole).toInt()); });
  fillList(-1);
}

// ---- Change log

CChangeLog::CChangeLog(DKDoc* doc, QWidget* parent) : CDialog("ChangeLog", parent) {
  auto* list = Item<QTreeWidget>("changes");
  const std::vector<DKChange> changes = dkDocGetChanges(doc);
  // Backwards, so that the change recorded last stands at the top.
  for (auto change = changes.rbegin(); change != changes.rend(); ++change) {
    const QString user = QString::fromStdU16String(change->user);
    new QTreeWidgetItem(list, {dateText(change->date), user.isEmpty() ? translated("(unknown)") : user,
                               QString::fromStdString(dkChangeGetPages(*change))});
  }
  // The name is replaced after translation, so a translated text must contain kProductName
  // unaltered for the product's present name to appear.
  if (changes.empty())
    new QTreeWidgetItem(list,
                        {translated("Never edited by Dovra").replace(QLatin1String(kProductName), GetProductName())});
  for (int column = 0; column < 2; ++column) list->resizeColumnToContents(column);
  const QString name = info(doc, "VNKAppName");
  Item<QLabel>("application")
      ->setText(name.isEmpty() ? QString()
                               : translated("Last modified using: %1 %2, %3")
                                     .arg(name, info(doc, "VNKAppVersion"), info(doc, "VNKAppPlatform")));
}

// ---- User restrictions

// The boxes are named by the restrictions.
UserConfigDialog::UserConfigDialog(DKDoc* doc, QWidget* parent) : CDialog("UserRestrictions", parent), doc_(doc) {
  for (const char* name : kRestrictions) Item<QCheckBox>(name)->setChecked(dkDocGetUserRestriction(doc, name));
}

void UserConfigDialog::OnOK() {
  const auto isChanged = [this](const char* name) {
    return Item<QCheckBox>(name)->isChecked() != dkDocGetUserRestriction(doc_, name);
  };
  // With no box changed the dialog closes without an edit, and so without asking for permission to
  // modify.
  if (std::none_of(std::begin(kRestrictions), std::end(kRestrictions), isChanged)) return CDialog::OnOK();
  const auto change = [this] {
    for (const char* name : kRestrictions) dkDocSetUserRestriction(doc_, name, Item<QCheckBox>(name)->isChecked());
    // The library's settings keep a value of their own for this restriction. Without this line
    // ticking the box would change the document but leave the running program's setting as it was.
    dkSettings().noSystemFonts = dkDocGetUserRestriction(doc_, "NoSystemFonts");
    return 0;
  };
  // Closes only if the edit went through; otherwise the boxes stay as the user set them.
  if (GetActiveDocument().Edit("User Restrictions", DK_PERM_MODIFY, {DocChange::Facts}, change)) CDialog::OnOK();
}
