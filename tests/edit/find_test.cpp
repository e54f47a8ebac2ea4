// What was found is replaced where it stands, and its paragraph flows on.
#include "dkd/edit/dkfind.h"

#include <cmath>
#include <map>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dktlshow.h"
#include "tests/visual/editedpage.h"

// These tests search a page or a document for words and put others in their place, then read the
// text again and compare it, or measure where its words stand. A search gives ranges of the page's
// text; replacing carries them into the stories that are open for editing, and counts what was
// replaced, left, locked or taken back because it collided. Some tests go through the single
// steps, with functions of their own for changing, checking and undoing, and the rest call the one
// function that does it all for a page or document. Stories and text must belong to the same state
// of the page, so they are read anew after a change.
TEST(Find, MatchesOverLinesAndObjectsAreReplaced) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Some paper goes along the old) Tj 0 -12 Td (trail, and the) Tj "
                       "/B 10 Tf ( paper) Tj /F 10 Tf ( trail ends) Tj 0 -12 Td (where the paper ends here.) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                       "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>"));
  DKPage* page = edited.page();
  // Every call reads stories and text again, because the ranges of an earlier call don't fit the
  // page once it has been changed.
  const auto replace = [&](istrview wanted, istrview by) {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
    const DKPageText text = vnkPageGetText(page);
    std::vector<DKReplacement> replacements;
    for (const DKTextRange& range : dkPageTextFind(text, {istr(wanted)})) replacements.push_back({range, istr(by)});
    DKReplaceCount count;
    const DKReplaceHow how{[](DKTLStory& story, const auto& edit) { return vnkChangeStory(story, edit); }};
    EXPECT_EQ(dkPageReplace(page, stories, text, replacements, {}, how, count), 0);
    EXPECT_EQ(count.left, 0);
    return count.replaced;
  };
  // "old" ends one line and "trail" begins the next; in the page's text a blank stands between
  // them.
  EXPECT_EQ(replace(u"old trail", u"new road"), 1);
  // "paper" is a bold object of its own and "trail" begins the next object, so the match covers
  // parts of two.
  EXPECT_EQ(replace(u"paper trail", u"track"), 1);
  // This has to come last: the "paper" of "paper trail" is gone by now, and two are left.
  EXPECT_EQ(replace(u"paper", u"long strip of paper"), 2);
  EXPECT_EQ(
      istrtoUTF8(vnkPageGetText(page).text),
      "Some long strip of paper goes along the new road, and the track ends where the long strip of paper ends here.");
  edited.SaveAndReopen(false);
}

TEST(Find, OnlyTheMatchThatHarmsOtherTextIsTakenBack) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (The old oak, the old ) Tj /B 10 Tf (elm) Tj /F 10 Tf "
                       "( and) Tj 0 -12 Td (the old fir.) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                       "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>"));
  DKPage* page = edited.page();
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  const DKPageText text = vnkPageGetText(page);
  std::vector<DKReplacement> replacements;
  for (const DKTextRange& range : dkPageTextFind(text, {u"old"})) replacements.push_back({range, u"very old"});
  // The three functions change a story, tell whether the change did harm, and undo it. The second
  // one plays the collision here: it reports harm as soon as "very old elm" can be read.
  const DKReplaceHow how{
      [](DKTLStory& story, const auto& edit) { return vnkChangeStory(story, edit); },
      [page](const DKTLStory&) { return vnkPageGetText(page).text.find(u"very old elm") != istr::npos; },
      vnkUndoChange};
  DKReplaceCount count;
  EXPECT_EQ(dkPageReplace(page, stories, text, replacements, {}, how, count), 0);
  // Of the three matches only the one before "elm" is undone. The one after it must still be made,
  // at its right place.
  EXPECT_EQ(count.replaced, 2);
  EXPECT_EQ(count.collided, 1);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(page).text), "The very old oak, the old elm and the very old fir.");
}

