// A command line over the engine, for comparisons with other programs. Not installed.
#include <algorithm>
#include <cstdio>
#include <string_view>

#include "global/vnkerror.h"
#include "tests/driver/commands.h"

namespace {

std::vector<const DriverCommand*>& commands() {
  static std::vector<const DriverCommand*> all;
  return all;
}

std::string_view nameOf(const DriverCommand* command) {
  const std::string_view usage = command->usage;
  return usage.substr(0, usage.find(' '));
}

int run(Words words) {
  Options options;
  std::string name;
  const auto take = [&words](std::size_t at, std::size_t count) {
    const auto first = words.begin() + static_cast<std::ptrdiff_t>(at);
    words.erase(first, first + static_cast<std::ptrdiff_t>(count));
  };
  for (std::size_t i = 0; i < words.size();) {
    if (words[i] == "--password" && i + 1 < words.size()) {
      options.password = utf8toistr(words[i + 1]);
      take(i, 2);
    } else if (words[i] == "--rewrite" || words[i] == "--rewrite-forms") {  // the latter as after edits within forms
      options.rewrite = true;
      options.forms = words[i] == "--rewrite-forms";
      take(i, 1);
    } else if (name.empty()) {
      name = words[i];
      take(i, 1);
    } else {
      break;  // options stand before file names
    }
  }
  for (const DriverCommand* command : commands()) {
    if (nameOf(command) == name) return command->run(options, words);
  }
  return usage();
}

}  // namespace

DriverCommand::DriverCommand(const char* usage, Run run) : usage(usage), run(run) {
  commands().push_back(this);
}

int usage() {
  std::fputs("usage: dkdriver [--password TEXT] COMMAND\n", stderr);
  std::vector<const DriverCommand*> sorted = commands();
  std::sort(sorted.begin(), sorted.end(),
            [](const DriverCommand* a, const DriverCommand* b) { return nameOf(a) < nameOf(b); });
  for (const DriverCommand* command : sorted) std::fprintf(stderr, "  %s\n", command->usage);
  return vnkErrorSet(VNK_INVALID_ARGUMENT, "the commands are above");
}

int main(int argc, char** argv) {
  const int error = run(Words(argv + 1, argv + argc));
  if (error) std::fprintf(stderr, "%s: %s\n", vnkErrorText(error), vnkErrorMessage().c_str());
  return error ? 1 : 0;
}
