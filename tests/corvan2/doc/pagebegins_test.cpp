// Which pages begin because their author wanted it.
#include "corvan2/doc/content/pagebegins.h"

#include <gtest/gtest.h>

#include "corvan2/doc/items/ditem.h"

// Four pages of 800 points with a text each, which ends so far above their edge.
static VNKContent pagesEndingAt(const std::vector<double>& ends) {
  VNKContent content;
  content.styles.push_back({.size = 10});
  for (int i = 0; i < static_cast<int>(ends.size()); ++i) {
    const double end = ends[static_cast<std::size_t>(i)];
    content.pages.push_back({.page = i, .width = 600, .height = 800, .top = 50, .bottom = end});
    ParaInfo para;
    para.runs = {{u"Some text", 0}};
    para.props.leading = 12;
    content.items.push_back({.page = i, .box = {750, 50, end, 550}});
    content.items.back().what = std::move(para);
  }
  return content;
}

TEST(PageBegins, PagesWithMuchWhiteAtTheirFootAreFullWhereAllAreLikeThat) {
  // These end within 4 points of each other, so none of them stops early compared with the rest.
  EXPECT_TRUE(vnkContentFindPageBegins(pagesEndingAt({166, 166, 170, 168}), {}).empty());
  // Page 1 stops at 400 where the others go down to 60, so the text of page 2 begins a page on
  // purpose. Each page has one item, so the indexes agree, and the result points into this very
  // content.
  const VNKContent content = pagesEndingAt({60, 400, 60, 60});
  EXPECT_EQ(vnkContentFindPageBegins(content, {}), std::set<const DItem*>{&content.items[2]});
}

TEST(PageBegins, NotesAtTheFootDontFillAPage) {
  VNKContent content = pagesEndingAt({60, 60, 60});
  // The page itself still ends at 60, so something reaches farther down than its text. Until the
  // note from 80 to 60 accounts for that, the page counts as full.
  content.items[0].box.bottom = 400;
  EXPECT_TRUE(vnkContentFindPageBegins(content, {}).empty());
  content.notes = {{{.page = 0, .box = {80, 50, 60, 550}}}};
  EXPECT_EQ(vnkContentFindPageBegins(content, {}), std::set<const DItem*>{&content.items[1]});
}
