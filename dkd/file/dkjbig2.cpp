// JBIG2 data are decoded by the jbig2dec program, which reads the globals and the image as two files.
#include <algorithm>

#include "dkd/file/dkfilters.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogram.h"
#include "global/vnkutils.h"

namespace {

constexpr int kSeconds = 30;
constexpr std::size_t kLargestImage = std::size_t{1} << 30;  // bytes

class TemporaryFile {
 public:
  ~TemporaryFile() {
    if (!path.empty()) vnkUnlink(path);
  }
  int Make(std::string_view content) {
    if (const int error = vnkTmpName(path)) return error;
    return vnkWriteFile(path, content);
  }
  std::string path;
};

// The next number of a PBM header.
int headerNumber(std::string_view pbm, std::size_t& at) {
  while (at < pbm.size() && !vnkIsDigit(pbm[at])) {
    if (pbm[at] == '#') at = std::min(pbm.find('\n', at), pbm.size() - 1);
    ++at;
  }
  int number = 0;
  while (at < pbm.size() && vnkIsDigit(pbm[at]) && number < (1 << 24)) number = number * 10 + (pbm[at++] - '0');
  return number;
}

}  // namespace

int dkJBIG2Decode(std::string_view in, std::string_view globals, std::string& out, int& width, int& height,
                  bool* whole) {
  TemporaryFile shared, image, result;
  if (const int error = image.Make(in)) return error;
  if (const int error = result.Make({})) return error;
  std::vector<std::string> command = {"jbig2dec", "-e", "-t", "pbm", "-o", result.path};
  if (!globals.empty()) {
    if (const int error = shared.Make(globals)) return error;
    command.push_back(shared.path);
  }
  command.push_back(image.path);
  std::string complaints;
  if (vnkRunCommand(command, kSeconds, &complaints) < 0) return vnkErrorOr(VNK_SYSTEM);
  if (whole)  // the status is 0 all the same
    *whole = complaints.find("ERROR") == std::string::npos && complaints.find("fail") == std::string::npos;
  std::string pbm;
  if (const int error = vnkReadFile(result.path, pbm)) return error;
  if (!pbm.starts_with("P4")) return vnkErrorSet(VNK_INVALID_IMAGE, "JBIG2 data are damaged");
  std::size_t at = 2;
  width = headerNumber(pbm, at);
  height = headerNumber(pbm, at);
  ++at;
  const std::size_t size = (static_cast<std::size_t>(width) + 7) / 8 * static_cast<std::size_t>(height);
  if (width <= 0 || height <= 0 || at >= pbm.size() || size > kLargestImage)
    return vnkErrorSet(VNK_INVALID_IMAGE, "JBIG2 data are damaged");
  out = pbm.substr(at);
  out.resize(size);
  for (char& c : out) c = static_cast<char>(~c);  // the program's 1 is black
  return 0;
}
