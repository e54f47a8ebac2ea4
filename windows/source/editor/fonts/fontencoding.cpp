/*
 * Lets the user correct which text each glyph of a font stands for, and writes the result into the
 * document. All corrections, typed in the grid or the fields or read by Auto Correct, are gathered
 * in changes_, while unknown_ holds the codes that the reading left open. Each way of editing ends
 * in changed, which redraws the grid and refreshes the fields and buttons from these two maps. The
 * fonts themselves stay untouched until the caller passes GetChanges to WriteIntoFonts.
 */
#include "editor/fonts/fontencoding.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <memory>
#include <set>

#include "corvan2/doc/recognise/readcodes.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontremap.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkocr.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/progress.h"
#include "utils/qttext.h"
#include "utils/spelllanguage.h"
#include "utils/taskdialog.h"

namespace {

const QColor kUnchanged(235, 255, 235), kChanged(255, 209, 0), kUnknown(221, 147, 147);
constexpr char32_t kLastCharacter = 0x10FFFF;

// That of the spelling, where it can be recognised.
int usualLanguage(const std::vector<VNKOCRLanguage>& languages) {
  const QString wanted = QLatin1String(kSpellLanguages[GetSpellLanguageIndex()].name);
  // The spelling's name only has to begin with the language's name, so one with a region after it
  // matches as well.
  const auto known =
      std::ranges::find_if(languages, [&](const auto& each) { return wanted.startsWith(QLatin1String(each.name)); });
  const auto english = std::ranges::find(languages, std::string_view("eng"), &VNKOCRLanguage::code);
  // If neither is there, this is the size of the list, which the combo box takes as no choice.
  return static_cast<int>((known != languages.end() ? known : english) - languages.begin());
}

}  // namespace

FontEncodingDlg::FontEncodingDlg(CMainFrame& frame, const std::string& font, std::vector<DKFontCharUse> marked)
    : CDialog("FontEncoding", &frame),
      frame_(frame),
      first_(font),
      marked_(std::move(marked)),
      browser_(*this, this, false) {
  if (!marked_.empty()) setWindowTitle(translated("Remap Selected Characters"));
  buttons()->button(QDialogButtonBox::Ok)->setText(translated("&Write Into Fonts"));
  browser_.getText = [this](const DKFontSign& sign) { return textOf(sign); };
  GlyphGrid& grid = browser_.GetGrid();
  grid.getNote = [this](std::size_t place) { return noteOf(place); };
  // Moving on after each input lets a whole font be typed in one go.
  grid.type = [this](const QString& text) {
    setText(text.toStdU16String());
    browser_.GetGrid().SelectNext();
  };
  connect(&browser_, &SignBrowser::SignSelected, this, [this] { showCode(); });
  if (!marked_.empty()) {
    // Runs for each font that is shown, as the places are indexes into the current list of signs.
    // It is connected before OnInitDialog calls Begin, so the first font is filtered too.
    connect(&browser_, &SignBrowser::FontShown, this, [this] {
      std::vector<std::size_t> places;
      const auto& list = browser_.GetSigns().list();
      for (std::size_t i = 0; i < list.size(); ++i) {
        if (isMarked(list[i].font, list[i].code.code)) places.push_back(i);
      }
      browser_.ShowOnly(std::move(places));
    });
  }
  auto* readsAs = Item<QLineEdit>("readsAs");
  // textEdited comes only from the user; the setText in showCode doesn't trigger it, so showing a
  // sign never counts as a change.
  connect(readsAs, &QLineEdit::textEdited, this, [this](const QString& text) { setText(text.toStdU16String()); });
  connect(readsAs, &QLineEdit::returnPressed, this, [this] { browser_.GetGrid().SelectNext(); });
  for (const auto& [field, base] : {std::pair("decimal", 10), std::pair("hex", 16), std::pair("octal", 8)})
    connect(Item<QLineEdit>(field), &QLineEdit::editingFinished, this, [this, field, base] { readCode(field, base); });
  connect(Item<QPushButton>("reset"), &QPushButton::clicked, this, [this] { reset(false); });
  connect(Item<QPushButton>("resetAll"), &QPushButton::clicked, this, [this] { reset(true); });
  connect(Item<QPushButton>("autoCorrect"), &QPushButton::clicked, this, [this] { autoCorrect(); });
  auto* list = Item<QComboBox>("language");
  const std::vector<VNKOCRLanguage> languages = vnkOCRLanguages();
  for (const VNKOCRLanguage& each : languages) list->addItem(translated(each.name), QString(each.code));
  list->setCurrentIndex(usualLanguage(languages));
  // Connected after the first choice is made, hence the direct call below.
  connect(list, &QComboBox::currentIndexChanged, this, [this] { updateLanguage(); });
  updateLanguage();
}

void FontEncodingDlg::OnInitDialog() {
  browser_.Begin(first_);
  browser_.GetGrid().setFocus();
  changed();
}

bool FontEncodingDlg::isMarked(const DKFont* font, std::uint32_t code) const {
  // Without marked characters every code belongs to the job.
  return marked_.empty() ||
         std::ranges::any_of(marked_, [&](const auto& use) { return use.font == font && use.code.code == code; });
}

