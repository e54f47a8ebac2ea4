// Who opens a file again finds the frames, paragraphs and lines that were edited, not what they look like.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <tuple>
#include <utility>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dkguides.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/driver/findwords.h"
#include "tests/visual/editedpage.h"

namespace {

// The font has no file in it. Helvetica is one of the fonts that PDF knows by name, so the widths
// worked out in the comments below are its standard ones, in thousandths of the size.
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
// Leading is 6 and T* goes down by it, so the baselines are 90, 84 and 78. None of the strings
// ends with a blank: the one between "the" and "frame," exists only in the story that is read from
// the page.
constexpr char kText[] =
    "6 TL 10 90 Td (This line is as long as any other in the) Tj T* (frame, and the text goes on and on until) Tj T* "
    "(it ends here.) Tj";

// The content stands within one text object at size 5. Content that draws a path has to close it
// with ET first and open another with BT, so that the ET added here has its partner.
PdfBuilder pageWith(const std::string& content) {
  return PdfBuilder::Page("BT /F 5 Tf " + content + " ET", kFonts);
}

// The stories belong to the document, not to the vector, so the pointers are good only as long as
// it lives. A document from reopen() that is used within one expression lasts until that
// expression ends.
std::vector<DKTLStory*> storiesOf(DKDoc* doc, int page = 0) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(dkDocGetPage(doc, page), stories), 0);
  return stories;
}

// Lines end with "\", "-" where a word is parted, or as the text does: "|" for a paragraph, "/" for a line within one.
std::string describe(const std::vector<DKTLStory*>& stories) {
  std::string text;
  for (const DKTLStory* story : stories) {
    for (const DKTLLine& line : story->lines) {
      // As line.end lies one behind the line, the character before it tells how the line ends. An
      // empty paragraph still has its end character, so it gives a bare "|" and end - 1 stays
      // within the line.
      const std::uint16_t flags = story->chars[line.end - 1].flags;
      // The character that ends a paragraph or a line is left out, since a sign takes its place.
      // After any other ending the last character belongs to the words and is kept.
      const std::uint32_t end = flags & (DKTL_PARA_END | DKTL_LINE_BREAK) ? line.end - 1 : line.end;
      text += istrtoUTF8(dkTLGetStr(*story, line.first, end));
      // The order of the tests matters where several flags are set: the end of a paragraph counts
      // before a line break, and that before a soft hyphen.
      text += flags & DKTL_PARA_END ? '|' : flags & DKTL_LINE_BREAK ? '/' : flags & DKTL_SOFT_HYPHEN ? '-' : '\\';
    }
    // Frames are compared by their left and right edges in whole points, so small differences of
    // rounding do not matter. Top and bottom are not looked at, and "#" parts the stories.
    for (const DKTLGalley& galley : story->galleys)
      text += std::to_string(std::lround(galley.box.left)) + "-" + std::to_string(std::lround(galley.box.right)) + " ";
    text += '#';
  }
  return text;
}

// Gives a caret: the start of what was found is moved to its end, so nothing is selected and text
// put there follows the words. Words that are not found fail the test but do not stop it.
DKTLSelection behind(DKTLStory& story, istrview words) {
  DKTLSelection found = findWords({&story}, words);
  EXPECT_TRUE(found.story) << istrtoUTF8(words);
  found.first = found.last;
  return found;
}
// Inserting changes only the story; dkTLShow brings the change to the page, so both are needed
// before saving or looking at places. An ASSERT here leaves this function only, and the test that
// called it goes on.
void type(DKTLStory& story, istrview words, istrview text) {
  DKTLSelection at = behind(story, words);
  ASSERT_EQ(dkTLInsertText(at, text), 0);
  ASSERT_EQ(dkTLShow(story), 0);
}

// A file whose frames count: it says when they were stored.
std::unique_ptr<DKDoc> openStored(PdfBuilder& pdf) {
  // This date has to agree with the ModDate that the tests write under /Dovra in the catalog.
  // Those that use this function put D:2026 there before calling it, because the file is written
  // here and later changes to the builder would be lost.
  const int info = pdf.Add("<</ModDate(D:2026)>>");
  std::string file = pdf.File();
  // The last /Root is the one to find, as the word might stand in an object too. The entry needs
  // no blank behind it, because the slash of /Root ends it.
  file.insert(file.rfind("/Root"), "/Info " + std::to_string(info) + " 0 R");
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  EXPECT_TRUE(doc && dkDocLayoutInfoValid(doc.get()));
  return doc;
}
// The document that is passed stays open and unchanged in the hands of the caller, who then has
// both to compare. The result owns the stories that are read from it.
std::unique_ptr<DKDoc> reopen(DKDoc* doc) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> saved;
  EXPECT_EQ(dkDocSave(doc, folder.file("a.pdf")), 0);
  EXPECT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
  return saved;
}

}  // namespace

TEST(StoredLayout, HoldsAfterSavingAndUndo) {
  const std::pair<istrview, istrview> kEdits[] = {
      {u"as long", u"\n"},
      {u"other in the", u"\n"},              // a paragraph that looks like a line
      {u"goes on", u"\n\n\nmore"},           // empty ones
      {u"the text", u"\u2028"},              // a line within a paragraph
      {u"ends here.", u"\n\n"},              // at the end
      {u"any other", u"\tand"},              // a tab, whose white space tells nothing
      {u"any other", u" and more of it - "}  // a dash at the end of a line keeps its blank
  };
  // Each edit gets a page of its own, so none sees what another one did. One description of the
  // story, taken right after typing, is held against two ways back: a saved file, and a state kept
  // for undo.
  for (const auto& [words, text] : kEdits) {
    const EditedPage edited(pageWith(kText));
    const std::vector<DKTLStory*> stories = storiesOf(edited.doc());
    ASSERT_EQ(stories.size(), 1U);
    type(*stories[0], words, text);
    const std::string typed = describe(stories);
    DKDocStates states(edited.doc());
    // The state has to be added after typing, since it is the edited document that Take() is
    // expected to give back.
    ASSERT_EQ(states.Add(edited.doc()), 0);
    EXPECT_EQ(describe(storiesOf(reopen(edited.doc()).get())), typed);
    EXPECT_EQ(describe(storiesOf(states.Take().get())), typed);
  }
}

