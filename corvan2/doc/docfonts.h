// What letters look like, told so that other programs understand it.
#pragma once

#include "corvan2/doc/ditem.h"

class DKFont;
struct DKTLFormat;

/// The family by which office programs and browsers know a font: its own when that is installed or well known, else
/// that of the best stand-in.
std::string vnkFontGetFamily(const DKFont* font);

/// The look of letters that have one in common.
CharStyle vnkFormatGetCharStyle(const DKTLFormat& format);

/// The number of a look in a content, which gets it when it has none like it.
int vnkContentAddStyle(VNKContent& content, const CharStyle& style);
