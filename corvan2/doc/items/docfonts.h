// What letters look like, told so that other programs understand it.
#pragma once

#include <unordered_map>

#include "corvan2/doc/items/ditem.h"

class DKFont;
struct DKTLFormat;

/// The family by which office programs and browsers know a font: its own when that is installed or well known, else
/// that of the best stand-in. With `sameWidths` only what is as wide in all programs is well known: the others take any
/// font for it where they lack it, and text runs into its neighbours. Without `variable` an installed font that has all
/// its weights in one file isn't taken: office programs print one of them only.
std::string vnkFontGetFamily(const DKFont* font, bool sameWidths = false, bool variable = true);

/// The looks of a document's letters, each font looked up once.
class VNKDocFonts {
 public:
  VNKDocFonts(bool sameWidths, bool variable) : sameWidths_(sameWidths), variable_(variable) {}
  CharStyle GetStyle(const DKTLFormat& format);

 private:
  const bool sameWidths_, variable_;
  std::unordered_map<const DKFont*, CharStyle> fonts_;
};

/// The number of a look in a content, which gets it when it has none like it.
int vnkContentAddStyle(VNKContent& content, const CharStyle& style);
