// Typing and deleting in text that flows.
#include "dkd/edit/dkselformat.h"
#include "dkd/layout/dktlmake.h"
#include "tests/layout/flowingpage.h"

namespace {

const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};

// A frame with a paragraph of one line.
DKTLSourceGalley oneLine(const EditedPage& page, const std::vector<DKTLSpan>& spans) {
  DKTLSourceGalley source;
  source.galley.page = page.page();
  source.galley.box = {90, 20, 0, 180};
  source.lines = {{spans, DKTLLineEnd::Para}};
  source.paras.resize(1);
  return source;
}

}  // namespace

TEST(Typing, WordsFlowOnAndTheRestMovesDown) {
  FlowingPage page(kText);
  const std::string before = page.Lines();
  EXPECT_EQ(before, "88 The quick brown fox jumps over the|76 lazy dog and sleeps.|64 Another paragraph stands here.|");
  page.Type(u"quick", u" little");
  EXPECT_EQ(page.Lines(),
            "88 The quick little brown fox jumps|76 over the lazy dog and sleeps.|64 Another paragraph stands here.|");
  page.Type(u"lazy dog", u", the cat, the mouse");
  EXPECT_EQ(page.Lines(),
            "88 The quick little brown fox jumps|76 over the lazy dog, the cat, the|64 mouse and sleeps.|"
            "52 Another paragraph stands here.|");
  page.SaveAndReopen(false);
}

TEST(Typing, FiguresStayWholeWhereLinesHaveRoomForThem) {
  for (const std::string figure :
       {"1 250,00 EUR", "$ 12.50", "24 December 2026", "24. Dezember 2026", "December 24, 2026",
        "24 de diciembre de 2026", "+49 30 123 45", "(030) 123 45", "5 kg", "20-45-77", ". . . ,"}) {
    for (std::size_t before = 1; before < 12; ++before) {  // wherever the line would end
      FlowingPage page(kText);
      page.Type(u"brown fox", u" " + istr(before, u'x') + u" " + istr(figure.begin(), figure.end()));
      EXPECT_NE(page.Lines().find(figure), std::string::npos) << page.Lines();
    }
  }
  FlowingPage page(kText);
  page.Type(u"brown fox", u" +49 30 123 456 789 012 345 678 901 234");
  EXPECT_EQ(
      page.Lines(),
      "88 The quick brown fox|76 +49 30 123 456 789 012 345 678|64 901 234 jumps over the lazy dog|52 and sleeps.|"
      "40 Another paragraph stands here.|")
      << "unless it is longer than a line";
}

TEST(Typing, SeveralBlanksAtTheEndOfALineAreNoGapWhenItIsBrokenElsewhere) {
  FlowingPage page({"You find more of this at       ", "www.example.org and below.\n"});
  const std::string before = page.Lines();
  page.Delete(u"more of this", 13);
  EXPECT_EQ(page.Lines(), "88 You find at www.example.org and |76 below.|");
  page.Type(u"find", u" more of this");
  EXPECT_EQ(page.Lines(), before);
}

TEST(Typing, WhatIsDeletedAgainLeavesNoTrace) {
  FlowingPage page(kText);
  std::vector<DKMatrix> places;
  const std::string before = page.Lines(), tree = page.Tree();
  const DKText copy = *static_cast<DKText*>(page.At(2));
  page.Type(u"quick", u" and very much too small");
  EXPECT_NE(page.Lines(), before);
  page.Delete(u" and very much too small", 24);
  EXPECT_EQ(page.Lines(), before);
  EXPECT_EQ(page.Tree(), tree);
  const auto* now = static_cast<DKText*>(page.At(2));
  EXPECT_EQ(now->pieces, copy.pieces);
  EXPECT_EQ(now->matrix.f, copy.matrix.f);
}

TEST(Typing, ParagraphsArePartedAndJoined) {
  FlowingPage page(kText);
  const std::string before = page.Lines();
  page.Type(u"fox", u"\n");
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox|76  jumps over the lazy dog and|64 sleeps.|52 Another paragraph stands here.|");
  page.Delete(u"fox\n", 1);
  EXPECT_EQ(page.Lines(), before);
  page.Delete(u"sleeps.\n", 1);
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|76 lazy dog and sleeps.Another|64 paragraph stands here.|");
}

