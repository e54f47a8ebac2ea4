// The lock keys of the keyboard.
#pragma once

#include <optional>

struct LockKeys {
  bool caps = false, num = false, scroll = false;
};

/// Which of them are on; nothing where the system does not tell.
std::optional<LockKeys> readLockKeys();
