// What the Problem Report of the window lists.
#include <cstdio>

#include "corvan2/doc/dkflightcheck.h"
#include "tests/driver/commands.h"

namespace {

int problems(DKDoc* doc, const Options&, const Words&) {
  std::vector<DKFlightCheckItem> items;
  const int error = dkFlightCheckRun(doc, false, nullptr, items);
  for (const DKFlightCheckItem& item : items) {
    const std::string value = std::to_string(item.value);
    const std::string problem = item.kind == DKFlightCheckItem::Overset       ? "Overset text"
                                : item.kind == DKFlightCheckItem::TextSize    ? "Resized by " + value + " %"
                                : item.kind == DKFlightCheckItem::ColourSpace ? "Not CMYK"
                                                                              : "Picture of " + value + " dpi";
    if (item.member >= 0) std::printf("%d/", item.member + 1);
    std::printf("%d\t%s\t%s\n", item.page + 1, problem.c_str(), istrtoUTF8(item.text).c_str());
  }
  return error;
}

const DriverCommand kProblems(
    "problems FILE\n         the Problem Report: text without room, and what a press would show otherwise", 1, 1,
    problems);

}  // namespace
