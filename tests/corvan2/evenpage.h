// Letters that are easy to count with, and the places of texts: for tests that change these.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "tests/visual/editedpage.h"

/// For the dictionary of a font: letters are half an em wide, blanks 0.3.
inline std::string evenWidths() {
  std::string widths = "300";
  for (int i = 0; i < 90; ++i) widths += " 500";
  return "/FirstChar 32/LastChar 122/Widths[" + widths + "]";
}
/// The fonts of a page that has only one such.
inline std::string evenFont() {
  return "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica" + evenWidths() + ">>>>";
}

/// The story of a page that has no other.
inline DKTLStory& onlyStory(const EditedPage& edited) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  EXPECT_EQ(stories.size(), 1);
  return *stories.at(0);
}

/// Without a story when no text of the page has the word.
inline DKTLSelection placeBehind(DKPage* page, istrview word) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  for (DKTLStory* story : stories) {
    const std::size_t found = dkTLGetStr(*story, 0, dkTLStoryEnd(*story)).find(word);
    if (found == istr::npos) continue;
    const auto at = static_cast<std::uint32_t>(found + word.size());
    return {story, at, at};
  }
  ADD_FAILURE() << istrtoUTF8(word);
  return {};
}

inline int typeAt(DKTLSelection& caret, istrview text) {
  return vnkChangeStory(*caret.story, [&](DKTLStory&) { return dkTLInsertText(caret, text); });
}

inline void typeBehind(DKPage* page, istrview word, istrview text) {
  DKTLSelection at = placeBehind(page, word);
  ASSERT_NE(at.story, nullptr);
  ASSERT_EQ(typeAt(at, text), 0);
}
