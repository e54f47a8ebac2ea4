// How texts look, as far as people search by it.
#pragma once

#include <optional>
#include <string>

#include "dkd/content/dkcolour.h"

struct DKText;

/// What is not given does not count.
struct DKTextFormat {
  std::string fontKey = {};  ///< of the font's name, see dkFontNameKey; with * and ? it is a pattern for that
  double size = 0;           ///< in points of the page
  std::optional<DKRGB> fill = {}, line = {};

  bool IsAny() const { return *this == DKTextFormat(); }
  bool operator==(const DKTextFormat&) const = default;
};

double dkTextGetSize(const DKText* text);  ///< in points of the page, however it is scaled
bool dkTextHasFormat(const DKText* text, const DKTextFormat& format);
