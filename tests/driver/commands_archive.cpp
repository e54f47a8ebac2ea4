// Files for archives (PDF/A).
#include <cstdio>
#include <map>

#include "dkd/save/dkpdfa.h"
#include "global/vnkerror.h"
#include "rip/riparchive.h"
#include "tests/driver/commands.h"

namespace {

// The same change is told once, with how often it is made.
void print(const std::vector<DKPDFAChange>& changes) {
  // The position in this list is the kind of the change, so the names have to stay in the order of
  // that enum, and a new kind needs a name here before it can be printed.
  constexpr const char* kKinds[] = {"unseen", "recoloured", "font", "picture", "left out", "impossible"};
  // Sorted by kind first and by what it concerns second, so all changes of one kind come out
  // together, whatever order they were found in.
  std::map<std::pair<int, istr>, int> counts;
  for (const DKPDFAChange& each : changes) ++counts[{each.kind, each.what}];
  for (const auto& [what, count] : counts)
    std::printf("%s: %s (%d)\n", kKinds[what.first], istrtoUTF8(what.second).c_str(), count);
}

// The number of words decides: FILE alone only reports, with a level it looks, and with a path
// between them it saves a copy.
int pdfa(DKDoc* doc, const Options&, const Words& words) {
  if (words.size() == 1) {
    const DKPDFALevel own = dkDocGetPDFALevel(doc);
    std::printf("%s\n", own == DKPDFALevel::None ? "no PDF/A" : dkPDFALevelName(own).c_str());
    return 0;
  }
  const DKPDFALevel level = dkPDFALevelByName(words.back());
  if (level == DKPDFALevel::None) return vnkErrorSet(VNK_INVALID_ARGUMENT, "The levels are 1b, 2b, 2u, 3b and 3u");
  std::vector<DKPDFAChange> changes;
  // Both calls fill the same list, which is printed before the error is returned, so a failure
  // still shows what was found until then.
  const int error = words.size() == 2 ? dkDocLookPDFA(doc, level, changes, nullptr, ripArchiveDraw)
                                      : dkDocSavePDFA(doc, words[1], level, changes, nullptr, ripArchiveDraw);
  print(changes);
  return error;
}

const DriverCommand kCommands[] = {
    {"pdfa FILE [LEVEL]           what it says of itself, and what would change\n"
     "pdfa FILE OUT LEVEL         a copy for archives: 1b, 2b, 2u, 3b or 3u",
     1, 3, pdfa}};

}  // namespace