// ---- What glyphs stand for

istr FontEncodingDlg::textOf(const DKFontSign& sign) const {
  // A change that is not yet written comes before what the font itself says.
  const auto font = changes_.find(sign.font);
  if (font != changes_.end()) {
    const auto text = font->second.find(sign.code.code);
    if (text != font->second.end()) return text->second;
  }
  return sign.font->Unicode(sign.code.code, sign.code.length);
}

GlyphGrid::Note FontEncodingDlg::noteOf(std::size_t place) const {
  const DKFontSign& sign = browser_.GetSigns().list()[place];
  const istr text = textOf(sign);
  const auto font = unknown_.find(sign.font);
  const bool unread = font != unknown_.end() && std::ranges::find(font->second, sign.code.code) != font->second.end();
  const bool different = text != sign.font->Unicode(sign.code.code, sign.code.length);
  // Control characters and the private use area from E000 to F8FF say nothing to a reader, so a
  // glyph with the text F041 is shown as unknown although the font has an entry for it.
  const bool known = !text.empty() && text[0] >= u' ' && !(text[0] >= 0xE000 && text[0] <= 0xF8FF);
  // A change outranks the rest: a glyph that was unknown and has since been given a text shows as
  // changed.
  return {toQt(text), different ? kChanged : unread || !known ? kUnknown : kUnchanged};
}

void FontEncodingDlg::setText(const istr& text) {
  const DKFontSign* sign = browser_.GetSign();
  // Emptying the field is no change, so the old text stays in force.
  if (!sign || text.empty()) return;
  // Typing the font's own text again takes the change back instead of storing it. The font may
  // then keep an empty map in changes_, which is why changed and WriteIntoFonts look for texts and
  // not just for fonts.
  if (text == sign->font->Unicode(sign->code.code, sign->code.length))
    changes_[sign->font].erase(sign->code.code);
  else
    changes_[sign->font][sign->code.code] = text;
  // A typed answer settles a code that the reading had left open.
  std::erase(unknown_[sign->font], sign->code.code);
  changed();
}

// One character has a number; of several each has its own.
void FontEncodingDlg::showCode() {
  const DKFontSign* sign = browser_.GetSign();
  const istr text = sign ? textOf(*sign) : istr();
  std::size_t at = 0;
  const char32_t character = text.empty() ? 0 : istrNext(text, at);
  // istrNext moves at past the first character, so it was the only one if at has reached the end.
  // "A" gives 65, 41 and 101; a ligature that reads "fi" stops at 1 of 2, and the fields show a
  // dash.
  const bool single = character && at == text.size();
  auto* readsAs = Item<QLineEdit>("readsAs");
  // Setting the same text again would move the cursor to the end while the user is typing.
  if (readsAs->text() != toQt(text)) readsAs->setText(toQt(text));
  for (const auto& [field, base] : {std::pair("decimal", 10), std::pair("hex", 16), std::pair("octal", 8)})
    Item<QLineEdit>(field)->setText(single ? QString::number(uint{character}, base).toUpper() : QStringLiteral("-"));
  Enable({"readsAs", "decimal", "hex", "octal"}, sign);
}

void FontEncodingDlg::readCode(const char* field, int base) {
  bool valid = false;
  const uint code = Item<QLineEdit>(field)->text().toUInt(&valid, base);
  // Surrogates, D800 to DFFF, are no characters of their own and would make invalid text.
  if (valid && code >= U' ' && code <= kLastCharacter && !(code >= 0xD800 && code < 0xE000)) {
    istr text;
    istrAppend(text, code);
    const DKFontSign* sign = browser_.GetSign();
    // editingFinished also comes when the field merely loses the focus. Without the comparison
    // that would strike the code from unknown_ though nobody had typed anything.
    if (sign && textOf(*sign) != text) setText(text);
  }
  // Also after input that was refused, so the field returns to the number in force.
  showCode();
}

void FontEncodingDlg::reset(bool all) {
  std::set<const DKFont*> shown;
  for (const DKFontSign& sign : browser_.GetSigns().list()) shown.insert(sign.font);
  // Without all, only the fonts in the current list lose their changes; work on other fonts stays.
  std::erase_if(changes_, [&](const auto& each) { return all || shown.contains(each.first); });
  std::erase_if(unknown_, [&](const auto& each) { return all || shown.contains(each.first); });
  changed();
}

void FontEncodingDlg::changed() {
  // Empty maps are left over when changes are taken back, so the texts count, not the fonts.
  const bool any = std::ranges::any_of(changes_, [](const auto& each) { return !each.second.empty(); });
  buttons()->button(QDialogButtonBox::Ok)->setEnabled(any);
  Enable({"reset", "resetAll"}, any);
  browser_.GetGrid().viewport()->update();
  browser_.UpdateTexts();
  showCode();
}

// ---- Auto Correct

