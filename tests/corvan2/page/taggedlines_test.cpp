// What the pages of a browser tell about their lines.
#include "corvan2/page/paragraphs/taggedlines.h"

#include "corvan2/page/readpage.h"
#include "dkd/document/dkdoc.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Texts of one element each, whose lines stand where `places` has them.
VNKPage read(const EditedPage& edited) {
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  return vnkPageAnalyse(edited.page());
}

PdfBuilder tagged(const std::string& content, int elements) {
  PdfBuilder pdf = letterPage(content);
  std::string kids;
  for (int i = 0; i < elements; ++i) {
    pdf.Add("<</S/P/K " + std::to_string(i) + ">>");
    kids += std::to_string(5 + i) + " 0 R ";
  }
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K[" + kids + "]/ParentTree<</Nums[0[" + kids + "]]>>>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + std::string(kFonts) + ">>>>");
  return pdf;
}

std::string line(int left, int base, const std::string& text) {
  return "BT /F 10 Tf " + std::to_string(left) + " " + std::to_string(base) + " Td (" + text + ") Tj ET ";
}

}  // namespace

// Nobody could tell by the look of these lines.
TEST(TaggedLines, AreOneTextWhenTheirElementSaysSo) {
  const std::string first = line(60, 700, "Open each day of the week"), second = line(60, 688, "Bring your own cup");
  const EditedPage one(tagged("/P<</MCID 0>>BDC " + first + second + "EMC", 1));
  const EditedPage two(tagged("/P<</MCID 0>>BDC " + first + "EMC /P<</MCID 1>>BDC " + second + "EMC", 2));
  EXPECT_EQ(read(one).galleys.front().paras.size(), 1U);
  EXPECT_EQ(read(two).galleys.front().paras.size(), 2U);
}

// Its boxes have as much white at the right as at the left.
TEST(TaggedLines, BreakAsFarFromTheRightAsTheyBeginFromTheLeft) {
  const EditedPage edited(tagged("/P<</MCID 0>>BDC " + line(60, 700, "A few words.") + "EMC", 1));
  const VNKPage page = read(edited);
  const VNKGalley& galley = page.galleys.front();
  EXPECT_NEAR(galley.box.right - galley.paras.front().props.end, 595 - 60, 0.1);
}

// Within a line a browser writes a blank, however wide that is.
TEST(TaggedLines, OfTwoElementsBesideEachOtherAreTwo) {
  const std::string label = line(60, 700, "Name"), text = line(92, 700, "What people call you");
  const EditedPage one(tagged("/P<</MCID 0>>BDC " + label + text + "EMC", 1));
  const EditedPage two(tagged("/P<</MCID 0>>BDC " + label + "EMC /P<</MCID 1>>BDC " + text + "EMC", 2));
  EXPECT_EQ(read(one).lines.size(), 1U);
  EXPECT_EQ(read(two).lines.size(), 2U);
  const EditedPage touching(
      tagged("BT /F 10 Tf 60 700 Td /P<</MCID 0>>BDC (Visits) Tj EMC /P<</MCID 1>>BDC (Pages) Tj "
             "EMC ET",
             2));
  EXPECT_EQ(read(touching).lines.size(), 2U) << "tables may have no white between their columns";
}

// White in a field parts no sentence.
TEST(TaggedLines, GoOnBehindAField) {
  const auto countLines = [](const std::string& box) {
    PdfBuilder pdf = tagged("/P<</MCID 0>>BDC " + line(60, 700, "Show") + "EMC /P<</MCID 1>>BDC " +
                                line(90, 700, "20") + "EMC /P<</MCID 2>>BDC " + line(170, 700, "of them") + "EMC",
                            3);
    pdf.Replace(5, "<</S/NonStruct/P 8 0 R/K 0>>");
    pdf.Replace(6, "<</S/" + box + "/P 8 0 R/K 1>>");
    pdf.Replace(7, "<</S/NonStruct/P 8 0 R/K 2>>");
    pdf.Add("<</S/P/K[5 0 R 6 0 R 7 0 R]>>");
    return read(EditedPage(pdf)).lines.size();
  };
  EXPECT_EQ(countLines("Form"), 1U);
  EXPECT_GT(countLines("NonStruct"), 1U);
}

// It would hang beside the number of an item.
TEST(TaggedLines, GoOnBelowANumberThatIsNoItem) {
  const EditedPage edited(
      tagged("/P<</MCID 0>>BDC " + line(60, 700, "(3)") + line(84, 700, "is what it says.") + "EMC", 1));
  const VNKPage page = read(edited);
  EXPECT_NEAR(page.galleys.front().paras.front().props.start, 0, 0.1);
}

// Style sheets give it in parts of the size.
TEST(TaggedLines, AreAsHighAsThoseOfOtherSizes) {
  std::string text;
  for (int i = 0; i < 8; ++i) text += line(60, 700 - 16 * i, "some words that go on in the next one of these");
  const EditedPage edited(
      tagged("/P<</MCID 0>>BDC " + text + "EMC /P<</MCID 1>>BDC BT /F 12 Tf 60 500 Td (Only one line) Tj ET EMC", 2));
  EXPECT_NEAR(read(edited).galleys.back().paras.front().props.leading, 19.2, 0.4);
}

// Paragraphs of one line stand as far apart as their margins want: that says nothing of their lines.
TEST(TaggedLines, AreAsHighAsTheirFontWantsWhereNoTextHasSeveral) {
  std::string text;
  for (int i = 0; i < 6; ++i)
    text += "/P<</MCID " + std::to_string(i) + ">>BDC " + line(60, 700 - 22 * i, "Some words that are alone") + "EMC ";
  const EditedPage edited(tagged(text, 6));
  EXPECT_LT(read(edited).galleys.front().paras.front().props.leading, 15);
}

// Some lines are full without wider blanks.
TEST(TaggedLines, AreJustifiedWhereAllEndAtOnePlaceAndSomeAreStretched) {
  const auto alignOf = [](const std::string& wider) {
    const std::string text = "BT /F 10 Tf 60 700 Td 12 TL " + wider +
                             " Tw (here are some more words) Tj T* 0 Tw (here are some other cups of) Tj T* (tea.) Tj "
                             "ET ";
    const EditedPage edited(tagged("/P<</MCID 0>>BDC " + text + "EMC /P<</MCID 1>>BDC " +
                                       line(60, 600, "and here are a few more words of that kind") + "EMC",
                                   2));
    return read(edited).galleys.front().paras.front().props.align;
  };
  EXPECT_EQ(alignOf("1.395"), DKTLAlign::Justify);
  EXPECT_EQ(alignOf("0"), DKTLAlign::Left);
}
