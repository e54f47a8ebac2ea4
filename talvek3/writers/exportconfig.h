// What the file "TalvekX.cfg" beside the program says of reading pages, over all that people choose:
//
//   [LIMITS]
//   MinFontSize =60;             in tenths of a point
//   [DOCUMENT FEATURES]
//   De-hyphenation =false;
#pragma once

#include <string>

#include "corvan2/doc/readcontent.h"

/// Changes what the file names; nothing when there is none. What a format excludes stays so.
void exportReadConfig(const std::string& path, VNKReadOptions& options);

/// Whether what comes in place of words (exportwords.h) is markup: "Raw Map Words" among the features.
bool exportHasRawWords(const std::string& path);

/// What the settings file says of fonts, for VNKReadOptions::fonts; nullptr when it says nothing.
std::shared_ptr<const VNKFontRules> exportReadFontRules(const std::string& path);
