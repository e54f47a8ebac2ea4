// What the user says that codes of fonts stand for: it holds against what the file says.
//
// Scanned pages and careless programs leave fonts whose codes mean other characters than those they show. The map that
// is set in dkSettings().fontEncodingMap corrects all reading of text; dkFontUpdateEncoding writes it into the file.
#pragma once

#include <map>
#include <string>

#include "dkd/font/dkfontencoding.h"

class DKFontEncodingMap {
 public:
  DKFontEncodingMap() = default;
  DKFontEncodingMap(const DKFontEncodingMap&) = delete;  // fonts know a map by its version
  DKFontEncodingMap& operator=(const DKFontEncodingMap&) = delete;

  /// Fonts go by the names that dkFontGetName gives them.
  void Set(const std::string& font, std::uint32_t code, istrview text);
  void Remove(const std::string& font);
  const DKCodeTexts* Find(const std::string& font) const;  ///< nullptr when the font has no texts

  std::uint64_t version() const { return version_; }  ///< another one after each change, in all maps

 private:
  void touch();
  std::map<std::string, DKCodeTexts> fonts_;
  std::uint64_t version_ = 0;
};

/// Writes the texts of the current map into the font's ToUnicode map, so that every program reads them; the glyphs
/// stay. Returns VNK_CANCEL when the map has nothing for the font, or an error code.
int dkFontUpdateEncoding(DKFont* font);
