// Room that was found for text is none where other text stands.
#include "corvan2/flow/columns/flowclash.h"
#include "corvan2/flow/state/flowtext.h"

#include <gtest/gtest.h>

#include <array>

#include "dkd/document/dkpage.h"

namespace {

constexpr double kLine = 10;

// Two lines of a column, the second one below the first by so many lines; they go down by so many. Nothing says where
// the second one goes when text passes it. It may begin beside the first one's last letters, of which so many points
// lay over the next column.
bool haveClash(double below, double firstDown, std::optional<double> secondDown, double left = 0, double over = 0) {
  DKTLStory story;
  story.flow = std::make_shared<VNKColumnFlow>();
  VNKFlowColumn& column = story.flow->sheets.emplace_back().columns.emplace_back();
  VNKFlowRoom room;
  const auto add = [&](double base, std::optional<double> down, double begin) {
    VNKFlowItem& item = column.items.emplace_back();
    item.text = true;
    item.box = vnkFlowGetLineBox(base, begin, begin + 100, kLine);
    if (!down) return;
    VNKFlowRow& row = room.rows[{0, 0}].emplace_back();
    row.item = &item;
    row.text = true;
    row.box = item.box;
    row.Move(0, -*down * kLine);
  };
  add(100, firstDown, 0);
  column.items.back().over = over;
  add(100 - below * kLine, secondDown, left);
  return vnkFlowFindClashes(story, room).count > 0;
}

}  // namespace

TEST(FlowClash, TextComesToStandOnTextThatGoesAnotherWay) {
  EXPECT_TRUE(haveClash(2, 2, 0));
  EXPECT_TRUE(haveClash(2, 2, std::nullopt));
  EXPECT_FALSE(haveClash(2, 1, 0));
  EXPECT_FALSE(haveClash(2, 2, 2));
  EXPECT_FALSE(haveClash(0.4, 3, 3)) << "the parts of a formula stand to each other as they did";
  EXPECT_TRUE(haveClash(2, 2, 0, 80));
  EXPECT_FALSE(haveClash(2, 2, 0, 94)) << "the white of a Chinese comma";
  EXPECT_FALSE(haveClash(2, 2, 0, 80, 20)) << "a formula that is too wide lies on the next column wherever it stands";
}

TEST(FlowClash, LinesThatAnEditPushedComeToStandOnTextThatStays) {
  const auto haveClash = [](double pushed) {
    DKPage page;
    DKTLStory story;
    story.flow = std::make_shared<VNKColumnFlow>();
    story.galleys.resize(1);
    story.galleys[0].page = &page;
    VNKFlowMark& first = story.flow->first.emplace_back();
    first.length = 5;
    first.y = 100;
    first.size = kLine;
    DKTLLine& line = story.lines.emplace_back();
    line.end = 5;
    line.y = 100 - pushed * kLine;
    line.size = kLine;
    VNKFlowSheet& sheet = story.flow->sheets.emplace_back();
    sheet.page = &page;
    VNKFlowItem& item = sheet.columns.emplace_back().items.emplace_back();
    item.text = true;
    item.page = item.from = &page;
    item.box = vnkFlowGetLineBox(100 - 1.2 * kLine, 0, 50, kLine);
    VNKFlowRoom room;
    VNKFlowRow& row = room.rows[{0, 0}].emplace_back();
    row.text = true;
    row.box = vnkFlowGetLineBox(line.y, 0, 50, kLine);
    return vnkFlowFindClashes(story, room).count > 0;
  };
  EXPECT_FALSE(haveClash(0));
  EXPECT_TRUE(haveClash(1.2));
}

// What comes back to the pages before it has a sound place there.
TEST(FlowClash, TellsTheFirstPageThatHasOne) {
  std::array<DKPage, 3> pages;
  DKTLStory story;
  story.flow = std::make_shared<VNKColumnFlow>();
  VNKFlowRoom room;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    VNKFlowSheet& sheet = story.flow->sheets.emplace_back();
    sheet.page = &pages[i];
    VNKFlowColumn& column = sheet.columns.emplace_back();
    for (const double up : {0.0, i > 0 ? 2 * kLine : 0.0}) {
      VNKFlowItem& item = column.items.emplace_back();
      item.text = true;
      item.box = vnkFlowGetLineBox(100 - up, 0, 100, kLine);
      VNKFlowRow& row = room.rows[{i, 0}].emplace_back();
      row.item = &item;
      row.text = true;
      row.box = item.box;
      row.Move(0, up);
    }
  }
  const VNKFlowClashes clashes = vnkFlowFindClashes(story, room);
  EXPECT_EQ(clashes.first, 1U);
  EXPECT_EQ(clashes.count, 2U);
}
