#include "rip/ripmemory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <vector>

namespace {

// The system hands out new memory as slowly as a page of text is drawn. So pages get that of others, even if their
// sizes differ a little.
#ifdef __SANITIZE_ADDRESS__
constexpr std::size_t kMostKept = 0;  // a block that is kept would hide what runs over its end
#else
constexpr std::size_t kMostKept = std::size_t{32} << 20;
#endif
constexpr std::size_t kLarge = std::size_t{2} << 20;

struct Kept {
  std::mutex mutex;
  std::vector<RipBlock> blocks;
  std::size_t size = 0;
  Kept() { blocks.reserve(kMostKept / kLarge); }  // to give back must not fail
};

// Never destroyed: surfaces may live as long as the process.
Kept& kept() {
  static Kept* const all = new Kept;
  return *all;
}

}  // namespace

RipBlock ripTakeBlock(std::size_t size, bool clear) {
  const std::size_t used = size;
  if (size >= kLarge && kMostKept > 0) {
    size = (size + kLarge - 1) / kLarge * kLarge;
    Kept& all = kept();
    std::unique_lock lock(all.mutex);
    const auto found = std::ranges::find_if(all.blocks, [&](const RipBlock& block) {
      return block.get_deleter().size >= size && block.get_deleter().size <= 2 * size;
    });
    if (found != all.blocks.end()) {
      RipBlock block = std::move(*found);
      all.blocks.erase(found);
      all.size -= block.get_deleter().size;
      lock.unlock();
      if (clear) std::memset(block.get(), 0, used);
      return block;
    }
  }
  size = std::max(size, std::size_t{1});
  void* memory = clear ? std::calloc(size, 1) : std::malloc(size);
  if (!memory) throw std::bad_alloc();
  return {static_cast<std::uint8_t*>(memory), RipGiveBack{size}};
}

void RipGiveBack::operator()(std::uint8_t* block) const {
  if (size >= kLarge) {
    Kept& all = kept();
    const std::scoped_lock lock(all.mutex);
    if (all.size + size <= kMostKept) {
      all.size += size;
      all.blocks.emplace_back(block, *this);
      return;
    }
  }
  std::free(block);
}