// Where words begin is told in hundredths of a point.
TEST(StoredLayout, AnEmptyParagraphIsAlignedLikeTheOneAbove) {
  const EditedPage edited(pageWith(kText));
  DKTLStory& story = *storiesOf(edited.doc()).front();
  // The text now has three paragraphs: up to "goes on", an empty one, and the rest from " and on
  // until". The selection below lies in the first, so only that one is centred by hand.
  type(story, u"goes on", u"\n\n");
  DKTLSelection at = behind(story, u"This line");
  ASSERT_EQ(dkTLSelectSetParaFormat(at, {.align = DKTLAlign::Centre}), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  const std::unique_ptr<DKDoc> saved = reopen(edited.doc());
  const std::vector<DKTLPara>& paras = storiesOf(saved.get()).front()->paras;
  ASSERT_EQ(paras.size(), 3U);
  // Nobody set this on the empty paragraph. It has no words whose place could tell its alignment,
  // so after opening it takes that of the paragraph above, while the third one has words and stays
  // at the left.
  EXPECT_EQ(paras[1].props.align, DKTLAlign::Centre);
  EXPECT_EQ(paras[2].props.align, DKTLAlign::Left);
}

TEST(StoredLayout, WhatIsDeletedSomeDayLeavesTheLinesOfTheAuthor) {
  // Each of the first three lines has its own width of blanks, set by Tw, and the last one is
  // moved by TJ numbers: at size 5, -300 adds 1.5 points and 200 takes one away. Breaking the
  // lines anew from widths alone would lose these values.
  constexpr char kJustified[] =
      "6 TL 10 90 Td 0.62 Tw (All of these lines are as long as they) Tj T* 0.31 Tw (can be, but for some parts of a) "
      "Tj "
      "T* 1.2 Tw (point, and their blanks are not) Tj T* 0 Tw [(what) -300 (others) 200 ( have.)] TJ";
  // Digits are 556 wide and blanks 278, so the first line has 22 * 2.78 + 2 * 1.39 = 63.94 points
  // and ends at 90.00. The others end at 90.13, 89.89 and 90.05. These small differences have to
  // come back too, not one common edge.
  constexpr char kSetRight[] =
      "1 0 0 1 26.06 90 Tm (1234567890 1234567 12345) Tj "
      "1 0 0 1 37.31 84 Tm (123456 1234567890 12) Tj "
      "1 0 0 1 28.73 78 Tm (12345678 123456789 1234) Tj "
      "1 0 0 1 40.01 72 Tm (1234 12345678 12345) Tj ";
  constexpr istrview kTyped = u" and more words than a line has room for, which go on and on";
  // The name "behind" hides the function of that name within the loop. type() still calls the
  // function, as it is defined outside.
  for (const auto& [content, behind] : {std::pair(kJustified, u"these lines"), {kSetRight, u"1234567890"}}) {
    EditedPage edited(pageWith(content));
    // The page is taken by reference because SaveAndReopen() puts another one in its place, and
    // the second call has to look at that. Blanks are left out, and the places are in hundredths
    // of a point.
    const auto places = [&edited] {
      const VNKPage page = vnkPageAnalyse(edited.page());
      std::vector<long> all;
      for (const VNKWord& word : page.words)
        if (!word.blank) all.push_back(std::lround(100 * word.left));
      return all;
    };
    const std::vector<long> before = places();
    // What is typed is longer than a line, so the lines behind it are broken anew and the old
    // places are gone from the page before it is saved.
    type(*storiesOf(edited.doc()).at(0), behind, kTyped);
    edited.SaveAndReopen(false);
    // The story from before saving went with the old document, so it has to be fetched again from
    // the one that is open now.
    DKTLStory& story = *storiesOf(edited.doc()).at(0);
    DKTLSelection typed = findWords({&story}, kTyped);
    ASSERT_TRUE(typed.story);
    ASSERT_EQ(dkTLSelectionDelete(typed), 0);
    ASSERT_EQ(dkTLShow(story), 0);
    const std::vector<long> now = places();
    // The count is compared first, because the loop below uses one index for both lists. A word
    // that was left parted in two would already show here.
    ASSERT_EQ(now.size(), before.size());
    // The unit is a hundredth of a point, so 3 allows for 0.03 points: less than the differences
    // between the right edges of the second text.
    for (std::size_t i = 0; i < now.size(); ++i) EXPECT_NEAR(now[i], before[i], 3) << i;
  }
}

// As the name of a program is written.
TEST(StoredLayout, ATurnedLetterGoesWithItsWord) {
  // The E is mirrored, so it runs to the left of its origin: at 667 thousandths it covers about
  // 47.2 to 50.5. The next piece begins at 49.7, within the E, so places alone do not tell the
  // order of the letters.
  EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 1 0 0 1 10 90 Tm (This was set by X) Tj -1 0 0 1 50.5 89 Tm (E) Tj 1 0 0 1 49.7 90 "
                       "Tm (TEX for all) Tj ET",
                       kFonts));
  // Measures from the origin of the mirrored letter to that of the piece behind it, in hundredths
  // of a point. By the content this is 49.7 - 50.5 = -0.8 and 90 - 89 = 1, so -80 and 100.
  const auto distances = [&edited] {
    const VNKPage page = vnkPageAnalyse(edited.page());
    // A negative a in the matrix means that the letter runs to the left. Only the E has one on
    // this page, so the first hit is the right one.
    const auto turned = std::ranges::find_if(page.words, [](const VNKWord& word) { return word.text->matrix.a < 0; });
    EXPECT_NE(turned, page.words.end());
    const DKMatrix &letter = turned->text->matrix, &next = (turned + 1)->text->matrix;
    return std::pair(std::lround(100 * (next.e - letter.e)), std::lround(100 * (next.f - letter.f)));
  };
  const auto before = distances();
  EXPECT_NE(vnkPageGetText(edited.page()).text.find(u"XETEX"), istr::npos);
  // The words are typed in front of the name, so it has to move. The distances may not change by
  // that, and the text still has to read in the same order.
  type(*storiesOf(edited.doc()).at(0), u"was", u" written by people and");
  EXPECT_EQ(distances(), before);
  EXPECT_NE(vnkPageGetText(edited.page()).text.find(u"XETEX"), istr::npos);
}