TEST(Typing, ThePartsOfAParagraphStandAsOthersDo) {
  FlowingPage page({"One.\n", "Two.\n", "Title.\n"}, {.leading = 12});
  page.story.paras[1].props.spaceAfter = 20;  // before the title
  page.story.paras[2].props.leading = 18;
  page.Type(u"Tw", u"\n");
  EXPECT_EQ(page.Lines(), "88 One.|76 Tw|64 o.|52 Title.|");
  page.Delete(u"Tw\n", 1);
  EXPECT_EQ(page.Lines(), "88 One.|76 Two.|64 Title.|");
  EXPECT_EQ(page.story.paras[1].props.spaceAfter, 20);
}

TEST(Typing, OnlyTheFirstParagraphBelowATitleHasNoIndent) {
  FlowingPage page({"One two.\n", "Three.\n"}, {.leading = 12});
  page.story.paras[1].props.first = 15;
  page.Type(u"One", u"\n");
  EXPECT_EQ(page.story.paras[0].props.first, 0);
  EXPECT_EQ(page.story.paras[1].props.first, 15);
}

TEST(Typing, OneMoreOfSeveralCloseLinesStandsAsClose) {
  FlowingPage page({"Anna.\n", "Berta.\n", "Something else.\n"}, {.leading = 12});
  page.story.paras[1].props.spaceAfter = 20;
  page.Type(u"Berta.", u"\nClara.");
  EXPECT_EQ(page.Lines(), "88 Anna.|76 Berta.|64 Clara.|52 Something else.|");
  EXPECT_EQ(page.story.paras[1].props.spaceAfter, 0);
  EXPECT_EQ(page.story.paras[2].props.spaceAfter, 20);
}

TEST(Typing, HyphensThatOnlyPartedAWordVanish) {
  FlowingPage page({"The quick brown fox will now con-", "duct the music of the lazy dog.\n"});
  page.Type(u"quick", u" red");
  EXPECT_EQ(page.Lines(), "88 The quick red brown fox will now|76 conduct the music of the lazy dog.|");
  page.Delete(u" red", 4);
  EXPECT_EQ(page.Lines(), "88 The quick brown fox will now con-|76 duct the music of the lazy dog.|");
}

TEST(Typing, UnderlinesGoWithTheirWords) {
  // Under "sleeps" in the second line, and a rule under the whole text that stays.
  FlowingPage page(kText, {}, "", "0 0 1 rg 75 74 30 1 re f 1 0 0 rg 5 40 190 1 re f");
  EXPECT_EQ(page.Colour(90, 74.5), "0000FF");
  page.Type(u"lazy", u", lazy, lazy, lazy, lazy");
  EXPECT_NE(page.Colour(90, 74.5), "0000FF");
  page.Delete(u", lazy, lazy, lazy, lazy", 24);
  EXPECT_EQ(page.Colour(90, 74.5), "0000FF");
  EXPECT_EQ(page.Colour(90, 40.5), "FF0000");
}

TEST(Typing, SignsThatNobodyCanReadGoWithTheirWords) {
  // The large brackets of formulas, behind "lazy" in the second line.
  FlowingPage page(kText, {}, "", "BT /F 10 Tf 40 76 Td (\\001) Tj ET");
  const auto* sign = static_cast<DKText*>(page.root()->last);
  while (sign->kind != DKVisualKind::Text) sign = static_cast<DKText*>(sign->prev);
  const double before = sign->matrix.e;
  page.Type(u"jumps over the", u" very");
  EXPECT_NEAR(sign->matrix.f, 76, 0.01);
  EXPECT_GT(sign->matrix.e, before + 10);
  page.Delete(u" very", 5);
  EXPECT_NEAR(sign->matrix.e, before, 0.01);
}

TEST(Typing, ArrowsStayRightBeforeCentredLines) {
  constexpr char kArrow[] = "BT /F 10 Tf 14 88 Td (\\001) Tj ET ", kOther[] = "BT /F 10 Tf 5 88 Td (A) Tj ET ";
  for (const bool behindOther : {false, true}) {
    SCOPED_TRACE(behindOther);
    DKTLParaProps props;
    props.align = DKTLAlign::Centre;
    FlowingPage page({"Attach to your tax return.\n"}, props, "", behindOther ? kArrow + std::string(kOther) : kArrow);
    const auto* arrow = static_cast<DKText*>(page.At(1));
    ASSERT_EQ(arrow->matrix.e, 14);
    page.Type(u"return", u"s");
    const double begin = page.story.lines.front().x;
    EXPECT_GT(begin, 30);
    EXPECT_NEAR(arrow->matrix.e, behindOther ? 14 : begin - 6, 0.01);
    page.Type(u"Attach", u" it");
    EXPECT_NEAR(arrow->matrix.e, behindOther ? 14 : page.story.lines.front().x - 6, 0.01);
  }
}

