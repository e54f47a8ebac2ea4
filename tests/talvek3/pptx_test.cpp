// PowerPoint files from values made by hand.
#include "talvek3/writers/pptx.h"

#include <gtest/gtest.h>

#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkzip.h"
#include "tests/support/tempfolder.h"

// Sizes in the slides are in EMU, 12700 to a point: the page of 400 by 300 points becomes 5080000
// by 3810000, and the left edge at 50 becomes 635000.
TEST(Pptx, FramesAreTextBoxesInTheirPlace) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  content.pages = {{.page = 4, .width = 400, .height = 300}};
  // Two lines of frame 0, 12 points apart as their leading says, and one line of frame 1 in the
  // same place as the first. Lines of one frame share a box, but equal places do not merge frames,
  // so two boxes are expected.
  for (const auto& [frame, top] : {std::pair(0, 110.0), {0, 98.0}, {1, 110.0}}) {
    ParaInfo para;
    para.runs = {{u"text"}};
    para.props.leading = 12;
    content.items.push_back({.page = 4, .box = {top, 50, top - 12, 150}, .frame = frame, .what = para});
  }
  const TempFolder folder;
  VNKProgress progress;
  ASSERT_EQ(exportWritePptx(nullptr, content, {}, folder.file("out.pptx"), progress), 0);
  std::shared_ptr<VNKSource> source;
  VNKZipReader reader;
  std::string slide, presentation;
  ASSERT_EQ(VNKSource::Open(folder.file("out.pptx"), source), 0);
  ASSERT_EQ(reader.Open(source), 0);
  ASSERT_TRUE(reader.Find("ppt/slides/slide1.xml"));
  EXPECT_EQ(reader.Read(*reader.Find("ppt/slides/slide1.xml"), slide), 0);
  EXPECT_EQ(reader.Read(*reader.Find("ppt/presentation.xml"), presentation), 0);
  EXPECT_NE(presentation.find("<p:sldSz cx=\"5080000\" cy=\"3810000\"/>"), std::string::npos);
  EXPECT_NE(slide.find("<a:off x=\"635000\""), std::string::npos);
  std::size_t boxes = 0;
  // Going on at `at + 1` moves the search past the box just found; otherwise the loop would not
  // end.
  for (std::size_t at = slide.find("<p:sp>"); at != std::string::npos; at = slide.find("<p:sp>", at + 1)) ++boxes;
  EXPECT_EQ(boxes, 2U);
}
