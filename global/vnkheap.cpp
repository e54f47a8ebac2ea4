#include "global/vnkheap.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>

// Large pages need steps that have room for them. Setting these ends the allocator's own search for the other two
// limits, so they are set, too: low enough that long jobs need no more memory than before.
static bool growInSteps() {
  constexpr int kStep = 8 << 20, kOwnPages = 4 << 20, kGivenBack = 16 << 20;
  return mallopt(M_TOP_PAD, kStep) && mallopt(M_MMAP_THRESHOLD, kOwnPages) && mallopt(M_TRIM_THRESHOLD, kGivenBack);
}

void vnkHeapUseLargePages() {
  static const bool inSteps = growInSteps();
  static std::atomic<std::uintptr_t> known = reinterpret_cast<std::uintptr_t>(sbrk(0));
  const auto end = reinterpret_cast<std::uintptr_t>(sbrk(0));
  const std::uintptr_t begin = known.exchange(end);
  if (inSteps && end > begin) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}
