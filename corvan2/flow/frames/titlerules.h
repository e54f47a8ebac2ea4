// Ruled lines on which text stands, as under the titles of a curriculum vitae or of a web page: when text above them
// grows or shrinks, they go with their title.
#pragma once

#include <utility>
#include <vector>

#include "dkd/layout/dktlstory.h"

/// With their places in an upright space.
using VNKTitleRules = std::vector<std::pair<DKVisual*, Rect>>;

/// All ruled lines of a page.
VNKTitleRules vnkPageFindRules(DKPage* page, const DKMatrix& turn);

/// Those among them that the text of a frame comes down to, once it has more. The borders of a table belong to other
/// frames too, and are none. `moved`: how far the frame has gone down just now; `stories` are all of its page.
std::vector<DKVisual*> vnkGalleyFindRules(const VNKTitleRules& all, const std::vector<DKTLStory*>& stories,
                                          const DKTLGalley& galley, double moved);

/// Whether the last line of a story stood right on one of its page's rules before the text was edited. `pushed`: how
/// far these went down since.
bool vnkStoryStandsOnRule(const DKTLStory& story, const VNKTitleRules& rules, double pushed);

/// Those that titles among these lines of a frame stand on, whatever comes below them.
std::vector<DKVisual*> vnkLinesFindRules(const DKTLStory& story, std::uint32_t galley, std::uint32_t first,
                                         std::uint32_t end);

/// Moves rules down, as seen from a frame. `noted`: the story that notes what has to be drawn anew.
void vnkMoveRulesDown(const DKTLGalley& galley, const std::vector<DKVisual*>& rules, double by, DKTLStory& noted);
