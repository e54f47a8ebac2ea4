/*
 * Turns libjpeg's fatal errors into a jump back to the caller, with the message kept, and steps
 * through a stream's segments by their length fields.
 */
#include "global/vnkjpeg.h"

[[noreturn]] static void leave(j_common_ptr info) {
  // The cast holds because the manager is the first member of VNKJPEGErrors.
  auto* errors = reinterpret_cast<VNKJPEGErrors*>(info->err);
  info->err->format_message(info, errors->message);
  std::longjmp(errors->escape, 1);
}

VNKJPEGErrors::VNKJPEGErrors() {
  jpeg_std_error(&manager);
  manager.error_exit = leave;
  manager.output_message = [](j_common_ptr) {};
}

bool vnkJPEGNextSegment(std::string_view stream, std::size_t& at, VNKJPEGSegment& segment) {
  const auto byteAt = [stream](std::size_t place) { return static_cast<unsigned char>(stream[place]); };
  constexpr unsigned kScan = 0xDA;
  if (at == 0) {
    if (!stream.starts_with("\xFF\xD8")) return false;
    at = 2;
  } else if (segment.mark == kScan) {
    return false;
  }
  while (at + 4 <= stream.size() && byteAt(at) == 0xFF && byteAt(at + 1) == 0xFF) ++at;  // filling
  if (at + 4 > stream.size() || byteAt(at) != 0xFF) return false;
  // The length counts its own two bytes but not the mark: 00 43 gives 2 + 67 = 69.
  const std::size_t size = std::size_t{2} + (byteAt(at + 2) << 8 | byteAt(at + 3));
  if (size < 4 || size > stream.size() - at) return false;
  segment = {byteAt(at + 1), stream.substr(at, size)};
  at += size;
  return true;
}
