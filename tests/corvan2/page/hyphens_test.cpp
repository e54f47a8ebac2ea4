// What the words of a page tell of those that its line ends part.
#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkspell.h"
#include "tests/visual/editedpage.h"

namespace {

// Each line becomes one string of the page, 10 points below the last, so the first stands at 180
// and the second at 170. The text goes between brackets as it is, so a bracket within it must come
// with its own backslash, as the addresses below have it.
PdfBuilder pageWith(const std::vector<std::string>& lines) {
  std::string content = "BT /F 8 Tf 10 TL 10 180 Td";
  for (const std::string& line : lines) content += " (" + line + ") Tj T*";
  return PdfBuilder::Page(content + " ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
}

// Opens the page for editing and gives its first story as UTF-8, from 0 to its end. The page must
// have at least one story, for front() is taken without asking.
std::string firstText(const PdfBuilder& page) {
  const EditedPage edited(page);
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  return istrtoUTF8(dkTLGetStr(*stories.front(), 0, dkTLStoryEnd(*stories.front())));
}

std::string firstText(const std::vector<std::string>& lines) {
  return firstText(pageWith(lines));
}

// This one analyses the page without beginning an edit, since the name of the patterns is kept
// with the vocabulary. An empty name means that no language was found.
std::string patternsOf(const std::vector<std::string>& lines) {
  const EditedPage edited(pageWith(lines));
  return std::string(vnkVocabularyGetPatterns(vnkPageAnalyse(edited.page()).vocabulary));
}

}  // namespace

TEST(Hyphens, StayWithWordsThatHaveThemAnywhere) {
  // The second line has "low-level" in its middle, which settles that the hyphen at the line end
  // belongs to the word. With "example" below, the whole word stands elsewhere without a hyphen,
  // so the parts are joined.
  EXPECT_EQ(firstText({"these words are written in a low-", "level way, as others of the low-level kind"}),
            "these words are written in a low-level way, as others of the low-level kind");
  EXPECT_EQ(firstText({"what is an example of some good exam-", "ple, for it has only one line end"}),
            "what is an example of some good example, for it has only one line end");
  // Both parts are words; but an ending is one only by chance.
  EXPECT_EQ(firstText({"the order of each byte is its byte-", "order, and the other one is no order"}),
            "the order of each byte is its byte-order, and the other one is no order");
  // Here "think" and "able" both stand alone in the text, just as "byte" and "order" do above, yet
  // the parts are joined, for "able" is also an ending. The same holds for "thing" after "any".
  EXPECT_EQ(firstText({"an able man may think it is think-", "able, and the other one is not so"}),
            "an able man may think it is thinkable, and the other one is not so");
  EXPECT_EQ(firstText({"any of them is the thing, but may be any-", "thing, and the other one is not so"}),
            "any of them is the thing, but may be anything, and the other one is not so");
  // Neither "non" nor "English" stands anywhere else in this text, so nothing in it vouches for
  // the hyphen, and yet it stays. So it is with "e-mail" below.
  EXPECT_EQ(firstText({"some texts speak of that well known non-", "English way to write in their books"}),
            "some texts speak of that well known non-English way to write in their books");
  EXPECT_EQ(firstText({"whoever has a question sends us an e-", "mail, and waits for what is said"}),
            "whoever has a question sends us an e-mail, and waits for what is said");
}

// In the first two texts a bracket opens before the address and closes in the next line, so the
// address is still going on at the line end. The third has no bracket, and a slash at its end is
// not enough to swallow the blank before "and".
TEST(Hyphens, AddressesGoOnWithoutABlank) {
  EXPECT_EQ(firstText({"this is done by reshape \\(https://example.org/", "package=reshape\\), which is one of them"}),
            "this is done by reshape (https://example.org/package=reshape), which is one of them");
  EXPECT_EQ(firstText({"many others are found on the page \\(https://", "example.org\\) of those who write them all"}),
            "many others are found on the page (https://example.org) of those who write them all");
  EXPECT_EQ(firstText({"many others are found on https://example.org/", "and on the pages of those who write them"}),
            "many others are found on https://example.org/ and on the pages of those who write them");
}

TEST(Hyphens, AddressesThatFillTheirCellGoOnInTheNextLine) {
  // Draws a table of two columns, whose inner wall stands at the given x. The address begins at 12
  // and is about 37 points wide, so it ends near 49: a wall at 51 leaves no room for another
  // letter, while one at 70 leaves about 20, where "ple" with its 7 would have fitted.
  const auto cell = [](const std::string& end) {
    return firstText(PdfBuilder::Page("BT /F 5 Tf 6 TL 12 83 Td (joan@mail.exam) Tj T* (ple) Tj 0 -9 Td (Anna) Tj " +
                                          end +
                                          " 0 Td (12) Tj "
                                          "0 15 Td (11) Tj ET 10 64 80 26 re S 10 75 m 90 75 l S " +
                                          end + " 64 m " + end + " 90 l S",
                                      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  };
  EXPECT_EQ(cell("51"), "joan@mail.example");
  EXPECT_EQ(cell("70"), "joan@mail.exam ple") << "there was room for more";
}

TEST(Hyphens, DictionariesTellWhereTheTextDoesNot) {
  if (!vnkSpellGet("en_GB")) GTEST_SKIP() << "no English dictionary is installed";
  // Neither text has its broken word a second time, so it cannot answer by itself. The first is
  // read before and after the spelling is set, and only the dictionary makes the difference.
  const std::vector<std::string> kept{"he is a good and kind-", "hearted man of whom we know"},
      parted{"it is written by an experi-", "enced man of whom we know"};
  EXPECT_EQ(firstText(kept), "he is a good and kindhearted man of whom we know");
  const DKSettingsScope settings;
  dkSettings().spelling = "en_GB";
  EXPECT_EQ(firstText(kept), "he is a good and kind-hearted man of whom we know");
  EXPECT_EQ(firstText(parted), "it is written by an experienced man of whom we know");
}

TEST(Hyphens, FrequentWordsTellTheLanguage) {
  EXPECT_EQ(patternsOf({"Der Text ist nicht in der Sprache, die man", "auf dem Bild sieht, und das mit einer Zeile",
                        "von dem, was ein Mensch zu den Dingen sagt"}),
            "de-1996");
  // The three lines are the same each time but for their end, so the spelling of the last words
  // alone decides between the kinds of English. Where "realized" meets "colour" the two disagree,
  // and the plain "en" is left.
  const auto english = [](const char* end) {
    return patternsOf({"The text is in the language of the people who", "are to read it, and that is not for us to say",
                       std::string("as it is with many of the other ones ") + end});
  };
  EXPECT_EQ(english("of this kind"), "en");
  EXPECT_EQ(english("whose colours have faded"), "en-gb");
  EXPECT_EQ(english("who analyzed their behavior"), "en-us");
  EXPECT_EQ(english("who realized whose colour it is"), "en") << "both kinds are there";
  EXPECT_EQ(patternsOf({"Montag und Dienstag geschlossen", "Brot auf Bestellung, mit Liebe"}), "de-1996")
      << "an advert";
  EXPECT_EQ(patternsOf({"hello world", "main return void"}), "") << "too little to know";
}
