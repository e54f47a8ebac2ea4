// What the Problem Report of the window lists.
#include <cstdio>

#include "corvan2/dkflightcheck.h"
#include "tests/driver/commands.h"

namespace {

int problems(DKDoc* doc, const Options&, const Words&) {
  std::vector<DKFlightCheckItem> items;
  const int error = dkFlightCheckRun(doc, false, nullptr, items);
  for (const DKFlightCheckItem& item : items) {
    const std::string problem = item.percent ? "Resized by " + std::to_string(item.percent) + " %" : "Overset text";
    std::printf("%d\t%s\t%s\n", item.page + 1, problem.c_str(), istrtoUTF8(item.text).c_str());
  }
  return error;
}

const DriverCommand kProblems(
    "problems FILE\n         the Problem Report: text boxes without room for their text, and fitted ones", 1, 1,
    problems);

}  // namespace
