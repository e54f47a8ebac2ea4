// Text keeps its looks when it is put elsewhere.
#include "dkd/edit/dkselcopy.h"

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/edit/dkcopybytes.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "tests/layout/flowingpage.h"

// These tests copy a range of a story, paste it at another place or into another document, and
// check that letters, paragraphs and list items look as they did. A story comes from beginning to
// edit a small page, or from a flowing page that is built with one. Copying takes characters,
// styles and paragraph properties; pasting puts them at a selection, which then stands behind the
// new text. Copies for other documents go through a string of bytes, written from one document and
// read into the next. Showing the story after a paste brings the change to its page, which some
// tests then save and read again.
TEST(TextCopy, LettersKeepTheirFontAndColour) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 20 70 Td (Plain and ) Tj /B 10 Tf 1 0 0 rg (strong) Tj /F 10 Tf 0 g ( words) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/"
                       "Helvetica-Bold>>>>");
  // The page tree gets a second page, object 5, with its text in object 6, so the two objects must
  // be added in just this order. On that page the name F stands for Times-Roman instead of
  // Helvetica.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add(
      "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman"
      ">>>>>>>>");
  pdf.AddStream("", "BT /F 10 Tf 20 70 Td (Other) Tj ET");
  EditedPage edited(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  // In "Plain and strong words" the characters 6 to 16 are "and " in Helvetica and "strong" in red
  // Helvetica-Bold, ten in all.
  const DKTLCopy copy = dkTLCopy({stories[0], 6, 16});
  EXPECT_EQ(copy.text, u"and strong");

  // The first round pastes into the page the copy came from, the second into the one where F is
  // another font, so a copy that kept only font names would fail there.
  for (const int page : {0, 1}) {
    ASSERT_EQ(vnkPageBeginEdit(edited.page(page), stories), 0);
    DKTLSelection at{stories[0]};
    ASSERT_EQ(dkTLPaste(at, copy), 0);
    ASSERT_EQ(dkTLShow(*stories[0]), 0);
    // The paste began at 0 and put in 16 - 6 = 10 characters, so the selection ends behind them.
    EXPECT_EQ(at.last, 10U);
    const DKTLStory& story = *stories[0];
    const auto lookOf = [&](std::uint32_t i) { return story.styles[story.chars[i].style]; };
    // Of "and strong", character 5 is the "t" of the bold word and character 1 the "n" of the
    // plain one.
    EXPECT_EQ(lookOf(5).font->baseFont()->view(), "Helvetica-Bold") << page;
    EXPECT_EQ(lookOf(5).gstate->fill.rgb(), (DKRGB{1, 0, 0})) << page;
    EXPECT_EQ(lookOf(1).font->baseFont()->view(), "Helvetica") << page;
  }
  edited.SaveAndReopen(false);
}

TEST(TextCopy, ItemsStayItemsAndHaveOneLabel) {
  FlowingPage page({"First.\n", "Second.\n", "Third.\n", "Last.\n"});
  // The range ends within the third paragraph, yet that one becomes an item as a whole; "Last."
  // stays outside the list.
  DKTLSelection items{&page.story, 0, page.Behind(u"Third").last};
  ASSERT_EQ(dkTLSelectSetParaFormat(items, {.list = DKTLList::Bullets}), 0);
  // Going back five characters from behind "First" leaves the label out of the range. The label of
  // "Second." isn't in the text of the copy either, so pasting has to make labels anew.
  const DKTLCopy copy = dkTLCopy({&page.story, page.Behind(u"First").last - 5, page.Behind(u"Second.\n").last});
  EXPECT_EQ(copy.text, u"First.\nSecond.\n");
  const auto read = [&] { return istrtoUTF8(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story))); };
  const std::string before = "\u2022\tFirst.\n\u2022\tSecond.\n\u2022\tThird.\n";
  // This is the start of "Last.", which must not become an item when items are put before it.
  DKTLSelection at{&page.story, page.Behind(u"Third.\n").last, page.Behind(u"Third.\n").last};
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  EXPECT_EQ(read(), before + "\u2022\tFirst.\n\u2022\tSecond.\nLast.");
  // The five characters of "Last." are what follows the pasted text.
  EXPECT_EQ(at.last, dkTLStoryEnd(page.story) - 5);
  // Within an item, the first pasted paragraph goes on behind "Third" without a second label, and
  // the full stop that is left over becomes an item of its own.
  at = page.Behind(u"Third");
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  EXPECT_EQ(read(),
            "\u2022\tFirst.\n\u2022\tSecond.\n\u2022\tThirdFirst.\n\u2022\tSecond.\n\u2022\t.\n"
            "\u2022\tFirst.\n\u2022\tSecond.\nLast.");
  EXPECT_EQ(dkTLShow(page.story), 0);
}

