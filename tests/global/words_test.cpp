// What texts say by their characters: case, labels, sentences, matches, ligatures; and numbers of pages.
#include <gtest/gtest.h>

#include "global/icharcase.h"
#include "global/icharexpand.h"
#include "global/icharfind.h"
#include "global/icharfold.h"
#include "global/ichartype.h"
#include "global/icharwords.h"
#include "global/roman.h"
#include "global/vnkerror.h"
#include "global/vnkhistory.h"
#include "global/vnkutils.h"

TEST(Words, Classes) {
  // The characters are char32_t because the last one lies beyond U+FFFF and would be two units in
  // UTF-16.
  for (const char32_t c : {U'a', U'\u0416', U'\u4e2d', U'\U00010400'}) EXPECT_TRUE(vnkIsAlpha(c));
  EXPECT_TRUE(vnkIsDigit(U'\u0663'));
  EXPECT_TRUE(vnkAreDigits(u"12") && !vnkAreDigits(u"12.") && !vnkAreDigits(u""));
  EXPECT_TRUE(vnkIsSpace(u'\u00a0') && vnkIsSpace(u'\u3000') && !vnkIsSpace(u'_'));
  EXPECT_TRUE(vnkIsPunct(u'\u2013') && !vnkIsPunct(u'1'));
  EXPECT_TRUE(vnkIsRtl(u'\u05d0') && vnkIsRtl(u'\ufefc') && !vnkIsRtl(u'a'));
  EXPECT_TRUE(vnkIsBullet(u'\u2022') && vnkIsBullet(u'\u02c6') && vnkIsBullet(u'\uff0d') && !vnkIsBullet(u'*') &&
              !vnkIsBullet(u'\uffff'));
  EXPECT_EQ(vnkCharName(U'\U0001F600'), "GRINNING FACE");
  EXPECT_TRUE(vnkIsWebAddress("WWW.example.org/a_b") && !vnkIsWebAddress("www.example") &&
              !vnkIsWebAddress("www.a.b c.d"));
  EXPECT_EQ(vnkCompleteAddress("info@example.org"), "mailto:info@example.org");
  // The slash before the @ makes this a web address and not one for mail. An address that already
  // names its scheme, like tel:, stays as it is.
  EXPECT_EQ(vnkCompleteAddress("example.org/@me"), "http://example.org/@me");
  EXPECT_EQ(vnkCompleteAddress("tel:+4930123"), "tel:+4930123");
}

TEST(Words, ThaiLinesEndBetweenWords) {
  // The first word has four letters, so its end is 4. The end of the second word, at 7, is not
  // listed, as a blank follows it.
  EXPECT_EQ(istrFindWordEnds(u"\u0e20\u0e32\u0e29\u0e32\u0e44\u0e17\u0e22 (a b)"), std::vector<std::uint32_t>{4});
  EXPECT_TRUE(istrFindWordEnds(u"one word, \u4e2d\u4e2d").empty());
  EXPECT_FALSE(vnkHaveBlankBetween(U'\u0e32', U'\u0e44')) << "nor where one line goes on in the next";
}

TEST(Words, TitleCase) {
  EXPECT_EQ(istrChangeCase(u"hello wORLD, o'neil 3rd (e.g.)", IstrCase::Title), u"Hello World, O'neil 3rd (E.g.)");
  // Only the first letter of each word changes here, so wORLD becomes WORLD, while title case
  // above makes the rest small.
  EXPECT_EQ(istrCapitaliseWords(u"hello\nwORLD o'neil"), u"Hello\nWORLD O'neil");
  EXPECT_EQ(istrChangeCase(u"stra\u00dfe \u0416", IstrCase::Lower), u"stra\u00dfe \u0436");
  EXPECT_EQ(istrChangeCase(u"\u0131l\u0131k i\u015f", IstrCase::Upper, true), u"ILIK \u0130\u015e") << "Turkish";
  EXPECT_EQ(istrChangeCase(u"ILIK \u0130\u015e", IstrCase::Lower, true), u"\u0131l\u0131k i\u015f");
  // One state goes through all runs of a line, as a line may be cut into pieces anywhere. The bars
  // show where each run ended.
  const auto runs = [](std::initializer_list<istrview> texts) {
    IstrCaseState state;
    istr out;
    for (const istrview text : texts) out += istrChangeCaseRun(text, IstrCase::Title, state) + u"|";
    return out;
  };
  EXPECT_EQ(runs({u"the lord of the rings"}), u"The Lord of the Rings|");
  // Small words such as "of" stay small inside a run, but here one begins a run and takes a
  // capital.
  EXPECT_EQ(runs({u"the lord", u" ", u"of the rings"}), u"The Lord| |Of the Rings|");
  // The state remembers that the first run ended inside a word, so "lo" gets no capital.
  EXPECT_EQ(runs({u"hel", u"lo there"}), u"Hel|lo There|");
  EXPECT_EQ(runs({u"Hello wORLD"}), u"Hello wORLD|");
}

