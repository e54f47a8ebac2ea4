// Lines of texts that are read from right to left, and the letters in them.
#include <gtest/gtest.h>

#include "global/icharorder.h"

// Each pair goes both ways: istrToRead turns the shown line into the read one, and istrToShow
// turns it back. The shown line is also the second argument there, because the direction of the
// result is taken from that text and not only from the letters being placed.
TEST(IstrOrder, LinesComeAndGo) {
  const struct {
    istrview shown, read;
  } cases[] = {{u"Hello (5)", u"Hello (5)"},
               {u"", u""},
               {u"םולש", u"שלום"},
               {u"11:דבוע   00:ףגא  01001 : הקלחמ", u"מחלקה : 01001  אגף:00   עובד:11"},
               {u"(12) םולש [םלוע]", u"[עולם] שלום (12)"},
               {u"The word םולש means peace.", u"The word שלום means peace."},
               {u".PDF ןוכרא", u"ארכון PDF."},
               {u"תונכות דועו Windows 95.1 ץירמ", u"מריץ Windows 95.1 ועוד תוכנות"},
               {u"ab \U0001E901\U0001E900 c", u"ab \U0001E900\U0001E901 c"}};
  for (const auto& each : cases) {
    const IstrOrder read = istrToRead(each.shown);
    EXPECT_EQ(read.text, each.read) << istrtoUTF8(each.read);
    EXPECT_EQ(istrToShow(each.read, each.shown), each.shown) << istrtoUTF8(each.shown);
    ASSERT_EQ(read.from.size(), read.text.size());
    for (std::size_t i = 0; i < read.text.size(); ++i) {
      // Unit i of the read text came from place from[i] of the shown line. Only brackets may
      // differ, since they are mirrored where text runs to the left: the read line that begins
      // with [ has ] at the end of its shown line.
      const ichar unit = read.text[i], was = each.shown[read.from[i]];
      EXPECT_TRUE(unit == was || istrview(u"()[]").find(unit) != istrview::npos);
    }
  }
}

TEST(IstrOrder, LinesKeepTheirDirection) {
  // The second argument is the line as it was before, and it sets the direction. Only when the new
  // text has no letter of that direction, as in the next case, does the new text decide.
  EXPECT_EQ(istrToShow(u"Say שלום עולם!", u"Say it!"), u"Say םלוע םולש!") << "though most letters are Hebrew";
  EXPECT_EQ(istrToShow(u"שלום!", u"Hello!"), u"!םולש") << "no letter is left of the old direction";
  EXPECT_EQ(istrToShowFromRight(u"10 2014"), u"2014 10");
}

TEST(IstrOrder, GroupsOfANumberStayInOrder) {
  for (const istrview number : {u"3 001", u"13 042", u"1 234 567", u"1\u202F193"}) {
    EXPECT_EQ(istrToShowFromRight(number), number);
    EXPECT_EQ(istrToRead(number, true).text, number);
  }
  EXPECT_EQ(istrToShow(u"שלום 3 001 עולם", u"םולש"), u"םלוע 3 001 םולש");
  // A group needs three digits behind at most three: 3 001 is one number and stays whole, but 2014
  // has four digits before the 300, and in 12 5 the second part has one. Those are two numbers
  // each, so they change places while their own digits keep their order.
  EXPECT_EQ(istrToShow(u"שלום 2014 300", u"םולש"), u"300 2014 םולש") << "a year, and another number";
  EXPECT_EQ(istrToShow(u"שלום 12 5", u"םולש"), u"5 12 םולש");
}

TEST(IstrOrder, FormsBecomeLettersAndLettersForms) {
  EXPECT_EQ(istrSpellOut(u"e\uFB03cient \uFB01x ½ ℃"), u"efficient fix ½ ℃");
  // The letters stay in the order in which they are shown; only the forms are replaced.
  EXPECT_EQ(istrSpellOut(u"\uFE94\uFEF4\uFE91\uFEAE\uFECC\uFEDF\u0627"), u"ةيبرعلا");
  EXPECT_EQ(istrSpellOut(u"\uFEFB"), u"لا");
  EXPECT_EQ(istrJoinArabic(u"ةيبرعلا"), u"\uFE94\uFEF4\uFE91\uFEAE\uFECC\uFEDF\uFE8D");
  EXPECT_EQ(istrJoinArabic(u"مالس a"), u"\uFEE1\uFEFC\uFEB3 a") << "two letters with one form";
  EXPECT_EQ(istrJoinArabic(u"Grüße"), u"Grüße");
}

TEST(IstrOrder, LettersKeepTheirPlacesWhileTheyTakeTheirForms) {
  const auto shown = [](istrview read) {
    const IstrShapes shapes = istrToShapes(read);
    istr text;
    // istrOrderLine gives indices into shapes.text, from left to right, so text and levels must
    // have one entry for each unit read.
    for (const std::int32_t each : istrOrderLine(shapes.levels)) text += shapes.text[static_cast<std::size_t>(each)];
    // Where two letters share one form, a zero fills the place left over: the four letters of the
    // last case have three forms, yet size 4. Without this the zeros would stand in the compared
    // text.
    std::erase(text, u'\0');
    return text;
  };
  EXPECT_EQ(shown(u"Hello (5)"), u"Hello (5)");
  EXPECT_EQ(shown(u"[עולם] שלום (12)"), u"(12) םולש [םלוע]");
  EXPECT_EQ(shown(u"The word שלום means peace."), u"The word םולש means peace.");
  EXPECT_EQ(shown(u"سلام a"), u"a \uFEE1\uFEFC\uFEB3") << "two letters with one form";
  EXPECT_EQ(istrToShapes(u"سلام").text.size(), 4u);
}
