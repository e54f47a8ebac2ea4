// Commands about what belongs to words, and about the frames that text flows through.
#include <cstdio>
#include <set>

#include "corvan2/beginedit.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/object/dknames.h"
#include "tests/driver/commands.h"

namespace {

// Page, kind and words of each link, highlight and note, in the order of the text.
int under(DKDoc* doc, const Options&, const Words& words) {
  std::set<const DKDict*> seen;  // a story can run over several pages
  return forEachPage(doc, words, 1, [&](DKPage* page, int index) {
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (DKTLStory* story : stories) {
      for (const DKTLUnder& each : dkTLGetUnder(*story)) {
        if (each.page != page || !seen.insert(each.annot).second) continue;
        std::printf("%d\t%s\t%s\n", index + 1, std::string(dkDictGetName(each.annot, DKN.Subtype)->view()).c_str(),
                    istrtoUTF8(each.text).c_str());
      }
    }
    return 0;
  });
}

const DriverCommand kUnder("under FILE [FIRST [LAST]]\n         the words under each link, highlight and note", 1, 3,
                           under);

}  // namespace
