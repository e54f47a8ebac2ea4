// Words that may be spelt wrongly.
#include <cstdio>

#include "corvan2/doc/replace/spelling.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkspell.h"
#include "tests/driver/commands.h"

namespace {

int spell(DKDoc* doc, const Options&, const Words& words) {
  VNKSpeller* speller = vnkSpellGet(words[1]);
  if (!speller) return VNK_CREATE_FAILED;
  VNKSpelling spelling(*speller);
  return forEachPage(doc, words, 2, [&](DKPage* page, int i) {
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (const DKTLStory* story : stories) {
      std::uint32_t at = 0;
      while (const auto word = spelling.FindNext(*story, at, dkTLStoryEnd(*story))) {
        at = word->end;
        if (story->galleys[story->lines[dkTLLineOf(*story, {word->first, false})].galley].page == page)
          std::printf("%d\t%s\n", i + 1, istrtoUTF8(word->text).c_str());
      }
    }
    return 0;
  });
}

int spellChange(DKDoc* doc, const Options&, const Words& words) {
  int changed = 0;
  if (const int error = vnkDocChangeWord(doc, utf8toistr(words[2]), utf8toistr(words[3]), nullptr, changed))
    return error;
  std::printf("%d changed\n", changed);
  return dkDocSave(doc, words[1]);
}

const DriverCommand kSpellChange("spell-change IN OUT WORD NEW", 4, 4, spellChange);
const DriverCommand kSpell(
    "spell FILE LANGUAGE [FIRST [LAST]]\n"
    "         page and word, where the spelling check stops",
    2, 4, spell);

}  // namespace
