/*
 * Keeps the user's preferences between runs and hands some of them to the engine. One table ties
 * keys to fields by member pointers and drives reading, writing, merging and the engine's
 * switches. initTalvekPreferences fills two records from the settings file: the one the program
 * works with, and atStart, which shows saveTalvekPreferences what was changed here. Saving reads
 * the file anew, lays those changes over it and writes it back.
 */
#include "utils/prefs.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>
#include <variant>
#include <vector>

#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontremap.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "talvek3/macros/vnkstyle.h"
#include "utils/appservices.h"

namespace {

constexpr char kOwner[] = "DOVRA";
constexpr int kVersion = 100;
constexpr char kSection[] = "PREFS";

// In the order of the list in the preferences.
constexpr ChangeColour kChangeColours[] = {{255, 0, 0},     {0, 255, 0},     {0, 0, 255},
                                           {255, 200, 200}, {200, 255, 200}, {200, 200, 255},
                                           {255, 255, 0},   {255, 128, 0},   {128, 0, 255}};

using P = TalvekPreferences;
// Matters to reading alone: writeKey goes by the type of the field and stores WriteOnly keys, too.
enum class How {
  Plain,
  Number,     // as C reads numbers: with a sign, hexadecimal behind 0x
  WriteOnly,  // what the file says does not count
};
// The type of the held pointer decides how the value is read and written. A key with an engine
// switch must hold a bool, since ApplyPreferences takes that one with std::get, which throws for
// another type.
struct Key {
  const char* name;
  std::variant<bool P::*, int P::*, std::string P::*, istr P::*> field;
  How how = How::Plain;
  bool DKSettings::*engine = nullptr;  ///< the switch of the engine that follows it
};

// A preference needs an entry here to outlast the program; diagnostic has none, and so is off
// again at each start.
const Key kOwnKeys[] = {
    {"Language", &P::language},
    {"Ruler Units", &P::rulerUnits},
    {"Para Units", &P::paraUnits},
    {"Hyphenation", &P::hyphenation},
    {"Ignore numbers", &P::ignoreNumbers},
    {"Ignore Uppercase", &P::ignoreUppercase},
    {"Ignore non latin", &P::ignoreNonLatin},
    {"Smart Quotes", &P::smartQuotes},
    {"Show Invisibles", &P::showInvisibles},
    {"Show Changes", &P::showChanges},
    {"Change Colour", &P::changeColour, How::Number},
    {"Show Text Popups", &P::showTextPopups},
    {"Default Tool", &P::defaultTool, How::Number},
    {"Show Outlines", &P::showOutlines, How::WriteOnly},
    {"Show Fields", &P::showFields},
    {"Show Text Boxes", &P::showTextBoxes},
    {"Word-wrap Single-Line Paras", &P::wrapSingleLines, How::Plain, &DKSettings::wrapSingleLines},
    {"Remove Redundant Clips", &P::removeRedundantClips},
    {"Subset Fonts", &P::subsetFonts, How::WriteOnly},
    {"Ruler Visible", &P::rulerVisible},
    {"Paste With Formatting", &P::pasteWithFormatting},
    {"Paste in Original Pos", &P::pasteInOriginalPos},
    {"Smooth Lines", &P::smoothLines},
    {"Font Name", &P::fontName},
    {"Font Size", &P::fontSize},
    {"Text Plus Font Name", &P::textPlusFontName},
    {"Text Plus Font Size", &P::textPlusFontSize},
    {"Include Cropped Text", &P::includeCroppedText, How::Plain, &DKSettings::includeCroppedText},
    {"Detect Tabs", &P::detectTabs, How::Plain, &DKSettings::detectTabs},
    {"Detect Bold", &P::detectBold, How::Plain, &DKSettings::detectBold},
    {"Detect Underlines", &P::detectUnderlines, How::Plain, &DKSettings::detectLines},
    {"Detect Lists", &P::detectLists, How::WriteOnly},
    {"Search Bold Italic", &P::searchBoldItalic},
    {"Charset File", &P::charsetFile},
    {"User Defined Stamps Dir", &P::stampsFolder},
    {"Redact Colour", &P::redactColour, How::Number},
    {"Redact Label", &P::redactLabel},
    {"Backup On Save", &P::backupOnSave},
    {"Do Auto Save", &P::doAutoSave},
    {"Auto Save Interval", &P::autoSaveInterval},
    {"Add Dovra Info", &P::addDovraInfo, How::Number},
    {"Save as PDF 1.4", &P::savePDF14, How::Plain, &DKSettings::savePDF14},
    {"Check for Overset", &P::checkForOverset},
    {"Overset Ask", &P::oversetAsk},
    {"Overset Remedy", &P::oversetRemedy, How::Plain, &DKSettings::growAllBoxes},
    {"Default Zoom", &P::defaultZoom, How::Number},
    {"Override Open Action", &P::overrideOpenAction},
    {"Num Batch Pages", &P::batchPages},
    {"Update Check", &P::updateCheck, How::Number},
    {"Trans XML Config", &P::transXMLConfig},
    {"Trans Text Config", &P::transTextConfig},
};

// With those of exports, which have names of their own. Numbers are read as C does it, but for those that are flags.
const std::vector<Key>& allKeys() {
  static const std::vector<Key> keys = [] {
    std::vector<Key> all(std::begin(kOwnKeys), std::end(kOwnKeys));
    for (const ExportKey& key : exportGetKeys())
      std::visit([&](auto field) { all.push_back({key.name, field, How::Number}); }, key.field);
    return all;
  }();
  return keys;
}

// Joins lambdas into one object, from which std::visit picks the one for the held pointer. A type
// added to the variant of Key does not compile until readKey and writeKey can take it.
template <class... T>
struct Cases : T... {
  using T::operator()...;
};

// A key that the file lacks leaves the field alone, which keeps the default that AppPrefsLoad has
// put there. Flags are true for any number but 0.
void readKey(P& record, const Prefs& file, const Key& key) {
  if (key.how == How::WriteOnly || !prefsGetValue(file, kSection, key.name)) return;
  std::visit(Cases{[&](bool P::*field) { record.*field = prefsGetInt(file, kSection, key.name) != 0; },
                   [&](int P::*field) {
                     record.*field = key.how == How::Number ? prefsGetNumber(file, kSection, key.name)
                                                            : prefsGetInt(file, kSection, key.name);
                   },
                   [&](std::string P::*field) { record.*field = prefsGetStr(file, kSection, key.name); },
                   [&](istr P::*field) { record.*field = prefsGetIStr(file, kSection, key.name); }},
             key.field);
}

void writeKey(const P& record, Prefs& file, const Key& key) {
  std::visit(Cases{[&](bool P::*field) { prefsSetBool(file, kSection, key.name, record.*field); },
                   [&](int P::*field) { prefsSetIntValue(file, kSection, key.name, record.*field); },
                   [&](std::string P::*field) { prefsSetUTF8(file, kSection, key.name, record.*field); },
                   [&](istr P::*field) { prefsSetIStr(file, kSection, key.name, record.*field); }},
             key.field);
}

std::string settingsPath() {
  return vnkPathJoin(GetUserDataFolder(), GetProductName().toStdString() + ".cfg");
}

}  // namespace

