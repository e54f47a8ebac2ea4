// What letters look like, told so that other programs understand it.
#pragma once

#include <unordered_map>

#include "corvan2/doc/ditem.h"

class DKFont;
struct DKTLFormat;

/// The family by which office programs and browsers know a font: its own when that is installed or well known, else
/// that of the best stand-in.
std::string vnkFontGetFamily(const DKFont* font);

/// The looks of a document's letters, each font looked up once.
class VNKDocFonts {
 public:
  CharStyle GetStyle(const DKTLFormat& format);

 private:
  std::unordered_map<const DKFont*, CharStyle> fonts_;
};

/// The number of a look in a content, which gets it when it has none like it.
int vnkContentAddStyle(VNKContent& content, const CharStyle& style);