TEST(Words, ReplacementsTakeTheCapitalsOfWhatWasThere) {
  // The columns are the replacement, what stood there, and the result. One capital at the front of
  // the old word is passed on to the first letter, behind a quotation mark if need be, and a word
  // all in capitals makes the new one so. A replacement with capitals of its own keeps them: "a
  // PDF" for File does not become "A PDF".
  const char16_t* const cases[][3] = {{u"Thistle", u"nettle", u"Thistle"},    {u"thistle", u"Nettle", u"Thistle"},
                                      {u"thistle", u"NETTLE", u"THISTLE"},    {u"PDF", u"file", u"PDF"},
                                      {u"a PDF", u"File", u"a PDF"},          {u"thistle", u"12", u"thistle"},
                                      {u"„thistle“", u"Nettle", u"„Thistle“"}};
  for (const auto& [replacement, replaced, expected] : cases)
    EXPECT_EQ(istrTakeCapitals(replacement, replaced), expected) << istrtoUTF8(expected);
}

TEST(Words, SignsThatNoLineBeginsOrEndsWith) {
  // In each pair the first character would end one line and the second would begin the next.
  // Closing signs may not begin a line and opening ones may not end it; the pairs further down
  // hold the same signs the other way round, where a break is allowed.
  for (const istrview together : {u"\u4E00\u3002", u"\u4E00\uFF0C", u"\u4E00\u300D", u"\u300C\u4E00", u"\uFF08\u4E00",
                                  u"\u201C\u4E00", u"\u4E00\u201D", u"\u4E00\u3005"})
    EXPECT_FALSE(vnkMayPart(together[0], together[1])) << istrtoUTF8(together);
  for (const istrview apart :
       {u"\u4E00\u4E8C", u"\u3002\u4E00", u"\u300D\u4E00", u"\u4E00\u300C", u"\u4E00\u201C", u"6\u5E74"})
    EXPECT_TRUE(vnkMayPart(apart[0], apart[1])) << istrtoUTF8(apart);
}

TEST(Words, LabelsAndSentences) {
  // A single letter such as l passes without any sign behind it, while lx and li in the next list
  // do not. Blanks around a label do not count, but a bracket that is opened must be closed.
  for (const istrview label : {u"i.", u"(iv)", u"[3] ", u"12b", u"(xl)", u"v-", u"ix2", u"l", u" XIV"})
    EXPECT_TRUE(istrIsListLabel(label)) << istrtoUTF8(label);
  for (const istrview text : {u"", u"()", u"lx", u"li", u"(iv", u"word"})
    EXPECT_FALSE(istrIsListLabel(text)) << istrtoUTF8(text);
  // The numbers between the dots are returned in order. At least one dot is needed, so "3" gives
  // nothing while "3." gives 3, and a number too large for an int makes the whole clause empty.
  EXPECT_EQ(istrReadClause(u"2.13"), (std::vector{2, 13}));
  EXPECT_EQ(istrReadClause(u"3."), std::vector{3});
  for (const istrview text : {u"", u".", u"3", u".5", u"2..1", u"2a.1", u"1.99999999999"})
    EXPECT_TRUE(istrReadClause(text).empty()) << istrtoUTF8(text);
  for (const istrview text : {u"Done.", u"Why? ", u"(so)"}) EXPECT_TRUE(istrEndsSentence(text)) << istrtoUTF8(text);
  // Three dots do not end a sentence, though a single one does.
  for (const istrview text : {u"", u"etc...", u"a,", u"x-", u"Chapter 3"})
    EXPECT_FALSE(istrEndsSentence(text)) << istrtoUTF8(text);
  EXPECT_TRUE(istrStartsNotLower(u" The") && istrStartsNotLower(u"1") && !istrStartsNotLower(u"  the"));
}

