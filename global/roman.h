// Roman numerals.
#pragma once

#include "global/ichar.h"

/// Small letters; capitals stand for 5,000 to 1,000,000 ("mV" is 4000). Empty from 4,000,000 on and below 1.
std::string romanNumeral(int number);

/// As the labels of pages are numbered. They count differently from 4000 on ("mmmm", "V", "VI"), and a sign is ignored.
istr vnkRomanLabel(int number);