namespace {

// Left edges of the words of the first line, in whole points.
std::map<std::string, int> placesOf(DKPage* page) {
  const DKPageText text = vnkPageGetText(page);
  std::map<std::string, int> places;
  // When there is no further blank, find gives npos, and the minimum turns that into the end of
  // the text, so the last word is taken too.
  for (std::size_t at = 0, end; at < text.text.size(); at = end + 1) {
    end = std::min(text.text.find(u' ', at), text.text.size());
    const Rect &first = text.boxes[at], &last = text.boxes[end - 1];
    const std::string word = istrtoUTF8(istrview(text.text).substr(at, end - at));
    places[word] = static_cast<int>(std::lround(first.left));
    // A second entry, with a bar behind the word, holds the right edge. If a word occurs twice,
    // the later one wins.
    places[word + "|"] = static_cast<int>(std::lround(last.right));
  }
  return places;
}

// Three words of a fixed font, whose letters are 6 points wide, over a second line that ends the paragraph.
struct Replaced {
  // At 6 points a letter, the first line has "aaaa" from 10 to 34, "bbbbbb" from 40 to 76 and
  // "cccc" from 82 to 106. The second and longest line ends at 118.
  Replaced(const DKReplaceInfo& how, istrview by, istrview old = u"bbbbbb")
      : edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (aaaa bbbbbb cccc) Tj 0 -12 Td (dddd eeeeee ffffff) Tj 0 -12 Td "
                                "(gggg) Tj ET",
                                "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>")) {
    const VNKReplaceWhat what{{istr(old)}, istr(by), {}, {}, how};
    EXPECT_EQ(vnkPageReplaceText(edited.page(), what, count), 0);
    // The places are taken after replacing, so they tell where the words have come to stand.
    places = placesOf(edited.page());
  }
  EditedPage edited;
  DKReplaceCount count;
  std::map<std::string, int> places;
};

}  // namespace

TEST(Find, NewTextStandsInThePlaceOfTheOldOne) {
  // The edges of "bbbbbb". "xx" is 12 wide: centred it begins at 58 - 6 = 52, at the right at 76 -
  // 12 = 64. Seven letters are 42 wide, and at the right they begin at 34, left of the old word.
  constexpr int kLeft = 40, kRight = 76;
  const struct {
    std::optional<DKTLAlign> align;
    const char* text;
    int left;
  } cases[] = {{{}, "xx", kLeft},
               {DKTLAlign::Centre, "xx", (kLeft + kRight) / 2 - 6},
               {DKTLAlign::Right, "xx", kRight - 12},
               {DKTLAlign::Right, "xxxxxxx", kRight - 42}};
  for (const auto& each : cases) {
    Replaced replaced({.reflow = DKReflowMode::Text, .align = each.align}, utf8toistr(each.text));
    EXPECT_EQ(replaced.count.replaced, 1);
    EXPECT_EQ(replaced.places[each.text], each.left);
    // In this mode the words around the new one keep their places, even if it is shorter or longer
    // than the old one.
    EXPECT_EQ(replaced.places["cccc"], 82);
    EXPECT_EQ(replaced.places["aaaa"], 10);
    EXPECT_EQ(replaced.places["dddd"], 10);
    replaced.edited.SaveAndReopen(false);
  }
  // The first word of its line has nothing before it.
  Replaced first({.reflow = DKReflowMode::Text, .align = DKTLAlign::Right}, u"xx", u"aaaa");
  // "aaaa" ended at 34, and "xx" is 12 wide: 34 - 12 = 22.
  EXPECT_EQ(first.places["xx"], 22);
  EXPECT_EQ(first.places["bbbbbb"], kLeft);
}

TEST(Find, WordsThatArePrintedTwiceToLookBoldAreReplacedOnce) {
  // The second print is shifted by 0.3 points. It has to change along with the first, or the old
  // word would show through, but both count as one.
  EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (one word) Tj ET BT /F 10 Tf 10.3 80 Td (one word) Tj ET",
                                     "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"word"}, u"name"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page(), true).text).find("word"), std::string::npos);
}

TEST(Find, LogosWhoseLettersLieOnEachOtherAreReplaced) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 1 0 0 1 10 80 Tm (L) Tj /F 7 Tf 1 0 0 1 11.5 82 Tm (A) Tj /F 10 Tf "
                       "1 0 0 1 15.5 80 Tm (TEX notes) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"LATEX"}, u"My"}, count), 0);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "My notes");
}