TEST(Typing, ArrowsStayRightBehindLabels) {
  const DKTLLine line = FlowingPage({"Sign here\n"}).story.lines.front();
  const double end = line.x + line.width;
  const auto signAt = [](double x, const char* sign) {
    return "BT /F 10 Tf " + std::to_string(x) + " 88 Td (" + sign + ") Tj ET ";
  };
  for (const bool beforeOther : {false, true}) {
    SCOPED_TRACE(beforeOther);
    FlowingPage page({"Sign here\n"}, {}, "",
                     signAt(end + 3, "\\001") + (beforeOther ? signAt(end + 12, "A") : std::string()));
    const auto* arrow = static_cast<DKText*>(page.At(1));
    ASSERT_NEAR(arrow->matrix.e, end + 3, 0.01);
    page.Type(u"here", u" too");
    EXPECT_NEAR(arrow->matrix.e,
                beforeOther ? end + 3 : page.story.lines.front().x + page.story.lines.front().width + 3, 0.01);
  }
}

TEST(Typing, TextLeavesAClipThatWasMadeForItsLine) {
  FlowingPage page({"Short\n"}, {}, "q 18 84 40 14 re W n ", " Q");
  page.Type(u"Short", u" but growing");
  const DKText* text = nullptr;
  for (int i = 0; DKVisual* each = page.At(i); ++i) {
    if (each->kind == DKVisualKind::Text && !each->excluded) text = static_cast<DKText*>(each);
  }
  ASSERT_TRUE(text);
  EXPECT_EQ(istrtoUTF8(dkTextGetString(text)), "Short but growing");
  EXPECT_EQ(text->parent, page.root());
}

// Such as what was filled in on a form, whose fields have become boxes of the page.
TEST(Typing, LinesThatMoveLeaveAClipThatWouldCutTheirLetters) {
  FlowingPage page({"First\n", "Second\n"}, {}, "q 18 70 30 28 re W n ", " Q");  // it cuts the second one
  DKTLLine& line = page.story.lines[0];
  ASSERT_NE(line.texts.front()->parent, page.root());
  line.y += 7;  // the clip still has its baseline
  line.flags |= DKTL_LINE_MOVED;
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_EQ(line.texts.front()->parent, page.root());
  EXPECT_NE(page.story.lines[1].texts.front()->parent, page.root());
}

TEST(Typing, OnlyAMissingLetterChangesItsFont) {
  FlowingPage page(kText);
  page.Type(u"quick", u" \u0416a");
  int other = 0;
  for (int i = 0; DKVisual* each = page.At(i); ++i) {
    if (each->kind != DKVisualKind::Text || each->excluded) continue;
    const auto* text = static_cast<DKText*>(each);
    if (text->font == page.story.styles[0].font) continue;
    ++other;
    EXPECT_EQ(dkTextGetString(text), u"\u0416");
  }
  EXPECT_EQ(other, 1);
}

TEST(Typing, WhatHasNoRoomIsHiddenAndComesBack) {
  FlowingPage page(kText);
  page.story.galleys[0].lowest = 60;
  page.Type(u"quick", u" and very very very very very very much too small");
  EXPECT_TRUE(page.story.galleys[0].overset);
  EXPECT_EQ(page.story.lines.back().texts.front()->mode, 3);
  const istr all = dkTLGetStr(page.story, 0, static_cast<std::uint32_t>(page.story.chars.size()));
  EXPECT_NE(all.find(u"Another paragraph stands here."), istr::npos);
  page.Delete(u"too small", 49);
  EXPECT_FALSE(page.story.galleys[0].overset);
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|76 lazy dog and sleeps.|64 Another paragraph stands here.|");
}

TEST(Typing, OnlyTheLetterThatTheFontLacksComesFromAnother) {
  FlowingPage page({"Some words\n"});
  page.Type(u"words", u"\u0436");
  page.Type(u"words\u0436", u"b");
  const DKTLStory& story = page.story;
  const auto styleAt = [&](std::size_t at) { return story.chars[at].style; };
  EXPECT_NE(styleAt(10), styleAt(9));
  EXPECT_EQ(styleAt(11), styleAt(9));
}