namespace {

// Of a letter, in thousandths of its size.
int widthOf(char c) {
  // Codes that are odd get 500 and even ones 450: "a" is 97 and has 500, "b" is 98 and has 450.
  // The same function fills the font and measures the lines, so both agree.
  return c == ' ' ? 250 : 450 + c % 2 * 50;
}
std::string fontWithWidths() {
  std::string widths;
  // Runs from 32 to 125, which gives 94 widths. FirstChar and LastChar below say the same range
  // and have to be changed together with the loop.
  for (char c = ' '; c < '~'; ++c) widths += std::to_string(widthOf(c)) + ' ';
  return "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/Arial/Encoding/WinAnsiEncoding/FirstChar 32/LastChar 125"
         "/Widths[" +
         widths + "]>>>>";
}

// A paragraph as a typesetting program sets it: its lines are as long as each other, and their blanks widest behind a
// sentence.
std::string justified(const std::vector<std::string>& lines) {
  // In thousandths of the size: at 4 points it makes 78 points, which is the width that the other
  // way of writing uses as well.
  constexpr int kWidth = 19'500;
  std::string content = "/F 4 Tf 5 TL 10 90 Td ";
  for (const std::string& line : lines) {
    // A full stop counts as one more share, as the blank behind it gets two. One that ends the
    // line has no blank behind it, so the last character is not counted.
    const auto blanks = std::count(line.begin(), line.end(), ' '), ends = std::count(line.begin(), line.end() - 1, '.');
    // The last line is known by its address, not by its words. Its white is 0 and stays so in the
    // loop below, which leaves its blanks as wide as the font has them.
    int white = &line == &lines.back() ? 0 : kWidth;
    for (const char c : line) white -= white ? widthOf(c) : 0;
    // For "er behind a full stop. That is how it" the letters and blanks take 15,700, so 3,800 are
    // left. Eight blanks and one full stop make nine shares of about 422, and the blank behind
    // "stop." gets 844.
    const double share = white / static_cast<double>(blanks + ends);
    std::string word;
    content += "[";
    for (const char c : line) {
      word += c;
      if (c != ' ') continue;
      // The word already ends with its blank here, so the sign before that is looked at. The size
      // is checked first, as a blank alone has nothing before it.
      const bool ended = word.size() > 1 && word[word.size() - 2] == '.';
      // TJ takes its numbers away from the place, so a wider gap needs a minus. The blank itself
      // is within the string, and the number comes on top of its width.
      content += "(" + std::exchange(word, "") + ")" + std::to_string(-share * (ended ? 2 : 1)) + " ";
    }
    content += "(" + word + ")] TJ T* ";
  }
  return content;
}

// The same as some word processors write it: in pieces whose letters stand apart as far as it takes to fill the line.
std::string justifiedInPieces(const std::vector<std::string>& lines) {
  constexpr double kWidth = 78, kSize = 4, kFirstSpace = 0.1, kSpace = 0.02;
  std::string content = "/F 4 Tf 5 TL 10 90 Td ";
  for (const std::string& line : lines) {
    // The first word is one piece and the rest, with the blank in front, the other. A line needs
    // at least one blank for this, or there would be no place to cut.
    const std::size_t cut = line.find(' ');
    const auto letters = static_cast<double>(line.size() - cut);
    // Tc is added behind each letter, blanks included, so it is taken off before the blanks share
    // what is left. For the first line: 78 - 0.7 - 0.6 - 65.4 = 11.3, which gives each of its six
    // blanks about 1.88 points.
    double white = kWidth - kFirstSpace * static_cast<double>(cut) - kSpace * letters;
    for (const char c : line) white -= kSize * widthOf(c) / 1000;
    const double blank = &line == &lines.back() ? 0 : white / static_cast<double>(std::ranges::count(line, ' '));
    content += std::to_string(kFirstSpace) + " Tc 0 Tw (" + line.substr(0, cut) + ") Tj " + std::to_string(kSpace) +
               " Tc " + std::to_string(blank) + " Tw (" + line.substr(cut) + ") Tj T* ";
  }
  return content;
}

// Each letter of a page with its place.
std::vector<std::pair<char16_t, Point>> lettersOn(DKPage* page) {
  std::vector<std::pair<char16_t, Point>> letters;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text || each->excluded) continue;
    const auto* text = static_cast<const DKText*>(each);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      if (const istr read = dkTextOfCode(text->font, c.code, c.length); read != u" ")
        letters.emplace_back(read[0], dkPointTransform(c.pen, c.matrix));
    });
  }
  // Sorted from top to bottom by whole points, and within a row from left to right. So it does not
  // matter into how many objects, or in which order, an edit has put the same letters.
  std::ranges::sort(letters, {},
                    [](const auto& each) { return std::make_pair(-std::lround(each.second.y), each.second.x); });
  return letters;
}

}  // namespace

// Who deletes today what was typed yesterday gets the author's lines back.
TEST(StoredLayout, DeletedTextLeavesNothingBehindAfterSaving) {
  const std::vector<std::string> lines = {
      "Whoever has set these lines had time.", "Words are parted, and blanks are wid-",
      "er behind a full stop. That is how it", "looks best, and it has to stay so for", "all who come later."};
  std::vector<std::pair<std::string, istr>> cases = {{justified(lines), u" Nobody knew it then."}};
  // The text grows by four characters each time, from 3 to 43 before the full stop, which gives
  // eleven cases beside the first one.
  for (istr sentence = u" No"; sentence.size() < 45; sentence += u" one")  // lines end behind another word each time
    cases.emplace_back(justifiedInPieces(lines), sentence + u".");
  for (const auto& [content, sentence] : cases) {
    const EditedPage edited(PdfBuilder::Page("BT " + content + "ET", fontWithWidths()));
    // Taken before anything is edited. It is what the page has to look like again after typing,
    // saving, opening and deleting.
    const auto before = lettersOn(dkDocGetPage(edited.doc(), 0));
    DKTLSelection caret = behind(*storiesOf(edited.doc()).at(0), u"time.");
    const auto insert = [&, &words = sentence](DKTLStory&) { return dkTLInsertText(caret, words); };
    // The edit is handed over as a function instead of being followed by dkTLShow, as type() does
    // it. The caret was found before and names the place, so the function has no use for the story
    // it gets.
    ASSERT_EQ(vnkChangeStory(*caret.story, insert), 0);
    const std::unique_ptr<DKDoc> again = reopen(edited.doc());
    DKTLSelection typed = findWords(storiesOf(again.get()), sentence);
    ASSERT_TRUE(typed.story);
    // Deletes in the document that was opened again, which knows only what the file says. The
    // lines the author had can therefore come only from what was saved with it.
    ASSERT_EQ(vnkChangeStory(*typed.story, [&](DKTLStory&) { return dkTLSelectionDelete(typed); }), 0);
    SCOPED_TRACE(istrtoUTF8(sentence));
    const auto now = lettersOn(dkDocGetPage(again.get(), 0));
    ASSERT_EQ(now.size(), before.size());
    for (std::size_t i = 0; i < now.size(); ++i) {
      // Letters are compared one by one in the order of reading, so a word that ended up on
      // another line shows as a wrong letter or as a wrong place.
      EXPECT_EQ(now[i].first, before[i].first) << i;
      EXPECT_NEAR(now[i].second.x, before[i].second.x, 0.06) << i;
      EXPECT_NEAR(now[i].second.y, before[i].second.y, 0.06) << i;
    }
  }
}

