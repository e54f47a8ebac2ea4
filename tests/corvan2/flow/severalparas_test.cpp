// Several paragraphs get longer at once, as when a document gets another font or language.
#include "corvan2/doc/content/readcontent.h"
#include "dkd/edit/dkselformat.h"
#include "global/vnkprogress.h"
#include "tests/corvan2/flowingpages.h"

// Baselines start at y 700 and are 12 points apart, so those of the second paragraph lie at 666
// and 654, inside a frame that reaches from 649 to 679. Text made 1.3 times as large needs more
// height, so the frame must follow its own paragraph.
TEST(SeveralParas, BoxesStayAroundTheirText) {
  const std::string line =
      "has enough words to reach from one edge of this page to the other one, as all of them do here";
  const EditedPage edited(letterPage("1 0 0 RG 44 649 460 30 re S BT /F 10 Tf 12 TL 50 700 Td (The first text " + line +
                                     ") Tj T* (and ends in its second line.) Tj 0 -22 Td (The text in the box " + line +
                                     ") Tj T* (and ends there, too.) Tj 0 -26 Td (What stands below " + line +
                                     ") Tj T* (and ends the page.) Tj ET"));
  DKTLSelection at = placeBehind(edited.page(), u"The first");
  DKTLSelection all{at.story, 0, dkTLStoryEnd(*at.story)};
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetFormat(all, {.scale = 1.3}); }), 0);

  const DKPageText text = vnkPageGetText(edited.page());
  // Gives the box of the first letter only, at the first place where the words stand.
  const auto boxOf = [&text](istrview words) { return text.boxes[text.text.find(words)]; };
  const DKVisual* frame = edited.root()->first;
  while (frame && frame->kind != DKVisualKind::Path) frame = frame->next;
  ASSERT_TRUE(frame);
  // y grows upwards on a page, so the first paragraph must end above the frame, give or take a
  // point.
  EXPECT_GT(boxOf(u"second line").bottom, frame->bbox.top - 1);
  EXPECT_LT(boxOf(u"The text in").top, frame->bbox.top);
  EXPECT_GT(boxOf(u"there, too").bottom, frame->bbox.bottom);
  EXPECT_LT(boxOf(u"What stands").top, frame->bbox.bottom);
}

TEST(SeveralParas, AnEmptyOneIsWhiteInExports) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 9) + "ET", kFonts));
  Typed(edited, u"105 ends itf.").Type(u"\n\nA new one");
  VNKProgress progress;
  VNKContent content;
  ASSERT_EQ(vnkDocReadContent(edited.doc(), {0}, {}, progress, content), 0);
  ASSERT_EQ(content.items.size(), 4U);
  // The empty paragraph shows up as about 6 points of white after the second item. std::get throws
  // if that item is no paragraph.
  EXPECT_NEAR(std::get<ParaInfo>(content.items[1].what).props.spaceAfter, 6, 0.5);
}
