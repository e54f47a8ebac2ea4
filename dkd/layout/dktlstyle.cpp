#include "dkd/layout/dktlstyle.h"

#include <algorithm>
#include <cmath>

#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dktextreplace.h"
#include "global/vnkerror.h"

namespace {

constexpr double kLevel = 0.01;      // how far a level line may rise
constexpr double kAboveLine = 0.88;  // of the square of a Chinese letter
constexpr double kLeastBoldLine = 0.01, kMostBoldLine = 0.08;

bool near(double a, double b) {
  return std::fabs(a - b) < 1e-7;
}

bool sameMatrix(const DKMatrix& a, const DKMatrix& b) {
  constexpr double kSameHeight = 1e-4;
  return near(a.a, b.a) && near(a.b, b.b) && near(a.c, b.c) && near(a.d, b.d) && std::fabs(a.f - b.f) < kSameHeight;
}

}  // namespace

bool dkTLStyleEqual(const DKTLStyle& a, const DKTLStyle& b) {
  return a.font == b.font && near(a.size, b.size) && near(a.charSpace, b.charSpace) && near(a.wordSpace, b.wordSpace) &&
         near(a.rise, b.rise) && near(a.scale, b.scale) && a.mode == b.mode && a.gstate == b.gstate &&
         a.layer == b.layer && a.field == b.field && a.attribs == b.attribs && sameMatrix(a.shape, b.shape) &&
         sameMatrix(a.pen, b.pen) && a.pen.e == b.pen.e && a.underline == b.underline && a.strike == b.strike;
}

std::uint16_t dkTLStyleAdd(DKTLStory& story, const DKTLStyle& style, std::uint16_t otherwise) {
  std::vector<DKTLStyle>& styles = story.styles;
  const auto same =
      std::find_if(styles.begin(), styles.end(), [&](const DKTLStyle& each) { return dkTLStyleEqual(each, style); });
  if (same == styles.end() && styles.size() >= 0xFFFF) return otherwise;
  const auto index = static_cast<std::uint16_t>(same - styles.begin());
  if (same == styles.end()) styles.push_back(style);
  return index;
}

void dkTLStyleSetFont(DKTLStyle& style, DKFont* font) {
  const DKFont* before = style.font;
  if (dkFontStandsOnHead(before) != dkFontStandsOnHead(font))
    style.shape = dkMatrixConcat({1, 0, 0, -1, 0, 0}, style.shape);
  style.size *= before->em() / font->em();
  style.font = font;
  style.fontObject = font->dict()->ref ? DKObj::Ref(font->dict()->ref) : DKObj(font->dict());
}

void dkTLStyleResize(DKTLStyle& style, double factor) {
  for (double* each : {&style.size, &style.charSpace, &style.wordSpace, &style.rise, &style.shape.f}) *each *= factor;
}

double dkTLStyleGetSize(const DKTLStyle& style) {
  return std::fabs(style.size) * style.font->em() * std::hypot(style.shape.c, style.shape.d);
}

bool dkTLStyleHangs(const DKTLStyle& style) {
  constexpr double kLeast = 0.4;  // of their size; lowered signs stand higher
  return style.shape.f < -kLeast * dkTLStyleGetSize(style);
}

void dkTLLineHeighten(DKTLLine& line, const DKTLStyle& style) {
  const DKTLReach reach = dkTLStyleReach(style);
  if (dkTLStyleHangs(style)) {  // an initial reaches no higher than the line
    const auto top = static_cast<float>(reach.ascent + style.shape.f);
    line.ascent = std::max(line.ascent, top);
    line.size = std::max(line.size, top);
    return;
  }
  line.ascent = std::max(line.ascent, static_cast<float>(reach.ascent));
  line.descent = std::min(line.descent, static_cast<float>(reach.descent));
  line.size = std::max(line.size, static_cast<float>(dkTLStyleGetSize(style)));
}

double dkTLStyleGetPenScale(const DKTLStyle& style) {
  const double scale = std::sqrt(std::fabs(style.pen.a * style.pen.d - style.pen.b * style.pen.c));
  return scale > 0 ? scale : 1;
}

