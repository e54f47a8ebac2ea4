// Entries that go with all that is drawn beside them.
#include "corvan2/doc/replace/closeup.h"

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Three jobs, each with its years and a drawn bullet, a title below them, and a column beside them.
std::string jobs() {
  std::string content;
  for (int i = 0; i < 3; ++i) {
    const std::string y = std::to_string(700 - 60 * i), number = std::to_string(i);
    const std::string below = std::to_string(700 - 60 * i - 16);
    content += "BT /F 10 Tf 1 0 0 1 200 " + y + " Tm (201" + number + ") Tj 1 0 0 1 300 " + y + " Tm (Job" + number +
               " in a shop) Tj 1 0 0 1 315 " + below + " Tm (Task" + number + " of it) Tj ET 304 " +
               std::to_string(700 - 60 * i - 14) + " 3 3 re f ";
  }
  return content +
         "BT /F 14 Tf 1 0 0 1 200 520 Tm (Schools) Tj /F 10 Tf 1 0 0 1 40 650 Tm (Phone) Tj "
         "1 0 0 1 40 560 Tm (Languages) Tj ET ";
}

int closeUp(const EditedPage& edited, istrview from, istrview to) {
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const std::size_t first = text.text.find(from), end = text.text.find(to, first) + to.size();
  return vnkPageCloseUp(edited.page(), text, {first, end - first});
}

}  // namespace

TEST(CloseUp, EntriesGoWithTheirBulletsAndTheirColumnComesUp) {
  for (const auto& [from, to, moved, bullet] :
       {std::tuple{u"2011", u"Task1 of it", u"Job2", 686}, std::tuple{u"2012", u"Task2 of it", u"Schools", 626}}) {
    const EditedPage edited(letterPage(jobs()));
    const DKPageText before = vnkPageGetMarkedText(edited.page());
    ASSERT_EQ(closeUp(edited, from, to), 0);
    const DKPageText now = vnkPageGetMarkedText(edited.page());
    const auto way = [&](istrview words) {
      return std::lround(now.boxes[now.text.find(words)].bottom - before.boxes[before.text.find(words)].bottom);
    };
    EXPECT_EQ(now.text.find(to), istr::npos);
    EXPECT_EQ(way(moved), 60);
    EXPECT_EQ(way(u"Schools"), 60);
    for (const istrview stays : {u"Job0", u"Phone", u"Languages"}) EXPECT_EQ(way(stays), 0) << istrtoUTF8(stays);
    std::set<long> bullets;
    for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) bullets.insert(std::lround(each.box.bottom));
    EXPECT_EQ(bullets, (std::set<long>{686, 626}));
  }
}

TEST(CloseUp, APictureAboveAnEntryIsNotTakenAlong) {
  const EditedPage edited(letterPage(jobs() + "300 652 90 28 re f"));
  const istr before = vnkPageGetMarkedText(edited.page()).text;
  EXPECT_NE(closeUp(edited, u"Job1", u"Job1 in a shop"), 0);
  EXPECT_EQ(vnkPageGetMarkedText(edited.page()).text, before);
}
