#include "corvan2/flow/formfit.h"

#include <algorithm>

#include "corvan2/flow/flowsheet.h"
#include "corvan2/flow/makeroom.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "global/vnkerror.h"

namespace {

// Letters come nearer to each other first, and then are a little smaller.
DKTLAutofitSettings getSettings() {
  DKTLAutofitSettings settings;
  settings.shrink = settings.shrinkFonts = true;
  settings.limits.minCharSpace = -25;  // thousandths of the size
  settings.limits.minFontSize = 0.88;
  return settings;
}

bool hasRoom(const DKTLStory& story) {
  return std::ranges::none_of(story.galleys, &DKTLGalley::overset);
}

}  // namespace

bool vnkStoryIsFittedToForm(const DKTLStory& story) {
  return dkTLStoryIsFitted(story) && dkTLStoryGetAutofitSettings(story) == getSettings();
}

// Its answers stand on the line of a text, too, however large its letters are.
static int keepBase(DKTLStory& story, double base) {
  const double down = story.lines.front().y - base;
  return down == 0 ? 0 : dkTLGalleyMoveDown(story, 0, down);
}

VNKFormFit::VNKFormFit(DKTLStory& story)
    : story_(story), length_(story.chars.size()), fitted_(vnkStoryIsFittedToForm(story)) {
  if (!fitted_) return;
  const double base = story.lines.front().y;
  if (dkTLStoryEndAutofit(story) || keepBase(story, base)) vnkErrorClear();  // the edit tells why
}

int VNKFormFit::Run() {
  const bool longer = fitted_ || story_.chars.size() > length_;
  if (!longer || hasRoom(story_) || story_.galleys.size() != 1 || dkTLStoryIsFitted(story_) ||
      !dkTLGalleyCanGrow(story_, story_.galleys.front()))
    return 0;
  const double base = story_.lines.front().y;
  if (const int error = dkTLStorySetAutofitSettings(story_, getSettings())) return error;
  if (const int error = dkTLAutofit(story_)) return error;
  if (!hasRoom(story_))  // smaller letters wouldn't help
    if (const int error = dkTLStoryEndAutofit(story_)) return error;
  if (const int error = keepBase(story_, base)) return error;
  return vnkShowStory(story_);
}
