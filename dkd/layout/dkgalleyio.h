// What a text object tells about the paragraph and the frame that it belongs to, so that they are found again after
// saving, Undo and copying. The interpreter fills it, the content writer writes it; nobody else reads keys.
#pragma once

#include <cstdint>

struct DKDict;

/// Hangs on a DKText (`layout`), in the pool of its page. Texts whose records differ are never joined.
struct DKTextLayout {
  std::int64_t galley = 0;        ///< number of the frame
  const DKDict* para = nullptr;   ///< properties of the paragraph that begins with this text; else nullptr
  std::uint8_t lineEnd = 0;       ///< a DKTLLineEnd plus one; 0: the line goes on with the next text
  std::uint16_t emptyBehind = 0;  ///< empty paragraphs behind it
};
