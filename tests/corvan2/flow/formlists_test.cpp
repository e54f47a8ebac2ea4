// Lists and boxes on forms: what belongs together there is one text, and a new line finds its place in it.
#include "corvan2/flow/net/pageguard.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Frames in reading order, each by its text.
std::vector<std::string> framesOf(const std::string& content) {
  // Each galley becomes one string with its lines joined by a blank, so an expected text such as
  // "a b" proves at once that both lines share a galley and in which order they stand.
  const EditedPage edited(PdfBuilder::Page(content, kFonts));
  const VNKPage page = vnkPageAnalyse(edited.page());
  std::vector<std::string> frames;
  for (const VNKGalley& galley : page.galleys) {
    istr text;
    for (const std::uint32_t i : galley.lines) text += (text.empty() ? u"" : u" ") + vnkLineText(page, page.lines[i]);
    frames.push_back(istrtoUTF8(text));
  }
  return frames;
}

// The whole text has to match, not a part of it: a frame that took in one line too many is not
// found.
bool has(const std::vector<std::string>& frames, std::string_view text) {
  return std::ranges::find(frames, text) != frames.end();
}

// Names at the left, and what they say at the right, with a list of items of one line each.
std::string namedRules() {
  // Each Td counts from the start of the text before it, so the names stand at x=10 and what they
  // say at x=60, with the items at y=82, 74 and 66. "Reasons." comes at 52, and the rule at 63
  // runs between it and the last item. The octal code 267 is what the tests read back as the
  // bullet U+2022.
  return "BT /F 5 Tf 1 0 0 1 10 90 Tm (Who must file.) Tj 50 0 Td (You must file it if all this applies.) Tj "
         "0 -8 Td (\\267 You did work for a firm.) Tj 0 -8 Td (\\267 Your pay was not for other work.) Tj "
         "0 -8 Td (\\267 The firm has kept no tax.) Tj -50 -14 Td (Reasons.) Tj 50 0 Td (For each firm give one.) Tj "
         "-50 -10 Td (A) Tj 50 0 Td (I have sent a letter and got no reply.) Tj -50 -10 Td (B) Tj 50 0 Td "
         "(I have got a letter that says so.) Tj -50 -10 Td (C) Tj 50 0 Td (I have not sent any letter yet.) Tj ET "
         "0.4 w 10 63 m 190 63 l S ";
}

}  // namespace

// Rows go down by 8 points from 90, and "In bundles" at 58 keeps that same step, so only its empty
// first two columns set it apart from a row of its own. As whole texts are compared, "Dry" in the
// row above must stay outside.
TEST(FormLists, ItemsBelowEachOtherInACellAreOneText) {
  std::string table = "BT /F 5 Tf ";
  int y = 90;
  // Tm sets an absolute place, so a row may leave out columns; y goes down once per row, however
  // many cells it has.
  const auto add = [&](std::initializer_list<std::pair<int, const char*>> row) {
    for (const auto& [x, text] : row)
      table += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 8;
  };
  add({{10, "Fruit"}, {60, "Price"}, {100, "Notes"}});
  add({{10, "Apples"}, {60, "12.50"}, {100, "\\267 Fresh and large"}});
  add({{10, "Beans"}, {60, "7.25"}, {100, "\\267 Dry"}});
  add({{10, "Carrots"}, {60, "3.10"}, {100, "\\267 Washed"}});
  add({{100, "\\267 In bundles"}});
  add({{10, "Dates"}, {60, "9.99"}, {100, "\\267 From far away"}});
  EXPECT_TRUE(has(framesOf(table + "ET"), "\u2022 Washed \u2022 In bundles"));
}

