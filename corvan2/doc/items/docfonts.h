// What letters look like, told so that other programs understand it.
#pragma once

#include <unordered_map>

#include "corvan2/doc/items/ditem.h"

class DKFont;
struct DKTLFormat;

/// The family by which office programs and browsers know a font: its own when that is installed or well known, else
/// that of the best stand-in. With `sameWidths` only what is as wide in all programs is well known: the others take any
/// font for it where they lack it, and text runs into its neighbours.
std::string vnkFontGetFamily(const DKFont* font, bool sameWidths = false);

/// The looks of a document's letters, each font looked up once.
class VNKDocFonts {
 public:
  explicit VNKDocFonts(bool sameWidths) : sameWidths_(sameWidths) {}
  CharStyle GetStyle(const DKTLFormat& format);

 private:
  const bool sameWidths_;
  std::unordered_map<const DKFont*, CharStyle> fonts_;
};

/// The number of a look in a content, which gets it when it has none like it.
int vnkContentAddStyle(VNKContent& content, const CharStyle& style);