namespace {

const DKTLStyle& lookOf(const DKTLStory& story, istrview letter) {
  // The text is read from the start of the story, so a position in it is also an index into chars.
  // A word that isn't there gives npos, which at() refuses.
  const std::size_t at = dkTLGetStr(story, 0, dkTLStoryEnd(story)).find(letter);
  return story.styles[story.chars.at(at).style];
}

}  // namespace

TEST(TextCopy, LooksGoIntoOtherDocuments) {
  std::string bytes;
  const DKName label = dkNameCreate("Sold");
  {
    // The words differ in font, size and kind of colour. The thin rectangle at the end runs from x
    // 20 to 44, 2 points below the baseline, and is to be taken for an underline of "Plain".
    EditedPage source(PdfBuilder::Page(
        "BT /F 10 Tf 20 90 Td (Plain ) Tj /B 16 Tf 0 1 1 0 k (cyan) Tj /F 10 Tf /Gold cs .5 scn ( gold) Tj ET "
        "1 0 0 rg 20 88 24 .5 re f",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Courier-Bold>>"
        ">>/ColorSpace<</Gold[/Separation/Gold/DeviceRGB<</FunctionType 2/N 1/Domain[0 1]/C0[1 1 1]/C1[1 .8 0]>>]>>"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(source.page(), stories), 0);
    // The whole story gets a struck line with a label, so that the copy has to carry a name of the
    // document as well. The source is gone at the end of this block; only the bytes remain.
    DKTLSelection all{stories.at(0)};
    dkTLSelectStory(all);
    ASSERT_EQ(dkTLSelectSetFormat(all, {.strike = DKTLLineStyle{.on = true, .label = label}}), 0);
    const DKTLCopy copy = dkTLCopy(all);
    ASSERT_EQ(dkTLCopyWrite(copy, bytes), 0);
    EXPECT_FALSE(dkTLCopyHolds(copy, nullptr));
  }

  // Another document, with fonts and colour spaces of its own, has to take over what the bytes
  // bring along.
  FlowingPage page({"Some text.\n", "More.\n"});
  DKTLCopy copy;
  ASSERT_EQ(dkTLCopyRead(page.doc(), bytes, copy), 0);
  EXPECT_EQ(istrtoUTF8(copy.text), "Plain cyan gold");
  DKTLSelection at = page.Behind(u"Some ");
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(page.story, 0, at.last)), "Some Plain cyan gold");
  // These refer to entries of story.styles, so they are taken after the paste and the show, and
  // nothing changes the story until they have been compared.
  const DKTLStyle &plain = lookOf(page.story, u"Plain"), &cyan = lookOf(page.story, u"cyan"),
                  &gold = lookOf(page.story, u"gold");
  EXPECT_EQ(cyan.font->baseFont()->view(), "Courier-Bold");
  EXPECT_NEAR(dkTLStyleGetSize(cyan), 16, 0.001);
  EXPECT_EQ(cyan.gstate->fill.space->family, DKColourSpace::Family::CMYK);
  // The second of the four numbers in "0 1 1 0 k".
  EXPECT_EQ(cyan.gstate->fill.values[1], 1);
  EXPECT_EQ(gold.gstate->fill.space->family, DKColourSpace::Family::Separation);
  EXPECT_NEAR(dkTLStyleGetSize(gold), 10, 0.001);
  // The line that was merely drawn in the source has become a property of the letters, and only of
  // those above it.
  EXPECT_TRUE(plain.underline.on);
  EXPECT_FALSE(gold.underline.on);
  EXPECT_EQ(gold.strike.label, label);
  // y grows upwards, so the top of a line is its baseline plus its ascent. It may touch the
  // baseline of the line before but not pass it.
  const auto toTheTop = [&](int line) { return page.story.lines[line].y + page.story.lines[line].ascent; };
  EXPECT_LE(toTheTop(1), page.story.lines[0].y) << "lines make room for larger letters";
  page.SaveAndReopen(false);
}

