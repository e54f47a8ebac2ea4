#include "global/vnkchain.h"

#include <cstdlib>

#include "global/vnkheap.h"

namespace {
constexpr std::size_t kLargestBlock = std::size_t{1} << 20;
constexpr std::size_t kHeader = 16;  // keeps the data aligned
}  // namespace

void* VNKChain::allocSlow(std::size_t size) {
  // A large piece gets a block of its own, so that the rest of the current block stays in use.
  const bool own = size > next_ / 2;
  const std::size_t room = own ? size : next_;
  if (room > static_cast<std::size_t>(-1) / 2) throw std::bad_alloc();
  auto* block = static_cast<Block*>(std::malloc(kHeader + room));
  if (!block) throw std::bad_alloc();
  vnkHeapUseLargePages();
  block->next = blocks_;
  blocks_ = block;
  total_ += room;
  char* data = reinterpret_cast<char*>(block) + kHeader;
  if (own) return data;
  at_ = data + size;
  end_ = data + room;
  if (next_ < kLargestBlock) next_ *= 2;
  return data;
}

const char* VNKChain::Strdup(std::string_view text) {
  char* copy = static_cast<char*>(Alloc(text.size() + 1));
  text.copy(copy, text.size());  // an empty one may lead nowhere
  copy[text.size()] = '\0';
  return copy;
}

void VNKChain::Reset() {
  for (Block* block = blocks_; block;) {
    Block* next = block->next;
    std::free(block);
    block = next;
  }
  blocks_ = nullptr;
  at_ = end_ = nullptr;
  next_ = first_;
  total_ = 0;
}
