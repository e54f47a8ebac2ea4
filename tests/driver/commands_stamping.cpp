// Commands that put the same on many pages, and take it off again.
#include <cstdio>
#include <cstdlib>
#include <numeric>

#include "dkd/content/dkpageplace.h"
#include "dkd/save/dksave.h"
#include "tests/driver/commands.h"

namespace {

int watermark(DKDoc* doc, const Options&, const Words& words) {
  std::unique_ptr<DKDoc> mark;
  if (const int error = dkDocOpen(words[1], {}, mark)) return error;
  std::vector<int> pages(static_cast<std::size_t>(dkDocGetPageCount(doc)));
  std::iota(pages.begin(), pages.end(), 0);
  DKWatermark watermark{dkDocGetPage(mark.get(), 0)};
  watermark.behind = words.size() < 4 || words[3] != "front";
  if (words.size() > 4) watermark.opacity = std::atof(words[4].c_str());
  if (const int error = dkPagesAddWatermark(doc, pages, watermark, nullptr)) return error;
  return dkDocSave(doc, words[2]);
}

int unmark(DKDoc* doc, const Options&, const Words& words) {
  int count = 0;
  if (const int error = dkDocRemovePlaced(doc, DKPlaced::Watermark, count)) return error;
  std::printf("%d\n", count);
  return dkDocSave(doc, words[1]);
}

const DriverCommand kWatermark("watermark IN MARK.pdf OUT [behind|front] [OPACITY]", 3, 5, watermark);
const DriverCommand kUnmark("unmark IN OUT                              takes all watermarks off", 2, 2, unmark);

}  // namespace
