// The user's preferences: section PREFS of the settings file, read at the start and written at the end.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "global/prefs.h"
#include "talvek3/writers/exportsettings.h"

/// A colour in which edited text can be shown.
struct ChangeColour {
  std::uint8_t red, green, blue;
};

struct TalvekPreferences : ExportSettings {
  // Editing, display and spelling
  std::string language = "VELNO";  ///< a code of the spelling languages; "VELNO" for that of the desktop
  std::string rulerUnits = "Centimeters", paraUnits = "Millimeters";  ///< names of kUnitNames
  bool hyphenation = true, ignoreNumbers = true, ignoreUppercase = true, ignoreNonLatin = true;
  bool smartQuotes = true, showInvisibles = false, showChanges = false, showTextPopups = true;
  int changeColour = 0;  ///< its place in the list of the preferences
  int defaultTool = 0;   ///< 0 text, 1 hand, 2 object, 3 text plus
  bool showOutlines = false, showFields = false, showTextBoxes = false, wrapSingleLines = false;
  bool removeRedundantClips = true, subsetFonts = true, rulerVisible = true, smoothLines = true;
  int pasteWithFormatting = 1, pasteInOriginalPos = 0;
  std::string fontName = "Times New Roman", fontSize = "12";
  std::string textPlusFontName = "Times New Roman", textPlusFontSize = "12";
  bool includeCroppedText = true, detectTabs = true, detectBold = true, detectUnderlines = true, detectLists = false;
  int searchBoldItalic = 0;
  std::string charsetFile, stampsFolder;
  int redactColour = 0;
  istr redactLabel;

  // Saving and loading
  bool backupOnSave = true, doAutoSave = true;
  int autoSaveInterval = 5;  ///< minutes
  int addDovraInfo = 2;      ///< layout information in saved files: 0 never, 1 sometimes, 2 always
  bool savePDF14 = false, checkForOverset = true, oversetAsk = true, oversetRemedy = false;
  int defaultZoom = 1;  ///< 0 actual size, 1 fit page, 2 fit width, 4 fit visible
  bool overrideOpenAction = false;
  int batchPages = 150;
  int updateCheck = 0;      ///< 0: a newer version is looked for once a day
  bool diagnostic = false;  ///< until the program ends: text is read as the file has it, without what was detected
  std::string transXMLConfig = "transXML.cfg", transTextConfig = "transText.cfg";

  /// The file as it was read: sections and keys of others stay in it.
  std::shared_ptr<Prefs> file;

  const ChangeColour& GetChangeColour() const;

  /// Index of a unit in kUnitNames; an unknown name is put right.
  int GetUnitIndex(bool paragraphs = false);

  bool operator==(const TalvekPreferences&) const = default;
};

struct UnitName {
  const char* name;  ///< in the settings file
  const char* caption;
  const char* sizeFormat;  ///< two numbers
  const char* abbreviation;
  double points;
  int decimals;
};
constexpr UnitName kUnitNames[] = {
    {"Inches", "Inches", "%1 x %2 in", "in", 72, 2},
    {"Centimeters", "Centimetres", "%1 x %2 cm", "cm", 72 / 2.54, 2},
    {"Millimeters", "Millimetres", "%1 x %2 mm", "mm", 72 / 25.4, 1},
    {"Points", "Points", "%1 x %2 pts", "pts", 1, 0},
    {"Picas", "Picas", "%1 x %2 picas", "picas", 12, 1},
};

/// Reads the settings file; a missing or damaged one gives the defaults. Returns 0, or an error code for a file that
/// belongs to another program or to a newer version.
int initTalvekPreferences();
/// Stores what was changed since. Returns 0 or an error code.
int saveTalvekPreferences();
TalvekPreferences& GetTalvekPreferences();

/// Where the user's own stamps lie: "stamps" among the settings until another folder was chosen.
std::string GetUserStampsFolder();

/// Tells the engine what the user wants. Returns whether it reads the texts of pages otherwise than before.
bool ApplyPreferences(const TalvekPreferences& before, const TalvekPreferences& now);

/// Fills the record from a settings text, and puts it back.
int AppPrefsLoad(TalvekPreferences& record, std::unique_ptr<Prefs> file);
void AppPrefsSave(TalvekPreferences& record);
