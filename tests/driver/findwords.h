// Words in texts that flow, for commands that select them.
#pragma once

#include <vector>

#include "dkd/edit/dksel.h"
#include "dkd/layout/dktlplace.h"
#include "global/icharfold.h"

/// The first place of some words; without any nothing is selected, and `story` is nullptr.
inline DKTLSelection findWords(const std::vector<DKTLStory*>& stories, istrview words) {
  for (DKTLStory* story : stories) {
    istr text;
    std::vector<std::uint32_t> places;  // of the characters that show each unit of the text
    for (std::uint32_t i = 0; i < story->chars.size(); ++i) {
      text += dkTLCharGetStr(*story, i);
      places.resize(text.size(), i);
    }
    const IstrFolded folded(text), wanted(words);
    const std::size_t found = wanted.text().empty() ? istr::npos : folded.text().find(wanted.text());
    if (found == istr::npos) continue;
    const IstrMatch match = folded.GetOriginal({found, wanted.text().size()});
    if (match.length > 0) return {story, places[match.at], places[match.at + match.length - 1] + 1, false};
  }
  return {};
}
