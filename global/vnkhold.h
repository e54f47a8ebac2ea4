// Marks on files that last as long as somebody works with them, and not longer than his process.
#pragma once

#include <memory>
#include <string>

/// Marks a file until the result goes; nullptr when it is marked already, or is not there.
std::shared_ptr<void> vnkHoldFile(const std::string& path);