// A blank too many is deleted easily.
TEST(StoredLayout, WordsThatALineEndPartedBecomeOneWithoutTheirBlank) {
  const EditedPage edited(pageWith(kText));
  constexpr istrview kTyped = u" and some more words that were typed here";
  type(*storiesOf(edited.doc()).at(0), u"other in the", kTyped);
  const std::unique_ptr<DKDoc> again = reopen(edited.doc());
  DKTLSelection typed = findWords(storiesOf(again.get()), kTyped);
  ASSERT_TRUE(typed.story);
  // Takes one character more than was typed: the blank that parts "the" from "frame,", where the
  // line ended in the file.
  ++typed.last;
  ASSERT_EQ(vnkChangeStory(*typed.story, [&](DKTLStory&) { return dkTLSelectionDelete(typed); }), 0);
  EXPECT_NE(dkTLGetStr(*typed.story, 0, dkTLStoryEnd(*typed.story)).find(u"theframe"), istr::npos);
  // The first line is 83.65 points wide and "frame," 14.17, so both together would have 97.8. With
  // "the" in front, the second line would have just over 95. The lines therefore cannot stay as
  // they were, and have to be broken for the word that is now one.
  for (const DKTLLine& line : typed.story->lines) EXPECT_LT(line.width, 95);
}

// A form without fields has lines to write on.
TEST(StoredLayout, LinesThatPeopleHaveWrittenOnStayWhenTheirWordsAreDeleted) {
  // The line to write on goes from 30 to 60 just below the baseline, and "Name:" ends near 25.
  // What is typed behind it therefore runs over this line.
  const EditedPage edited(pageWith("10 90 Td (Name:) Tj ET .2 w 30 89 m 60 89 l S BT"));
  constexpr istrview kTyped = u" some words that are longer than the line";
  type(*storiesOf(edited.doc()).at(0), u"Name:", kTyped);
  const std::unique_ptr<DKDoc> again = reopen(edited.doc());
  DKTLSelection typed = findWords(storiesOf(again.get()), kTyped);
  ASSERT_TRUE(typed.story);
  ASSERT_EQ(vnkChangeStory(*typed.story, [&](DKTLStory&) { return dkTLSelectionDelete(typed); }), 0);
  const DKGroup* root = dkPageGetContent(dkDocGetPage(again.get(), 0))->root;
  const DKVisual* line = root->first;
  while (line && line->kind != DKVisualKind::Path) line = dkVisGetNextInTree(line, root);
  ASSERT_TRUE(line);
  EXPECT_TRUE(static_cast<const DKPathObject*>(line)->stroke) << "it is seen";
  // The middle of 30 and 60. The width of the stroke adds as much on the left as on the right, so
  // it does not matter here.
  EXPECT_NEAR((line->bbox.left + line->bbox.right) / 2, 45, 0.01);
}

// White space, height and direction would tell something else.
TEST(StoredLayout, LinesAreReadBackAsTheyWereTyped) {
  constexpr char kPlaces[] = "6 TL 10 90 Td ";
  // In the first text 1.5 points between letters are more than a blank of 1.39. In the third, Td
  // counts from where the line began: x stands at 10, the dash at 7.5 and y at 11.5, though x
  // reaches to 12.5. In the last one a gap shrinks to 1.39 - 0.1 - 0.3 = 0.99.
  const std::string kTexts[] = {
      std::string(kPlaces) + "1.5 Tc (Set wide and on) Tj",  // more than between words
      std::string(kPlaces) + "(A sum) Tj 3 Ts (up) Tj 0 Ts ( goes on) Tj T* (and ends) Tj",
      std::string(kPlaces) + "(x) Tj -2.5 0 Td (-) Tj 4 0 Td (y goes on) Tj",  // one over the other
      "-0.1 Tw " + std::string(kPlaces) + "[(Close)60( words)60( on)] TJ",
  };
  for (const std::string& text : kTexts) {
    const EditedPage edited(pageWith(text));
    const std::vector<DKTLStory*> stories = storiesOf(edited.doc());
    ASSERT_FALSE(stories.empty());
    // A caret behind the first character, so the new words part the first word of the text: the
    // first one begins with "Snew ones et wide".
    DKTLSelection at{stories[0], 1, 1, false};
    ASSERT_EQ(dkTLInsertText(at, u"new ones "), 0);
    ASSERT_EQ(dkTLShow(*stories[0]), 0);
    // The open page is read again as well, instead of using the stories from before. So both
    // descriptions come from the same way of reading.
    const std::string typed = describe(storiesOf(edited.doc()));
    const std::unique_ptr<DKDoc> saved = reopen(edited.doc());
    EXPECT_EQ(describe(storiesOf(saved.get())), typed);
    EXPECT_NE(vnkPageGetText(dkDocGetPage(saved.get(), 0)).text.find(u"new ones"), istr::npos) << text;
  }
}

TEST(StoredLayout, IsNotTrustedWhenAnotherProgramChangedTheFile) {
  const EditedPage edited(pageWith(kText));
  const std::string before = describe(storiesOf(edited.doc()));
  type(*storiesOf(edited.doc())[0], u"on until ", u"\n");
  const std::unique_ptr<DKDoc> saved = reopen(edited.doc());
  // The date in the file no longer agrees with the one stored beside the layout, as when another
  // program had saved it.
  dkDocSetInfo(saved.get(), "ModDate", u"D:20300101000000");
  std::string now = describe(storiesOf(saved.get()));
  // With the stored layout there would be two paragraphs, as a break was typed. Read by its looks
  // the text is one again, since that break stood where a line ended anyway.
  EXPECT_EQ(std::count(now.begin(), now.end(), '|'), 1) << now;
  // Nor is it then left for later.
  dkPageSetChanged(dkDocGetPage(saved.get(), 0));
  // The page is marked as changed so that it is written anew. Points from before that were carried
  // along could count again in the new file; a single "|" shows that they do not.
  now = describe(storiesOf(reopen(saved.get()).get()));
  EXPECT_EQ(std::count(now.begin(), now.end(), '|'), 1) << now;
}

