// Raised figures where letters have no looks: "10⁶" is not "106".
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"

/// They become the characters that look so, each in its place, unless there are letters among them.
void exportRaiseDigits(std::vector<TextRun>& runs, const std::vector<CharStyle>& styles);