TEST(Words, CapitalsAreFoundInEveryLanguage) {
  // The column found ignores case, foundExactly does not. Accents count, so elan does not find
  // Élan, but Hebrew and Arabic vowel signs are passed over on either side. A dash or minus sign
  // equals the hyphen, and a letter with a combining dot equals the single character for it.
  const struct {
    istrview text, part;
    bool found, foundExactly;
  } cases[] = {
      {u"Işıl", u"ışıl", true, false},         {u"ISITMA", u"ısıtma", true, false},
      {u"İstanbul", u"istanbul", true, false}, {u"istanbul", u"İSTANBUL", true, false},
      {u"İstanbul", u"Istanbul", true, false}, {u"I\u0307stanbul", u"İstanbul", true, true},
      {u"στέγης", u"ΣΤΈΓΗΣ", true, false},     {u"ΣΤΈΓΗΣ", u"στέγης", true, false},
      {u"στέγης", u"στεγης", false, false},    {u"Élan", u"éLAN", true, false},
      {u"Élan", u"elan", false, false},        {u"מֹשֶׁה", u"משה", true, true},
      {u"10\u201312", u"10-12", true, true},   {u"\u22125", u"-5", true, true},
      {u"مُحَمَّد", u"محمد", true, true},          {u"محمد", u"مُحَمَّد", true, true},
  };
  for (const auto& [text, part, found, foundExactly] : cases) {
    SCOPED_TRACE(istrtoUTF8(text) + " by " + istrtoUTF8(part));
    // Both sides must be folded before istrFind compares them.
    const IstrFolded folded(text), wanted(part);
    // None of the parts contains a wildcard, so both ways of searching must agree.
    for (const bool wildcards : {false, true}) {
      const IstrMatch match = istrFind(folded.text(), wanted.text(), {.wildcards = wildcards});
      EXPECT_EQ(bool(match), found);
      // A match counts in the folded text, which can be shorter than the original once vowel signs
      // are dropped. GetOriginal leads back to the original, where the match has to cover the
      // whole text.
      EXPECT_EQ(folded.GetOriginal(match).length, found ? text.size() : 0);
      EXPECT_EQ(bool(istrFind(folded.text(), wanted.text(), {.matchCase = true, .wildcards = wildcards})),
                foundExactly);
    }
  }
}

TEST(Words, FindAndReplace) {
  const auto find = [](istrview text, istrview part, IstrFindOptions options) {
    const IstrMatch match = istrFind(text, part, options);
    return match ? std::to_string(match.at) + "+" + std::to_string(match.length) : "none";
  };
  const IstrFindOptions plain, exact{.matchCase = true}, wild{.wildcards = true}, words{.wholeWords = true};
  // A match is written as its place, + and its length. The wildcard * stands for any number of
  // characters and + for at least one, so b+d fails in xabd. Both take as few as they can: in
  // xabcdd, b+d ends at the first d and gives 2+3. A * at the end has nothing to stop it and runs
  // to the end of the text, as in 1+5.
  const struct {
    istrview text, part;
    IstrFindOptions options;
    const char* match;
  } cases[] = {
      {u"aAB", u"ab", plain, "1+2"},
      {u"aAB", u"ab", exact, "none"},
      {u"concat cat", u"cat", words, "7+3"},
      {u"aab", u"ab", wild, "1+2"},
      {u"xabd", u"b+d", wild, "none"},
      {u"xabcdd", u"b+d", wild, "2+3"},
      {u"xab cd", u"a*", wild, "1+5"},
      {u"a1b a23c", u"a*c", wild, "0+8"},
      {u"aXbbc", u"a*b?", wild, "0+4"},
      {u"abc", u"", plain, "none"},
      {u"a cat.", u"c?t", {.wildcards = true, .wholeWords = true}, "2+3"},
  };
  for (const auto& c : cases) EXPECT_EQ(find(c.text, c.part, c.options), c.match) << istrtoUTF8(c.part);

  istr text = u"concat cat cat";
  // The new text contains the word that is searched for, so the search must go on behind each
  // replacement or it would never end. "concat" stays because only whole words count.
  EXPECT_EQ(istrReplaceAll(text, u"CAT", u"cat cat", words), 2u);
  EXPECT_EQ(text, u"concat cat cat cat cat");
  EXPECT_EQ(istrReplaceAll(text, u"dog", u"", plain), 0u);
  // Trying every split of the text among the stars would take far too long with 100000 letters.
  EXPECT_EQ(find(istr(100000, u'a'), u"*a*a*a*a*a*b", wild), "none") << "and soon";
}

TEST(Words, RegularExpressions) {
  const IstrFindOptions regex{.regex = true}, exact{.matchCase = true, .regex = true};
  const struct {
    istrview text, pattern, replacement;
    IstrFindOptions options;
    istrview result;
  } cases[] = {
      {u"http://old.shop/a", u"http://old.(\\w+)/([ab])", u"https://new.\\1/x-\\2", regex, u"https://new.shop/x-a"},
      {u"a1 b22", u"(\\d+)|x(y)", u"<\\1\\2\\0\\\\>", regex, u"a<11\\> b<2222\\>"},
      {u"Aa", u"a", u"b", exact, u"Ab"},
      {u"Aa", u"a", u"b", regex, u"bb"},
      {u"a.b", u"(", u"c", regex, u"a.b"},
      {u"a.b", u"", u"c", regex, u"a.b"},
  };
  for (const auto& c : cases) {
    istr text(c.text);
    // The count must be above zero exactly when the text changes; a broken or empty pattern
    // replaces nothing.
    EXPECT_EQ(istrReplaceAll(text, c.pattern, c.replacement, c.options) > 0, c.text != c.result);
    EXPECT_EQ(text, c.result) << istrtoUTF8(text);
  }
  // The letters can be split into a and aa in a huge number of ways, and the b at the end makes
  // each of them fail, so the search has to give up.
  EXPECT_FALSE(istrFind(istr(5000, u'a') + u"b", u"(a|aa)+$", regex)) << "and soon";
}

