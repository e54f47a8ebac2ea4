// Words in texts that flow, for commands that select them.
#pragma once

#include <vector>

#include "dkd/edit/dksel.h"
#include "dkd/layout/dktlplace.h"

/// The first place of some words; without any nothing is selected, and `story` is nullptr.
inline DKTLSelection findWords(const std::vector<DKTLStory*>& stories, istrview words) {
  for (DKTLStory* story : stories) {
    istr text;
    std::vector<std::uint32_t> places;  // of the characters that show each unit of the text
    for (std::uint32_t i = 0; i < story->chars.size(); ++i) {
      text += dkTLCharGetStr(*story, i);
      places.resize(text.size(), i);
    }
    const std::size_t found = words.empty() ? istr::npos : text.find(words);
    if (found != istr::npos) return {story, places[found], places[found + words.size() - 1] + 1, false};
  }
  return {};
}
