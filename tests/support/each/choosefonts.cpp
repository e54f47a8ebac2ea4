// Every test program sees the same fonts, whatever else is installed: those of fonts.conf, which lies beside it.
#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <string>

namespace {

// Before anybody asks for fonts. The variable may be there for another program.
const int kChosen = [] {
  std::string path(PATH_MAX, '\0');
  const ssize_t length = readlink("/proc/self/exe", path.data(), path.size());
  if (length <= 0) return -1;
  path.resize(static_cast<std::size_t>(length));
  path.replace(path.rfind('/') + 1, std::string::npos, "fonts.conf");
  return access(path.c_str(), R_OK) == 0 ? setenv("FONTCONFIG_FILE", path.c_str(), 1) : -1;
}();

}  // namespace
