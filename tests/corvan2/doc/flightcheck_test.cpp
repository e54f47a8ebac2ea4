// Text that has no room, and text that was made smaller for it, are known again when their file is opened.
#include "corvan2/doc/dkflightcheck.h"

#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/save/dksave.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

// Starts editing the page and hands back its first text. EXPECT_EQ only notes a failure and goes
// on, so `at(0)` is what stops a page without texts: it throws instead of reading past the end.
// Each call begins editing again.
DKTLStory& storyOn(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  return *stories.at(0);
}
// Takes the size from the style of the first letter, so it speaks for the whole text only while
// all letters share that style. The text must have at least one letter.
double sizeOf(const DKTLStory& story) {
  return story.styles[story.chars[0].style].size;
}

// A rule below its second line leaves a text no room to grow.
class FlightCheck : public testing::Test {
 protected:
  // Both ends of the selection are 3, so nothing is replaced: the words go in right behind "One",
  // which is why the tests pass a text that begins with a blank. The page shows them only after
  // vnkShowStory. A failed ASSERT_EQ leaves this helper only, and the test that called it runs on.
  void type(istrview text) {
    DKTLStory& story = storyOn(edited_.page());
    DKTLSelection at{&story, 3, 3};
    ASSERT_EQ(dkTLInsertText(at, text), 0);
    ASSERT_EQ(vnkShowStory(story), 0);
  }
  // Goes through a real file, so the new document can know only what was written into it. The
  // caller owns it, and the edited one stays open beside it.
  std::unique_ptr<DKDoc> reopened() {
    EXPECT_EQ(dkDocSave(edited_.doc(), folder_.file("text.pdf")), 0);
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpen(folder_.file("text.pdf"), {}, doc), 0);
    return doc;
  }
  static std::vector<DKFlightCheckItem> check(DKDoc* doc) {
    std::vector<DKFlightCheckItem> items;
    EXPECT_EQ(dkFlightCheckRun(doc, false, nullptr, items), 0);
    return items;
  }

  // The lines stand at 80 and, 12 lower, at 68. The rule fills 62 to 63, so a third line at 56
  // would fall below it: two lines are all that fits.
  const EditedPage edited_{PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 10 80 Td (One two three four) Tj T* (five six seven eight.) Tj ET 10 62 90 1 re f",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>")};
  const TempFolder folder_;
};

}  // namespace

// The same finding is expected twice, first from the document being edited and then from its saved
// file. The item quotes the text from its beginning, "One" and the words typed behind it.
TEST_F(FlightCheck, FindsTextWithoutRoomAlsoLater) {
  EXPECT_TRUE(check(edited_.doc()).empty());
  type(u" and some more words that have no room");
  ASSERT_EQ(check(edited_.doc()).size(), 1);
  const auto doc = reopened();
  const std::vector<DKFlightCheckItem> items = check(doc.get());
  ASSERT_EQ(items.size(), 1);
  EXPECT_EQ(items[0].kind, DKFlightCheckItem::Overset);
  EXPECT_EQ(istrtoUTF8(items[0].text), "One and some more words that");
}

