// The commands of dkdriver. Each source `commands_*.cpp` brings its own, so that a new one changes no shared file.
#pragma once

#include <string>
#include <vector>

#include "global/ichar.h"

using Words = std::vector<std::string>;

struct Options {
  istr password;
  bool rewrite = false, forms = false;
};

/// Shows all commands; the error for one that was called wrongly.
int usage();

/// A command by the lines that `usage` shows for it, the first of which begins with its name. It returns 0 or an error
/// code and is to be a constant of its source.
struct DriverCommand {
  using Run = int (*)(const Options& options, const Words& words);
  DriverCommand(const char* usage, Run run);
  const char* usage;
  Run run;
};
