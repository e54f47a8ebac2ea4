// Headings of documents, and bookmarks made of them.
#include <cstdio>

#include "corvan2/doc/autobookmarks.h"
#include "corvan2/page/headings.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/save/dksave.h"
#include "tests/driver/commands.h"

namespace {

int headings(DKDoc* doc, const Options&, const Words& words) {
  VNKHeadings found;
  // Any second word switches to looks alone; it isn't compared with "looks".
  const bool looks = words.size() > 1;
  // Both switches are turned off together for a search by looks, and are on otherwise.
  if (const int error = vnkDocFindHeadings(doc, 0, {!looks, !looks}, nullptr, found)) return error;
  // A heading can have several starts, of which only the first is printed. Pages are counted from
  // 1 here.
  for (const VNKHeading& heading : found.all)
    std::printf("%d\t%d\t%.0f\t%.0f\t%s\t%s\n", heading.page + 1, heading.rank, heading.starts.front().x,
                heading.starts.front().y, heading.font.c_str(), oneLine(istrtoUTF8(heading.title)).c_str());
  return 0;
}

int autoBookmarks(DKDoc* doc, const Options&, const Words& words) {
  std::vector<std::string> fonts;
  // Fonts follow IN and OUT. Their names go through dkFontFaceKey instead of being compared as
  // typed. With no fonts given the list stays empty, which stands for all headings.
  for (std::size_t i = 2; i < words.size(); ++i) fonts.push_back(dkFontFaceKey(words[i]));
  int count = 0;
  if (const int error = vnkDocCreateBookmarks(doc, 0, fonts, nullptr, count)) return error;
  // Printed before saving, so the number appears even if the file can't be written.
  std::printf("%d bookmarks\n", count);
  return dkDocSave(doc, words[1]);
}

const DriverCommand kAutoBookmarks(
    "auto-bookmarks IN OUT [FONT ...]\n"
    "         makes bookmarks of all headings, or of those in these fonts",
    2, 20, autoBookmarks);
const DriverCommand kHeadings(
    "headings FILE [looks]\n"
    "         page, rank, place, font and title; by looks alone, without tags and bookmarks",
    1, 2, headings);

}  // namespace