TEST(StoredLayout, TextWithoutRoomStaysAndComesBack) {
  // The rule below the text lets it have no other line.
  const EditedPage edited(pageWith(std::string(kText) + " ET 0 70 200 1 re f BT"));
  // Declared outside the block, because the opened document is needed after the first story is
  // done with.
  std::unique_ptr<DKDoc> doc;
  {
    DKTLStory& story = *storiesOf(edited.doc())[0];
    type(story, u"ends here.", u" What is typed now needs a line or two of its own, but finds no room for them.");
    ASSERT_TRUE(story.galleys[0].overset);
    const std::string typed = describe(storiesOf(edited.doc()));
    doc = reopen(edited.doc());
    EXPECT_EQ(describe(storiesOf(doc.get())), typed);
  }
  EXPECT_TRUE(dkDictGet(dkDocGetPage(doc.get(), 0)->dict, dkNameCreate("Overset")).asBool());
  // Text that found no room is not shown as the rest is, but it is still in the page and can be
  // read from there.
  EXPECT_NE(vnkPageGetText(dkDocGetPage(doc.get(), 0)).text.find(u"no room for them."), istr::npos);
  DKTLStory& story = *storiesOf(doc.get())[0];
  EXPECT_TRUE(story.galleys[0].overset);
  EXPECT_TRUE(story.lines.back().flags & DKTL_LINE_OVERSET);
  // Finds the caret behind "until it"; with its start set to 0 the selection covers the story from
  // its beginning up to there. What is left is short enough for the three lines.
  DKTLSelection range = behind(story, u"as long as any other in the frame, and the text goes on and on until it");
  range.first = 0;
  ASSERT_EQ(dkTLSelectionDelete(range), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  EXPECT_FALSE(story.galleys[0].overset);
  // In PDF, text of mode 0 is filled, which is how letters are normally drawn.
  EXPECT_EQ(story.lines.back().texts.back()->mode, 0) << "it is seen again";
}

TEST(StoredLayout, FramesGoWithTheirTexts) {
  for (const bool all : {true, false}) {
    const EditedPage edited(pageWith(kText));
    const std::vector<DKTLStory*> stories = storiesOf(edited.doc());
    type(*stories[0], u"as long", u"\n");
    const double left = stories[0]->galleys[0].box.left;
    const TempFolder folder;  // what is copied meanwhile changes nothing
    ASSERT_EQ(dkPageExportObjects(edited.page(), {edited.At(0)}, folder.file("part.pdf")), 0);
    int moved = 0;
    for (int i = 0; DKVisual* each = edited.At(i); ++i) {
      // In the second round only the first object that is not excluded is moved. The others stay
      // where they are, so the text no longer fits the one frame.
      if (each->excluded || (moved > 0 && !all)) continue;
      ASSERT_EQ(dkVisualTransform(edited.page(), each, dkMatrixTranslation(30, 0)), 0);
      ++moved;
    }
    const std::unique_ptr<DKDoc> saved = reopen(edited.doc());
    const std::vector<DKTLStory*> now = storiesOf(saved.get());
    if (all) {
      // As the whole text moved by 30, its frame is expected there too, with the paragraph that
      // was typed. So the frame is not read from its old place.
      EXPECT_NEAR(now.at(0)->galleys[0].box.left, left + 30, 0.01);
      EXPECT_EQ(now[0]->paras.size(), 2U);
    }
    // A frame whose text was moved only in part no longer tells the truth, so it is given up as a
    // whole.
    EXPECT_EQ(dkPageHasFrames(dkDocGetPage(saved.get(), 0)->dict), all) << "it was moved out of its frame";
  }
}

TEST(StoredLayout, CopiedPagesHaveFramesOfTheirOwn) {
  const EditedPage edited(pageWith(kText)), other(pageWith(kText));
  type(*storiesOf(edited.doc())[0], u"as long", u"\n");
  // The same page goes in at 0 and at 1, so it stands there twice, and the page that was there
  // before becomes the third. It has one paragraph, the copies have two.
  for (const int index : {0, 1}) ASSERT_EQ(dkDocInsertPages(other.doc(), index, edited.doc(), 0, 0), 0);
  const std::unique_ptr<DKDoc> saved = reopen(other.doc());
  std::set<std::int64_t> numbers;
  for (const int page : {0, 1, 2}) {
    const std::vector<DKTLStory*> stories = storiesOf(saved.get(), page);
    EXPECT_EQ(stories.at(0)->paras.size(), page < 2 ? 2U : 1U);
    numbers.insert(stories[0]->galleys[0].id);
  }
  // Both copies come from one frame, so they would share its number. Three numbers show that each
  // got its own, or a link to one of them could lead to the other.
  EXPECT_EQ(numbers.size(), 3U);
}

// Two pages with a frame each, linked; then the same two again, from a copy of the file.
TEST(StoredLayout, CopiedPagesStayLinkedAmongThemselves) {
  // Writes a page with one frame. The second argument adds its number and its links; NextPg and
  // PrevPg count pages from 0.
  const auto contentOf = [](const char* text, const char* frame) {
    return std::string("BT /F 5 Tf 10 90 Td /VelnoObject<</Type/Galley/Quad[10 80 10 95 150 95 150 80]") + frame +
           ">>DP /LineWrap MP (" + text + ") Tj ET";
  };
  const auto open = [&] {
    PdfBuilder pdf = PdfBuilder::Page(contentOf("first", "/ID 1/NextID 2/NextPg 1/LastLine/LineWrap"), kFonts);
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)/MaxGID 2>>>>");
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/GIDArray[1]/Resources<<" + std::string(kFonts) + ">>>>");
    // The builder has four objects to start with: catalog, pages, page and content. So this
    // becomes number 5 and the stream below 6, as the references say; adding them the other way
    // round would break these.
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/GIDArray[2]/Resources<<" + std::string(kFonts) + ">>>>");
    pdf.AddStream("", contentOf("second", "/ID 2/PrevID 1/PrevPg 0"));
    return openStored(pdf);
  };
  const std::unique_ptr<DKDoc> doc = open(), copy = open();
  // Both documents have frames 1 and 2, and links that name pages 0 and 1. Inserted as the third
  // and fourth page, the copies need other numbers and links to pages 2 and 3.
  ASSERT_EQ(dkDocInsertPages(doc.get(), 2, copy.get(), 0, 1), 0);
  const std::unique_ptr<DKDoc> saved = reopen(doc.get());
  for (const int page : {2, 0}) {
    // A story read from one page holds the frames of the other as well, so the pages that these
    // name show whether a copy is linked to its neighbour or to the original.
    const DKTLStory& story = *storiesOf(saved.get(), page).at(0);
    ASSERT_EQ(story.galleys.size(), 2U) << page;
    EXPECT_EQ(story.galleys[0].page, dkDocGetPage(saved.get(), page));
    EXPECT_EQ(story.galleys[1].page, dkDocGetPage(saved.get(), page + 1));
  }
}

