#include "editor/text/textchange.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkreflow.h"
#include "sevo/document/docedit.h"

bool HasNoRoom(const DKTLStory& story) {
  return std::ranges::any_of(story.galleys, &DKTLGalley::overset);
}

void NoteDamage(const std::vector<DKTLDamage>& damages, DocChange& what) {
  for (const DKTLDamage& damage : damages) {
    const int page = dkDocFindPage(damage.page->doc, damage.page->ref);
    what.first = std::min(what.first, page);
    what.last = std::max(what.last, page);
    if (damage.annots) what.what |= DocChange::Annots;
  }
}
