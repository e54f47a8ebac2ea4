// JBIG2 data: the first byte says how much of them are the dictionaries that images share.
#include "dkd/file/dkfilters.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
  const std::size_t shared = bytes.size() * data[0] / 512;
  std::string rows;
  int width = 0, height = 0;
  dkJBIG2Decode(bytes.substr(shared), bytes.substr(0, shared), rows, width, height);
  return 0;
}