// Its last two texts had one cell while somebody typed there, which white parts otherwise.
TEST(StoredLayout, FramesOfOneCellOfATableShareIt) {
  std::string content;
  int id = 0;
  for (const auto& [row, column, left, text] : {std::tuple(0, 0, 10, "Pears"),
                                                {0, 1, 100, "12"},
                                                {1, 0, 10, "Apples"},
                                                {1, 1, 100, "21%"},
                                                {1, 1, 130, "399"}}) {
    const std::string x = std::to_string(left), end = std::to_string(left + 20), y = std::to_string(80 - 20 * row);
    // The third and fourth number in /Cell are row and column. The fourth and fifth frame both say
    // 1 and 1, although they stand at 100 and at 130. So there are five frames but four cells.
    content += "BT /F 5 Tf " + x + " " + y + " Td /VelnoObject<</Type/Galley/ID " + std::to_string(++id) + "/Quad[" +
               x + " " + y + " " + x + " 95 " + end + " 95 " + end + " " + y + "]/Cell[1 1 " + std::to_string(row) +
               " " + std::to_string(column) + " 1 1]>>DP (" + text + ") Tj ET ";
  }
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)/MaxGID 5>>>>");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  const VNKPage page = vnkPageAnalyse(dkDocGetPage(doc.get(), 0));
  ASSERT_EQ(page.grids.size(), 1U);
  EXPECT_EQ(page.grids[0].cells.size(), 4U) << "another cell would be lost in exports";
}

// Whoever set it wants the letters to find room in it, whatever else the frame says.
TEST(StoredLayout, FittedTextKeepsItsBox) {
  PdfBuilder pdf = pageWith(
      "10 90 Td /VelnoObject<</Type/Galley/ID 1/DoStretch 1/Quad[10 50 10 95 150 95 150 50]>>DP "
      "/LineWrap MP (A few words) Tj");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)>>>>");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  DKTLStory& story = *storiesOf(doc.get()).at(0);
  type(story, u"few", u" more");
  // The only line stands at 90. A foot that followed the text would lie far above 50, where the
  // box ends.
  EXPECT_NEAR(story.galleys[0].foot, 50, 0.01);
  EXPECT_NEAR(story.galleys[0].lowest, 50, 0.01);
}

// Another program took three points off eight, but none below six.
TEST(StoredLayout, FittedLettersGetTheSizeBackInWhichTheyWereWritten) {
  PdfBuilder pdf = pageWith(
      "10 90 Td /VelnoObject<</Type/Galley/ID 1/VAlign/Full/FontAdjust -3/AbsMinFontSize 6"
      "/Quad[10 50 10 95 150 95 150 50]>>DP /VelnoFontSize<</v 8>>DP /F 6 Tf /LineWrap MP (A few words) Tj");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)>>>>");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  DKTLStory& story = *storiesOf(doc.get()).at(0);
  ASSERT_EQ(dkTLStoryEndAutofit(story), 0);
  EXPECT_NEAR(dkTLStyleGetSize(story.styles[story.chars[0].style]), 8, 0.01);
}

// Other programs leave no text in them, only a point in the content and a number with a minus.
TEST(StoredLayout, EmptyFramesOfOtherProgramsTakeText) {
  PdfBuilder pdf = pageWith(
      "10 90 Td /VelnoObject<</Type/Galley/ID 1/CanGrow false/NextID 2/Quad[10 88 10 96 90 96 90 88]>>DP "
      "/LineWrap MP (A few words) Tj /VelnoObject<</Type/Galley/ID 2/PrevID 1/Quad[10 20 10 60 90 60 90 20]>>DP");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)>>>>");
  // The minus before the 2 marks the empty frame, while the 1 has text.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/GIDArray[1 -2]/Resources<<" + std::string(kFonts) + ">>>>");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  // Asked before any story is read: opening such a file alone must not count as a change to it.
  EXPECT_FALSE(dkDocIsModified(doc.get()));
  DKTLStory& story = *storiesOf(doc.get()).at(0);
  ASSERT_EQ(story.galleys.size(), 2U);
  type(story, u"few words", u" that go on and on until there is no more room for them");
  // Frames are counted from 0, so the last line stands in the second one, the frame that was
  // empty.
  EXPECT_EQ(story.lines.back().galley, 1U);
  const std::unique_ptr<DKDoc> saved = reopen(doc.get());
  EXPECT_EQ(storiesOf(saved.get()).at(0)->galleys.size(), 2U);
}

// One line tells nothing of how far others stand below it.
TEST(StoredLayout, LeadingComesFromTheStyleWhereNoLinesTellIt) {
  // The size is 5, so 1.2 times that gives 6 points. The other mode takes its 9 as points,
  // whatever the size is.
  for (const auto& [style, leading] : {std::pair("/Auto/Leading 1.2", 6.0), std::pair("/Exactly/Leading 9", 9.0)}) {
    PdfBuilder pdf = pageWith(
        "10 90 Td /VelnoObject<</Type/Galley/ID 1/Quad[10 50 10 95 90 95 90 50]>>DP "
        "/VelnoObject<</Type/Para/Name/P>>DP /LineWrap MP (A few words) Tj");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)>>>>");
    // The style P in the page has no values of its own, only a parent. That is object 5, the next
    // one added, so the leading has to be found through the parent.
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/GIDArray[1]/Resources<<" + std::string(kFonts) +
                       "/Para<</P<</Type/Para/Parent 5 0 R>>>>>>>>");
    pdf.Add("<</Type/Para/Name/PStyle1/FontName/Helvetica/FontSize 5/LeadingMode" + std::string(style) + ">>");
    const std::unique_ptr<DKDoc> doc = openStored(pdf);
    DKTLStory& story = *storiesOf(doc.get()).at(0);
    // The file has one line and no distance to measure. Typing past the end of it makes the second
    // line that is needed here.
    type(story, u"words", u" that are followed by others, up to the next line");
    ASSERT_GT(story.lines.size(), 1U);
    EXPECT_NEAR(story.lines[0].y - story.lines[1].y, leading, 0.01) << style;
  }
}