void FontEncodingDlg::updateLanguage() {
  const QString code = Item<QComboBox>("language")->currentData().toString();
  const QString missing = QString::fromStdString(vnkOCRMissingPackage(code.toStdString()));
  Enable({"autoCorrect"}, missing.isEmpty());
  Item<QLabel>("status")->setText(missing.isEmpty() ? QString()
                                                    : translated("Auto Correct needs the package %1.").arg(missing));
}

void FontEncodingDlg::autoCorrect() {
  constexpr int kContinue = 1, kCancel = 2;
  // Marked characters are few, so the question is asked only for whole fonts.
  if (marked_.empty() &&
      runTaskDialog(this, "autoCorrectTaskDlg", translated("Auto Correct Encoding"),
                    translated("Auto Correcting a whole font's encoding can take a long time.\n\nAre you sure you want "
                               "to continue?"),
                    {{kContinue, translated("Continue with Auto Correct"), {}},
                     {kCancel, translated("Cancel"), {}, true}}) != kContinue)
    return;
  // The fonts that are shown, and all others that can't be read: their pages are the same.
  std::vector<DKFont*> fonts;
  for (const DKFontSign& sign : browser_.GetSigns().list()) {
    if (std::ranges::find(fonts, sign.font) == fonts.end()) fonts.push_back(sign.font);
  }
  if (marked_.empty()) {
    for (DKFont* font : vnkDocFindUnreadableFonts(GetActiveDKDoc())) {
      if (std::ranges::find(fonts, font) == fonts.end()) fonts.push_back(font);
    }
  }
  if (fonts.empty()) {
    Item<QLabel>("status")->setText(translated("There are no signs to read"));
    return;
  }
  int error = 0;
  VNKCodeReader reader(GetActiveDKDoc(), fonts, Item<QComboBox>("language")->currentData().toString().toStdString());
  {
    CProgressDialog progress(translated("Auto Correct"), this);
    // Results are taken over while the reader runs, so the grid fills up as it goes.
    error = reader.Run(&progress.progress(), [&] { take(reader, fonts); });
  }
  // Once more for what came after the last call; after a cancel, what was read so far is kept.
  take(reader, fonts);
  if (error && error != VNK_CANCEL) showErrorMessage(translated("The pages could not be read."));
  vnkErrorClear();
  std::size_t unread = 0;
  for (const auto& [font, codes] : unknown_) unread += codes.size();
  Item<QLabel>("status")->setText(unread ? translated("%1 signs could not be read").arg(unread)
                                         : translated("All signs were read"));
}

// Brings the reader's results so far into changes_ and unknown_. It can run again and again with
// the same reader, as each call sets the same codes anew. A reading replaces a text that was typed
// for the same code.
void FontEncodingDlg::take(const VNKCodeReader& reader, const std::vector<DKFont*>& fonts) {
  for (DKFont* font : fonts) {
    DKCodeTexts& texts = changes_[font];
    for (const auto& [code, text] : reader.GetTexts(font)) {
      // The font needs the length of the code in bytes to look up its own text, and the reader
      // gives only the number.
      const int length = font->kind() == DKFont::Kind::Composite ? 2 : 1;
      if (!isMarked(font, code)) continue;
      if (font->Unicode(code, length) == text)
        texts.erase(code);
      else
        texts[code] = text;
    }
    unknown_[font] = reader.GetUnknown(font);
    // Keeps only open codes that belong to the job and have no change. If 65 and 66 were not read
    // but 66 has been typed, only 65 remains.
    std::erase_if(unknown_[font], [&](std::uint32_t code) { return !isMarked(font, code) || texts.contains(code); });
  }
  changed();
}

// ---- Into the document

void WriteIntoFonts(CMainFrame& frame, const FontEncodingDlg::Changes& changes) {
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  DKDoc* doc = document.GetDKDoc();
  const auto map = std::make_shared<DKFontEncodingMap>();
  for (const auto& [font, texts] : changes) {
    for (const auto& [code, text] : texts) map->Set(dkFontGetName(font), code, text);
  }
  // The fonts can't be written here, so the map becomes a setting for the whole program and the
  // texts are read again with it. The former map is put back once, when the content goes, so that
  // the next document doesn't inherit it.
  if (!document.CheckPermission(DK_PERM_MODIFY)) {
    const auto before = dkSettings().fontEncodingMap;
    dkSettings().fontEncodingMap = map;
    vnkDocRereadTexts(doc);
    QObject::connect(
        &document, &CTalvekSevoDoc::ContentGoing, &document, [before] { dkSettings().fontEncodingMap = before; },
        Qt::SingleShotConnection);
    return;
  }
  const DocChange all{DocChange::Text, 0, dkDocGetPageCount(doc) - 1};
  document.Edit("Remap Fonts", DK_PERM_MODIFY, all, [&] {
    const DKSettingsScope settings;
    dkSettings().fontEncodingMap = map;
    for (const auto& [font, texts] : changes) {
      // A font whose changes were all taken back is not rewritten.
      if (texts.empty()) continue;
      // The first failure ends the edit with its error, before any text is read again.
      if (const int error = dkFontUpdateEncoding(font)) return error;
    }
    vnkDocRereadTexts(doc);
    return 0;
  });
}