TEST(Typing, GapsInPlaceOfBlanksKeepTheirWidth) {
  EditedPage page(PdfBuilder::Page("BT /F 10 Tf 20 80 Td [(One)-300(two)-300(three)] TJ ET", kHelvetica));
  auto* text = static_cast<DKText*>(page.At(0));
  const DKTLSourceGalley source = oneLine(page, {{text, 0, 3, false}, {text, 3, 6, true}, {text, 6, 11, true}});
  DKTLStory story;
  ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
  const double width = story.lines[0].width;
  DKTLSelection at{&story, 13, 13, false};
  ASSERT_EQ(dkTLInsertText(at, u" e"), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  const DKText* now = story.lines[0].texts.front();
  ASSERT_EQ(now->pieceCount, 3U) << "the font has a blank";
  for (int i = 0; i < 2; ++i) EXPECT_DOUBLE_EQ(now->pieces[i].adjust, -300) << i;
  EXPECT_NEAR(story.lines[0].width, width + 2.78 + 5.56, 0.05);
}

// A narrow column may have nothing but loose lines. Words that are typed there have blanks as they should be.
TEST(Typing, GapsThatJustifyingHasWidenedEverywhereAreNoBlanks) {
  for (const auto& [gap, blank] : {std::pair(900, 278), std::pair(350, 350)}) {
    const std::string between = ")-" + std::to_string(gap) + "(";
    std::string line = "[(aaaa";
    for (int i = 0; i < 4; ++i) line += between + "aaaa";
    EditedPage page(PdfBuilder::Page("BT /F 10 Tf 12 TL 20 80 Td " + line + ")] TJ T* " + line + ")] TJ T* (end) Tj ET",
                                     kHelvetica));
    DKTLSourceGalley source;
    source.galley.page = page.page();
    source.galley.box = {90, 20, 0, 20 + 20 * 5.56 + 4 * gap / 100.0};
    for (int i = 0; i < 2; ++i) {
      auto* text = static_cast<DKText*>(page.At(i));
      DKTLSourceLine& each = source.lines.emplace_back();
      for (std::uint32_t word = 0; word < 5; ++word) each.spans.push_back({text, 4 * word, 4 * word + 4, word > 0});
      each.end = DKTLLineEnd::Wrap;
    }
    source.lines.push_back({{{static_cast<DKText*>(page.At(2)), 0, 3, false}}, DKTLLineEnd::Para});
    source.paras.resize(1);
    source.paras[0].align = DKTLAlign::Justify;
    DKTLStory story;
    ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
    EXPECT_EQ(story.chars[4].adjust, -blank);
  }
}

// Behind most letters it is taken back, so only the first two stand close.
TEST(Typing, KerningThatAFileHasAsSpacingIsNotTyped) {
  for (const bool taken : {true, false}) {
    EditedPage page(PdfBuilder::Page(taken ? "BT /F 10 Tf -1 Tc 20 80 Td [(Vi)-100(n)-100(n)-100(e)] TJ ET"
                                           : "BT /F 10 Tf -1 Tc 20 80 Td [(Vinne)] TJ ET",
                                     kHelvetica));
    auto* text = static_cast<DKText*>(page.At(0));
    const DKTLSourceGalley source = oneLine(page, {{text, 0, 5, false}});
    DKTLStory story;
    ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
    const double width = story.lines[0].width;
    DKTLSelection at{&story, 5, 5, false};
    ASSERT_EQ(dkTLInsertText(at, u"nene"), 0);
    EXPECT_NEAR(story.lines[0].width, width + 4 * (taken ? 5.56 : 4.56), 0.05) << taken;
  }
}

// Browsers place each letter of a heading that is set wide. Nothing is left of that when another word takes its place.
TEST(Typing, LettersStandAsFarApartAsThoseThatTheyReplace) {
  EditedPage page(
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (s) Tj 6.5 0 Td (k) Tj 6.5 0 Td (i) Tj 3.72 0 Td (l) Tj "
                       "3.72 0 Td (l) Tj 3.72 0 Td (s) Tj ET",
                       kHelvetica));
  std::vector<DKTLSpan> letters;
  for (int i = 0; DKVisual* each = page.At(i); ++i) {
    auto* text = static_cast<DKText*>(each);
    letters.push_back({text, 0, static_cast<std::uint32_t>(dkTextGetCodeCount(text)), false});
  }
  const DKTLSourceGalley source = oneLine(page, letters);
  DKTLStory story;
  ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
  DKTLSelection word{&story, 0, 6, false};
  ASSERT_EQ(dkTLInsertText(word, u"nene"), 0);
  EXPECT_NEAR(story.lines[0].width, 4 * (5.56 + 1.5), 0.05) << "the last one has its white, too";
}

