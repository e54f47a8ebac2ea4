/*
 * Holds two dialogs that pair fonts with substitutes. CFontSubs edits the table of pairs kept in
 * the document: it works on its own copy, pairs_, which add, delete and load change and which goes
 * back to the document only with OK. FontReplaceDlg goes through fonts with missing letters one by
 * one and collects a choice for each name; AskForFonts() runs it and hands the choices over. In
 * the first, table rows and pairs_ share one order, so a row number is an index into both.
 */
#include "editor/fonts/fontsubs.h"

#include <QComboBox>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/security/dksecurity.h"
#include "global/ichartype.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/fontlist.h"
#include "utils/msgbox.h"
#include "utils/qttext.h"

namespace {

// By the names that files give them: each style has one of its own.
QStringList documentFonts() {
  QStringList names;
  for (const DKFontListEntry& entry : dkDocGetFontList(GetActiveDKDoc()))
    names += QString::fromStdString(std::string(stripSubsetTag(entry.name)));
  // Duplicates arise from the stripping, so they are removed after it: ABCDEF+Serif and
  // GHIJKL+Serif both become Serif.
  names.removeDuplicates();
  return names;
}

void fill(QComboBox& box, const QStringList& names) {
  box.addItems(names);
  // Without this, Enter in the box would add the typed name to its list. The index -1 below leaves
  // the box empty instead of showing the first font as if chosen.
  box.setInsertPolicy(QComboBox::NoInsert);
  box.setCurrentIndex(-1);
}

}  // namespace

// ---- The table

CFontSubs::CFontSubs(CMainFrame& frame)
    : CDialog("FontSubstitutions", &frame), frame_(frame), pairs_(dkReplaceDictGet(GetActiveDKDoc())) {
  QStringList names = documentFonts();
  fill(*Item<QComboBox>("old"), names);
  for (const DKInstalledFont& font : dkGetInstalledFontList()) names += QString::fromStdString(font.name);
  names.removeDuplicates();
  fill(*Item<QComboBox>("new"), names);
  for (const char* box : {"old", "new"})
    connect(Item<QComboBox>(box), &QComboBox::editTextChanged, this, [this] { update(); });
  connect(Item<QTreeWidget>("pairs"), &QTreeWidget::itemSelectionChanged, this, [this] { select(); });
  const auto onClick = [this](const char* button, void (CFontSubs::*run)()) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, run);
  };
  onClick("add", &CFontSubs::add);
  onClick("delete", &CFontSubs::remove);
  onClick("load", &CFontSubs::load);
  onClick("save", &CFontSubs::save);
  // Has to come before list(): update() reads the state of "old" as the sign that the document may
  // be modified.
  Enable({"old", "new", "load"}, frame.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
  list();
}

int CFontSubs::row() const {
  const auto* table = Item<QTreeWidget>("pairs");
  return table->selectedItems().isEmpty() ? -1 : table->indexOfTopLevelItem(table->selectedItems().first());
}

void CFontSubs::list() {
  auto* table = Item<QTreeWidget>("pairs");
  table->clear();
  for (const DKFontReplacement& pair : pairs_)
    new QTreeWidgetItem(table, {QString::fromStdString(pair.font), QString::fromStdString(pair.by)});
  table->resizeColumnToContents(0);
  update();
}

void CFontSubs::select() {
  if (const int at = row(); at >= 0) {
    const DKFontReplacement pair = pairs_[static_cast<std::size_t>(at)];
    Item<QComboBox>("old")->setEditText(QString::fromStdString(pair.font));
    Item<QComboBox>("new")->setEditText(QString::fromStdString(pair.by));
  }
  update();
}

void CFontSubs::update() {
  const QString old = Item<QComboBox>("old")->currentText().trimmed(),
                by = Item<QComboBox>("new")->currentText().trimmed();
  Item<QPushButton>("add")->setText(translated(row() < 0 ? "&Add" : "&Change"));
  // The names are trimmed just as add() trims them, so a name that differs from the other by outer
  // blanks alone counts as equal.
  Enable({"add"}, item("old")->isEnabled() && !old.isEmpty() && !by.isEmpty() && old != by);
  Enable({"delete"}, item("old")->isEnabled() && row() >= 0);
  Enable({"save"}, !pairs_.empty());
}

