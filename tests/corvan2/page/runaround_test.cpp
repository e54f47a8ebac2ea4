// Text that was set around a picture is one paragraph, and what is typed into it runs around that picture too.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/flow/tree/carriedpictures.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/save/dksave.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

// Lines of 100 points; a picture stands at the right of the second to the fifth.
constexpr char kText[] =
    "BT /F 5 Tf 6 TL 10 90 Td (It was late in the evening when the last of) Tj T* (the guests had left, and the) Tj "
    "T* (old man sat down beside) Tj T* (the window to read what) Tj T* (had come for him in the) Tj "
    "T* (morning. He had carried it in his pocket for) Tj T* (the whole of the day.) Tj ET ";

// The values are copied out, so a reading stays as it was when the story is edited later.
struct Seen {
  std::vector<double> ends;  ///< of lines, from the frame's left edge
  std::size_t paras;
};
// Reads the first story of the page, so the page must have one. EXPECT stands here because gtest's
// ASSERT returns without a value, which a function with a result cannot do.
Seen lookAt(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  Seen seen{{}, stories[0]->paras.size()};
  for (const DKTLLine& line : stories[0]->lines) seen.ends.push_back(line.x + line.width);
  return seen;
}

}  // namespace

// Baselines run from 90 down to 54 in steps of 6, and the picture covers y from 63 to 85: the
// lines at 84, 78, 72 and 66 are beside it, which are the indices 1 to 4 below.
TEST(Runaround, TypedTextLeavesThePictureItsPlace) {
  const EditedPage edited(PdfBuilder::Page(std::string(kText) + "78 63 32 22 re f",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const Seen before = lookAt(edited.page());
  ASSERT_EQ(before.paras, 1);
  ASSERT_EQ(before.ends.size(), 7);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLSelection at{stories[0], 6, 6};
  ASSERT_EQ(dkTLInsertText(at, u" already, I must say, very"), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  const Seen after = lookAt(edited.page());
  ASSERT_GT(after.ends.size(), 7);
  for (std::size_t i = 0; i < after.ends.size(); ++i) {
    const bool beside = i >= 1 && i <= 4;
    EXPECT_LT(after.ends[i], beside ? 78 : 112) << i;
  }
  EXPECT_GT(after.ends[5], 85) << "below the picture lines are long again";

  // The insertion left the selection behind the new words, so moving its first end back to 6
  // selects just these. Once they are gone, each line must end exactly where it did.
  at.first = 6;
  ASSERT_EQ(dkTLSelectionDelete(at), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  EXPECT_EQ(lookAt(edited.page()).ends, before.ends);
}

// It may stand at the height of a line, or between two.
TEST(Runaround, ACaptionDoesNotPartTheTextBesideIt) {
  // The lines near the caption have baselines at 72 and 66, so 69 is halfway and 68 nearer to the
  // lower one. In both cases the seven lines stay one paragraph and the caption is a text of its
  // own.
  for (const char* place : {"80 68 Td", "80 69 Td"}) {
    const EditedPage edited(
        PdfBuilder::Page(std::string(kText) + "BT /F 3 Tf " + place + " (The old chair) Tj ET 78 72.5 32 12 re f",
                         "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    ASSERT_EQ(stories.size(), 2) << place;
    EXPECT_EQ(stories[0]->lines.size(), 7);
    EXPECT_EQ(stories[0]->paras.size(), 1);
    EXPECT_EQ(stories[1]->lines.size(), 1);
  }
}

// Letters stand over the empty corner of the image, but none of the lines beside it comes to its middle.
TEST(Runaround, LinesThatFollowAnImageKeepFollowingIt) {
  const EditedPage edited(
      PdfBuilder::Page(std::string(kText) + "q 46 0 0 24 64 62 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const Seen before = lookAt(edited.page());
  ASSERT_EQ(before.ends.size(), 7);
  // Ends count from the text's left edge at 10 and the image begins at 64, so its edge is 54 in
  // this measure. One line must reach over it, or there would be no overlap to test.
  EXPECT_GT(*std::max_element(before.ends.begin() + 1, before.ends.begin() + 5), 64 - 10) << "over its corner";
  DKTLSelection at{stories[0], 6, 6};
  ASSERT_EQ(dkTLInsertText(at, u" already, I must say, very"), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  const Seen after = lookAt(edited.page());
  for (std::size_t i = 1; i <= 4; ++i) EXPECT_LT(after.ends[i], before.ends[i] + 0.1) << i;
  EXPECT_GT(after.ends[5], 85);
}

// In imprints, signs stand before lines by themselves: these may move, and no other text runs around the sign.
TEST(Runaround, ASignBeforeASingleLineGoesWithIt) {
  const std::string sign = "q 9 0 0 9 10 56 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q ";
  // Td counts from the start of the line before. The lines given here thus begin at 21, 59, beside
  // the sign that spans 10 to 19 and 56 to 65, and then at 10, 45, below it.
  const auto runsAround = [&sign](const char* lines) {
    const EditedPage edited(PdfBuilder::Page(
        sign +
            "BT /F 5 Tf 6 TL 10 84 Td (No part of this book may be copied by anybody) Tj T* (without the permission "
            "of those who made it.) Tj " +
            lines + " ET",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    return std::ranges::any_of(stories, [](const DKTLStory* story) {
      return std::ranges::any_of(story->galleys, [](const DKTLGalley& galley) { return !galley.around.empty(); });
    });
  };
  EXPECT_FALSE(runsAround("11 -19 Td (Printed on old paper) Tj -11 -14 Td (Second edition) Tj"));
}

// Each line ends before a circle at its right, as far away as the outline is there.
TEST(Runaround, LinesFollowTheOutlineOfAShape) {
  constexpr double kRadius = 22, kMiddle = 60, kRight = 106, kLetter = 3, kDistance = 3;
  const std::string words = "the old man sat down at a table to eat and sang";
  std::string content = "BT /F 5 Tf";
  // Gives the x before which a line has to end. Beside the circle that is its left side at this
  // height, less the distance: at 60 it is 96 - 22 - 3 = 71. Above and below the circle it is 106.
  const auto edgeAt = [&](double height) {
    const double away = std::max(std::abs(height - kMiddle) - 1.75, 0.0);
    return away < kRadius ? 96 - std::sqrt(kRadius * kRadius - away * away) - kDistance : kRight;
  };
  for (int base = 92; base > 20; base -= 6) {
    // Courier letters are 0.6 of their size wide, 3 at size 5. At base 62 the edge is about 71.07,
    // which leaves room for 20 letters from x = 10. The last one is an n, so no line ends in a
    // blank.
    const auto count = static_cast<std::size_t>((edgeAt(base + 1.5) - 10) / kLetter);
    content += " 1 0 0 1 10 " + std::to_string(base) + " Tm (" + words.substr(0, count - 1) + "n) Tj";
  }
  content += " ET 96 38 m 108 38 118 48 118 60 c 118 72 108 82 96 82 c 84 82 74 72 74 60 c 74 48 84 38 96 38 c f";
  const EditedPage edited(PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  DKTLStory& story = onlyStory(edited);
  // A box around the circle would be a single Rect; more than ten show that the outline is
  // followed in steps.
  ASSERT_GT(story.galleys[0].around.size(), 10);
  DKTLSelection at{&story, 8, 8};
  ASSERT_EQ(dkTLInsertText(at, u"and thin and quiet "), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  // Typed lines may come closer than those that were set, but by less than kDistance, and so stop
  // short of the circle itself.
  for (const DKTLLine& line : story.lines) EXPECT_LT(line.x + line.width, edgeAt(line.y + 1.5) + kDistance);
}

TEST(Runaround, PicturesMayWantNoRoomOrMore) {
  // The entries belong to the marked content around the picture: /Runaround 0 leaves no Rect at
  // all, while /Offset 9 moves the left side from 78 to 69.
  for (const auto& [said, places] : {std::pair{"/Runaround 0", 0}, {"/Offset 9", 1}}) {
    const EditedPage edited(PdfBuilder::Page(std::string(kText) + "/Span <<" + said + ">> BDC 78 63 32 22 re f EMC",
                                             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    const std::vector<Rect>& around = stories[0]->galleys[0].around;
    ASSERT_EQ(around.size(), places) << said;
    if (places) {
      EXPECT_NEAR(around[0].left, 69, 0.01);
    }
  }
}

// An ornament behind all of the page is drawn in pieces, of which some stand beside the text.
TEST(Runaround, PiecesOfABackdropPushNobody) {
  // The resources name object 5 before it exists. The form gets that number as the first object
  // added, so nothing may be added ahead of it.
  PdfBuilder pdf = PdfBuilder::Page("/O Do " + std::string(kText),
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</O 5 0 R>>");
  // Together the three rectangles reach over the whole page of 200 by 100, though the first by
  // itself stands just where a picture beside the text would.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]",
                "0.9 g 78 63 32 22 re f 0 0 200 20 re f 190 20 10 80 re f");
  const EditedPage edited(pdf);
  const DKTLStory& story = onlyStory(edited);
  EXPECT_TRUE(story.galleys[0].around.empty());
}

TEST(Runaround, TextIsNeverPushedFromWhatItIsPrintedOn) {
  // The grounds lie behind all of the text, behind its right part, and as a speck of 3 by 4 where
  // a line begins. Each is drawn before the text.
  for (const char* ground : {"5 40 108 60 re f", "60 40 50 60 re f", "9 85 3 4 re f"}) {
    const EditedPage edited(PdfBuilder::Page("0.9 g " + std::string(ground) + " 0 g " + kText,
                                             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    for (const DKTLStory* story : stories)
      for (const DKTLGalley& galley : story->galleys) EXPECT_TRUE(galley.around.empty()) << ground;
  }
}

namespace {

constexpr char kHelvetica[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// The text that begins with this letter.
DKTLStory& storyOf(DKPage* page, char16_t letter) {
  // The vector ends with this function but holds mere pointers, so the reference outlives it.
  // Callers must name a letter that begins a text; if two begin with it, the first is taken.
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  const auto found = std::find_if(stories.begin(), stories.end(),
                                  [letter](const DKTLStory* story) { return story->chars[0].unit == letter; });
  EXPECT_NE(found, stories.end());
  return **found;
}
void type(DKTLStory& story, std::uint32_t at, istrview text) {
  DKTLSelection place{&story, at, at};
  ASSERT_EQ(dkTLInsertText(place, text), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
}
void putBox(const EditedPage& edited, const Rect& box, istrview text) {
  // The box is made with the first letter, which also sets the selection, and the rest is typed
  // from there. The text thus needs one letter at least.
  DKTLSelection at;
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), box, dkDocGetDefaultFont(edited.doc()), 5, text.substr(0, 1), at), 0);
  ASSERT_EQ(dkTLInsertText(at, text.substr(1)), 0);
  ASSERT_EQ(vnkShowStory(*at.story), 0);
}
void expectRoomFor(const DKTLStory& story, const Rect& box) {
  // A line is beside the box if the height 1.5 above its baseline is: with a box from 80 to 68,
  // those at 78 and 72 are (79.5 and 73.5), while 84 and 66 are not.
  for (const DKTLLine& line : story.lines) {
    const double middle = line.y + 1.5;
    const bool beside = middle < box.top && middle > box.bottom;
    EXPECT_LT(line.x + line.width, beside ? box.left : 120) << line.y;
  }
  // The first line must pass the box's left edge, or a story with short lines throughout would do
  // as well.
  EXPECT_GT(story.lines.front().x + story.lines.front().width, box.left);
}

}  // namespace

TEST(Runaround, TextLeavesTheirPlaceToBoxesThatArePutOverIt) {
  const EditedPage edited(PdfBuilder::Page(kText, kHelvetica));
  putBox(edited, {80, 80, 66, 110}, u"Mind the step");
  const Rect box{80, 80, 68, 110};
  type(storyOf(edited.page(), u'I'), 6, u" already");
  expectRoomFor(storyOf(edited.page(), u'I'), box);

  const TempFolder folder;
  // The file is opened as a new document, so nothing kept in memory can help: typing there must
  // find the place of the box from what was saved.
  ASSERT_EQ(dkDocSave(edited.doc(), folder.file("text.pdf")), 0);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.file("text.pdf"), {}, doc), 0);
  DKTLStory& again = storyOf(dkDocGetPage(doc.get(), 0), u'I');
  type(again, 6, u" again");
  expectRoomFor(again, box);
}

TEST(Runaround, TextThatIsMovedOverAnotherPushesIt) {
  const EditedPage edited(
      PdfBuilder::Page(std::string(kText) + "BT /F 5 Tf 10 20 Td (Mind the step) Tj ET", kHelvetica));
  auto* moved = static_cast<DKText*>(storyOf(edited.page(), u'M').lines[0].texts[0]);
  // Matrix and bbox must move by the same 70 and 50, or they would contradict each other about
  // where the text is. It goes from 10, 20 to 80, 70, next to the line at 72.
  moved->matrix.e += 70;
  moved->matrix.f += 50;
  moved->bbox = {moved->bbox.top + 50, moved->bbox.left + 70, moved->bbox.bottom + 50, moved->bbox.right + 70};
  dkPageSetChanged(edited.page());
  type(storyOf(edited.page(), u'I'), 6, u" already");
  expectRoomFor(storyOf(edited.page(), u'I'), {74, 80, 69, 110});
  for (const DKTLGalley& galley : storyOf(edited.page(), u'M').galleys) EXPECT_TRUE(galley.around.empty());
}

TEST(Runaround, WordsOnARowOfUnderscoresPushNobody) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (I, the undersigned,) Tj T* (______________ of Hill) Tj T* (give all "
                       "that I have) Tj ET",
                       kHelvetica));
  // The box reaches over the first two lines from 12 to 45, as a name that fills in the blank
  // would, and neither line may make way.
  putBox(edited, {91, 12, 80, 45}, u"Joan");
  DKTLStory& story = storyOf(edited.page(), u'I');
  for (const DKTLGalley& galley : story.galleys) EXPECT_TRUE(galley.around.empty());
}

// Short lines beside a drawing end far from it, and its measures stand below it.
TEST(Runaround, ADrawingFarFromItsTextKeepsItsPlaceToo) {
  // By 77 12 Td the measure lands at 87, 72, right below the square, which spans 84 to 104 and 74
  // to 94. The lines at 90, 84 and 78 must end before 84; those below may run on.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (A square has sides of seven) Tj T* (metres. Draw another one) Tj T* (within it, and "
      "so on, as) Tj T* (you see.) Tj T* (How long are all of) Tj T* (their sides together, if you never come to an "
      "end?) "
      "Tj 77 12 Td (3 : 4) Tj ET 84 74 20 20 re S",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  typeBehind(edited.page(), u"A square", u" of paper or of cloth or of wood");
  for (const DKTLLine& line : storyOf(edited.page(), u'A').lines)
    EXPECT_LT(line.x + line.width, line.y > 75 ? 84 : 200) << line.y;
}

// Browsers draw what text runs around before all of its text; a photo with a column beside it comes in its turn.
TEST(Runaround, TextGoesOnBelowAPhotoThatWasDrawnBeforeItsTitle) {
  const std::string photo = "q 40 0 0 40 20 130 cm BI /W 1 /H 1 /BPC 8 /CS /G ID @ EI Q ";
  const std::string title = "BT /F 14 Tf 20 206 Td (The oldest member) Tj ET ";
  for (const bool floats : {true, false}) {
    const EditedPage edited(letterPage((floats ? photo + title : title + photo) +
                                       "BT /F 10 Tf 12 TL 70 162 Td (She was there when the club) Tj T* "
                                       "(was founded in a barn and still) Tj T* (comes each Friday.) Tj ET "));
    dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
    Typed(edited, u"each Friday.")
        .Type(u" Nobody else knows all of the songs that were sung there, or who wrote them.");
    EXPECT_EQ(placeOf(edited.page(), u"She").substr(0, 3), "70 ");
    bool below = false;
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    // The photo spans 20 to 60 and 130 to 170, so a line below 125 that begins at 20 has gone on
    // under it. That is expected just where the photo was drawn before the title.
    for (const DKTLStory* story : stories)
      for (const DKTLLine& line : story->lines) below |= line.y < 125 && std::fabs(line.x - 20) < 1;
    EXPECT_EQ(below, floats);
  }
}

// Where new words have no room at home, their text may get other things to run around.
TEST(Runaround, PicturesThatAnEditHasAddedStay) {
  const EditedPage edited(
      letterPage("BT /F 10 Tf 12 TL 50 700 Td (The club has a new roof.) Tj T* (Come and see.) Tj "
                 "0 -30 Td (All members are asked to bring their own tools.) Tj ET "));
  DKTLSelection caret = placeBehind(edited.page(), u"roof.");
  DKTLStory& story = *caret.story;
  const std::vector<VNKFlowMark> before = vnkFlowGetMarks(story);
  // Marks and pictures are taken before the edit, and the Rect is added after that. Carry must
  // leave it at 600, though the text above has grown by a paragraph.
  VNKCarriedPictures pictures(story, before);
  const Rect added{600, 300, 560, 400};
  story.galleys.front().around.push_back(added);
  ASSERT_EQ(dkTLInsertText(caret, u"\nIt is red."), 0);
  pictures.Carry();
  EXPECT_NEAR(story.galleys.front().around.front().top, added.top, 0.1);
}

// Browsers draw it behind all texts of the first one.
TEST(Runaround, TextBelowTheFootOfTheNextColumnKeepsToItsOwn) {
  const EditedPage edited(letterPage(
      "BT /F 10 Tf 12 TL 50 700 Td (The club has a new roof, and the old one went to the sea.) Tj T* "
      "(Come and see.) Tj 0 -80 Td (All members are asked to bring their own tools and something to eat.) Tj ET "
      "BT /F 10 Tf 12 TL 420 700 Td (News) Tj T* (Songs) Tj T* (Boats) Tj T* (Contact) Tj ET "));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"something to eat.").Type(u" Those who have none of these may help the others.");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The next column ends at 664 and this text stands at 608, with nothing beside it. Its lines
  // must still end before 420, where that column begins.
  for (const DKTLStory* story : stories)
    for (const DKTLLine& line : story->lines) EXPECT_TRUE(line.x > 400 || line.x + line.width < 420) << line.y;
}
