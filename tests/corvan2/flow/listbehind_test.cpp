// Numbered lists that go on in another text.
#include "corvan2/doc/replace/deletetext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

std::string items(int x, int y, int first, int end) {
  std::string content;
  for (int i = first; i <= end; ++i, y -= 6)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + std::to_string(i) +
               ".) Tj 8 0 Td (" + static_cast<char>('A' + i) + "nother thing is to be done.) Tj ";
  return content;
}

std::string textOf(DKPage* page) {
  return istrtoUTF8(vnkPageGetText(page).text);
}

}  // namespace

TEST(ListBehind, CountsOnOverThePageUnlessAnotherListBegins) {
  const std::string first = "BT /F 5 Tf " + column(10, 90, 0, 6) + items(12, 48, 1, 2) + "ET";
  for (const int number : {3, 6}) {  // the second one goes on with another list
    const EditedPage edited(
        pages(first, "BT /F 5 Tf " + items(12, 90, number, number + 1) + column(10, 70, 12, 6) + "ET"));
    Typed typed(edited, u"Bnother thing is to be done.");
    typed.Type(u"\nNew");
    const int now = number == 3 ? 4 : number;
    EXPECT_NE(textOf(edited.page()).find("3. Cnother"), std::string::npos) << textOf(edited.page());
    EXPECT_EQ(textOf(edited.page(1)).substr(0, 2), std::to_string(now) + ".") << textOf(edited.page(1));
    EXPECT_NE(textOf(edited.page(1)).find(std::to_string(now + 1) + ". "), std::string::npos);
    typed.Delete(5);
    EXPECT_EQ(textOf(edited.page(1)).substr(0, 2), std::to_string(number) + ".");
  }
}

TEST(ListBehind, StaysAsItIsWhenANumberAboveItIsTakenOut) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 6) + items(12, 48, 1, 2) + "ET",
                                "BT /F 5 Tf " + items(12, 90, 3, 4) + column(10, 70, 12, 6) + "ET"));
  const DKPageText text = vnkPageGetText(edited.page());
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {text.text.find(u"2."), 2}), 0);
  EXPECT_EQ(textOf(edited.page()).find("2."), std::string::npos);
  EXPECT_EQ(textOf(edited.page(1)).substr(0, 2), "3.");
}
