/*
 * Builds small documents with one note mark per paragraph and checks which numbering settings the
 * DOCX writer derives from those marks and the pages they stand on.
 */
#include "talvek3/writers/docxnotes.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "corvan2/doc/items/ditem.h"

TEST(DocxNotes, CountAsTheyDidInTheDocument) {
  const auto numbersOf = [](const std::vector<std::pair<int, istr>>& marks) {  // with their pages
    VNKContent content;
    for (const auto& [page, mark] : marks) {
      ParaInfo para;
      para.runs = {{.text = u"Text"}, {.text = mark, .note = 0}};
      DItem item{.page = page};
      item.what = std::move(para);
      content.items.push_back(std::move(item));
    }
    return docxWriteNoteNumbers(content);
  };
  EXPECT_EQ(numbersOf({{0, u"1"}, {0, u"2"}, {1, u"3"}}), "");
  // Counting starts at 7, the star takes no number, and 8 follows 7 across the page, so only the
  // start has to be told.
  EXPECT_EQ(numbersOf({{0, u"7"}, {0, u"*"}, {1, u"8"}}), "<w:footnotePr><w:numStart w:val=\"7\"/></w:footnotePr>");
  EXPECT_EQ(numbersOf({{0, u"1"}, {0, u"2"}, {1, u"1"}}),
            "<w:footnotePr><w:numRestart w:val=\"eachPage\"/></w:footnotePr>");
  EXPECT_EQ(numbersOf({{0, u"3"}, {0, u"9"}}), "") << "one of them wasn't found";
}
