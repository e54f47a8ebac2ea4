// Each preference does something. The table says where people see it; who adds a key adds its row.
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QListWidget>
#include <map>

#include "commandnames.h"
#include "tests/windows/editorwindow.h"
#include "utils/prefs.h"

namespace {

// Tells the test how to try a preference: with a control it is changed in the preferences dialog,
// with a command it is switched by running that command, and with neither the key only counts as
// known. The texts default to "" and not to null, since the test reads their first character to
// see whether they are set.
struct Seen {
  const char* page = "";     ///< of the preferences
  const char* control = "";  ///< there
  int command = 0;           ///< that switches it
};
// Both are the same empty row, so the test treats them alike; the two names only tell the reader
// why nothing is tried. They have to stand above kKeys, which is filled from them.
const Seen kElsewhere{}, kKept{};  // in the dialog or file that needs it; read and written for other versions

// Keys are spelled exactly as in the PREFS section, and page and control are the object names that
// findChild() looks for, so renaming a widget means changing its row. A key stands here once, for
// a map keeps a single row for equal keys.
const std::map<std::string, Seen> kKeys = {
    {"Language", {"PrefsSpelling", "spelling"}},
    {"Hyphenation", {"PrefsSpelling", "hyphenation"}},
    {"Ignore numbers", {"PrefsSpelling", "numbers"}},
    {"Ignore Uppercase", {"PrefsSpelling", "upperCase"}},
    {"Ignore non latin", {"PrefsSpelling", "nonLatin"}},
    {"Ruler Units", {"PrefsEditing", "units"}},
    {"Default Tool", {"PrefsEditing", "tool"}},
    {"Show Changes", {"PrefsEditing", "showChanges"}},
    {"Change Colour", {"PrefsEditing", "changeColour"}},
    {"Smart Quotes", {"PrefsEditing", "smartQuotes"}},
    {"Paste With Formatting", {"PrefsEditing", "pasteFormats"}},
    {"Smooth Lines", {"PrefsEditing", "smoothLines"}},
    {"Detect Bold", {"PrefsEditing", "detectBold"}},
    {"Detect Tabs", {"PrefsEditing", "detectTabs"}},
    {"Detect Underlines", {"PrefsEditing", "detectLines"}},
    {"Include Cropped Text", {"PrefsEditing", "croppedText"}},
    {"User Defined Stamps Dir", {"PrefsEditing", "stamps"}},
    {"Backup On Save", {"PrefsSaving", "backup"}},
    {"Do Auto Save", {"PrefsSaving", "autoSave"}},
    {"Auto Save Interval", {"PrefsSaving", "minutes"}},
    {"Save as PDF 1.4", {"PrefsSaving", "pdf14"}},
    {"Check for Overset", {"PrefsSaving", "overset"}},
    {"Add Dovra Info", {"PrefsSaving", "layoutInfo"}},
    {"Default Zoom", {"PrefsLoading", "zoom"}},
    {"Override Open Action", {"PrefsLoading", "override"}},
    {"Update Check", {"PrefsLoading", "updates"}},
    {"Trans XML Config", {"PrefsTranslation", "xml"}},
    {"Trans Text Config", {"PrefsTranslation", "text"}},
    {"Show Invisibles", {.command = Cmd::NonPrintingCharacters}},
    {"Show Outlines", {.command = Cmd::Outlines}},
    {"Show Fields", {.command = Cmd::FieldShading}},
    {"Show Text Boxes", {.command = Cmd::Boundaries}},
    {"Ruler Visible", {.command = Cmd::Rulers}},
    {"Para Units", kElsewhere},  // Text Spacing
    {"Font Name", kElsewhere},   // the Text Format bar
    {"Font Size", kElsewhere},
    {"Text Plus Font Name", kElsewhere},
    {"Text Plus Font Size", kElsewhere},
    {"Search Bold Italic", kElsewhere},  // Font Report
    {"Charset File", kElsewhere},
    {"Redact Colour", kElsewhere},  // Redact
    {"Redact Label", kElsewhere},
    {"Overset Ask", kElsewhere},  // the note at a text without room
    // the dialogs of exports, and the styles that they use
    {"JPEG Quality", kElsewhere},
    {"Right2Left Reading", kElsewhere},
    {"Output Images", kElsewhere},
    {"Image Format", kElsewhere},
    {"ImageSubfolder", kElsewhere},
    {"Subfolder", kElsewhere},
    {"File Per Page", kElsewhere},
    {"Hyperlinks", kElsewhere},
    {"Page Breaks", kElsewhere},
    {"PageBreakText", kElsewhere},
    {"Character Encoding", kElsewhere},
    {"Render Rez", kElsewhere},
    {"Render Depth", kElsewhere},
    {"Page Header", kElsewhere},
    {"Page Footer", kElsewhere},
    {"Page Header File", kElsewhere},
    {"Page Footer File", kElsewhere},
    {"Add Page links", kElsewhere},
    {"Link text for previous", kElsewhere},
    {"Link text for first", kElsewhere},
    {"Link text for next", kElsewhere},
    {"Image borders in HTML", kElsewhere},
    {"Background color in HTML", kElsewhere},
    {"Background image in HTML", kElsewhere},
    // only in the settings file
    {"Word-wrap Single-Line Paras", kElsewhere},
    {"Paste in Original Pos", kElsewhere},
    {"Overset Remedy", kElsewhere},
    {"Show Text Popups", {"PrefsEditing", "textPopups"}},
    {"Remove Redundant Clips", kKept},
    {"Subset Fonts", kKept},
    {"Detect Lists", kKept},
    {"Num Batch Pages", kKept},
    {"Output Text", kKept},
    {"Output Format", kKept},
    {"RenderPage", kKept},
    {"Include Captions", kKept},
    {"Retain Layout", kKept},
    {"Ignore Text", kKept},
    {"Interpret as a book", kKept},
    {"Preserve Line Breaks", kKept},
    {"Dehyphenation", kKept},
    {"Bookmarks", kKept},
    {"Complex", kKept},
    {"Font Size Limit", kKept},
    {"Use Threads if Found", kKept},
    {"Tab Table", kKept},
    {"Illustrations", kKept},
    {"OPI Names", kKept},
    {"Scale Mode", kKept},
    {"XScale", kKept},
    {"YScale", kKept},
    {"HTML 4.0 Tab.", kKept},
    {"Use Frames", kKept},
};

}  // namespace

