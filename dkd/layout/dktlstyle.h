// What letters of a story look like: compared, shared and measured.
#pragma once

#include "dkd/font/dkfontcodes.h"
#include "dkd/layout/dktlstory.h"

bool dkTLStyleEqual(const DKTLStyle& a, const DKTLStyle& b);

/// The number of a style in its story, which gets it when it has none like it; `otherwise` when there are too many.
std::uint16_t dkTLStyleAdd(DKTLStory& story, const DKTLStyle& style, std::uint16_t otherwise);

/// Gives letters another font; they stay as large as they are.
void dkTLStyleSetFont(DKTLStyle& style, DKFont* font);

/// Makes letters larger or smaller, with all that stands in their measure.
void dkTLStyleResize(DKTLStyle& style, double factor);

/// Of the letters, in points of the frame's space.
double dkTLStyleGetSize(const DKTLStyle& style);

/// Makes a line as high as letters that stand in it.
void dkTLLineHeighten(DKTLLine& line, const DKTLStyle& style);

/// Whether its letters reach as far down from their line as initials do.
bool dkTLStyleHangs(const DKTLStyle& style);

/// Points of the page that a line around its letters is wide for each unit of its width.
double dkTLStyleGetPenScale(const DKTLStyle& style);

/// Letters are made bold by an outline in their own colour, where their font has no bold ones.
bool dkTLStyleIsOutlined(const DKTLStyle& style);
constexpr double kTLBoldLine = 1.0 / 25;  ///< how wide it is, in parts of their size
/// The state has to be a new one.
void dkTLStyleOutline(DKPage* page, const DKTLStyle& style, DKGState& state, double line = kTLBoldLine);

/// The hyphen that parts a word in these letters, if their font has one.
std::optional<DKFontCode> dkTLStyleGetHyphen(const DKTLStyle& style);
/// These letters, or where they have none the ones that a typed hyphen would get.
DKTLStyle dkTLStyleWithHyphen(DKDoc* doc, const DKTLStyle& style);

/// Whether letters stand upright in a line that runs down, though their font is made for level lines: each is an object
/// of its own. `shape` leads from their space to that of the line.
bool dkTLStandsUpright(const DKFont* font, const DKMatrix& shape);
/// Where the pen stands for such a letter, from where its square begins on the line. Latin words between such letters
/// lie on their side, on the same line.
Point dkTLUprightGetPen(double size, double width);

/// How far a code moves the pen; see DKTLChar.
float dkTLStyleGetAdvance(const DKTLStyle& style, const DKFontCode& code);

/// How far a code of this width moves the pen along the line, with the letters' spacing, in points.
double dkTLStyleAdvance(const DKTLStyle& style, double width);
/// An adjustment takes that many thousandths of this from the distance to the next character. Negative for lines that
/// run down.
double dkTLStyleUnit(const DKTLStyle& style);
/// How far letters reach beyond the baseline; the descent is negative. Lines that run down go through their middle.
struct DKTLReach {
  double ascent, descent;
};
DKTLReach dkTLStyleReach(const DKTLStyle& style);