// They have more white between them than they need, and the line below them stays.
TEST(FormLists, ItemsComeCloserForANewOne) {
  PdfBuilder form = PdfBuilder::Page(namedRules(), kFonts);
  // Object 3 is the page. It is written again with the same fonts and a text field from y=2 to 10,
  // under the last line of text at 22.
  form.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                      ">>/Annots[<</Subtype/Widget/FT/Tx/T(a)/Rect[10 2 190 10]>>]>>");
  const EditedPage edited(form);
  // The place of the title and the drawing are both taken before the first letter is typed, since
  // typing changes the page they are compared with.
  const std::string reasons = placeOf(edited.page(), u"Reasons");
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"for a firm.");
  typed.Type(u"\nYou did it well.");
  // Room has to come from the gaps alone: the size stays 5 and the title stays put. If the first
  // item keeps y=82, four lines above 62 leave less than 7 points from one to the next, where
  // there were 8.
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(typed.Size(), 5);
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Reasons"), reasons);
  // The place is written as x, a blank and y; stoi skips the blank that substr leaves in front.
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  EXPECT_GT(heightOf(u"for a firm"), heightOf(u"did it well"));
  EXPECT_GT(heightOf(u"did it well"), heightOf(u"Your pay"));
  // The rule is at 63, so a whole number above 62 means that the last item has not sunk below it.
  EXPECT_GT(heightOf(u"kept no tax"), 62);
  // The break and 16 letters make 17; the eighteenth is the bullet that came with the new line.
  typed.Delete(18);  // the bullet, too
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// The second item is longer than the first one, and a title stands above them.
TEST(FormLists, TwoListsBesideEachOtherAreOneTextEach) {
  // Both lists begin at y=76, but the left one goes down by 7 and the right one by 9 points. Only
  // the first items share a baseline, and reading straight across would mix the lists.
  const std::vector<std::string> frames = framesOf(
      "BT /F 5 Tf 1 0 0 1 10 96 Tm (This is the name that is shown on the form, and another one beside it) Tj "
      "0 -20 Td (\\267 Are a citizen.) Tj 0 -7 Td (\\267 Had wages in a country.) Tj 0 -7 Td (\\267 Were there.) Tj "
      "90 14 Td (\\267 Have no income.) Tj 0 -9 Td (\\267 Have no expenses of a firm.) Tj 0 -9 Td (\\267 Pay.) Tj ET");
  EXPECT_TRUE(has(frames, "\u2022 Are a citizen. \u2022 Had wages in a country. \u2022 Were there."));
  EXPECT_TRUE(has(frames, "\u2022 Have no income. \u2022 Have no expenses of a firm. \u2022 Pay."));
}

TEST(FormLists, ABoxOfAFlowChartKeepsItsText) {
  // The boxes reach from y=75 to 89 and from 30 to 56, and a line at x=30 joins them. "No" at 66
  // stands beside that line, so it belongs to neither box, while the two lines in the lower box
  // are one text.
  const std::vector<std::string> frames = framesOf(
      "0.4 w 10 75 120 14 re S 10 30 120 26 re S 30 75 m 30 56 l S BT /F 5 Tf 7 TL 1 0 0 1 12 80 Tm "
      "(Do any of the boxes in Part II below apply?) Tj 1 0 0 1 34 66 Tm (No) Tj 1 0 0 1 12 48 Tm "
      "(You are not required to figure your penalty) Tj T* (because the office will figure it for you.) Tj ET");
  EXPECT_TRUE(has(frames, "No"));
  EXPECT_TRUE(has(frames, "You are not required to figure your penalty because the office will figure it for you."));
}

// Some programs write two dots at a time.
TEST(FormLists, DotsThatLeadToAFieldBelongToTheirLabel) {
  std::string content = "BT /F 5 Tf 1 0 0 1 10 60 Tm (Real estate taxes) Tj 1 0 0 1 10 52 Tm (Other taxes too) Tj ET ";
  // Six pairs of dots for each label, from x=56 to 136, each pair a text object of its own. The
  // -1300 in TJ moves the second dot 1.3 times the size to the right, 6.5 points here.
  for (const int base : {60, 52})
    for (int left = 56; left < 140; left += 16)
      content += "BT /F 5 Tf " + std::to_string(left) + " " + std::to_string(base) + " Td [(.) -1300 (.)] TJ ET ";
  // A frame of nothing but dots and blanks, or an empty one, gives npos and fails.
  for (const std::string& frame : framesOf(content)) EXPECT_NE(frame.find_first_not_of(". "), std::string::npos);
}

