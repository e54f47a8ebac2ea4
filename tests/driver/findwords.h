// Words in texts that flow, for commands that select them.
#pragma once

#include <vector>

#include "dkd/edit/dksel.h"
#include "dkd/layout/dktlplace.h"
#include "global/icharfold.h"

/// The first place of some words, on this page where one is given; without any nothing is selected, and `story` is
/// nullptr.
inline DKTLSelection findWords(const std::vector<DKTLStory*>& stories, istrview words, const DKPage* page = nullptr) {
  for (DKTLStory* story : stories) {
    istr text;
    std::vector<std::uint32_t> places;  // of the characters that show each unit of the text
    for (std::uint32_t i = 0; i < story->chars.size(); ++i) {
      text += dkTLCharGetStr(*story, i);
      places.resize(text.size(), i);
    }
    const IstrFolded folded(text), wanted(words);
    std::size_t found = wanted.text().empty() ? istr::npos : folded.text().find(wanted.text());
    for (; found != istr::npos; found = folded.text().find(wanted.text(), found + 1)) {
      const IstrMatch match = folded.GetOriginal({found, wanted.text().size()});
      if (match.length == 0) continue;
      const std::uint32_t first = places[match.at], line = dkTLLineOf(*story, {first, false});
      if (!page || story->galleys[story->lines[line].galley].page == page)
        return {story, first, places[match.at + match.length - 1] + 1, false};
    }
  }
  return {};
}
