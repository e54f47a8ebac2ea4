#include "global/vnkhold.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

std::shared_ptr<void> vnkHoldFile(const std::string& path) {
  struct Hold {
    explicit Hold(int file) : descriptor(file) {}
    ~Hold() { close(descriptor); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;
    int descriptor;
  };
  // Folders on the network mark only files that are open for writing.
  const int descriptor = open(path.c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor < 0) return nullptr;
  auto hold = std::make_shared<Hold>(descriptor);
  // Where files cannot be marked at all, nobody else has done it.
  return flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK ? nullptr : hold;
}
