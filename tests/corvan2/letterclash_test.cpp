// Letters that nobody can read for each other are counted, and nothing else is.
#include "corvan2/doc/letterclash.h"

#include "tests/corvan2/evenpage.h"

static int countClashes(const std::string& content) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 50 Td (letters) Tj " + content + " ET", evenFont()));
  return vnkCountClashes(edited.page());
}

TEST(LetterClash, OnlyLettersThatLieOnOthersCount) {
  EXPECT_EQ(countClashes("2 -1 Td (another) Tj"), 13) << "each letter but the last one lies on two";
  EXPECT_EQ(countClashes("0 -10 Td (letters) Tj"), 0) << "lines stand close";
  EXPECT_EQ(countClashes("0.5 -0.5 Td (letters) Tj"), 0) << "a shadow";
  EXPECT_EQ(countClashes("3 Tr 2 -1 Td (another) Tj"), 0) << "nobody sees it";
}
