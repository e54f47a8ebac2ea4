#include "global/vnkhold.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

namespace {

struct Hold {
  explicit Hold(int file) : descriptor(file) {}
  ~Hold() { close(descriptor); }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;
  int descriptor;
};

// Where files cannot be marked at all, nobody else has done it.
std::shared_ptr<void> mark(const std::string& path, int access, int how) {
  const int descriptor = open(path.c_str(), access | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) return nullptr;
  auto hold = std::make_shared<Hold>(descriptor);
  return flock(descriptor, how | LOCK_NB) != 0 && errno == EWOULDBLOCK ? nullptr : hold;
}

}  // namespace

// Folders on the network mark only files that are open for writing.
std::shared_ptr<void> vnkHoldFile(const std::string& path) {
  return mark(path, O_RDWR | O_NOFOLLOW, LOCK_EX);
}

std::shared_ptr<void> vnkMarkOpen(const std::string& path) {
  return mark(path, O_RDONLY, LOCK_SH);
}

bool vnkIsMarkedOpen(const std::string& path) {
  return access(path.c_str(), R_OK) == 0 && !mark(path, O_RDONLY, LOCK_EX);
}