TEST(Find, MatchesThatShareASignWithOtherLettersAreReplaced) {
  // The page reads "The office file", but "ffi" and "fi" are one sign each. A match may begin or
  // end within a sign: "off" takes two of the three letters of "ffi", and its "i" must stay. An
  // empty replacement simply deletes.
  const struct {
    istrview wanted, by;
    int count;
    const char* read;
  } cases[] = {{u"off", u"on", 1, "The onice file"},
               {u"fi", u"xy", 2, "The ofxyce xyle"},
               {u"f", u"p", 3, "The oppice pile"},
               {u"i", u"", 2, "The offce fle"},
               {u"ice", u"end", 1, "The offend file"}};
  for (const auto& each : cases) {
    // The codes 1 and 2 are mapped to the two ligatures by the Differences of the encoding.
    EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (The o\001ce \002le) Tj ET",
                                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
                                       "/Encoding<</Differences[1/ffi/fi]>>>>>>"));
    DKReplaceCount count;
    VNKReplaceWhat what{{istr(each.wanted)}, istr(each.by)};
    EXPECT_EQ(vnkPageReplaceText(edited.page(), what, count), 0);
    EXPECT_EQ(count.replaced, each.count) << each.read;
    EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), each.read);
  }
}

TEST(Find, PhrasesGoOnOnTheNextPage) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 10 60 Td (The longest journey begins with the) Tj T* "
      "(first step, and ends where the old) Tj ET",
      fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("",
                "BT /F 10 Tf 12 TL 10 80 Td (road meets the river, as people say who) Tj T* (have been there.) Tj ET");
  EditedPage edited(pdf);
  VNKFileMatches matches;
  std::string found;
  // Notes the page and the part of the match that lies on it, one after the other.
  const auto note = [&](int page, const DKPageText& text, const DKTextRange& range) {
    found += std::to_string(page) + istrtoUTF8(text.text.substr(range.first, range.length));
  };
  EXPECT_EQ(vnkDocFindText(edited.doc(), {u"Old road"}, {}, nullptr, matches, note), 0);
  // The phrase is noted once, on the page where it begins, with just the word that stands there.
  // The capital in "Old" doesn't matter.
  EXPECT_EQ(found, "0old");
  EXPECT_EQ(vnkDocFindText(edited.doc(), {u"old river"}, {}, nullptr, matches, note), 0);
  // The count runs on over both searches: 1 for "Old road" and nothing for "old river", as "river"
  // isn't the first word of the next page.
  EXPECT_EQ(matches.count.replaced, 1);
  DKReplaceCount count;
  EXPECT_EQ(vnkDocReplaceText(edited.doc(), {{u"old road"}, u"new path"}, nullptr, count), 0);
  EXPECT_EQ(count.replaced, 1);
  // The whole new phrase goes to the end of the first page, and the second loses its "road".
  EXPECT_TRUE(vnkPageGetText(edited.page(0)).text.ends_with(u"where the new path"));
  EXPECT_TRUE(vnkPageGetText(edited.page(1)).text.starts_with(u"meets the river"));
}

TEST(Find, ReplacingJoinsNoParagraphs) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 90 Td (It began in 2019.) Tj 0 -30 Td (Second thoughts came.) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKReplaceCount count;
  // The match would run from one paragraph into the next, 30 points lower. It is found but not
  // replaced, and counts as left.
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"2019. Second"}, u"2020. Other"}, count), 0);
  EXPECT_EQ(count.replaced, 0);
  EXPECT_EQ(count.left, 1);
}

TEST(Find, ANameOnTwoLinesIsReplacedAsAWhole) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 70 80 Td (Anna Maria) Tj 3 -12 Td (Lindqvist) Tj /F 7 Tf 12 -10 Td (Nurse) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"Maria Lindqvist"}, u"Berg"}, count), 0);
  EXPECT_EQ(count.left, 1) << "a part of it says nothing of both lines";
  // With the whole name given, nothing of the two lines remains that could be on the wrong one, so
  // a single line can take their place. The smaller line below stays.
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"Anna Maria Lindqvist"}, u"Tom Wu"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "Tom Wu Nurse");
}

TEST(Find, TheLastFigureOfAnAxisAndItsTitleAreNoPhrase) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td [(2K) -600 (11K) -600 (20K) -600 (29K) -600 (38K) -600 (47K) -600 (56K) "
                       "-600 (65K)] TJ /F 12 Tf 55 -20 Td (Context Length) Tj "
                       "-55 -28 Td (Schedule) Tj /F 16 Tf 10 -16 Td (A) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"65K Context"}, u"65K-Token Context"}, count), 0);
  EXPECT_EQ(count.replaced, 0);
  EXPECT_EQ(count.left, 1);
  // "Schedule" and the larger "A" below it also differ in size and line, but these belong
  // together, so the same kind of match is replaced here.
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"Schedule A"}, u"Schedule B"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_TRUE(vnkPageGetText(edited.page()).text.ends_with(u"65K Context Length Schedule B"));
}

