#include "corvan2/flow/frames/letterlines.h"

#include <algorithm>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/layout/dkdecor.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"

std::vector<const DKVisual*> vnkPageFindLetterLines(DKPage* page, const std::vector<DKVisual*>& objects) {
  std::vector<const DKVisual*> lines;
  const auto isPath = [](const DKVisual* each) { return each->kind == DKVisualKind::Path; };
  if (std::ranges::none_of(objects, isPath)) return lines;
  const VNKErrorGuard guard;  // where no text can be read there are none
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return lines;
  for (DKTLStory* story : stories) {
    dkTLFindRules(*story);
    for (const DKTLRule& rule : story->rules) {
      if (!rule.style.colour && std::ranges::find(objects, rule.path) != objects.end()) lines.push_back(rule.path);
    }
  }
  return lines;
}
