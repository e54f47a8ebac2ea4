#include "global/vnkhold.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

std::shared_ptr<void> vnkHoldFile(const std::string& path) {
  struct Hold {
    int descriptor;
    ~Hold() { close(descriptor); }
  };
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor < 0) return nullptr;
  auto hold = std::make_shared<Hold>(descriptor);
  return flock(descriptor, LOCK_EX | LOCK_NB) == 0 ? hold : nullptr;
}
