/*
 * Collects output as a list of pieces, each some bytes and then at most one stretch of a source,
 * which WriteTo plays back in order.
 */
#include "global/vnklater.h"

#include "global/vnkerror.h"

bool VNKLaterOutput::TakeLater(std::shared_ptr<VNKSource> source, std::uint64_t offset, std::uint64_t length) {
  constexpr std::uint64_t kLeast = 1 << 12;
  if (length < kLeast) return false;
  skip(length);
  // A source closes its piece, since bytes come first in each: text, copy, text makes two pieces.
  if (pieces_.empty() || pieces_.back().source) pieces_.emplace_back();
  Piece& piece = pieces_.back();
  piece.source = std::move(source);
  piece.offset = offset;
  piece.length = length;
  return true;
}

int VNKLaterOutput::writeOut(const void* bytes, std::size_t size) {
  if (pieces_.empty() || pieces_.back().source) pieces_.emplace_back();
  pieces_.back().bytes.append(static_cast<const char*>(bytes), size);
  return 0;
}

int VNKLaterOutput::WriteTo(VNKOutput& out) {
  flush();
  for (const Piece& piece : pieces_) {
    out.Write(piece.bytes);
    // Anything but 0 from CopyTo ends the writing at this piece.
    if (piece.source && !piece.source->CopyTo(out, piece.offset, piece.length))
      return vnkErrorSet(VNK_READ_FAILED, "The file can't be read any more");
  }
  return error();
}
