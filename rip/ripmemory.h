// Memory for the pixels of surfaces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

/// Gives a block back; large ones wait for the next surface.
struct RipGiveBack {
  std::size_t size = 0;
  void operator()(std::uint8_t* block) const;
};
using RipBlock = std::unique_ptr<std::uint8_t, RipGiveBack>;

/// Throws std::bad_alloc. `clear`: all bytes are 0.
RipBlock ripTakeBlock(std::size_t size, bool clear);
