// What people choose for exports. The preferences keep it.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "global/ichar.h"

/// The settings of exports, as people chose them. Which of them count for a format is the business of those who ask.
struct ExportSettings {
  // Text
  int outputText = 1, outputFormat = 2, outputImages = 1, imageFormat = 0;
  bool rightToLeft = false, renderPage = false, imageSubfolder = false, subfolder = false;
  int includeCaptions = 0, retainLayout = 0, ignoreText = 1, interpretAsBook = 0, preserveLineBreaks = 0;
  int dehyphenation = 1, filePerPage = 0, hyperlinks = 1, bookmarks = 1, pageBreaks = 0;
  istr pageBreakText;
  int characterEncoding = -1, complexLayout = 0, fontSizeLimit = 40, useThreads = 0;
  bool tabTable = false;  ///< pages that keep their layout as a table are rows and columns of text
  // Images
  int illustrations = 1, renderResolution = 1, scaleMode = 0, scaleX = 0, scaleY = 0, renderDepth = 4;
  int jpegQuality = 85;
  bool opiNames = false;
  // HTML
  bool html4Tables = false;
  int pageHeader = 0, pageFooter = 0, pageLinks = 1, imageBorders = 0, useFrames = 0;
  std::string pageHeaderFile, pageFooterFile, backgroundColour = "white", backgroundImage;
  istr linkPrevious = u"<- Previous", linkFirst = u"First", linkNext = u"Next ->";

  /// Files of the program that exports read; empty or absent ones say nothing.
  std::string configFile = {};   ///< see exportconfig.h
  std::string fontsFile = {};    ///< settings with what the user says of fonts, see corvan2/doc/items/fontrules.h
  std::string wordsFile = {};    ///< words and what comes in their place, see exportwords.h
  std::string bylinesFile = {};  ///< words to look for in bylines, see talvek3/macros/lookup.h
  std::string frame = {};        ///< in which links open: only who writes frames sets it

  bool operator==(const ExportSettings&) const = default;
};

/// A setting as preferences call it.
struct ExportKey {
  const char* name;
  std::variant<bool ExportSettings::*, int ExportSettings::*, std::string ExportSettings::*, istr ExportSettings::*>
      field;
};
std::span<const ExportKey> exportGetKeys();

/// Changes one by its name; false for an unknown one, and for a value that is no number where it has to be.
bool exportSetSetting(ExportSettings& settings, std::string_view key, std::string_view value);
