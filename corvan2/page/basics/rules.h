// What stands between texts: ruled lines part titles, rows and footnotes, and text does not flow through pictures.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"

/// What stands on a page, in one of its upright spaces.
VNKObstacles vnkPageFindObstacles(const VNKPage& page, std::uint16_t turn);
/// The same once the page has them.
const VNKObstacles& vnkPageGetObstacles(const VNKPage& page, std::uint16_t turn);

/// A blank that is a text of its own, as where letters are drawn one by one. It belongs to no line.
bool vnkTextIsBlank(const DKVisual* visual);

/// A path or an image that is seen.
struct VNKDrawn {
  DKVisual* visual;
  Rect box;            ///< of page space; lines have no area
  const DKDict* said;  ///< by the marks that it lies between; nullptr for nothing
};
/// All of them, in drawing order. What is shorter than `least` in both directions is passed over: maps have thousands
/// of short lines, whose places cost time. Ends behind so many.
std::vector<VNKDrawn> vnkPageFindDrawn(const DKPage* page, double least = 0, std::size_t most = SIZE_MAX);
constexpr double kVNKRuleThin = 3.5;  // points
/// The thin lines of a page, in page space. Those of boxes and of shapes in one path count by themselves.
std::vector<Rect> vnkPageFindRules(const DKPage* page);
/// Whether an upright one of them stands between two places on a line of text.
bool vnkRulesPart(const std::vector<Rect>& rules, double base, double left, double right);
/// Groups that lie behind most of a page, below all of its text: a gradient in strips, an ornament in pieces. No piece
/// is a picture that text keeps off, or goes with. Likewise curves from head to foot, and shapes in a corner of the
/// paper.
std::vector<const DKVisual*> vnkPageFindBackdrops(const DKPage* page);
/// Whether something is a ruled line, in the upright space of the text that it parts.
bool vnkIsRule(const Rect& box);
/// Whether a shape is a round or square badge at the height of a line, as numbers on slides have. Frames around words
/// of running text are lower.
bool vnkIsBadge(const Rect& shape, double base, double size);
/// Whether two filled shapes touch with a whole side each, and how their colours differ: by a shade, if anything. Then
/// people take them for one ground.
std::optional<std::array<float, 3>> vnkGetShade(const DKVisual* one, const Rect& box, const DKVisual* next,
                                                const Rect& other);
/// The words that something is the soft shadow of; nullptr for all else. They come right behind it. Browsers paint such
/// shadows through a mask, and words that can't be seen; word processors paint pictures.
const DKText* vnkGetTextOfShadow(const DKPage* page, const DKVisual* visual);
/// Some programs draw lines as images of one dot.
bool vnkIsThinImage(const DKVisual* visual);
/// Whether a path has lines and right angles only, but for round corners: boxes, and all lines of a form.
bool vnkVisualIsRuled(const DKVisual* visual);

/// Where a path or an image is seen; lines have no area. False when it isn't.
bool vnkGetDrawnBox(const DKPage* page, const DKVisual* visual, Rect& box);
/// Where a form shows something. False when it holds nothing but text, for some programs write that into forms.
bool vnkGetFormBox(const DKPage* page, const DKVisual* form, Rect& box);
/// Where any object of a block is seen (VNKBlock::drawn).
bool vnkGetSeenBox(const DKPage* page, const DKVisual* visual, Rect& box);
