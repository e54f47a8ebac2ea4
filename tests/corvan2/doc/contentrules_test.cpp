// Which texts of an export have the lines that were drawn, and what else is drawn over texts.
#include <gtest/gtest.h>

#include "tests/corvan2/readcontents.h"

namespace {

// It fills the lines at 170 and 158 and is the first text of the pages that use it, so the texts
// under test stand below 158.
const std::string kText =
    "BT /F 10 Tf 12 TL 20 170 Td (Apples are red, and pears are not, as everybody knows) Tj T* "
    "(who has seen some of them, and these are many.) Tj ET ";

// Each paragraph, with the length of a line above it or behind it.
std::string linesOf(const VNKContent& content) {
  std::string found;
  const auto add = [&found](const DItem& item, double width) {
    const auto& para = std::get<ParaInfo>(item.what);
    // Lengths are rounded to tens, so that small differences in the widths of letters do not
    // matter: 118 becomes 120.
    const auto round = [](double value) { return std::to_string(std::lround(value / 10) * 10); };
    // Only cells pass their width, so the length of a line above is of use only for paragraphs in
    // tables. For the others it is 0.
    if (para.ruleAbove) found += round(width - para.props.end) + " above ";
    found += istrtoUTF8(textOf(item));
    // Only the last tab is looked at, as a line to write on ends its paragraph or cell.
    if (para.props.tabs && !para.props.tabs->empty() && para.props.tabs->back().leader == U'_')
      found += "up to " + round(para.props.tabs->back().at);
    found += '|';
  };
  for (const DItem& item : content.items) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (!table) {
      add(item, 0);
      continue;
    }
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& each : cell.items) add(each, cell.box.width());
  }
  // Drops the first paragraph with its "|". If there is no "|" at all, find() gives npos, which
  // becomes 0 when one is added, and the whole string is returned.
  return found.substr(found.find('|') + 1);  // without the text above
}

}  // namespace

TEST(ContentRules, LinesBelongToTheTextNextToThem) {
  // The red bar reaches from 172 to 174, right below the heading at 180, and becomes its
  // ruleBelow. The line at 60 is only 60 points long and has small letters below it, so it belongs
  // to no paragraph.
  const VNKContent content =
      readPages({"BT /F 14 Tf 20 180 Td (Fruit) Tj ET 1 0 0 rg 20 172 260 2 re f 0 g BT /F 10 Tf 12 TL 20 150 Td "
                 "(Apples are red, "
                 "and pears are not, as everybody knows) Tj T* (who has seen some of them.) Tj ET 20 60 m 80 60 l S "
                 "BT /F 6 Tf 20 50 Td (Nobody has asked them) Tj ET"});
  ASSERT_GE(content.items.size(), 2U);
  const auto& heading = std::get<ParaInfo>(content.items[0].what);
  ASSERT_TRUE(heading.ruleBelow);
  EXPECT_EQ(heading.ruleBelow->colour, (DKRGB{1, 0, 0}));
  EXPECT_NEAR(heading.ruleBelow->height, 2, 0.1);
  for (std::size_t i = 1; i < content.items.size(); ++i) {
    const auto& para = std::get<ParaInfo>(content.items[i].what);
    EXPECT_FALSE(para.ruleAbove || para.ruleBelow) << "a short one parts notes";
  }
}

// Of a page with little text they may be as long as lines that part it.
TEST(ContentRules, UnderlinedWordsKeepTheirLines) {
  // The bar lies from 158.5 to 159.2, just below the baseline at 160, and is about as long as the
  // words on it. It becomes a property of their style and not a line of the paragraph.
  const VNKContent content = readPages(
      {"BT /F 10 Tf 20 180 Td (Where to find more) Tj 0 -20 Td (The shops of the town) Tj 0 -20 Td (Words) Tj ET "
       "20 158.5 98 0.7 re f"});
  ASSERT_EQ(content.items.size(), 3U);
  const auto& link = std::get<ParaInfo>(content.items[1].what);
  EXPECT_TRUE(content.styles[static_cast<std::size_t>(link.runs[0].style)].underline);
  for (const DItem& item : content.items) {
    const auto& para = std::get<ParaInfo>(item.what);
    EXPECT_FALSE(para.ruleAbove || para.ruleBelow);
  }
}

