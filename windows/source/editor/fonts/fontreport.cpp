/*
 * Checks whether the fonts of the active document have the letters that a text needs, and lets the
 * user act on the findings. The letters come from a language, a chosen PDF or the document's own
 * pages. The check puts its findings into report_, which the table, the walk through the problem
 * texts, the exchange of a font and the HTML report then read. Table rows and report_.fonts share
 * one order, so a row number is an index into both.
 */
#include "editor/fonts/fontreport.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDesktopServices>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTreeWidget>
#include <QUrl>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/doc/replace/replacefonts.h"
#include "corvan2/doc/replace/vnkreplace.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dklink.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/fontlist.h"
#include "utils/msgbox.h"
#include "utils/prefs.h"
#include "utils/progress.h"
#include "utils/qttext.h"
#include "utils/spelllanguage.h"

namespace {

// Negative, because the other entries carry their index into kSpellLanguages, and getLetters()
// takes 0 and up as a language.
constexpr int kOwnLetters = -1, kFile = -2;  // in the list of languages

// Missing letters aren't among these, as list() gives them a column of their own. With a count of
// 3, unembedded 3 reads as "not embedded", 1 or 2 as "partially not embedded".
QStringList problemsOf(const DKFontAudit& font) {
  QStringList problems;
  if (font.unembedded)
    problems += translated(font.unembedded == font.count ? "not embedded" : "partially not embedded");
  if (font.withoutTexts) problems += translated("others may not read its text");
  if (font.ambiguous) problems += translated("several codes for one letter");
  return problems;
}

}  // namespace

FontReportDialog::FontReportDialog(CMainFrame& frame) : CDialog("FontReport", &frame), frame_(frame) {
  Command(Cmd::FontReport, &FontReportDialog::OnOpen, frame_.WhenOpen());
  const auto onClick = [this](const char* button, void (FontReportDialog::*run)()) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, run);
  };
  onClick("check", &FontReportDialog::check);
  onClick("next", &FontReportDialog::nextProblem);
  onClick("save", &FontReportDialog::save);
  onClick("apply", &FontReportDialog::apply);
  onClick("browse", &FontReportDialog::browse);
  Item<QPushButton>("check")->setDefault(true);
  Item<QRadioButton>("scope.all")->setChecked(true);
  for (const char* scope : {"scope.all", "scope.tokens", "scope.fields"})
    connect(Item<QRadioButton>(scope), &QRadioButton::toggled, this, [this] { update(); });
  auto* letters = Item<QComboBox>("letters");
  letters->addItem(translated("The document itself"), kOwnLetters);
  for (int i = 0; i < static_cast<int>(std::size(kSpellLanguages)); ++i)
    letters->addItem(translated(kSpellLanguages[i].name), i);
  // Looked up by data, not by position: the document itself stands first, so language 0 is at
  // position 1.
  letters->setCurrentIndex(letters->findData(GetSpellLanguageIndex()));
  Item<QCheckBox>("styles")->setChecked(GetTalvekPreferences().searchBoldItalic != 0);
  connect(Item<QTreeWidget>("fonts"), &QTreeWidget::itemSelectionChanged, this, [this] { update(); });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  // The findings belong to the content that goes away. Being hidden also makes the next OnOpen()
  // start with an empty report.
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, [this] { hide(); });
}

// Only a hidden window starts anew; while it is open, the command brings it to the front with its
// report and walk as they were.
void FontReportDialog::OnOpen() {
  if (!isVisible()) {
    report_ = {};
    list();
    say({});
  }
  show();
  raise();
  activateWindow();
}

void FontReportDialog::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
}

void FontReportDialog::say(const QString& text) {
  Item<QLabel>("status")->setText(text);
}

int FontReportDialog::row() const {
  const auto* table = Item<QTreeWidget>("fonts");
  return table->selectedItems().isEmpty() ? -1 : table->indexOfTopLevelItem(table->selectedItems().first());
}

void FontReportDialog::update() {
  Enable({"start", "end"}, Item<QRadioButton>("scope.tokens")->isChecked());
  const bool any = std::ranges::any_of(report_.fonts, &DKFontAudit::HasProblem);
  const bool may = frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY);
  Enable({"next"}, any);
  Enable({"save"}, !report_.fonts.empty());
  Enable({"font", "apply"}, may && row() >= 0);
  Enable({"embed"}, may);
}

// ---- The letters

void FontReportDialog::browse() {
  const QString path = askOpenFile(this, translated("Select a document with the letters that are needed"),
                                   translated("PDF Document (*.pdf)"));
  if (path.isEmpty()) return;
  GetTalvekPreferences().charsetFile = path.toStdString();
  auto* letters = Item<QComboBox>("letters");
  // At most one file is offered, since the preferences hold one path and getLetters() reads that;
  // an older entry would lead to the new file.
  if (const int old = letters->findData(kFile); old >= 0) letters->removeItem(old);
  letters->addItem(QFileInfo(path).fileName(), kFile);
  letters->setCurrentIndex(letters->count() - 1);
}

