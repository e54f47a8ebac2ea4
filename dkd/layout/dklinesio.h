// Lines under letters and through them (dkdecor.h) in page content: a point ahead of such text says how they are drawn,
// one ahead of each drawn line that it is such a line and no drawing.
#pragma once

#include <optional>
#include <string>

#include "dkd/object/dkobj.h"

/// What is stored of the lines of a text. Lies in the memory of its page; of colours only the line knows them.
struct DKTextLine {
  bool on = false;
  std::optional<double> offset = {}, weight = {};  ///< in points; empty: as usual for the size of the letters
  const char* uid = nullptr;                       ///< of the drawn line; nullptr when it has the colour of the letters
  DKName label = nullptr;                          ///< see DKTLLineStyle
  bool operator==(const DKTextLine& other) const;
};
struct DKTextLines {
  DKTextLine under, strike;
  bool operator==(const DKTextLines&) const = default;
};

/// Reads such a point: what the texts behind it have, nullptr for nothing, or the name of the line behind it. False for
/// any other mark.
bool dkLinesPointRead(DKName tag, const DKObj& properties, const DKTextLines*& lines, const char*& uid);
std::string dkLinesPointWrite(const DKTextLines* lines);
std::string dkLinePointWrite(const char* uid);
/// Whether such points have this tag.
bool dkLinesPointHasTag(std::string_view tag);