// Browsers draw each dash, office programs say that there are some.
TEST(ContentRules, LinesToCutAlongAreDashed) {
  std::string drawn;
  // Dashes of 6 points with gaps of 4, the same pattern that the second case sets with the d
  // operator. They have to be put together into one line before they can be a rule.
  for (int x = 20; x < 280; x += 10) drawn += std::to_string(x) + " 120 6 1 re ";
  const auto isDashed = [](const std::string& line) {
    const VNKContent content = readPages({"BT /F 10 Tf 20 150 Td (Please return this slip to us) Tj ET " + line +
                                          " BT /F 10 Tf 20 105 Td (Slip) Tj ET"});
    for (const DItem& item : content.items)
      if (const auto* para = std::get_if<ParaInfo>(&item.what))
        for (const auto& rule : {para->ruleAbove, para->ruleBelow})
          if (rule) return rule->dashed ? "dashed" : "solid";
    return "none";
  };
  // The lambda returns plain C strings, so the contents have to be compared and not the pointers.
  EXPECT_STREQ(isDashed(drawn + "f"), "dashed");
  EXPECT_STREQ(isDashed("[6 4] 0 d 20 120 m 280 120 l S"), "dashed");
  EXPECT_STREQ(isDashed("20 120 m 280 120 l S"), "solid");
}

TEST(ContentRules, AnEmptyBoxIsNoLineOfTheTextAboveIt) {
  // The top edge of the box is at 145, about a line below the last words at 158, and as long as a
  // line under a text would be.
  const VNKContent content = readPages({kText + "20 60 240 85 re S"});
  ASSERT_FALSE(content.items.empty());
  EXPECT_FALSE(std::get<ParaInfo>(content.items[0].what).ruleBelow);
}

TEST(ContentRules, LinesToWriteOnStayWithTheirLabelsAndKeepTheirLength) {
  const std::string labels = "BT /F 10 Tf 20 60 Td (Place, date) Tj 130 0 Td (Signature) Tj ET ";
  const struct {
    const char* what;
    std::string page, lines;
  } kCases[] = {
      {"typed", "BT /F 10 Tf 20 60 Td (Place, date __________) Tj 130 0 Td (Signature __________) Tj ET",
       "Place, date \tup to 110|Signature \tup to 100|"},
      {"without labels", "BT /F 10 Tf 20 60 Td (____________ ____________) Tj ET", "_\t \tup to 140|"},
      {"drawn behind them", labels + "75 59 m 138 59 l S 196 59 m 266 59 l S",
       "Place, date \tup to 120|Signature \tup to 120|"},
      {"drawn above them", labels + "20 73 m 100 73 l S 150 73 m 220 73 l S",
       "80 above Place, date|70 above Signature|"},
      {"boxes", labels + "20 55 80 18 re S 150 55 70 18 re S", "Place, date|Signature|"},
      {"drawn before texts",
       "BT /F 10 Tf 60 60 Td (Rome) Tj 0 -20 Td (Paris) Tj ET 20 59 m 55 59 l S 20 39 m 55 39 l S",
       "______ Rome|______ Paris|"},
      {"of a drawing", "BT /F 10 Tf 60 60 Td (Rome) Tj 0 -20 Td (Paris) Tj ET 20 59 m 55 59 l S", "Rome|Paris|"},
      {"of a single label", "BT /F 10 Tf 20 60 Td (Name:) Tj ET 52 59 m 252 59 l S", "Name: \tup to 230|"}};
  // Lengths count from where the label begins. In "drawn behind them" the first line ends at 138
  // and its label begins at 20, which makes 118 and is rounded to 120.
  for (const auto& [what, page, lines] : kCases) EXPECT_EQ(linesOf(readPages({kText + page})), lines) << what;
  // The first line reaches from 5 to 84, so its middle is at 44.5, which is about that of the
  // label beginning at 20. The second one, from 120 to 222, has its middle at 171, above that of
  // "Signature".
  const VNKContent centred = readPages({kText + labels + "5 73 m 84 73 l S 120 73 m 222 73 l S"});
  for (const VNKTableCell& cell : std::get<VNKTable>(centred.items.back().what).rows[0])
    EXPECT_EQ(std::get<ParaInfo>(cell.items[0].what).props.align, DKTLAlign::Centre) << "in the middle below them";
}