// An unknown name is replaced in the record itself, by Millimeters for paragraphs and Centimeters
// for the ruler. The indexes 2 and 1 depend on the order of kUnitNames.
int TalvekPreferences::GetUnitIndex(bool paragraphs) {
  std::string& name = paragraphs ? paraUnits : rulerUnits;
  const auto* unit = std::find_if(std::begin(kUnitNames), std::end(kUnitNames),
                                  [&](const UnitName& each) { return name == each.name; });
  if (unit == std::end(kUnitNames)) {
    unit = &kUnitNames[paragraphs ? 2 : 1];
    name = unit->name;
  }
  return static_cast<int>(unit - kUnitNames);
}

int AppPrefsLoad(TalvekPreferences& record, std::unique_ptr<Prefs> file) {
  if (file->owner != kOwner) return vnkErrorSet(VNK_BAD_FILENAME, "Talvek Prefs File Invalid");
  // Defaults first, since readKey skips what the file lacks; otherwise values of an earlier load
  // would stay. The owner is checked before this, so a file of another program leaves the record
  // as it was.
  record = {};
  for (const Key& key : allKeys()) readKey(record, *file, key);
  if (record.batchPages <= 0) record.batchPages = 150;
  if (record.autoSaveInterval <= 0) record.autoSaveInterval = 9;
  for (std::string P::*field : {&P::backgroundColour, &P::backgroundImage}) {
    if (record.*field == "(null)") (record.*field).clear();
  }
  if (record.transXMLConfig.empty()) record.transXMLConfig = "transXML.cfg";
  if (record.transTextConfig.empty()) record.transTextConfig = "transText.cfg";
  // Moved last, as readKey needs it above. AppPrefsSave writes into this same object, so sections
  // and keys that the table does not name survive.
  record.file = std::move(file);
  return 0;
}

// Changes the file in memory only; prefsWrite has to bring it to disk.
void AppPrefsSave(TalvekPreferences& record) {
  if (!record.file) record.file = std::make_unique<Prefs>(kOwner, kVersion);
  record.file->version = std::max(record.file->version, kVersion);  // a newer program's keys are kept, too
  if (record.fontSizeLimit == 0) record.fontSizeLimit = 40;
  for (const Key& key : allKeys()) writeKey(record, *record.file, key);
}

// The list has nine colours, so 0 to 8 count; a 9 or -1 from the settings gives the first, red.
const ChangeColour& TalvekPreferences::GetChangeColour() const {
  const bool known = changeColour >= 0 && changeColour < static_cast<int>(std::size(kChangeColours));
  return kChangeColours[known ? changeColour : 0];
}