// Adds nothing to the window; it gives the test a suite name of its own.
class PreferenceKeys : public EditorWindow {};

// Takes the stored values before and after one visit to the dialog that changes every control in
// the table, then tries the commands one by one, and at last looks for stored keys that the table
// lacks.
TEST_F(PreferenceKeys, EachKeyHasAPlaceWherePeopleSeeIt) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("prefs.pdf", 1))));
  // Saves first, because the values are read from the settings file object and not from the
  // fields. Read as strings, switches, numbers and texts can all be compared in the same way.
  const auto valuesNow = [] {
    AppPrefsSave(GetTalvekPreferences());
    std::map<std::string, std::string> values;
    for (const auto& [key, seen] : kKeys) values[key] = prefsGetStr(*GetTalvekPreferences().file, "PREFS", key);
    return values;
  };
  // The preferences are global, so they are copied here and put back at the end.
  const TalvekPreferences kept = GetTalvekPreferences();
  const std::map<std::string, std::string> before = valuesNow();
  const auto changeAll = [](QDialog& sheet) {
    auto* titles = sheet.findChild<QListWidget*>();
    for (int i = 0; i < titles->count(); ++i) titles->setCurrentRow(i);  // each page is filled when it is shown
    for (const auto& [key, seen] : kKeys) {
      if (!*seen.control) continue;
      SCOPED_TRACE(key);
      // The control is looked for inside its page, so its name has to be unique there and not in
      // the whole dialog.
      const auto* page = sheet.findChild<QWidget*>(seen.page);
      ASSERT_TRUE(page);
      auto* control = page->findChild<QWidget*>(seen.control);
      ASSERT_TRUE(control);
      // qobject_cast gives null for another class, so at most one of these four lines acts on a
      // control. A control of a fifth kind would stay as it is and fail the comparison of before
      // and after.
      if (auto* box = qobject_cast<QAbstractButton*>(control)) box->setChecked(!box->isChecked());
      // Goes to the next entry and from the last to the first: of three, index 2 becomes (2 + 1) %
      // 3 = 0. The list needs at least two entries for its value to change.
      if (auto* list = qobject_cast<QComboBox*>(control))
        list->setCurrentIndex((list->currentIndex() + 1) % list->count());
      // A number that already stands at its maximum would not move, so the value before has to be
      // below it.
      if (auto* number = qobject_cast<QDoubleSpinBox*>(control)) number->stepUp();
      if (auto* text = qobject_cast<QLineEdit*>(control)) text->setText("other");
    }
    sheet.accept();
  };
  answering({changeAll}, [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
  const std::map<std::string, std::string> after = valuesNow();
  for (const auto& [key, seen] : kKeys) {
    if (*seen.control) {
      EXPECT_NE(after.at(key), before.at(key)) << key;
    }
    if (!seen.command) continue;
    // Compared with the values after the dialog, so that only the command can have made the
    // difference. The second run switches it back, and the next row starts from the same state.
    EXPECT_TRUE(run(seen.command)) << key;
    EXPECT_NE(valuesNow()[key], after.at(key)) << key;
    run(seen.command);
  }
  // The other direction: every key that saving has written needs a row, so a new preference
  // without one fails here.
  const PrefsSection* section = prefsFindSection(*GetTalvekPreferences().file, "PREFS");
  ASSERT_TRUE(section);
  for (const PrefsEntry& each : section->entries())
    EXPECT_TRUE(kKeys.contains(each.key)) << each.key << " has no row above";
  GetTalvekPreferences() = kept;
}
