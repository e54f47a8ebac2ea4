// Switches of the engine, each thread's own. They are changed for one operation through a DKSettingsScope.
#pragma once

#include <memory>
#include <string>

class DKFontEncodingMap;
class VNKProgress;

struct DKSettings {
  std::string appName, appVersion, appPlatform;  ///< noted in saved files
  std::string userName;                          ///< noted with changes
  std::string cmapFolder;                        ///< with a list of font names, see dkd/font/dkfontaliases.h
  std::string userStampFolder;  ///< with stamps of the user's own: PDF files by the names of the stamps
  /// Gives a text of the interface in its language; nullptr leaves all in English.
  std::string (*translate)(const char* english) = nullptr;
  VNKProgress* openProgress = nullptr;  ///< follows the repair of large damaged files, and may stop it
  std::string defaultFont = "Arial";
  std::shared_ptr<const DKFontEncodingMap> fontEncodingMap;  ///< see dkd/font/dkfontremap.h
  /// File with the patterns that part words of texts that don't tell their language; those of other languages lie
  /// beside it. Only the folder, with its slash: such texts stay whole. Empty: all do. See global/hyphenate.h.
  std::string hyphenation;
  /// Whose dictionary tells whether a word that a line end parts has its hyphen, where the document itself doesn't; see
  /// global/vnkspell.h. Empty: nobody is asked.
  std::string spelling;
  bool noSystemFonts = false;      ///< set text in fonts of the document only
  bool savePDF14 = false;          ///< write files that old readers can open
  bool showFields = true;          ///< draw form fields
  bool showInvisibles = false;     ///< draw marks for blanks and line ends
  bool fadeLocked = false;         ///< draw locked objects faintly
  bool outlineView = false;        ///< draw paths and images as outlines
  bool assignObjectIds = true;     ///< new fonts, images and their like get identities, see dkobjectids.h
  bool keepObjectIds = false;      ///< objects keep them when they are changed
  bool includeCroppedText = true;  ///< find and select text beyond the crop box too
  bool wrapSingleLines = false;    ///< a line by itself breaks where its text ends, instead of growing to the right
  bool growAllBoxes = false;       ///< text makes boxes higher even if people have chosen their height
  bool detectTabs = true;          ///< take gaps and rows of dots in text for tabs
  bool detectBold = true;          ///< take letters that are printed over themselves for one bold text
  bool detectLines = true;         ///< take drawings under and through text for lines of its letters
  bool storeLayoutInfo = true;     ///< keep the layout that was stored with the text, so that it opens as it was
};

DKSettings& dkSettings();

/// Puts the switches back as they were on every way out of a block.
class DKSettingsScope {
 public:
  DKSettingsScope() : saved_(dkSettings()) {}
  ~DKSettingsScope() { dkSettings() = saved_; }
  DKSettingsScope(const DKSettingsScope&) = delete;
  DKSettingsScope& operator=(const DKSettingsScope&) = delete;

 private:
  DKSettings saved_;
};
