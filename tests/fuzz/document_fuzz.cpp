// Hostile files: whatever the bytes are, opening them, reading every object and saving must end, and a saved file must
// open again without repair and with the same pages.
//
//   scripts/build fuzz
//   build/fuzz/bin/document-fuzz -dict=tests/fuzz/pdf.dict -max_len=100000 -timeout=20 -rss_limit_mb=3000 CASES [SEEDS]
#include <cstdio>
#include <cstdlib>

#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/document/dktag.h"
#include "dkd/file/dkstream.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

void expect(bool sound, const char* what) {
  if (sound) return;
  std::fprintf(stderr, "%s: %s\n", what, vnkErrorMessage().c_str());
  std::abort();
}

void readEverything(DKDoc* doc) {
  std::size_t decoded = 0;
  for (std::uint32_t number = 0; number < doc->xref.entries.size(); ++number) {
    const DKObj value = dkDocGetObj(doc, dkRefMake(number, doc->xref.entries[number].generation));
    DKStreamData data;
    if (value.asStream() && decoded < (1 << 24)) dkStreamDecode(value.stream, data);
    decoded += data.bytes.size();
  }
  dkDocGetTagNames(doc);
  dkDocGetPageLabel(doc, 1);
  dkDocGetOpenAction(doc);
  dkDocIsLinearized(doc);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string bytes(reinterpret_cast<const char*>(data), size);
  std::unique_ptr<DKDoc> doc, saved;
  if (dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), {}, doc) != 0) return 0;
  readEverything(doc.get());
  const int pages = dkDocGetPageCount(doc.get());
  const std::unique_ptr<DKDoc> other = dkDocCreate(10, 10);
  expect(dkDocInsertPages(other.get(), 1, doc.get(), 0, std::min(pages, 50) - 1) == 0, "pages are not inserted");
  for (DKDoc* each : {doc.get(), other.get()}) {
    VNKMemoryOutput out;
    const int error = dkDocWrite(each, out, nullptr, {});
    if (error == VNK_LIMIT) continue;  // it unfolds into too much
    expect(error == 0, "no save");
    expect(dkDocOpenSource(VNKSource::FromMemory(out.Take()), {}, saved) == 0, "the saved file does not open");
    expect(!saved->xref.repaired, "the saved file is damaged");
    expect(dkDocGetPageCount(saved.get()) == dkDocGetPageCount(each), "pages were lost");
  }
  return 0;
}
