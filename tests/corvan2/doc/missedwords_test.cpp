/*
 * Hands over texts that count as already read, lets vnkItemsAddMissedLines() compare them with the
 * lines that the page has, and looks at what was added. withMissedLines() is the common path: an
 * EditedPage supplies the page, the ReadText list what is left of it. Where nothing is missed, the
 * one item put in has to stay the only one; a second would be a line that stands there twice.
 */
#include "corvan2/doc/content/missedwords.h"

#include <ranges>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/readcontents.h"

namespace {

struct ReadText {
  istr text;
  double top, bottom;
};

/// The items of a page when its missed lines have been added to these texts.
VNKContent withMissedLines(const EditedPage& edited, const VNKPage& page, const std::vector<ReadText>& texts) {
  VNKContent content;
  content.styles.push_back({.size = 10});
  const VNKReadOptions options;
  VNKPageItems items{content, options};
  items.Begin(edited.page(), 0);
  for (const auto& [text, top, bottom] : texts) {
    // The box goes top, left, bottom, right, and up is more: 180 to 168 is the room of a line at
    // 170.
    DItem item{.box = {top, 20, bottom, 200}};
    ParaInfo para;
    para.runs = {{text, 0}};
    item.what = std::move(para);
    items.Add(std::move(item), {20, top});
  }
  vnkItemsAddMissedLines(items, page);
  return content;
}

}  // namespace

// Whatever a step has lost stands in its place again, and a word that a line end parts isn't there twice.
TEST(MissedWords, LinesOfWhichNothingIsLeftComeBackWhereTheyStood) {
  const EditedPage edited(
      pagesOf({"BT /F 10 Tf 12 TL 20 170 Td (Ships come in at night, nobody here is cer-) Tj T* (tain) Tj "
               "0 -40 Td (Tides today) Tj 0 -40 Td (Harbour office) Tj ET"}));
  // The page has lines at 170, 158, 118 and 78. The first two are kept as one text with "certain"
  // made whole, and the last is kept too, so just the line at 118 comes back, between them.
  const VNKContent content =
      withMissedLines(edited, *vnkPageRead(edited.page()),
                      {{u"Ships come in at night, nobody here is certain", 180, 168}, {u"Harbour office", 90, 78}});
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_EQ(textOf(content.items[1]), u"Tides today");
}

TEST(MissedWords, AccentsByThemselvesBelongToTheirLetters) {
  const EditedPage edited(pagesOf({"BT /F 10 Tf 20 170 Td (Eingef\\310ugt) Tj ET"}));
  EXPECT_EQ(withMissedLines(edited, *vnkPageRead(edited.page()), {{u"Eingef\u00FCgt", 180, 168}}).items.size(), 1U);
}

TEST(MissedWords, LinesWithoutBlanksAreWithinTheirText) {
  // Codes 97 to 106, a to j, are mapped to ten signs, five on each line. The text holds all ten
  // without a blank, so neither line is a word of it.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 20 170 Td (abcde) Tj T* (fghij) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Type/Encoding/Differences[97/uni4E01/uni4E02"
      "/uni4E03/uni4E04/uni4E05/uni4E06/uni4E07/uni4E08/uni4E09/uni4E0A]>>>>>>"));
  const VNKContent content =
      withMissedLines(edited, *vnkPageRead(edited.page()),
                      {{u"\u4E01\u4E02\u4E03\u4E04\u4E05\u4E06\u4E07\u4E08\u4E09\u4E0A", 180, 156}});
  EXPECT_EQ(content.items.size(), 1U);
}

// A page in two directions has lines twice, once from each side.
TEST(MissedWords, ALineThatWasReadFromTheOtherSideIsntMissed) {
  const EditedPage edited(pagesOf({"BT /F 10 Tf 20 170 Td (Harbour office) Tj ET"}));
  VNKPage page = *vnkPageRead(edited.page());
  ASSERT_EQ(page.lines.size(), 1U);
  VNKLine other = page.lines.front();
  other.words.clear();
  for (const std::uint32_t i : page.lines.front().words | std::views::reverse) {
    VNKWord word = page.words[i];
    // A copy of its own, as page.letters grows below and may move its storage.
    const istr letters(vnkWordText(page, word));
    // Taken before the append, since the reversed letters begin where the old ones end. The added
    // line reads "eciffo ruobraH".
    word.letters = static_cast<std::uint32_t>(page.letters.size());
    page.letters.append(letters.rbegin(), letters.rend());
    other.words.push_back(static_cast<std::uint32_t>(page.words.size()));
    page.words.push_back(word);
  }
  page.lines.push_back(other);
  EXPECT_EQ(withMissedLines(edited, page, {{u"Harbour office", 180, 168}}).items.size(), 1U);
}

TEST(MissedWords, BlanksBehindLigaturesAreNoEndsOfWords) {
  const EditedPage edited(pagesOf({"BT /F 10 Tf 20 170 Td (Belfi eld 13) Tj ET"}));
  EXPECT_EQ(withMissedLines(edited, *vnkPageRead(edited.page()), {{u"Belfield 13", 180, 168}}).items.size(), 1U);
}
