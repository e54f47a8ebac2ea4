// The files of resources/export, as the build put them into the program.
#pragma once

#include <span>
#include <string_view>

struct StyleText {
  std::string_view name, text;  ///< the name has no folder and no ending
};

std::span<const StyleText> vnkStyleTexts();