TEST(ContentRules, AnswersStandInTheLinesThatTheyWereWrittenOn) {
  // The typed lines stand on the baseline at 60. Answers at 62 are written onto them, 2 points
  // higher.
  const std::string labels = "BT /F 10 Tf 20 60 Td (Name ____________________ Town ____________________) Tj ET ";
  const auto answer = [](const char* place, const char* words) {
    return "BT /F 10 Tf " + std::string(place) + " Td (" + words + ") Tj ET ";
  };
  const auto textsOn = [](const std::string& page) {
    std::string all;
    for (const DItem& item : readPages({kText + page}).items) all += istrtoUTF8(textOf(item)) + "|";
    // Leaves out the sample text. Without "Name" in the result substr() would throw, and the test
    // would fail.
    return all.substr(all.find("Name"));
  };
  // The answer goes in before the tab that stands for its line, so the rest of the line stays
  // behind it. The empty one keeps only its tab.
  EXPECT_EQ(textsOn(labels + answer("60 62", "Ann Lee")), "Name Ann Lee\t Town \t|");
  // The answers are painted first and from right to left, but the result follows their places in
  // the line.
  EXPECT_EQ(textsOn(answer("200 62", "York") + answer("60 62", "Ann Lee") + labels), "Name Ann Lee\t Town York\t|");
  EXPECT_EQ(textsOn(labels + answer("60 40", "Ann Lee")), "Name \t Town \t|Ann Lee|") << "below it";
}

TEST(ContentRules, RowsHaveThoseAboveAndBelowThem) {
  // The lines at 74 and 40 enclose two rows at 60 and 46, so the first row has the upper one and
  // the last row the lower one.
  const VNKContent content =
      readPages({kText + "20 74 m 280 74 l S BT /F 10 Tf 20 60 Td (Ada Miller) Tj 150 0 Td (Tom Baker) Tj -150 -14 Td "
                         "(Teacher) Tj 150 0 Td (Head of school) Tj ET 20 40 m 280 40 l S"});
  const auto* table = std::get_if<VNKTable>(&content.items.back().what);
  ASSERT_TRUE(table);
  for (const VNKTableCell& cell : table->rows.front()) {
    ASSERT_TRUE(cell.ruleAbove);
    // From the line at 74 down to the tops of the letters, not to their baseline, which would be
    // 14 points.
    EXPECT_NEAR(cell.ruleAbove->distance, 6, 2);
  }
  for (const VNKTableCell& cell : table->rows.back()) EXPECT_TRUE(cell.ruleBelow);
}

TEST(ContentRules, HeadsOfPagesHaveThemToo) {
  std::vector<std::string> pages = bookWithTwoHeads();
  // The same line on each page, as part of what repeats there. It has to go along into the header
  // and become the ruleBelow of its last paragraph.
  for (std::string& page : pages) page += " 20 180 m 280 180 l S";
  const VNKContent content = readPages(pages);
  ASSERT_FALSE(content.header.empty());
  EXPECT_TRUE(std::get<ParaInfo>(content.header.back().what).ruleBelow);
}

