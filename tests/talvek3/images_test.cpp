// The pictures that are handed out alone.
#include <gtest/gtest.h>

#include "talvek3/writers/exportimages.h"
#include "tests/visual/editedpage.h"

// People who read see one picture in a frame; those who want its images get them as they are in the document.
TEST(ExportedImages, ComeOutOfTheirFrames) {
  const std::string pixel = " cm BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 80> EI Q ";
  const std::string first = "q 50 0 0 50 10 10" + pixel, frame = "0 0 1 RG 10 10 102 50 re S ";
  const struct {
    const char* what;
    std::string content;
    Rect box;  // of the drawing: top, left, bottom, right
    istr words;
    std::vector<int> objects;
  } cases[] = {
      {"two that stand apart", first + "q 50 0 0 50 62 10" + pixel + frame, {60, 10, 10, 112}, u"", {0, 1}},
      {"two pieces of one", first + "q 50 0 0 50 60 10" + pixel + frame, {60, 10, 10, 110}, u"", {-1}},
      {"one with words on it", first + frame, {60, 10, 10, 60}, u"A mill", {-1}},
      {"a small one in a drawing", first + frame, {60, 10, 10, 112}, u"", {-1}},
  };
  for (const auto& each : cases) {
    const EditedPage page(PdfBuilder::Page(each.content));
    DItem drawing;
    drawing.page = 0;
    drawing.box = each.box;
    drawing.what = PictureInfo{.words = each.words, .captions = {}};
    VNKContent content;
    content.pages.push_back({0, 200, 200});
    content.items.push_back(std::move(drawing));
    std::vector<int> objects;
    for (const DItem& item : exportFindImages(page.doc(), content))
      objects.push_back(std::get<PictureInfo>(item.what).object);
    EXPECT_EQ(objects, each.objects) << each.what;
  }
}