TEST(StoredLayout, LinkedFramesWaitForTheirText) {
  const EditedPage edited(pageWith(kText));
  DKTLStory& story = *storiesOf(edited.doc())[0];
  // The box is given as top, left, bottom and right. The two frames reach from 30 to 45 and from
  // 10 to 25, which the checks after opening look for.
  for (const double bottom : {30.0, 10.0})
    ASSERT_EQ(dkTLAddGalley(story, vnkPageNewGalley(edited.page(), {bottom + 15, 10, bottom, 100}, false)), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  std::unique_ptr<DKDoc> saved = reopen(edited.doc());
  DKTLStory& again = *storiesOf(saved.get()).at(0);
  ASSERT_EQ(again.galleys.size(), 3u);
  EXPECT_NEAR(again.galleys[1].box.bottom, 30, 0.01);
  EXPECT_NEAR(again.galleys[2].box.top, 25, 0.01);
  // What comes into one of them makes it a frame like others; unlinked ones are forgotten.
  type(again, u"ends here.",
       u" More text follows in this place, as much as the first frame has no room for at all, so "
       u"that it flows into the next one, where it ends.");
  // The saved copy is made before the old document is let go, so the same variable can be passed
  // and assigned. After that the story "again" is gone and must not be used.
  saved = reopen(saved.get());
  EXPECT_EQ(storiesOf(saved.get()).at(0)->galleys.size(), 3u);
  DKTLStory& last = *storiesOf(saved.get()).at(0);
  DKTLStory rest;
  // Frames are counted from 0, so this takes the third one out of the story. It holds no text, and
  // after the next saving two are left.
  ASSERT_EQ(dkTLUnlinkGalley(last, 2, rest), 0);
  ASSERT_EQ(dkTLShow(last), 0);
  saved = reopen(saved.get());
  EXPECT_EQ(storiesOf(saved.get()).at(0)->galleys.size(), 2u);
}

// The frame before it was on the first page, and is no more. Some of its text has come to the second one.
TEST(StoredLayout, NoTextIsPassedOnTheWayToAFrameThatIsGone) {
  // Closes the string that was begun before it, shows it and goes to the next line. So the callers
  // write only an opening bracket and a first word.
  const std::string words = " is as long as any line of the text that stands here) Tj T* ";
  PdfBuilder pdf = pageWith("6 TL 10 20 Td (First" + words + "(Second" + words);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  // The frame on this page names number 1 on page 0 as the one before it, but no such frame is
  // there. "third" and "fourth" stand above it on the same page, outside of it.
  pdf.AddStream("", "BT /F 5 Tf 6 TL 10 90 Td (third" + words + "(fourth" + words +
                        "0 -10 Td /VelnoObject<</Type/Galley/ID 2/PrevID 1/PrevPg 0/PrevLine/LineWrap"
                        "/Quad[10 50 10 73 150 73 150 50]>>DP /LineWrap MP (fifth" +
                        words + "ET");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  for (const DKTLStory* story : storiesOf(doc.get(), 1)) {
    const istr text = dkTLGetStr(*story, 0, dkTLStoryEnd(*story));
    // A story that holds "Second" from the first page must hold "third" as well. One that went on
    // from there straight to the frame with "fifth" would have passed the lines between.
    EXPECT_TRUE(text.find(u"third") != istr::npos || text.find(u"Second") == istr::npos) << istrtoUTF8(text);
  }
}

// A final save has no guides either. Pages with text fields need their layout.
TEST(StoredLayout, FilesCanBeWithoutIt) {
  const EditedPage edited(pageWith(kText));
  type(*storiesOf(edited.doc())[0], u"as long", u"\n");
  dkPageAddGuide(edited.page(), {50, 0}, true);
  const DKName frames = dkNameCreate("GIDArray"), fields = dkNameCreate("FIDArray");
  const TempFolder folder;
  // A final save leaves out the layout and the guides, with fields or without. Dropping the layout
  // alone keeps the guides, and has no effect on a page that has fields.
  const struct {
    DKSaveOptions options;
    bool hasFields, layout, guides;
  } cases[] = {{{}, false, true, true},
               {{.finalSave = true}, false, false, false},
               {{.finalSave = true}, true, false, false},
               {{.dropLayout = true}, false, false, true},
               {{.dropLayout = true}, true, true, true}};
  for (const auto& each : cases) {
    // An empty array is enough, as it is the entry that counts. It is taken out again after
    // saving, so the next case starts without it.
    if (each.hasFields) dkDictPut(edited.page()->dict, fields, DKObj(dkArrayCreate(edited.doc(), edited.doc()->pool)));
    std::unique_ptr<DKDoc> saved;
    ASSERT_EQ(dkDocSave(edited.doc(), folder.file("a.pdf"), nullptr, each.options), 0);
    dkDictRemove(edited.page()->dict, fields);
    ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
    const DKPage* page = dkDocGetPage(saved.get(), 0);
    std::string program;
    ASSERT_TRUE(dkPageGetProgram(page, program));
    for (const char* point : {"VelnoObject", "ParaBreak", "LineWrap"})
      EXPECT_EQ(program.find(point) != std::string::npos, each.layout) << point;
    EXPECT_NE(program.find("as any other"), std::string::npos);
    EXPECT_EQ(dkDictFind(page->dict, frames) != nullptr, each.layout);
    EXPECT_EQ(dkDictFind(page->resources, dkNameCreate("Para")) != nullptr, each.layout);
    EXPECT_EQ(dkPageGetGuides(page).x.size(), each.guides ? 1u : 0u);
    // What a save leaves out is missing from the file only. The cases use one document after each
    // other, so a layout lost in one of them would spoil the next.
    EXPECT_TRUE(dkDictFind(edited.page()->dict, frames)) << "the open document keeps it";
  }
}

// The first line of a page and each paragraph have points, all other lines have none.
TEST(StoredLayout, LinesWithoutPointsAreReadOneByOne) {
  // Only the first string has a /LineWrap before it; the two that follow are moved down by Td
  // alone. None ends with a blank, so the blanks between the lines have to be added in reading.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 5 Tf 10 90 Td /VelnoObject<</Type/Galley/ID 1/Quad[10 60 10 95 150 95 150 60]>>DP "
      "/VelnoObject<</Type/Para/Name/P>>DP /LineWrap MP (One of three) Tj 0 -6 Td (lines that the) Tj 0 -6 Td "
      "(author had.) Tj ET",
      std::string(kFonts) + "/Para<</P 5 0 R>>");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)/MaxGID 9>>>>");
  pdf.Add("<</Type/Para/TextAlign/Start>>");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  ASSERT_TRUE(doc);
  EXPECT_EQ(vnkPageGetText(dkDocGetPage(doc.get(), 0)).text, u"One of three lines that the author had.");
}

