// In which language a column of a page speaks: a text and its translation stand beside each other, and neither goes on
// in the other.
#pragma once

#include <memory>
#include <string_view>

#include "corvan2/page/basics/hyphens.h"

struct VNKPage;
struct VNKColumn;
struct VNKGalley;

struct VNKColumnSpeech {
  std::string_view language = {};             ///< as vnkVocabularyGetPatterns tells it; empty when nobody knows
  std::shared_ptr<const VNKPageWords> words;  ///< none where nobody read them
  bool IsUnlike(const VNKColumnSpeech& other) const;
};

VNKColumnSpeech vnkColumnReadSpeech(const VNKPage& page, const VNKColumn& column);
VNKColumnSpeech vnkGalleyReadSpeech(const VNKPage& page, const VNKGalley& galley);