// A font has one replacement.
void CFontSubs::add() {
  const DKFontReplacement pair{Item<QComboBox>("old")->currentText().trimmed().toStdString(),
                               Item<QComboBox>("new")->currentText().trimmed().toStdString()};
  // A selected row is being changed, so its pair goes even if the font was renamed. With A to X
  // and C to Y, changing the first into C to Z removes both, and the one pair C to Z remains.
  if (const int at = row(); at >= 0) pairs_.erase(pairs_.begin() + at);
  std::erase_if(pairs_, [&](const DKFontReplacement& each) { return each.font == pair.font; });
  // The search needs pairs_ sorted by font already, also when they came from the document or a
  // file; inserting here keeps that order.
  const auto place = std::ranges::lower_bound(pairs_, pair.font, {}, &DKFontReplacement::font);
  pairs_.insert(place, pair);
  list();
}

void CFontSubs::remove() {
  const int at = row();
  if (at < 0) return;
  pairs_.erase(pairs_.begin() + at);
  list();
  auto* table = Item<QTreeWidget>("pairs");
  // Selects the row that moved up, so that deleting can go on. After the last of three rows, at is
  // 2 and two rows remain, so row 1 is taken; with none left the index is -1 and nothing is
  // selected.
  table->setCurrentItem(table->topLevelItem(std::min(at, table->topLevelItemCount() - 1)));
  table->setFocus();
}

void CFontSubs::load() {
  const QString path =
      askOpenFile(this, translated("Select font substitution file to load"), translated("Text (*.txt);;All Files (*)"));
  if (path.isEmpty()) return;
  if (dkReplaceDictReadFile(path.toStdString(), pairs_)) showErrorMessage(translated("The file could not be read."));
  list();
}

void CFontSubs::save() {
  const QString path = askSaveFile(this, translated("Export Font Substitutions"), translated("Font substs"),
                                   translated("Text (*.txt)"), QStringLiteral("txt"));
  if (path.isEmpty()) return;
  const std::string name = QFileInfo(QString::fromStdString(GetActiveDKDoc()->path)).fileName().toStdString();
  if (dkReplaceDictWriteFile(path.toStdString(), name, pairs_))
    showErrorMessage(translated("The font substitutions could not be saved."));
}

void CFontSubs::OnOK() {
  DKDoc* doc = GetActiveDKDoc();
  // Edit() is called only for a real change, so OK on an untouched table leaves the document
  // alone.
  if (pairs_ != dkReplaceDictGet(doc)) {
    frame_.GetActiveDocument().Edit("Font Substitutions", DK_PERM_MODIFY, {DocChange::Facts}, [&] {
      dkReplaceDictSet(doc, pairs_);
      return 0;
    });
  }
  End(Accepted);
}

// ---- Missing letters

FontReplaceDlg::FontReplaceDlg(CMainFrame& frame, QWidget* parent, std::vector<DKFontNeed>& needs)
    : CDialog("FontProblems", parent), frame_(frame), needs_(needs) {
  Item<QPushButton>("change")->setDefault(true);
  connect(Item<QComboBox>("substitute"), &QComboBox::editTextChanged, this,
          [this] { Item<QLabel>("status")->clear(); });
  connect(Item<QPushButton>("change"), &QPushButton::clicked, this, [this] { change(); });
  // Ignoring counts as a choice too: the mark takes the place of a font name, and the font isn't
  // asked about again.
  connect(Item<QPushButton>("ignore"), &QPushButton::clicked, this, [this] { resolve(kDKReplaceIgnore); });
}

