// Text that keeps to its box: it is made smaller while it has no room, and larger while there is white space below it.
//
// What is wanted stands in the dictionary of a story's first frame, together with how far the text was changed: each
// fit begins with the text as it was written. Line distances go with the size of letters, as with any other change of
// size, unless somebody wants them exactly so.
#pragma once

#include "dkd/layout/dktlstory.h"

/// How far a text may be changed.
struct DKTLAutofitLimits {
  double minFontSize = 0.7, maxFontSize = 5;   ///< times the size; points added to it when text is adjusted
  double minLeading = 0.8, maxLeading = 1.5;   ///< times the distance that lines of that size have
  double minParaSpace = 0, maxParaSpace = 10;  ///< points added between paragraphs
  int minWordSpace = 0, maxWordSpace = 200;    ///< thousandths of the size
  int minCharSpace = -35, maxCharSpace = 50;   ///< likewise
  bool operator==(const DKTLAutofitLimits&) const = default;
};
/// What is usual for text that is adjusted.
constexpr DKTLAutofitLimits kDKTLAdjustLimits = {
    .minFontSize = -3, .maxFontSize = 3, .minLeading = 0.75, .maxLeading = 2, .minWordSpace = -50, .maxCharSpace = 85};

struct DKTLAutofitSettings {
  bool shrink = false, shrinkFonts = false, shrinkLeading = false;     ///< the first one switches the others on
  bool stretch = false, stretchFonts = false, stretchLeading = false;  ///< likewise
  /// In place of both: what is chosen below changes one after the other, in this order, until the text ends where its
  /// box does.
  bool adjust = false;
  bool wordSpace = true, charSpace = true, leading = true, paraSpace = false, fontSize = false;
  bool onlyIfOverset = true;  ///< text that has room stays as it was written
  DKTLAutofitLimits limits = {};
  bool operator==(const DKTLAutofitSettings&) const = default;
};

DKTLAutofitSettings dkTLStoryGetAutofitSettings(const DKTLStory& story);
/// Its frames keep their height from then on. The text is changed by dkTLAutofit only.
int dkTLStorySetAutofitSettings(DKTLStory& story, const DKTLAutofitSettings& settings);
/// Whether anything is to be done when its text changes.
bool dkTLStoryIsFitted(const DKTLStory& story);

/// Its text is as it was written again, and its one frame grows with it.
int dkTLStoryEndAutofit(DKTLStory& story);

constexpr std::uint32_t kDKTLAllParas = ~0u;
/// Changes the text as little as it must be; dkTLShow brings it to the page. What has no room at its smallest is
/// overset. `only`: a paragraph, while the others keep their letters, also when the fit ends. `words`: those that are
/// longer than their line have no room, either.
int dkTLAutofit(DKTLStory& story, std::uint32_t only = kDKTLAllParas, bool words = false);
/// Whether some word is longer than its frame is wide, and reaches beyond it.
bool dkTLStoryHasLongWord(const DKTLStory& story);

/// Times the size that its letters were written in; those that begin it, where all of them changed by as many points.
double dkTLStoryGetTextScale(const DKTLStory& story);

/// Where text stands in a frame that is higher than it, or that its adjusting doesn't fill.
enum class DKTLVAlign : std::uint8_t { Top, Middle, Bottom };
DKTLVAlign dkTLGalleyGetVAlign(const DKTLGalley& galley);
/// For all frames of a story.
int dkTLStorySetVAlign(DKTLStory& story, DKTLVAlign align);