TEST_F(FlightCheck, EmptyLinesBelowHiddenTextAreHiddenToo) {
  type(u" and some more words that have no room");
  DKTLStory& story = storyOn(edited_.page());
  // Both ends are the end of the story, so the empty lines are added behind words that already
  // have no room.
  DKTLSelection end{&story, dkTLStoryEnd(story), dkTLStoryEnd(story)};
  ASSERT_EQ(dkTLInsertText(end, u"\n\n\n"), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  const auto doc = reopened();
  const std::vector<DKFlightCheckItem> items = check(doc.get());
  ASSERT_EQ(items.size(), 1);
  // Lines at 80 and 68 lie above 62. Three more empty lines would carry the end below it if they
  // were counted as seen.
  EXPECT_GT(items[0].end.y, 62) << "what is seen ends above the rule";
}

TEST_F(FlightCheck, FittedTextIsFittedOnWhenItsFileIsOpened) {
  DKTLStory& story = storyOn(edited_.page());
  // Must come before dkTLAutofit, which is called without settings of its own and works with those
  // of the story.
  ASSERT_EQ(dkTLStorySetAutofitSettings(story, {.shrink = true, .shrinkFonts = true, .limits = {.minFontSize = 0.5}}),
            0);
  // An entry under a foreign name in the same dictionary has to outlive the fitting, the saving
  // and, further down, a new setting of the same values.
  const DKName others = dkNameCreate("fitting");  // means nothing here, but may elsewhere
  dkDictPut(dkTLGalleyOwnDict(story.galleys[0]), others, DKObj(2));
  type(u" and some more words that have no room");
  // `type` has already shown the text in its full size. Fitting changes the story, so it has to be
  // shown once more before the page is saved.
  ASSERT_EQ(dkTLAutofit(story), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  const double size = sizeOf(story);
  // Makes sure that the text shrank by more than a tenth, or the value compared below would say
  // little.
  ASSERT_LT(size, 9);

  const auto doc = reopened();
  const std::vector<DKFlightCheckItem> items = check(doc.get());
  ASSERT_EQ(items.size(), 1);
  // The value is the percentage taken off the first size of 10: a text fitted to 8 gives 100 - 80
  // = 20.
  EXPECT_NEAR(items[0].value, 100 - 10 * size, 1);
  DKTLStory& again = storyOn(dkDocGetPage(doc.get(), 0));
  EXPECT_TRUE(dkTLStoryIsFitted(again));
  EXPECT_EQ(dkDictGetInt(again.galleys[0].dict, others), 2);
  // Setting what is already set writes the entries again, and must leave the foreign one alone.
  ASSERT_EQ(dkTLStorySetAutofitSettings(again, dkTLStoryGetAutofitSettings(again)), 0);
  EXPECT_EQ(dkDictGetInt(again.galleys[0].dict, others), 2);
  // The 38 typed characters stand at 3 to 40. Deleting from 4 up to 41 takes them all but for
  // their first blank, so the text is nearly as short as at the start.
  DKTLSelection more{&again, 4, 41};
  ASSERT_EQ(dkTLSelectionDelete(more), 0);
  ASSERT_EQ(dkTLAutofit(again), 0);
  EXPECT_NEAR(sizeOf(again), 10, 0.01) << "it has room for its own size again";
}

TEST_F(FlightCheck, TextBesideOthersIsAlignedAndStaysSoInItsFile) {
  // The text needs a second one beside it, here 60 below the first, so this test brings its own
  // page and does not use the one of the fixture.
  const EditedPage page(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (One) Tj 0 -60 Td (Other) Tj ET",
                                         "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2);
  DKTLStory& story = *stories[0];
  ASSERT_EQ(dkTLStorySetVAlign(story, DKTLVAlign::Bottom), 0);
  // Aligning the first text must not make the second one outdated, as nothing has been written to
  // the page yet.
  ASSERT_TRUE(dkTLStoryIsCurrent(*stories[1])) << "the page changes only when the text is shown";
  ASSERT_EQ(vnkShowStory(story), 0);
  ASSERT_EQ(dkDocSave(page.doc(), folder_.file("text.pdf")), 0);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder_.file("text.pdf"), {}, doc), 0);
  EXPECT_EQ(dkTLGalleyGetVAlign(storyOn(dkDocGetPage(doc.get(), 0)).galleys[0]), DKTLVAlign::Bottom);
}

TEST_F(FlightCheck, PressesWantInksAndFinePictures) {
  // Two shapes in red, one in ink, a grey text, and a picture of 10 pixels on 72 points in all ways to be one.
  const EditedPage page(
      PdfBuilder::Page("1 0 0 rg 10 10 5 5 re f 0 1 1 0 k 20 10 5 5 re f 1 0 0 rg 30 10 5 5 re f "
                       "q 72 0 0 72 10 20 cm BI /W 10 /H 10 /BPC 1 /CS /G ID 01234567890123456789 EI Q "
                       "q 2 0 0 2 90 20 cm BI /W 10 /H 10 /BPC 1 /CS /G ID 01234567890123456789 EI Q "
                       "0 g BT /F 10 Tf 10 5 Td (Text) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  // The 72 points of the large picture are an inch, so its 10 pixels give a value of 10. The small
  // one has 10 pixels on 2 points, 360 to the inch, and is not reported.
  const std::vector<DKFlightCheckItem> items = check(page.doc());
  ASSERT_EQ(items.size(), 2);
  EXPECT_EQ(items[0].kind, DKFlightCheckItem::ColourSpace);
  EXPECT_EQ(istrtoUTF8(items[0].text), "R=255 G=0 B=0");
  // Both red shapes share one item, as they have the same colour. The shape between them is red as
  // well, but mixed from inks by `k`, and so is missing here.
  EXPECT_EQ(dkFlightCheckItemObjects(page.page(), items[0]), (std::vector<DKVisual*>{page.At(0), page.At(2)}));
  EXPECT_EQ(items[1].kind, DKFlightCheckItem::Resolution);
  EXPECT_EQ(items[1].value, 10);
  EXPECT_EQ(dkFlightCheckItemObjects(page.page(), items[1]), std::vector<DKVisual*>{page.At(3)});
}

TEST_F(FlightCheck, PressesWantInksInPatternsAndGradientsToo) {
  // A pattern with a red square, one that is painted in green, a gradient in red, and one in ink.
  PdfBuilder pdf = PdfBuilder::Page(
      "/Pattern cs /Red scn 0 0 40 40 re f /Bare cs 0 1 0 /One scn 50 0 40 40 re f /Pattern cs /Fade scn 100 0 40 40 "
      "re f /Ink scn 150 0 40 40 re f",
      "/Pattern<</Red 5 0 R/One 6 0 R/Fade 7 0 R/Ink 8 0 R>>/ColorSpace<</Bare[/Pattern/DeviceRGB]>>");
  // The streams and objects are numbered from 5 in the order they are added, and the resources
  // above refer to 5 to 8. Another order would give the shapes each other's patterns.
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<>>",
                "1 0 0 rg 1 1 5 5 re f");
  // PaintType 2 has no colour of its own. It takes the one given with `0 1 0 /One scn`, so the
  // green has to be found on the page and not in the pattern.
  pdf.AddStream("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<>>", "1 1 5 5 re f");
  const auto addGradient = [&pdf](const std::string& space, const std::string& from, const std::string& to) {
    pdf.Add("<</PatternType 2/Shading<</ShadingType 2/ColorSpace/" + space +
            "/Coords[0 0 200 0]/Function<</FunctionType 2/Domain[0 1]/N 1/C0[" + from + "]/C1[" + to + "]>>>>>>");
  };
  addGradient("DeviceRGB", "1 0 0", "0 0 0");
  addGradient("DeviceCMYK", "1 0 0 0", "0 0 0 1");
  const EditedPage page(pdf);
  std::vector<std::pair<std::string, std::vector<DKVisual*>>> found;
  // A gradient has no single colour to name, so it is listed by a fixed word.
  for (const DKFlightCheckItem& item : check(page.doc()))
    found.emplace_back(item.gradient ? "gradient" : istrtoUTF8(item.text), dkFlightCheckItemObjects(page.page(), item));
  // The order counts too: the red from inside the pattern comes last, although its shape is
  // painted first. The gradient in ink is not in the list.
  const decltype(found) expected = {
      {"R=0 G=255 B=0", {page.At(1)}}, {"gradient", {page.At(2)}}, {"R=255 G=0 B=0", {page.At(0)}}};
  EXPECT_EQ(found, expected);
}

TEST_F(FlightCheck, LooksThroughAllFilesOfAPortfolio) {
  // The place in this list is the `member` expected below: 0 is the text file, which yields no
  // item, and the two PDFs are 1 and 2.
  std::vector<std::string> files{folder_.write("notes.txt", "Notes")};
  for (const char* name : {"one.pdf", "two.pdf"})
    files.push_back(folder_.write(name, PdfBuilder::Page("1 0 0 rg 10 10 5 5 re f").File()));
  std::unique_ptr<DKDoc> portfolio;
  ASSERT_EQ(dkDocCreatePortfolio(files, nullptr, portfolio), 0);
  DKDoc* shown = nullptr;
  ASSERT_EQ(dkDocOpenCollectionFile(portfolio.get(), 2, {}, shown), 0);
  // Asking the portfolio or one of its opened files must give the same answer, that for all files.
  for (DKDoc* doc : {portfolio.get(), shown}) {
    const std::vector<DKFlightCheckItem> items = check(doc);
    ASSERT_EQ(items.size(), 2);
    EXPECT_EQ(items[0].member, 1);
    EXPECT_EQ(items[1].member, 2);
  }
  // The check had to look into this file too, but does not leave it open.
  EXPECT_EQ(dkDocGetCollectionFiles(portfolio.get())[1].doc, nullptr);
  EXPECT_EQ(dkDocGetCollectionFiles(portfolio.get())[2].doc.get(), shown) << "what was open stays so";
}