bool FontReportDialog::getLetters(istr& letters) {
  const int choice = Item<QComboBox>("letters")->currentData().toInt();
  if (choice >= 0) {
    letters = dkLanguageGetLetters(kSpellLanguages[choice].code);
    return true;
  }
  if (choice == kFile) {
    std::unique_ptr<DKDoc> other;
    // dkDocOpen() gives nonzero on failure, so pages are counted only once `other` holds a
    // document. Taking page 0 below relies on that count.
    if (dkDocOpen(GetTalvekPreferences().charsetFile, {}, other) || dkDocGetPageCount(other.get()) == 0) {
      vnkErrorClear();
      say(translated("The Character set pdf file is missing."));
      return false;
    }
    letters = dkPageGetLetters(dkDocGetPage(other.get(), 0));
    return true;
  }
  CProgressDialog progress(translated("Font Report"), this);
  const auto add = [&letters](DKPage* page, int) {
    const istr more = dkPageGetLetters(page);
    for (std::size_t at = 0; at < more.size();) {
      // istrNext() moves `at` past one whole letter, which can take two UTF-16 units, so the piece
      // between `first` and `at` is compared and added. With "b" collected, a page with "abca"
      // makes it "bac".
      const std::size_t first = at;
      istrNext(more, at);
      if (letters.find(more.substr(first, at - first)) == istr::npos) letters += more.substr(first, at - first);
    }
    return 0;
  };
  DKDoc* doc = GetActiveDKDoc();
  return dkDocForEachPage(doc, dkDocGetAllPages(doc), &progress.progress(), add) == 0;
}

// ---- The check

bool FontReportDialog::examine(const istr& letters) {
  DKDoc* doc = GetActiveDKDoc();
  // Emptied first, so a check that ends early below leaves no fonts of the one before in the
  // table.
  report_ = {};
  report_.styles = Item<QCheckBox>("styles")->isChecked();
  std::vector<std::string> names;
  CProgressDialog progress(translated("Font Report"), this);
  if (!Item<QRadioButton>("scope.all")->isChecked()) {
    const bool tokens = Item<QRadioButton>("scope.tokens")->isChecked();
    const istr start = tokens ? Item<QLineEdit>("start")->text().toStdU16String() : istr(),
               end = tokens ? Item<QLineEdit>("end")->text().toStdU16String() : istr();
    if (tokens && (start.empty() || end.empty())) return say(translated("Type both tokens first.")), false;
    if (vnkDocFindReportedTexts(doc, start, end, &progress.progress(), report_.texts)) return false;
    for (const VNKReportedText& text : report_.texts) names.insert(names.end(), text.fonts.begin(), text.fonts.end());
    // An empty list of names is what scope.all hands to dkDocCheckFonts(), so finding no text has
    // to end the check here.
    if (names.empty()) return say(translated("No such text was found.")), false;
  }
  report_.fonts = dkDocCheckFonts(doc, letters, names);
  if (Item<QCheckBox>("colours")->isChecked()) report_.colourSpaces = vnkDocListColourSpaces(doc, &progress.progress());
  return true;
}

void FontReportDialog::check() {
  say({});
  GetTalvekPreferences().searchBoldItalic = Item<QCheckBox>("styles")->isChecked();
  istr letters;
  // If getLetters() fails, report_ is still that of the last check and is listed again. list()
  // leaves the status alone, so a reason given by either step stays readable.
  if (!getLetters(letters) || !examine(letters)) {
    vnkErrorClear();  // who stopped it knows
    return list();
  }
  int fixed = 0;
  if (std::ranges::any_of(report_.fonts, vnkFontNeedsLetters) && Item<QCheckBox>("embed")->isChecked()) {
    const bool done = frame_.GetActiveDocument().Edit("Add Missing Letters", DK_PERM_MODIFY, {DocChange::Facts}, [&] {
      return vnkDocEmbedMissingLetters(GetActiveDKDoc(), report_.fonts, letters, fixed);
    });
    // The first findings describe the fonts before letters were added, so the report is made again
    // with the same letters.
    if (done) examine(letters);
  }
  list();
  const auto problems = std::ranges::count_if(report_.fonts, &DKFontAudit::HasProblem);
  QStringList lines(problems ? translated("Fonts with problems: %1 of %2").arg(problems).arg(report_.fonts.size())
                             : translated("No problems were found."));
  if (fixed) lines += translated("Fonts that got letters: %1").arg(fixed);
  say(lines.join(u"   "));
}

// Keeps the order of report_.fonts, which row() and nextProblem() count on; sorted rows would lead
// them to the wrong font. place_ may keep its value: with places_ empty, the next step looks for a
// font anyway.
void FontReportDialog::list() {
  font_ = -1;
  places_.clear();
  auto* table = Item<QTreeWidget>("fonts");
  table->clear();
  for (const DKFontAudit& font : report_.fonts) {
    QString missing = toQt(font.missing);
    if (!font.onlyInstalled.empty())
      missing += translated(" (only in the installed font: %1)").arg(toQt(font.onlyInstalled));
    auto* item = new QTreeWidgetItem(table, {QString::fromStdString(font.name), problemsOf(font).join(u", "), missing});
    item->setToolTip(2, missing);
  }
  for (int column = 0; column < 2; ++column) table->resizeColumnToContents(column);
  update();
}

