// Marks on files that last as long as somebody works with them, and not longer than his process.
#pragma once

#include <memory>
#include <string>

/// Marks a file until the result goes; nullptr when it is marked already, or is not there.
std::shared_ptr<void> vnkHoldFile(const std::string& path);

/// Tells all windows of the program that a file is open, as long as the result lives. Several can have it open.
std::shared_ptr<void> vnkMarkOpen(const std::string& path);
/// Whether somebody does.
bool vnkIsMarkedOpen(const std::string& path);
