// Text that keeps to its box: it is made smaller while it has no room, and larger while there is white space below it.
//
// What is wanted stands in the dictionary of a story's first frame, together with how far the text was changed: each
// fit begins with the text as it was written. Line distances go with the size of letters, as with any other change of
// size.
#pragma once

#include "dkd/layout/dktlstory.h"

struct DKTLAutofitSettings {
  bool shrink = false, shrinkFonts = false, shrinkLeading = false;     ///< the first one switches the others on
  bool stretch = false, stretchFonts = false, stretchLeading = false;  ///< likewise
  bool charSpace = true;
  double minFontSize = 0.7, maxFontSize = 5;  ///< times the size
  double minLeading = 0.8, maxLeading = 1.5;  ///< times the distance that lines of that size have
  int minCharSpace = -35, maxCharSpace = 50;  ///< thousandths of the size
  bool operator==(const DKTLAutofitSettings&) const = default;
};

DKTLAutofitSettings dkTLStoryGetAutofitSettings(const DKTLStory& story);
/// Its frames keep their height from then on. The text is changed by dkTLAutofit only.
int dkTLStorySetAutofitSettings(DKTLStory& story, const DKTLAutofitSettings& settings);
/// Whether anything is to be done when its text changes.
bool dkTLStoryIsFitted(const DKTLStory& story);

/// Changes the text as little as it must be; dkTLShow brings it to the page. What has no room at its smallest is
/// overset.
int dkTLAutofit(DKTLStory& story);

/// Times the size that its letters were written in.
double dkTLStoryGetTextScale(const DKTLStory& story);

/// Where text stands in a frame that is higher than it.
enum class DKTLVAlign : std::uint8_t { Top, Middle, Bottom };
DKTLVAlign dkTLGalleyGetVAlign(const DKTLGalley& galley);
/// For all frames of a story.
int dkTLStorySetVAlign(DKTLStory& story, DKTLVAlign align);
