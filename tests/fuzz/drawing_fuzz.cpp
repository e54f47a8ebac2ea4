// Hostile content: whatever stands in the streams of a page, interpreting, drawing and writing it back must end. The
// drawing is small; the sizes, steps and matrices in the file need not be.
//
//   scripts/build fuzz
//   export ASAN_OPTIONS=detect_leaks=0    # the list of installed fonts is never released
//   build/fuzz/bin/drawing-fuzz -dict=tests/fuzz/content.dict -max_len=60000 -timeout=20 -rss_limit_mb=3000 CASES
//   [SEEDS]
//
// Good seeds are files whose streams are not compressed (qpdf --qdf --object-streams=disable).
#include <algorithm>

#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkannot.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkfile.h"
#include "rip/rip.h"

namespace {

constexpr int kMostPages = 3;
constexpr double kPixels = 150;  // of the longer side

void draw(DKPage* page) {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = kPixels / std::max({dkPageGetShownWidth(page), dkPageGetShownHeight(page), 1e-3});
  std::unique_ptr<RipSurface> surface;
  ripRender(params, surface);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string bytes(reinterpret_cast<const char*>(data), size);
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), {}, doc) != 0) return 0;
  for (int i = 0; i < std::min(dkDocGetPageCount(doc.get()), kMostPages); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    if (!page) continue;
    draw(page);
    if (dkPageGetContent(page)->complete) dkPageSetChanged(page);
  }
  VNKMemoryOutput out;
  dkDocWrite(doc.get(), out, nullptr, {});
  return 0;
}
