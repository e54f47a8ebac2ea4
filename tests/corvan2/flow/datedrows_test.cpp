// Lists of jobs and schools: dates at the left, a title beside them, and what is said of that below it.
#include "corvan2/flow/begunline.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/font/dkfontlookup.h"
#include "tests/corvan2/flowingpages.h"

namespace {

PdfBuilder jobsAndSchool() {
  std::string content = "BT ";
  const auto add = [&content](const char* font, int x, int y, const std::string& text) {
    content += "/" + std::string(font) + " 10 Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" +
               text + ") Tj ";
  };
  add("B", 60, 720, "Work");
  int y = 696;
  for (const auto& [years, title, said] : std::initializer_list<std::tuple<const char*, const char*, const char*>>{
           {"2020 \\261 now", "Manager", "Leads a team of fourteen."},
           {"2015 \\261 2020", "Driver", "Brought parcels to the villages."},
           {"2012 \\261 2015", "Packer", "Worked at night."}}) {
    add("F", 60, y, years), add("B", 160, y, title), add("F", 160, y - 12, said);
    y -= 26;
  }
  add("B", 60, 590, "School");
  add("F", 60, 566, "2008 \\261 2012"), add("B", 160, 566, "Community School"), add("F", 252, 566, ", Derby");
  add("B", 60, 530, "Other");
  add("F", 60, 514, "Driving licence, first aider at work, and two languages");
  return letterPage(content + "ET",
                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                    "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>");
}

// Into a cell of a new row, or the line that is there for it. Its end.
DKTLSelection typeInto(const EditedPage& edited, const VNKNewRow& made, std::size_t column, istrview text) {
  DKTLSelection at;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(column), at);
  if (cell) {
    EXPECT_EQ(vnkPageNewTextBox(edited.page(), cell->room, dkDocGetDefaultFont(edited.doc()), 10, text, at), 0);
    EXPECT_EQ(vnkBeginInCell(*cell, at), 0);
  } else if (at.story) {
    EXPECT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, text); }), 0);
  }
  return at;
}

// Return behind a text, a date, and Tab.
VNKNewRow beginRow(const EditedPage& edited, istrview behind, istrview date) {
  DKTLSelection caret = placeBehind(edited.page(), behind);
  const auto type = [&caret](istrview text) {
    EXPECT_EQ(vnkChangeStory(*caret.story, [&](DKTLStory&) { return dkTLInsertText(caret, text); }), 0);
  };
  type(u"\n");
  VNKBegunLine line;
  line.Begin(caret);
  type(date);
  EXPECT_TRUE(line.IsRow(caret));
  VNKNewRow made;
  istr words;
  EXPECT_EQ(line.MakeRow(caret, made, words), 0);
  typeInto(edited, made, 0, words);
  return made;
}

// From one word down to another one.
int down(const EditedPage& edited, istrview from, istrview to) {
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
  };
  return heightOf(from) - heightOf(to);
}

bool isBold(const DKTLSelection& behind) {
  return dkTLSelectGetFormat({behind.story, behind.last - 1, behind.last}).bold.value_or(false);
}

}  // namespace

// Nothing else tells how far rows of its list stand apart, for there is only one; and only its first words are bold.
TEST(DatedRows, FollowASingleOne) {
  const EditedPage edited(jobsAndSchool());
  const VNKNewRow made = beginRow(edited, u", Derby", u"2002 – 2008");
  EXPECT_FALSE(isBold(typeInto(edited, made, 1, u"Junior")));
  EXPECT_EQ(down(edited, u"Community", u"Junior"), 14);
  EXPECT_EQ(down(edited, u"2002", u"Junior"), 0);
  EXPECT_EQ(placeOf(edited.page(), u"2002").substr(0, 2), "60");
}

TEST(DatedRows, BeginBelowWhatIsSaidOfAnother) {
  for (const auto& [said, below] : {std::pair(u"villages.", u"Packer"), std::pair(u"night.", u"School")}) {
    const EditedPage edited(jobsAndSchool());
    const int before = down(edited, said, below);
    const VNKNewRow made = beginRow(edited, said, u"In 2011");
    EXPECT_TRUE(isBold(typeInto(edited, made, 1, u"Cook")));
    EXPECT_EQ(down(edited, said, u"Cook"), 14);
    EXPECT_EQ(down(edited, u"2011", u"Cook"), 0);
    EXPECT_EQ(down(edited, said, below), before + 14);
  }
}