TEST(Typing, ALigatureComesApartWhereSomebodyTypesWithinIt) {
  FlowingPage page({"A \256nal word\n"});
  DKTLStory& story = page.story;
  const auto read = [&] { return istrtoUTF8(dkTLGetStr(story, 0, dkTLStoryEnd(story))); };
  ASSERT_EQ(read(), "A final word");
  ASSERT_EQ(dkTLCharGetLetters(story, 2), u"fi");
  DKTLPlace place = dkTLPlaceRight(story, {2});
  EXPECT_EQ(place, (DKTLPlace{2, false, 1}));
  const double before = dkTLGetCaret(story, {2}).foot.x, behind = dkTLGetCaret(story, {3}).foot.x;
  EXPECT_NEAR(dkTLGetCaret(story, place).foot.x, (before + behind) / 2, 1e-6);
  EXPECT_EQ(dkTLCharNearest(story, page.page(), dkTLGetCaret(story, place).foot), place);
  EXPECT_EQ(dkTLPlaceRight(story, place), DKTLPlace{3});
  EXPECT_EQ(dkTLPlaceLeft(story, {3}), place);

  DKTLSelection at{&story, 2, 2, false, 1};
  ASSERT_EQ(dkTLInsertText(at, u"-"), 0);
  EXPECT_EQ(read(), "A f-inal word");
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  EXPECT_EQ(read(), "A final word");
}

// As old typesetting programs do.
TEST(Typing, ABlankOnALigaturePartsNoWord) {
  EditedPage page(PdfBuilder::Page("BT /F 10 Tf 20 80 Td [(A de\256) 278 ( ned word)] TJ ET", kHelvetica));
  auto* text = static_cast<DKText*>(page.At(0));
  const DKTLSourceGalley source =
      oneLine(page, {{text, 0, static_cast<std::uint32_t>(dkTextGetCodeCount(text)), false}});
  DKTLStory story;
  ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
  EXPECT_EQ(dkTLGetStr(story, 0, dkTLStoryEnd(story)), u"A defined word");
}

TEST(Typing, OneLetterOfALigatureIsDeletedAtATime) {
  for (const bool before : {true, false}) {
    FlowingPage page({"A \256nal word\n"});
    DKTLSelection at{&page.story, before ? 3U : 2U, before ? 3U : 2U};
    ASSERT_EQ(dkTLDeleteChar(at, before), 0);
    EXPECT_EQ(dkTLGetStr(page.story, 0, 5), before ? u"A fna" : u"A ina");
    EXPECT_EQ(at.last, before ? 3 : 2);
    ASSERT_EQ(dkTLShow(page.story), 0);
  }
}

TEST(Typing, LettersThatWereALigatureAreOneAgain) {
  FlowingPage page({"A \256nal word\n"});
  const auto codes = [&] {
    std::string all;
    for (const DKTLChar& c : page.story.chars) all += std::to_string(c.code) + " ";
    return all;
  };
  const std::string before = codes();
  page.Type(u"A ", u"x");
  page.Delete(u"A x", 1);
  DKTLSelection word = page.Behind(u"nal");
  dkTLSelectWord(word);
  const std::uint32_t first = word.begin();
  // As in a font without them.
  DKTLSelection sign{&page.story, first, first + 1};
  ASSERT_EQ(dkTLInsertText(sign, u"fi"), 0);
  ASSERT_NE(codes(), before);
  word = {&page.story, first, first + 5};
  ASSERT_EQ(dkTLSelectSetFormat(word, {.bold = true}), 0);
  ASSERT_EQ(dkTLSelectSetFormat(word, {.bold = false}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_EQ(codes(), before);
  EXPECT_EQ(word.end(), first + 4);
}

TEST(Typing, LinesStandAsTheyStoodWhenLettersGetTheirSizeBack) {
  FlowingPage page({"The quick brown fox jumps over the", "lazy dog and sleeps.\n", "Another paragraph.\n"});
  const std::string before = page.Lines();
  DKTLSelection word = page.Behind(u"lazy dog");
  dkTLSelectWord(word);
  ASSERT_EQ(dkTLSelectSetFormat(word, {.size = 17}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_NE(page.Lines(), before);
  ASSERT_EQ(dkTLSelectSetFormat(word, {.size = 10}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_EQ(page.Lines(), before);
}