TEST(Words, SpelledOutAndTidied) {
  // Named entities are decoded, but &amp; and numeric ones stay as they are, and so does an & that
  // begins no known name.
  std::string html = "&eacute;&amp;&#233;&clubs;&AElig;&x &zwnj;&";
  htmlDecodeEntities(html);
  EXPECT_EQ(html, "\u00e9&amp;&#233;\u2663\u00c6&x \u200c&");
  // Each line end becomes one \r. Of \r\r\n only the last two belong together, so two remain.
  istr lines = u"a\r\nb\nc\r\r\n";
  istrNormaliseNewlines(lines);
  EXPECT_EQ(lines, u"a\rb\rc\r\r");
  EXPECT_TRUE(vnkUTF8Valid("a\u4e2d\U0001F600"));
  // In order: a longer form than needed, a surrogate, a number above U+10FFFF, a continuation byte
  // alone, and a sequence cut short.
  for (const char* bad : {"\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\x80", "\xE4\xB8"})
    EXPECT_FALSE(vnkUTF8Valid(bad));
}

// Names come from files, and whoever made these chose them.
TEST(Words, AQuotedNameCannotPassForAMessage) {
  // Line ends and direction signs are removed, and a quotation mark inside becomes a single one,
  // so a name cannot close its own quotes. A name with nothing visible gives an empty text without
  // quotes. Longer names are cut to 60 units, or to 59 where the cut would split a surrogate pair.
  for (const auto& [name, shown] : {std::pair<istr, istr>(u"date", u"\"date\""),
                                    {u"a\nb\u202E", u"\"ab\""},
                                    {u"date\", nothing else", u"\"date', nothing else\""},
                                    {u" \u200B\u3164\u2800\uE000\u00AD", u""},
                                    {istr(5000, u'n'), u'"' + istr(60, u'n') + u"\u2026\""},
                                    {istr(59, u'n') + u"\U0001F600n", u'"' + istr(59, u'n') + u"\u2026\""}})
    EXPECT_EQ(istrQuoted(name), shown);
}

TEST(Words, RomanNumerals) {
  // In the numeral, capitals are worth a thousand times the small letters, so mV is 5000 - 1000.
  // The label writes the thousands as a number of their own in capitals: 3999999 is MMMCMXCIX for
  // 3999, then cmxcix for 999. The numeral is empty outside 1 to 3999999, while the label drops
  // the sign of -12 and goes on past the limit.
  const struct {
    int number;
    const char* numeral;
    istrview label;
  } cases[] = {{4, "iv", u"iv"},
               {1999, "mcmxcix", u"mcmxcix"},
               {4000, "mV", u"mmmm"},
               {6000, "Vm", u"VI"},
               {9000, "mX", u"IX"},
               {10000, "X", u"X"},
               {0, "", u""},
               {-12, "", u"xii"},
               {3999999, "MMMCMXCmXcmxcix", u"MMMCMXCIXcmxcix"},
               {4000000, "", u"MMMM"}};
  for (const auto& c : cases) {
    EXPECT_EQ(romanNumeral(c.number), c.numeral) << c.number;
    EXPECT_EQ(vnkRomanLabel(c.number), c.label) << c.number;
  }
}

TEST(History, GoesBackAndForward) {
  VNKHistory history;
  EXPECT_EQ(history.Back(), nullptr);
  // These are 101 places and the history keeps 100, so page 0 is lost. From page 100 back to page
  // 1 there are 99 steps.
  for (int page = 0; page <= 100; ++page) history.AddPos({.page = page, .view = {}});
  int steps = 0;
  const VNKHistoryPos* oldest = nullptr;
  while (const VNKHistoryPos* place = history.Back()) {
    oldest = place;
    ++steps;
  }
  EXPECT_EQ(steps, 99);
  EXPECT_EQ(oldest->page, 1) << "the oldest of 101 was dropped";
  EXPECT_EQ(history.Forward()->page, 2);
  // A new place removes those that lay ahead, so going back from 500 leads to page 2, where it was
  // added.
  history.AddPos({.page = 500, .view = {}});
  EXPECT_FALSE(history.CanGoForward());
  EXPECT_EQ(history.Back()->page, 2);
}