// They tell signs beside them which way to run; no font of the file may have them.
TEST(StoredLayout, MarksForTheDirectionOfTextAreReadAndStay) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 5 Tf 10 90 Td /VelnoObject<</Type/Galley/ID 1/Quad[10 60 10 95 150 95 150 60]>>DP /LineWrap MP "
      "(One) Tj /LTR MP (two) Tj /RTL MP (three) Tj 0 -6 Td /ParaBreak MP /LTR MP (four) Tj ET",
      kFonts);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)/MaxGID 9>>>>");
  const std::unique_ptr<DKDoc> doc = openStored(pdf);
  ASSERT_TRUE(doc);
  const auto textOf = [](DKDoc* of) {
    const std::vector<DKTLStory*> stories = storiesOf(of);
    // Reads up to the number of characters, so the end of the last paragraph is part of the text
    // that is compared.
    return dkTLGetStr(*stories[0], 0, static_cast<std::uint32_t>(stories[0]->chars.size()));
  };
  // /LTR gives U+200E, /RTL gives U+200F and /ParaBreak the end of a paragraph. They stand in the
  // story as characters, though the font has no sign for them.
  EXPECT_EQ(textOf(doc.get()), u"One\u200Etwo\u200Fthree\n\u200Efour\n");
  // Typing here writes the first line anew, so its two marks have to be put out again. Before and
  // after saving, the same text is expected.
  type(*storiesOf(doc.get())[0], u"On", u"li");  // the second line stays as it is
  EXPECT_EQ(textOf(doc.get()), u"Onlie\u200Etwo\u200Fthree\n\u200Efour\n");
  EXPECT_EQ(textOf(reopen(doc.get()).get()), u"Onlie\u200Etwo\u200Fthree\n\u200Efour\n");
}

// Whatever stands there, the text can be read and edited, and nothing runs in a circle.
TEST(StoredLayout, HostileValuesArePassedOver) {
  // The last argument is the box, with corners that make sense unless a case is about the box
  // itself.
  const auto frame = [](const std::string& id, const std::string& more,
                        const std::string& quad = "10 60 10 95 150 95 150 60") {
    return "/VelnoObject<</Type/Galley/ID " + id + "/Quad[" + quad + "]" + more + ">>DP /LineWrap MP ";
  };
  const std::string para = "/VelnoObject<</Type/Para/Name/P>>DP ";
  // Each start spoils something else: links that lead back, boxes that are huge, without height or
  // without enough numbers, frame numbers out of range, styles that inherit from themselves or are
  // missing, and 3000 empty paragraphs.
  const std::string kStarts[] = {
      frame("1", "/NextID 1/PrevID 1/LastLine/LineWrap/PrevLine/LineWrap"),  // leads to itself
      frame("1", "/NextID 2/PrevID 2/LastLine/LineWrap/PrevLine/LineWrap/NextPg 0/PrevPg 99999999999"),
      frame("1", "", "0 0 0 1000000000 1000000000 1000000000 1000000000 0"),
      frame("1", "", "10 90 10 90 10 90 10 90"),
      frame("1", "", "0 0"),
      frame("-5", ""),
      frame("99999999999999", "/EmptyParas 1000000000"),
      para + frame("1", ""),  // the style inherits from itself
      frame("1", "") + "/VelnoObject<</Type/Para/Name/Missing>>DP ",
      frame("1", "") + std::string([] {
        std::string many;
        for (int i = 0; i < 3000; ++i) many += "/ParaBreak MP /Space MP ";
        return many;
      }()),
  };
  for (const std::string& start : kStarts) {
    PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf 10 90 Td " + start + "(First) Tj 0 -6 Td (Second) Tj " +
                                          frame("2", "/NextID 1/PrevID 1/LastLine/LineWrap/PrevLine/LineWrap") +
                                          "0 -20 Td (Third) Tj ET",
                                      std::string(kFonts) + "/Para<</P 5 0 R>>");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dovra<</ModDate(D:2026)/MaxGID 99999999999999999>>>>");
    // As object 5 this is its own parent, so a search for a value through the parents has to end
    // by itself.
    pdf.Add("<</Type/Para/Parent 5 0 R/Leading 1000000000/StartIndent -1000000000/ListLevel 1000000/TextAlign 5>>");
    const std::unique_ptr<DKDoc> doc = openStored(pdf);
    ASSERT_TRUE(doc);
    for (DKTLStory* story : storiesOf(doc.get())) {
      DKTLSelection at{story, 0, 0, false};
      EXPECT_EQ(dkTLInsertText(at, u"x"), 0);
      EXPECT_EQ(dkTLShow(*story), 0);
      // Even 3000 paragraph breaks may not make as many lines: what is read from the file is kept
      // below this number.
      EXPECT_LT(story->lines.size(), 300U);
    }
    // The file claims a number far beyond 32 bits as its highest. The next one given out has to
    // stay below the largest signed 32-bit value all the same.
    EXPECT_LT(dkDocNextGID(doc.get()), 0x7FFFFFFF);
    // The text is copied out before the reopened document goes at the end of this expression. All
    // three words have to be in it, whatever became of their frames.
    const istr text = vnkPageGetText(dkDocGetPage(reopen(doc.get()).get(), 0)).text;
    for (const istrview word : {u"First", u"Second", u"Third"}) EXPECT_NE(text.find(word), istr::npos) << start;
  }
}
