// What is appended to signed files: whatever it is, comparing it with what was signed must end.
//
//   scripts/build fuzz
//   export ASAN_OPTIONS=detect_leaks=0    # the list of installed fonts is never released
//   build/fuzz/bin/addition-fuzz -dict=tests/fuzz/pdf.dict -max_len=100000 -timeout=60 -rss_limit_mb=3000 CASES [SEEDS]
//
// Good seeds are files with a signature and something behind it: `dkdriver forge` makes some.
#include <string_view>

#include "dkd/document/dkrevision.h"
#include "global/vnkfile.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr std::string_view kEnd = "%%EOF";
  const std::string_view file(reinterpret_cast<const char*>(data), size);
  const std::size_t end = file.find(kEnd);
  std::unique_ptr<DKDoc> doc;
  if (end == file.npos || dkDocOpenSource(VNKSource::FromMemory(std::string(file)), {}, doc) != 0) return 0;
  DKRevisionChanges changes;
  dkDocCompareRevision(doc.get(), end + kEnd.size(), changes);
  return 0;
}
