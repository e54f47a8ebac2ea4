// What the file "TalvekX.cfg" beside the program says of reading pages, over all that people choose:
//
//   [LIMITS]
//   MinFontSize =60;             in tenths of a point
//   [DOCUMENT FEATURES]
//   De-hyphenation =false;
#pragma once

#include <string>

#include "corvan2/doc/content/readcontent.h"

/// Changes what the file names; nothing when there is none. What a format excludes stays so.
void exportReadConfig(const std::string& path, VNKReadOptions& options);

/// Whether its section "DOCUMENT FEATURES" turns on one that only a writer knows: "Raw Map Words" says that what comes
/// in place of words (exportwords.h) is markup.
bool exportHasFeature(const std::string& path, const char* name);

/// What the settings file says of fonts, for VNKReadOptions::fonts; nullptr when it says nothing.
std::shared_ptr<const VNKFontRules> exportReadFontRules(const std::string& path);