// ---- From text to text

bool FontReportDialog::findPlaces(const std::string& font) {
  places_.clear();
  place_ = 0;
  CProgressDialog progress(translated("Font Report"), this);
  DKTextSearch search;
  search.format.fontKey = dkFontNameKey(font);
  VNKFileMatches matches;
  DKDoc* doc = GetActiveDKDoc();
  const int error = vnkDocFindText(doc, search, {}, &progress.progress(), matches,
                                   [&](int page, const DKPageText& text, const DKTextRange& range) {
                                     // A range can have several boxes; the first is enough to go
                                     // to. Ranges without one are left out, as there is nothing to
                                     // show.
                                     const std::vector<Rect> boxes = dkPageTextGetBoxes(text, range);
                                     if (!boxes.empty()) places_.push_back({page, boxes.front()});
                                   });
  if (error) vnkErrorClear();
  return !places_.empty();
}

void FontReportDialog::nextProblem() {
  const auto& fonts = report_.fonts;
  // A problem font without text leaves places_ empty and place_ 0, so the loop goes on to the
  // next. If font 0 is fine, 1 has no text and 2 has two places, two clicks show the places of 2,
  // the third ends the walk, and a fourth starts it again.
  while (place_ >= places_.size()) {
    do ++font_;
    while (font_ < static_cast<int>(fonts.size()) && !fonts[static_cast<std::size_t>(font_)].HasProblem());
    if (font_ >= static_cast<int>(fonts.size())) {
      font_ = -1;
      places_.clear();
      place_ = 0;
      return say(translated("No more problems found"));
    }
    findPlaces(fonts[static_cast<std::size_t>(font_)].name);
  }
  auto* table = Item<QTreeWidget>("fonts");
  // This selects the row too, so apply() works on the font whose text is shown.
  table->setCurrentItem(table->topLevelItem(font_));
  // After this step place_ is the number of the shown place counted from 1, as the status line
  // needs it.
  const Place place = places_[place_++];
  CTalvekSevoView& view = frame_.GetSevoView();
  constexpr double kAbove = 100;  // points of the page that are seen over the text
  DKDest dest;
  dest.page = place.page;
  dest.fit = DKDest::Position;
  dest.hasTop = true;
  dest.top = place.box.top + kAbove;
  view.ShowDest(dest);
  // One point inside the left edge, at half height, to hit the text itself: left 72, bottom 700
  // and top 712 give 73, 706.
  const Point middle{place.box.left + 1, (place.box.top + place.box.bottom) / 2};
  const Point shown = dkPointTransform(middle, dkPageGetMatrix(view.GetDKPage(place.page)));
  // From page space the point goes through the page's matrix to the column and then to the client
  // area. The last step depends on the scroll position, so ShowDest() has to come first.
  Q_EMIT GetWishes().EditTextAt(view.DocToClient(view.column().FromPage(place.page, {shown.x, shown.y}).toPoint()));
  say(translated("Text %1 of %2 in this font").arg(place_).arg(places_.size()));
}

// The chosen font has to have what the text shows: letters that it lacks keep theirs.
void FontReportDialog::apply() {
  const int at = row();
  if (at < 0) return;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  DKDoc* doc = GetActiveDKDoc();
  VNKFontExchange what;
  what.font = report_.fonts[static_cast<std::size_t>(at)].name;
  what.wholeFamily = false;
  VNKExchanged done;
  const DocChange all{DocChange::Look | DocChange::Text, 0, dkDocGetPageCount(doc) - 1};
  document.EditSlowly("Replace Fonts", DK_PERM_MODIFY, all, [&](VNKProgress* progress) {
    // Without a chosen font the edit changes nothing and returns 0, so it doesn't count as failed;
    // the empty newFont then brings the message below.
    what.newFont = LoadFont(doc, Item<CCustFontComboBox>("font")->GetChoice());
    return what.newFont ? vnkDocExchangeFont(doc, what, progress, done) : 0;
  });
  if (!what.newFont) return say(translated("Choose the new font first."));
  say(translated("%1 letters have been changed.").arg(done.letters) +
      (done.missing.empty() ? QString() : u' ' + translated("The new font lacks %1").arg(toQt(done.missing))));
}

// Writes the findings of the last check without making a new one; update() keeps the button off
// while there are no fonts to report.
void FontReportDialog::save() {
  const QString name = QFileInfo(QString::fromStdString(GetActiveDKDoc()->path)).fileName();
  const QString path = askSaveFile(this, translated("Select filename to save the font report to"),
                                   translated("report for %1").arg(name), QStringLiteral("HTML (*.html)"), "html");
  if (path.isEmpty()) return;
  if (vnkWriteFile(path.toStdString(), vnkFontReportWrite(report_, name.toStdString())))
    return showErrorMessage(translated("The report could not be written."));
  QDesktopServices::openUrl(QUrl::fromLocalFile(path));
}