namespace {

TalvekPreferences atStart;  // what was stored when this window began, or when it last stored something

// The user's settings, else those that come with the program; a damaged file counts as none.
std::unique_ptr<Prefs> readSettings() {
  const VNKErrorGuard guard;
  const std::string path = settingsPath(), shipped = vnkPathJoin(GetDataFolder(), "Dovra.cfg");
  // When the user's file is missing or cannot be read, the first turn copies the shipped one over
  // it and the second reads the copy. If that fails too, an empty file with the right owner is
  // returned, never null. Each turn takes a new Prefs, so nothing remains of one that was read
  // halfway.
  for (const bool again : {false, true}) {
    auto file = std::make_unique<Prefs>(kOwner, kVersion);
    if (vnkFileExists(path) && prefsReadFile(*file, path) == 0) return file;
    if (again || !vnkFileExists(shipped) || vnkCopyFile(shipped, path)) break;
  }
  return std::make_unique<Prefs>(kOwner, kVersion);
}

// What the user says that codes of fonts stand for: "[FONT MAP:Name]", and in it "d65 =B;".
std::shared_ptr<const DKFontEncodingMap> readFontMap(const Prefs& file) {
  constexpr std::string_view kFontMap = "FONT MAP:";
  auto map = std::make_shared<DKFontEncodingMap>();
  for (const PrefsSection& section : file.sections) {
    if (!section.name().starts_with(kFontMap)) continue;
    std::string font = section.name().substr(kFontMap.size());
    // Blanks after the colon are dropped: "FONT MAP: Symbol" gives "Symbol". A name of blanks
    // alone becomes empty, as erase then gets npos for its count.
    font.erase(0, font.find_first_not_of(' '));
    for (const PrefsEntry& entry : section.entries()) {
      std::uint32_t code = 0;
      if (prefsReadCode(entry.key, code)) map->Set(font, code, entry.value);
    }
  }
  return map;
}

}  // namespace

int initTalvekPreferences() {
  // Read twice rather than copied: the record holds its file by a shared pointer, so a copy would
  // have the same Prefs as atStart.
  if (const int error = AppPrefsLoad(atStart, readSettings())) return error;
  if (const int error = AppPrefsLoad(GetTalvekPreferences(), readSettings())) return error;
  TalvekPreferences& preferences = GetTalvekPreferences();
  dkSettings().fontEncodingMap = readFontMap(*preferences.file);
  // Set after loading, because AppPrefsLoad resets the whole record.
  preferences.configFile = vnkPathJoin(GetDataFolder(), "TalvekX.cfg");
  preferences.wordsFile = vnkPathJoin(GetDataFolder(), "wordmap.txt");
  preferences.bylinesFile = vnkPathJoin(GetDataFolder(), "bylines.txt");
  preferences.fontsFile = settingsPath();
  vnkStyleSetFolder(vnkPathJoin(GetDataFolder(), "export"));
  return 0;
}

// Other windows of the program may have stored something since: only what was changed here goes over that.
int saveTalvekPreferences() {
  const P& mine = GetTalvekPreferences();
  P stored;
  if (const int error = AppPrefsLoad(stored, readSettings())) return error;
  // If another window has stored font size 14 and only the ruler was switched off here, `stored`
  // keeps the 14 and takes the ruler from `mine`. When both changed the same key, the later save
  // wins.
  for (const Key& key : allKeys()) {
    std::visit(
        [&](auto field) {
          if (mine.*field != atStart.*field) stored.*field = mine.*field;
        },
        key.field);
  }
  AppPrefsSave(stored);
  if (const int error = prefsWrite(*stored.file, settingsPath())) return error;
  // Done only after a successful write, so that changes still count as unsaved when it fails. It
  // takes our values and not the stored ones: a key that another window changed stays equal in
  // both records here, and the next save does not put our older value over it.
  for (const Key& key : allKeys()) std::visit([&](auto field) { atStart.*field = mine.*field; }, key.field);
  return 0;
}

TalvekPreferences& GetTalvekPreferences() {
  static TalvekPreferences preferences;
  return preferences;
}

bool ApplyPreferences(const TalvekPreferences& before, const TalvekPreferences& now) {
  for (const Key& key : allKeys()) {
    if (!key.engine) continue;
    // diagnostic turns off the switches for reading text, while savePDF14 concerns saving and
    // keeps the user's choice. With detectTabs and diagnostic both on, the engine gets false for
    // tabs.
    const bool reads = key.engine != &DKSettings::savePDF14;
    dkSettings().*key.engine = now.*std::get<bool P::*>(key.field) && !(now.diagnostic && reads);
  }
  // Comes from the global record and not from `now`, so a new folder has to be there before this
  // call.
  dkSettings().userStampFolder = GetUserStampsFolder();
  const auto detects = [](const P& record) {
    return std::tuple(record.detectTabs, record.detectBold, record.detectUnderlines, record.wrapSingleLines,
                      record.oversetRemedy, record.diagnostic);
  };
  return detects(before) != detects(now);
}

std::string GetUserStampsFolder() {
  const std::string& chosen = GetTalvekPreferences().stampsFolder;
  return chosen.empty() ? vnkPathJoin(GetUserDataFolder(), "stamps") : chosen;
}