bool dkTLStyleIsOutlined(const DKTLStyle& style) {
  if ((style.mode & 3) != 2 || !style.gstate || !dkColourEqual(style.gstate->fill, style.gstate->stroke)) return false;
  const double part = style.gstate->lineWidth * dkTLStyleGetPenScale(style) / std::max(dkTLStyleGetSize(style), 1e-6);
  return part > kLeastBoldLine && part < kMostBoldLine;
}

void dkTLStyleOutline(DKPage* page, const DKTLStyle& style, DKGState& state, double line) {
  state.stroke = state.fill;
  dkGStateStrokeAsFilled(page, state);
  state.lineWidth = line * dkTLStyleGetSize(style) / dkTLStyleGetPenScale(style);
  state.lineJoin = 1;  // corners of letters would get thorns
  state.dash = {};
}

std::optional<DKFontCode> dkTLStyleGetHyphen(const DKTLStyle& style) {
  for (const char32_t hyphen : {U'-', U'\u2010', U'\u00AD'}) {
    if (!dkFontCheckChar(style.font, hyphen)) continue;
    if (const std::optional<DKFontCode> code = dkFontGetGlyphIndex(style.font, hyphen)) return code;
  }
  // One that was installed gets its letters as they are typed.
  if (!dkFontIsFromFile(style.font) || !dkFontAddCharacters(style.font, u"-").empty()) return {};
  return dkFontGetGlyphIndex(style.font, U'-');
}

DKTLStyle dkTLStyleWithHyphen(DKDoc* doc, const DKTLStyle& style) {
  DKTLStyle other = style;
  if (dkTLStyleGetHyphen(style)) return other;
  const VNKErrorGuard guard;
  if (DKFont* font = dkFontFindSubstitute(doc, style.font, U'-')) dkTLStyleSetFont(other, font);
  return other;
}

float dkTLStyleGetAdvance(const DKTLStyle& style, const DKFontCode& code) {
  std::string bytes;
  dkFontAppendCode(bytes, code);
  std::size_t at = 0;
  return static_cast<float>(dkTLStyleAdvance(style, style.font->Next(bytes, at).width));
}

bool dkTLStandsUpright(const DKFont* font, const DKMatrix& shape) {
  return font && !font->vertical() && shape.b > 0 && std::fabs(shape.a) < kLevel * shape.b;
}

Point dkTLUprightGetPen(double size, double width) {
  return {kAboveLine * size, (kAboveLine - 0.5) * size - width / 2};
}

static bool runsDown(const DKTLStyle& style) {
  return style.font && style.font->vertical();
}

double dkTLStyleUnit(const DKTLStyle& style) {
  if (dkTLStandsUpright(style.font, style.shape)) return dkTLStyleGetSize(style);
  if (runsDown(style)) return -style.size * std::hypot(style.shape.c, style.shape.d);
  return style.size * style.scale * std::hypot(style.shape.a, style.shape.b);
}

double dkTLStyleAdvance(const DKTLStyle& style, double width) {
  if (dkTLStandsUpright(style.font, style.shape))
    return dkTLStyleGetSize(style) + style.charSpace * std::hypot(style.shape.c, style.shape.d);
  const double length = width * style.size + style.charSpace;
  if (runsDown(style)) return -length * std::hypot(style.shape.c, style.shape.d);
  return length * style.scale * std::hypot(style.shape.a, style.shape.b);
}

DKTLReach dkTLStyleReach(const DKTLStyle& style) {
  const DKMatrix& shape = style.shape;
  if (dkTLStandsUpright(style.font, style.shape)) {
    const double size = dkTLStyleGetSize(style);
    return {kAboveLine * size, (kAboveLine - 1) * size};
  }
  if (runsDown(style)) {
    const double half = std::fabs(style.size) * std::hypot(shape.a, shape.b) / 2;
    return {half, -half};
  }
  const double size = std::fabs(style.size) * std::hypot(shape.c, shape.d);
  return {style.font->ascent() * size, style.font->descent() * size};
}