// They are raised, and stand as far before the text as in a list.
TEST(FormLists, NotesOfATableKeepTheirLetters) {
  // Both letters are written before both texts, so the order in the content is no help. Each
  // letter stands 8 points left of its text and 2 points higher, and a tab takes the place of that
  // gap.
  const std::vector<std::string> frames = framesOf(
      "BT /F 3.7 Tf 1 0 0 1 10 42 Tm (a) Tj 1 0 0 1 10 35 Tm (b) Tj /F 5 Tf 1 0 0 1 18 40 Tm (Weights are given as "
      "means.) Tj 1 0 0 1 18 33 Tm (Number of those weighed on Monday) Tj ET");
  EXPECT_TRUE(has(frames, "a\tWeights are given as means. b\tNumber of those weighed on Monday"))
      << testing::PrintToString(frames);
}

// Its row gets higher, though there is white behind the short text above it.
TEST(FormLists, ANewLineStandsBelowARowWithDots) {
  std::string content = "0.4 w 140 40 m 140 90 l S 152 40 m 152 90 l S BT /F 5 Tf ", fields;
  int y = 84;
  for (const char* row : {"11 Rents", "12 Farm income", "13 Pensions", "14 Benefits", "15 Other", "16 Sum"}) {
    // The first two characters are the number, and row + 3 skips them and the blank: "12 Farm
    // income" gives "12" and "Farm income". The number is written twice, before the label and
    // between the two upright lines.
    const std::string height = std::to_string(y), number(row, 2);
    content += "1 0 0 1 20 " + height + " Tm (" + number + ") Tj 1 0 0 1 32 " + height + " Tm (" + (row + 3) +
               ") Tj 1 0 0 1 76 " + height + " Tm (. . . . . . . . . . .) Tj 1 0 0 1 143 " + height + " Tm (" + number +
               ") Tj ";
    fields += "<</Subtype/Widget/FT/Tx/T(f" + number + ")/Rect[154 " + std::to_string(y - 1) + " 190 " +
              std::to_string(y + 5) + "]>>";
    y -= 7;
  }
  PdfBuilder form = PdfBuilder::Page(content + "ET", kFonts);
  form.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + fields + "]>>");
  const EditedPage edited(form);
  Typed(edited, u"income").Type(u"\nLet to others");
  // The box is that of the first letter of the word, read from the page as it is at the call. The
  // word has to be on the page.
  const auto boxOf = [&edited](istrview word) {
    const DKPageText text = vnkPageGetText(edited.page());
    return text.boxes[text.text.find(word)];
  };
  const Rect above = boxOf(u"Farm"), line = boxOf(u"Let"), below = boxOf(u"Pensions");
  EXPECT_NEAR(line.left, above.left, 1);
  // Rows stood 7 points apart. Two steps of more than 4 make over 8 from "Farm" to "Pensions", so
  // the rows below must have gone down.
  EXPECT_GT(above.bottom, line.bottom + 4);
  EXPECT_GT(line.bottom, below.bottom + 4);
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
}

// Tab behind its number leads to where the text above it begins.
TEST(FormLists, ANewRowCanHaveANumber) {
  const EditedPage edited(
      letterPage("BT /F 9 Tf 40 700 Td (12   Farm income or loss, and what else you have from a) Tj "
                 "17.5 -11 Td (farm of others) Tj ET"));
  // The caret is in a line that begins 17.5 points further right, yet the new row has to start at
  // 40, where the number above it does.
  Typed(edited, u"of others").Type(u"\n12a\tFishing");
  const DKPageText text = vnkPageGetText(edited.page());
  EXPECT_NEAR(text.boxes[text.text.find(u"12a")].left, 40, 1);
  EXPECT_NEAR(text.boxes[text.text.find(u"Fishing")].left, text.boxes[text.text.find(u"Farm")].left, 1);
}