TEST(TextCopy, ParagraphsThatStandCloseGoIntoAnEmptyBox) {
  FlowingPage page({"First.\n", "Second.\n"});
  page.story.paras[0].props.spaceAfter = -0.01;  // as it is found
  // The range ends before the paragraph's line break, so the copy is a piece of one paragraph and
  // not a whole one.
  const DKTLCopy copy = dkTLCopy({&page.story, 0, page.Behind(u"First.").last});
  DKTLSelection all{&page.story};
  // Pasting over everything removes both paragraphs first, so the copied one meets a story with
  // nothing left in it, and its slightly negative space must do no harm there.
  dkTLSelectStory(all);
  ASSERT_EQ(dkTLPaste(all, copy), 0);
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story))), "First.");
  EXPECT_EQ(dkTLShow(page.story), 0);
}

TEST(TextCopy, LinesOfTwoSizesStandAsFarApartWhenTheyArePasted) {
  // Two sizes on one line: a distance worked out anew from the 6 point letters would differ from
  // one for the 10 point letters.
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 20 80 Td (A wine of the house) Tj /F 6 Tf ( 32) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories[0];
  // The copy has no line break at its end, so the loop types one before each paste. The selection
  // moves along, and the story ends with three paragraphs of the same text.
  const DKTLCopy copy = dkTLCopy({&story, 0, dkTLStoryEnd(story)});
  DKTLSelection at{&story, dkTLStoryEnd(story), dkTLStoryEnd(story)};
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(dkTLInsertText(at, u"\n"), 0);
    ASSERT_EQ(dkTLPaste(at, copy), 0);
  }
  // The values are compared exactly, because pasting is to hand the leading on and not to measure
  // it again.
  EXPECT_EQ(story.paras.back().props.leading, story.paras.front().props.leading);
}

TEST(TextCopy, ALineOfAMenuKeepsItsDotsAndItsDistanceBelowATitle) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 12 Tf 20 80 Td (Monday) Tj /G 8 Tf 0 -20 Td (Soup 7) Tj 0 -10 Td (Fish 9) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
                       "/G<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories[0];
  const istr text = dkTLGetStr(story, 0, dkTLStoryEnd(story));
  ASSERT_EQ(text, u"Monday\nSoup 7\nFish 9");
  // "Monday" and its break take 0 to 6 and "Soup" 7 to 10, so this selects the blank at 11. One
  // tab takes the place of one blank, and the positions behind it stay valid.
  DKTLSelection at{&story, 11, 12};
  ASSERT_EQ(dkTLInsertText(at, u"\t"), 0);
  // Taken before the paste, since the pasted line becomes paragraph 0 and moves the others on by
  // one.
  const double leading = story.paras[1].props.leading;
  // From 7 to 14 is "Soup", the tab, "7" and the line break, thus a whole paragraph with its
  // properties.
  const DKTLCopy copy = dkTLCopy({&story, 7, 14});
  at = {&story, 0, 0};
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  ASSERT_EQ(dkTLGetStr(story, 0, 7), u"Soup\t7\n");
  // Character 4 is the tab. It must not take the bold font of the title that it was pasted in
  // front of.
  EXPECT_EQ(story.styles[story.chars[4].style].font->baseFont()->view(), "Times-Roman") << "dots come from it";
  EXPECT_NEAR(story.paras[0].props.leading, leading, 0.01);
}

TEST(TextCopy, AClauseBeforeAHeadingHasItsLinesAndTheHeadingItsPlace) {
  // The second and third strings are one paragraph, as only the third ends with a line break.
  FlowingPage page({"3.1 Costs\n", "This is a line of some longer", "text that goes on.\n", "And so on.\n"},
                   {.start = 20, .first = 20});
  DKTLStory& story = page.story;
  // The heading now differs from the clause in this property, so a mix-up of the two after the
  // paste would show.
  story.paras[0].props.first = 0;
  const std::uint32_t length = story.lines[1].end - story.lines[1].first;
  // From one paragraph start to the next, which takes the line break along.
  const DKTLCopy copy = dkTLCopy({&story, dkTLParaStart(story, 1), dkTLParaStart(story, 2)});
  DKTLSelection at{&story, 0, 0};
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  EXPECT_EQ(story.lines[0].end - story.lines[0].first, length);
  // The heading has become paragraph 1 and keeps its own value, not that of the clause now before
  // it.
  EXPECT_EQ(story.paras[1].props.first, 0);
}

