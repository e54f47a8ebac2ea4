// Shadows of titles go where their words go. Soft ones, which are painted as pictures, show what isn't there any more
// when these words change, and are taken off. Others are the same words in another colour, a little beside them: new
// words get such a shadow, too, also in place of a soft one.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKVisual;

/// What is painted as the shadow of each text: what brings that elsewhere takes it along. It may belong to the text's
/// story itself.
std::unordered_map<const DKText*, DKVisual*> vnkPageFindShadows(DKPage* page);

/// Stands around an edit. Shadows that earlier edits have made are off the page in the meantime.
class VNKTextShadows {
 public:
  struct Shadow {
    DKPage* page;
    DKVisual* visual;
    const DKText* text;
    Rect place;  ///< of its words
    std::size_t letters;
  };

  explicit VNKTextShadows(DKTLStory& story);
  /// When it has come to its pages.
  void Follow(DKTLStory& story);
  /// Gives a shadow to all words that had one and have none. Also when the edit has failed.
  void Cast(DKTLStory& story) const;

 private:
  struct Look {
    DKColour colour;
    double opacity;
    Point by;               ///< from its words
    const DKGState* words;  ///< that have it
    double size;
  };

  void findSoft(const DKTLStory& story, const std::unordered_set<const DKText*>& own);
  void addPlain(const DKVisual& soft, const DKText* below, const std::unordered_set<const DKText*>& own);
  void takeOff(DKTLStory& story, const std::unordered_set<const DKText*>& own);
  DKText* findBelow(const std::vector<DKText*>& before, const DKText* text);
  const Look* findLook(const DKText* text) const;

  std::vector<Shadow> soft_;                 ///< those that are there
  std::unordered_set<const DKText*> plain_;  ///< texts without any
  std::vector<Look> looks_;
};