TEST(ContentPictures, ASignatureThatTouchesTextIsItsOwnImage) {
  // The picture fills 115 to 165 and so lies over the second line of the sample text at 158.
  const VNKContent content = readPages(
      {kText +
       "BT /F 10 Tf 20 90 Td (Mary Apple) Tj ET q 90 0 0 50 20 115 cm BI /W 2 /H 2 /CS /G /BPC 8 ID a0b1 EI Q"});
  const auto picture = std::ranges::find_if(
      content.items, [](const DItem& item) { return std::holds_alternative<PictureInfo>(item.what); });
  ASSERT_NE(picture, content.items.end());
  // An index from 0 up names an image of the file, which is taken as it is.
  EXPECT_GE(std::get<PictureInfo>(picture->what).object, 0) << "drawn, it would show a part of the text again";
}

TEST(ContentParas, WhatAClipHidesIsNoText) {
  // The clip lets only the lowest 50 points be seen. The first words at 100 lie outside of it, the
  // others at 20 within, so two items remain with the sample text.
  const VNKContent content = readPages({kText + "q 0 0 300 50 re W n BT /F 10 Tf 20 100 Td (Hidden words) Tj 0 -80 Td "
                                                "(Words that are seen) Tj ET Q"});
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_EQ(textOf(content.items[1]), u"Words that are seen");
}

TEST(ContentRules, WhoSignsStandsWithHisTitleBelowOneLine) {
  // The lines are at 60, the names at 50 and the titles at 42. Name and title are close enough to
  // share a cell, and the line belongs to the first of the two only.
  const VNKContent content = readPages(
      {kText + "20 60 m 120 60 l S 180 60 m 280 60 l S BT /F 8 Tf 49 50 Td (Carol Jenn) Tj 159 0 Td (Philip Ward) Tj "
               "-155 -8 Td (Course tut) Tj 159 0 Td (Head of all) Tj ET"});
  const auto* table = std::get_if<VNKTable>(&content.items.back().what);
  ASSERT_TRUE(table);
  for (const VNKTableCell& cell : table->rows[0]) {
    ASSERT_EQ(cell.items.size(), 2U);
    const auto &name = std::get<ParaInfo>(cell.items[0].what), &title = std::get<ParaInfo>(cell.items[1].what);
    EXPECT_TRUE(name.ruleAbove);
    EXPECT_FALSE(title.ruleAbove);
    EXPECT_EQ(title.props.align, DKTLAlign::Centre);
    // Equal ends mean that both are centred within the same width, that of the line above them.
    EXPECT_EQ(title.props.end, name.props.end);
  }
}

TEST(ContentRules, PartSectionsAndPagesByThemselves) {
  std::vector<std::string> pages;
  const char* const kTexts[][2] = {{"Apples are what this page is about, and nothing else", "They are red and round"},
                                   {"Nobody knows how many pears there are in the world", "A market sells them"}};
  // Two lines are on each page: one at 10 across the foot, the same on both, and a shorter one at
  // 120 between the two texts.
  for (const auto& text : kTexts)
    pages.push_back("0.5 w 20 10 m 280 10 l S BT /F 8 Tf 20 180 Td (" + std::string(text[0]) +
                    ") Tj ET 90 120 m 210 120 l S BT /F 8 Tf 20 70 Td (" + std::string(text[1]) + ") Tj ET");
  const VNKContent content = readPages(pages, {.sides = true, .grounds = true});
  // A line that no text takes becomes an empty paragraph with a ruleBelow.
  const auto isLine = [](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && para->ruleBelow && textOf(item).empty();
  };
  // Each page gives a text, a line and a text, so the lines have the indices 1 and 4. Those at the
  // foot are not among them, as they repeat and are kept once, in the footer.
  ASSERT_EQ(content.items.size(), 6U);
  EXPECT_TRUE(isLine(content.items[1]) && isLine(content.items[4]));
  ASSERT_EQ(content.heads.size(), 1U);
  ASSERT_EQ(content.heads[0].footer.all.size(), 1U);
  EXPECT_TRUE(isLine(content.heads[0].footer.all[0]));
}