// A word has letters of one font. Signs and words of other scripts may keep theirs, so a Hebrew font needs no Latin
// ones.
static istr neededOf(const DKFontNeed& need) {
  // There are just two groups, Latin and the rest: é (U+00E9) falls into the first, Cyrillic and
  // Hebrew both into the second.
  const auto isLatin = [](char32_t c) { return c < 0x250; };
  const auto has = [&](istrview letters, bool latin) {
    istr found;
    for (std::size_t at = 0; at < letters.size();)
      if (const char32_t c = istrNext(letters, at); vnkIsAlpha(c) && isLatin(c) == latin) istrAppend(found, c);
    return found;
  };
  istr needed = need.missing;
  // A group with a missing letter is needed whole, so that its words stay in one font. With "aбв1"
  // in use and "в" missing, "бв" is added but not "a" or "1"; a missing "!" alone adds nothing.
  // Letters may occur twice in the result.
  for (const bool latin : {false, true})
    if (!has(need.missing, latin).empty()) needed += has(need.letters, latin);
  return needed;
}

// Fonts of one name are asked about once.
void FontReplaceDlg::showNext() {
  const auto isDone = [this](const DKFontNeed& need) {
    return need.missing.empty() ||
           std::ranges::find(choices_, stripSubsetTag(need.font), &DKFontReplacement::font) != choices_.end();
  };
  while (current_ < needs_.size() && isDone(needs_[current_])) ++current_;
  if (current_ == needs_.size()) return End(Accepted);
  const DKFontNeed& need = needs_[current_];
  Item<QLabel>("font")->setText(QString::fromStdString(std::string(stripSubsetTag(need.font))));
  Item<QLabel>("status")->clear();
  // Looked up by the full name with its subset tag, unlike the label and the choices. If the
  // document has no such font, nothing is suggested.
  const DKFont* font = dkDocGetFontByName(GetActiveDKDoc(), need.font);
  const DKInstalledFont* alike = font ? dkFontFindInstalledAlike(font, neededOf(need)) : nullptr;
  Item<CCustFontComboBox>("substitute")->SelectFont(alike ? alike->name : std::string());
  auto* table = Item<QTreeWidget>("letters");
  table->clear();
  for (std::size_t at = 0; at < need.missing.size();) {
    const std::size_t first = at;
    const char32_t letter = istrNext(need.missing, at);
    new QTreeWidgetItem(
        table, {toQt(istrview(need.missing).substr(first, at - first)), QString::number(uint{letter}, 16).toUpper(),
                QString::fromStdString(vnkCharName(letter))});
  }
  if (need.page >= 0) frame_.GetSevoView().GoToPageIndex(need.page);
  item("substitute")->setFocus();
}

void FontReplaceDlg::change() {
  const FontVariation choice = Item<CCustFontComboBox>("substitute")->GetChoice();
  if (choice.name.empty()) return Item<QLabel>("status")->setText(translated("Choose the new font first."));
  // Tested against the same letters as the suggestion, not just the missing ones. Of those
  // lacking, the message names the first, padded to four digits: é is shown as U+00e9.
  const istr missing = dkFontNameFindMissing(GetActiveDKDoc(), choice.name, neededOf(needs_[current_]));
  if (missing.empty()) return resolve(stripSubsetTag(choice.name));
  std::size_t at = 0;
  Item<QLabel>("status")->setText(
      translated("The chosen font does not have all the characters required - (U+%1).\nPlease choose another.")
          .arg(uint{istrNext(missing, at)}, 4, 16, QLatin1Char('0')));
  adjustSize();
}

void FontReplaceDlg::resolve(std::string_view by) {
  // Has to be stored before showNext(), which finds the current font done by this entry; otherwise
  // it would ask for the same one again.
  choices_.push_back({std::string(stripSubsetTag(needs_[current_].font)), std::string(by)});
  showNext();
}

// False means that the user gave up. `chosen` is then left as it was, and likewise when no letters
// are missing and no window opens. Otherwise it is replaced, with ignored fonts among the pairs.
bool AskForFonts(CMainFrame& frame, QWidget* parent, std::vector<DKFontNeed>& needs,
                 std::vector<DKFontReplacement>& chosen) {
  if (std::ranges::all_of(needs, [](const DKFontNeed& need) { return need.missing.empty(); })) return true;
  FontReplaceDlg dialog(frame, parent, needs);
  if (dialog.DoModal() != QDialog::Accepted) return false;
  chosen = dialog.GetChoices();
  return true;
}