TEST(Find, WordsThatStayKeepTheirLooksAndTheirLetters) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (54 percent, ) Tj /I 10 Tf (n) Tj /F 10 Tf ( = 148, of the cost) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                       "/I<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Oblique>>>>"));
  DKReplaceCount count;
  // Only "54" and "148" really change. The words between them are the same in both texts and must
  // keep their objects, and so the slanted "n".
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"54 percent, n = 148"}, u"100 percent, n = 1500"}, count), 0);
  // The search ignores case, and as "Cost" is also the first word of the new text, the page's own
  // "cost" stays and only " or Price" is added.
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"Cost"}, u"Cost or Price"}, count), 0);
  const DKPageText text = vnkPageGetText(edited.page());
  ASSERT_EQ(istrtoUTF8(text.text), "100 percent, n = 1500, of the cost or Price");
  // owners has the text object for each character, so this gives the font of the word's first
  // letter.
  const auto fontOf = [&text](istrview word) { return text.owners[text.text.find(word)]->font->baseFont()->view(); };
  EXPECT_EQ(fontOf(u"n ="), "Helvetica-Oblique");
  EXPECT_EQ(fontOf(u"1500"), "Helvetica");
}

TEST(Find, LockedTextIsLeftAndDoesNotStopTheRest) {
  EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (one word) Tj ET BT /F 10 Tf 10 20 Td (other word) Tj ET",
                                     "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  // The first object of the page is "one word", which has one of the two matches.
  dkPageGetContent(edited.page())->root->first->locked = true;
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"word"}, u"name"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(count.locked, 1);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "one word other name");
}

TEST(Find, OnlyTheLineOfTheNewTextIsSetAnew) {
  Replaced shorter({.reflow = DKReflowMode::Line}, u"x");
  // Here the line closes up, unlike in the other mode: "x" takes 40 to 46, and after a blank
  // "cccc" follows at 52.
  EXPECT_EQ(shorter.places["cccc"], 52);
  EXPECT_EQ(shorter.places["dddd"], 10) << "it would have room in the line before";
  Replaced right({.reflow = DKReflowMode::Line, .align = DKTLAlign::Right}, u"x");
  // The first line ends at 106, and "dddd" with a blank would need 30 more, up to 136. The longest
  // line ends at 118; half of the 18 points between is 9, so 127.
  constexpr int kEdge = 127;  // half of what "dddd" had no room for, beyond the longest line
  EXPECT_EQ(right.places["cccc|"], kEdge);
  // "cccc" is 24 wide and the blank before it 6.
  EXPECT_EQ(right.places["x|"], kEdge - 30);
  // The line would have 20 letters and blanks, 120 points from 10 to 130. That is 3 too many,
  // which its four blanks give up together.
  Replaced closed({.reflow = DKReflowMode::Line}, u"b bb bbbbb");
  EXPECT_EQ(closed.places["cccc|"], kEdge) << "its blanks give what the new text needs";
  // Now the line would end at 166, far more than two blanks can make up for, so "cccc" goes to the
  // start of the next line.
  Replaced longer({.reflow = DKReflowMode::Line}, u"bbbbbbbbbbbbbbbb");
  EXPECT_EQ(longer.places["cccc"], 10) << "there is no room for it";
}

TEST(Find, NewTextKeepsClearOfOthers) {
  for (const DKReflowMode mode : {DKReflowMode::Text, DKReflowMode::Line}) {
    // Fifteen letters are 90 wide and would reach from 40 to 130, over "cccc". In both modes the
    // old word has to be back afterwards.
    const Replaced replaced({.reflow = mode, .keepClear = true}, u"xxxxxxxxxxxxxxx");
    EXPECT_EQ(replaced.count.replaced, 0);
    EXPECT_EQ(replaced.count.collided, 1);
    EXPECT_TRUE(replaced.places.contains("bbbbbb"));
  }
  // Seven letters end at 40 + 42 = 82, just where "cccc" begins. Touching is not yet a collision.
  EXPECT_EQ(Replaced({.reflow = DKReflowMode::Text, .keepClear = true}, u"xxxxxxx").count.replaced, 1);
}
