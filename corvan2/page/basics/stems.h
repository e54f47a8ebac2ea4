// Stems of English words, by Porter's algorithm: "relational" and "relations" are forms of one word.
#pragma once

#include <string>

/// Of a word in small letters; one of fewer than three stays as it is.
std::string vnkPorterStem(std::string word);