TEST(TextCopy, NothingOfOthersIsTrusted) {
  FlowingPage page({"Some text.\n"});
  DKTLCopy copy;
  std::string bytes;
  ASSERT_EQ(dkTLCopyWrite(dkTLCopy({&page.story, 0, 4}), bytes), 0);
  // Both a string that is no file at all and a proper file without a copy in it are reported as
  // errors.
  EXPECT_NE(dkTLCopyRead(page.doc(), "no file", copy), 0);
  EXPECT_NE(dkTLCopyRead(page.doc(), PdfBuilder::Page("", "").File(), copy), 0) << "a file without a text";

  PdfBuilder forged = PdfBuilder::Page("", "");
  // The loop puts a size in place of %s. The fill holds a null among its values, and the stroke
  // names a colour space that doesn't exist.
  const std::string style =
      "<</Font<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/Measures[%s 0 0 0 1 0 1]/Shape[1 0 0 1 0 0]"
      "/Pen[1 0 0 1 0 0]/Fill[/DeviceGray null 0]/Stroke[/Nothing null 1 2 3]>>";
  for (const char* size : {"10", "0", "-1e30", "99999"}) {
    std::string forgedStyle = style;
    forgedStyle.replace(forgedStyle.find("%s"), 2, size);
    // Among the styles and paragraphs stand bare numbers where dictionaries belong, and the 25
    // numbers for the characters can't be shared out evenly among the four of "ab c". Reading
    // still succeeds and has to replace or drop what it can't use.
    forged.Replace(1, "<</Type/Catalog/Pages 2 0 R/VelnoCopy<</Text(ab c)/Styles[" + forgedStyle +
                          "7]/Paras[<</StartIndent 1e9/ListLevel 77>>8]"
                          "/Chars[1 97 1 1e300 0 0 1 98 9 0 0 65535 -7 -5 0 0 0 8 1e30 4294967295 4 0 70000 -1 1]>>>>");
    DKTLCopy read;
    ASSERT_EQ(dkTLCopyRead(page.doc(), forged.File(), read), 0);
    // Each round pastes directly behind "Some", in front of what earlier rounds put there, so the
    // search for "ab c" below finds the newest text.
    DKTLSelection at = page.Behind(u"Some");
    ASSERT_EQ(dkTLPaste(at, read), 0) << size;
    EXPECT_EQ(dkTLShow(page.story), 0);
    // Whether the file says 10, 0, a huge negative size or 99999, the letters end up at 10 points.
    EXPECT_NEAR(dkTLStyleGetSize(lookOf(page.story, u"ab c")), 10, 0.001);
  }
  DKTLCopy read;
  // The forged file is still the one of the last round, with a size of 99999. This time it
  // replaces the whole story instead of going into it.
  ASSERT_EQ(dkTLCopyRead(page.doc(), forged.File(), read), 0);
  DKTLSelection all{&page.story};
  dkTLSelectStory(all);
  ASSERT_EQ(dkTLPaste(all, read), 0) << "more paragraphs than text";
  EXPECT_EQ(dkTLShow(page.story), 0);
  page.SaveAndReopen(false);
}

TEST(TextCopy, OtherProgramsGetRaisedAndUnderlinedLetters) {
  FlowingPage page({"E equals mc2 here\n"});
  // From behind "mc" to behind "mc2" is the figure alone.
  DKTLSelection two{&page.story, page.Behind(u"mc").last, page.Behind(u"mc2").last};
  ASSERT_EQ(dkTLSelectSetFormat(two, {.script = 1}), 0);
  DKTLSelection here{&page.story, page.Behind(u"mc2 ").last, page.Behind(u"here").last};
  ASSERT_EQ(dkTLSelectSetFormat(here, {.underline = DKTLLineStyle{.on = true}}), 0);
  DKTLSelection all{&page.story};
  dkTLSelectStory(all);
  const std::string text = istrtoUTF8(dkTLSelectionGetRichText(all));
  // The tag for the raised figure closes inside the span, which carries the other looks.
  EXPECT_NE(text.find("<sup>2</sup></span>"), std::string::npos) << text;
  EXPECT_NE(text.find("<U>here</U></span></p>"), std::string::npos) << text;
  EXPECT_EQ(text.find("font-size: 6"), std::string::npos) << "other programs make raised letters smaller: " << text;
}
