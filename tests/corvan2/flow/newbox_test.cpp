// Return behind a paragraph of a browser's page begins another one with the margins of its element.
#include "dkd/document/dkdoc.h"
#include "tests/corvan2/flowingpages.h"

namespace {

struct Text {
  std::string tag, said;
  int base;
};

// Each has a box of its own, in one around all.
PdfBuilder print(const std::vector<Text>& texts) {
  constexpr int kRoot = 5;
  std::string content, boxes, leaves;
  std::vector<std::string> elements;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    const std::string mark = std::to_string(i), box = std::to_string(kRoot + 1 + 2 * i) + " 0 R ",
                      leaf = std::to_string(kRoot + 2 + 2 * i) + " 0 R ";
    content += "/P<</MCID " + mark + ">>BDC BT /F 10 Tf 50 " + std::to_string(texts[i].base) + " Td (" + texts[i].said +
               ") Tj ET EMC ";
    elements.push_back("<</S/" + texts[i].tag + "/P 5 0 R/K " + leaf + ">>");
    elements.push_back("<</S/NonStruct/P " + box + "/K " + mark + ">>");
    boxes += box, leaves += leaf;
  }
  PdfBuilder pdf = letterPage(content);
  pdf.Add("<</S/NonStruct/K[" + boxes + "]>>");
  for (const std::string& element : elements) pdf.Add(element);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 5 0 R/ParentTree<</Nums[0[" + leaves + "]]>>>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + std::string(kFonts) + ">>>>");
  return pdf;
}

// How far below a word the one typed behind it comes, and so what was below.
std::pair<int, int> beginBehind(const std::vector<Text>& texts, const istr& word, const istr& below) {
  const EditedPage edited(print(texts));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  const auto baseOf = [&](istrview said) {
    const std::string place = placeOf(edited.page(), said);
    return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
  };
  const int at = baseOf(word), was = baseOf(below);
  Typed(edited, word).Type(u"\nNew");
  return {at - baseOf(u"New"), was - baseOf(below)};
}

}  // namespace

TEST(NewBox, HasTheMarginsOfItsElement) {
  // More white is around the heading than between paragraphs, so that is its own.
  const std::vector<Text> page{{"P", "One", 780},   {"P", "Two", 756},  {"H2", "Heading", 720},
                               {"P", "Three", 684}, {"P", "Four", 660}, {"P", "Five", 636}};
  EXPECT_EQ(beginBehind(page, u"Heading", u"Three"), std::pair(36, 36));
  EXPECT_EQ(beginBehind(page, u"Three", u"Four"), std::pair(24, 24));
}
