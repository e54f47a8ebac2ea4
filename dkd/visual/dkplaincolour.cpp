/*
 * Judges whether colours, shadings and painted objects come out alike in different programs,
 * mostly by refusing what lies near an edge where they part ways. One half reads stored functions
 * and shadings and tries out loaded colour spaces at a few amounts; the other looks at the
 * graphics state of an object and at the groups around it. Both measure brightness with
 * dkRGBGetLight, on whose scale from 0 to 1 the limits here rest. Nothing is kept between calls,
 * but dkVisualShinesAlike needs an object with a graphics state, while dkVisualIsOpaque does
 * without.
 */
#include "dkd/visual/dkplaincolour.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/content/dkcalculator.h"
#include "dkd/content/dkcolour.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisquery.h"

namespace {

// The list is as long as the count of reals that were read, and empty where the key is missing, so
// callers have to look at its size before they index it.
std::vector<double> numbers(const DKDict* dict, DKName key) {
  const DKArray* array = dkDictGetArray(dict, key);
  std::vector<double> values(dkArrayGetCount(array));
  values.resize(dkArrayGetReals(array, values.data(), values.size()));
  return values;
}

// Programs differ in which part holds where one has no width. In the midst that is an edge; at the end, which can go on
// over a whole page, both have to give the same.
bool endsAlike(const DKObj& function, const std::vector<double>& bounds) {
  // `bounds` holds both ends of the domain too. A Domain of 0 to 1 with Bounds of 0 and 0.5 makes
  // it 0, 0, 0.5, 1: the first part has no width, so the value at 0 has to be within 0.05 of that
  // at 0.001.
  constexpr double kStep = 1e-3, kSame = 0.05;
  if (!std::ranges::is_sorted(bounds) || bounds.front() == bounds.back()) return false;
  const std::unique_ptr<DKFunction> loaded = DKFunction::Load(function);
  const double step = kStep * (bounds.back() - bounds.front());
  const auto isSame = [&](double at, double near) {
    double a[kMostFunctionOutputs] = {}, b[kMostFunctionOutputs] = {};
    loaded->Evaluate({&at, 1}, a);
    loaded->Evaluate({&near, 1}, b);
    return std::equal(a, a + loaded->outputs(), b, [](double x, double y) { return std::fabs(x - y) < kSame; });
  };
  // `loaded` is asked first because isSame uses it unchecked. An end whose part has a width needs
  // no trial.
  return loaded && (bounds[0] < bounds[1] || isSame(bounds[0], bounds[0] + step)) &&
         (bounds[bounds.size() - 2] < bounds.back() || isSame(bounds.back(), bounds.back() - step));
}

bool hasAllSamples(const DKStream* stream, std::size_t outputs) {
  // Counted as a double, so that large sizes can't overflow an integer. Three outputs of 8 bits
  // with a Size of 256 need 6144 bits, which are 768 bytes once decoded; more than that is
  // accepted.
  double bits = dkDictGetReal(stream->dict, DKN.BitsPerSample) * static_cast<double>(outputs);
  for (const double size : numbers(stream->dict, DKN.Size)) bits *= size;
  DKStreamData data;
  return bits > 0 && dkStreamDecode(stream, data) == 0 && static_cast<double>(data.bytes.size()) * 8 >= bits;
}

// Whether all that it gives lies between 0 and 1.
bool givesUnits(const DKObj& function) {
  constexpr double kRounded = 0.01;
  const DKArray* parts = function.asArray() ? function.array : dkDictGetArray(function.asDict(), DKN.Functions);
  for (std::uint32_t i = 0; i < dkArrayGetCount(parts); ++i)
    if (!givesUnits(dkArrayGet(parts, i))) return false;
  const auto isUnit = [](double value) { return value >= -kRounded && value <= 1 + kRounded; };
  // A key that is missing passes, as its list is empty.
  return std::ranges::all_of(std::initializer_list<DKName>{DKN.C0, DKN.C1, DKN.Range},
                             [&](DKName key) { return std::ranges::all_of(numbers(function.asDict(), key), isUnit); });
}

// Some programs read such a number, and others its first part.
bool hasExponent(std::string_view program) {
  // Finds 1e5 and .5E2, but not the word exch behind a space, since a digit or a point has to
  // stand right before the letter.
  return std::ranges::adjacent_find(program, [](char a, char b) {
           return ((a >= '0' && a <= '9') || a == '.') && (b == 'e' || b == 'E');
         }) != program.end();
}

// The tip of a sharp corner reaches far where no limit cuts it soon. Programs differ in how far.
bool hasLongTips(const DKPathObject* path) {
  constexpr double kUsual = 12, kAbout = 1.2;  // widths of the line; times the limit
  const double limit = path->gstate->miterLimit;
  if (path->gstate->lineJoin != 0 || limit <= kUsual) return false;
  std::vector<Point> line;
  const auto add = [&](const Point& p) {
    // A point on the same spot as the last gives no direction, so it is left out.
    if (line.empty() || pointsDistance(line.back(), p) > 0) line.push_back(p);
    if (line.size() < 3) return false;
    const Point &a = line.end()[-3], &corner = line.end()[-2];
    const double one = std::atan2(a.y - corner.y, a.x - corner.x), other = std::atan2(p.y - corner.y, p.x - corner.x);
    // The sine of half the angle between both lines; a mitred tip is 1 / half line widths long.
    // Lines that meet at 6 degrees give 0.052, so a tip of about 19 widths: a limit of 20 keeps it
    // (0.052 * 20 * 1.2 is above 1), and one of 13 surely cuts it (0.82). The absolute value evens
    // out angles that jump by a full turn.
    const double half = std::fabs(std::sin((one - other) / 2));
    return half * kUsual < 1 && half * limit * kAbout > 1;
  };
  const Point* at = path->path.points;
  for (std::uint32_t i = 0; i < path->path.opCount; ++i) {
    const std::uint8_t op = path->path.ops[i];
    if (op == DKPath::Move) line.clear();
    if (op == DKPath::Close && line.size() > 1) {
      // Copies, since add() can move the memory of the list. Adding the first two points again
      // tests the corner at the last point and then the one where the path began.
      const Point begin = line[0], next = line[1];
      if (add(begin) || add(next)) return true;
    }
    // A curve hands on its control points too, as their lines to its ends give the directions
    // there.
    for (int k = op == DKPath::Close ? 0 : op == DKPath::Curve ? 3 : 1; k > 0; --k)
      if (add(*at++)) return true;
  }
  return false;
}

}  // namespace

double dkRGBGetLight(const DKRGB& colour) {
  // The weights add up to 1. Full blue alone gives 0.11, and yellow, which is red and green, 0.89.
  return 0.3 * colour.r + 0.59 * colour.g + 0.11 * colour.b;
}

bool dkFunctionIsPlain(const DKObj& function) {
  const DKDict* dict = function.asDict();
  const std::vector<double> domain = numbers(dict, DKN.Domain), range = numbers(dict, DKN.Range);
  for (const std::vector<double>& ends : {domain, range})
    for (std::size_t i = 0; i + 1 < ends.size(); i += 2)
      if (ends[i] >= ends[i + 1]) return false;
  const std::size_t inputs = domain.size() / 2, outputs = range.size() / 2;
  switch (dkDictGetInt(dict, DKN.FunctionType, -1)) {
    case 0:
      return function.asStream() && outputs > 0 && hasAllSamples(function.stream, outputs);
    case 2: {
      const std::size_t from = numbers(dict, DKN.C0).size(), to = numbers(dict, DKN.C1).size();
      // One input means that domain[0] exists. A power above 0 of numbers from 0 up always has a
      // value, unlike 0 to the power of -1 or the root of -1.
      return inputs == 1 && from > 0 && from == to && dkDictGetReal(dict, DKN.N) > 0 && domain[0] >= 0;
    }
    case 3: {
      std::vector<double> bounds = numbers(dict, DKN.Bounds);
      const std::size_t parts = dkArrayGetCount(dkDictGetArray(dict, DKN.Functions));
      // Three functions need two Bounds and six numbers in Encode. As `parts` is then at least 1,
      // endsAlike gets two bounds or more.
      if (inputs != 1 || bounds.size() + 1 != parts || numbers(dict, DKN.Encode).size() != 2 * parts) return false;
      bounds.insert(bounds.begin(), domain[0]);
      bounds.push_back(domain[1]);
      return endsAlike(function, bounds);
    }
    case 4: {
      DKStreamData data;
      DKCalculator program;
      return function.asStream() && dkStreamDecode(function.stream, data) == 0 && program.Parse(data.bytes) &&
             !hasExponent(data.bytes) && program.IsPlain(inputs, outputs);
    }
    default:
      return false;
  }
}

// Colours of Lab don't run from 0 to 1, so for that space the function isn't looked at.
bool dkFunctionStaysIn(const DKObj& function, const DKObj& space) {
  // What can be loaded has no end of parts within parts.
  return dkArrayGet(space.asArray(), 0).isName(dkNameCreate("Lab")) ||
         (DKFunction::Load(function) && givesUnits(function));
}

bool dkInksAreSteady(const DKColourSpace& space) {
  constexpr int kSteps = 64;
  constexpr double kLighter = 0.02, kLeap = 0.25;
  for (std::size_t ink = 0; ink < space.components; ++ink) {
    // Made anew for each ink, so that the others stay at 0.
    std::vector<double> amounts(space.components);
    double darkest = dkRGBGetLight(space.ToRGB(amounts.data()));
    for (int i = 1; i <= kSteps; ++i) {
      amounts[ink] = static_cast<double>(i) / kSteps;
      const double light = dkRGBGetLight(space.ToRGB(amounts.data()));
      // Compared with the darkest so far, so that small steps add up: if each is lighter by 0.006,
      // the fourth is refused.
      if (light > darkest + kLighter || light < darkest - kLeap) return false;
      darkest = std::min(darkest, light);
    }
  }
  return true;
}

bool dkShadingIsPlain(const DKDict* shading) {
  constexpr double kLeast = 1e-3;
  const std::int64_t kind = dkDictGetInt(shading, DKN.ShadingType);
  const std::vector<double> at = numbers(shading, DKN.Coords);
  std::vector<double> domain = numbers(shading, DKN.Domain);
  if (domain.empty()) domain = {0, 1};
  const DKObj functions = dkDictGet(shading, DKN.Function);
  // Of several functions, only the domain of the first is compared below.
  const DKDict* function = functions.asArray() ? dkArrayGet(functions.array, 0).asDict() : functions.asDict();
  const std::vector<double> known = numbers(function, DKN.Domain);
  const DKName space = dkArrayGet(dkDictGetArray(shading, DKN.ColorSpace), 0).asName();
  if (dkDictFind(shading, dkNameCreate("Background")) || space == DKN.Indexed) return false;
  if (!dkFunctionStaysIn(functions, dkDictGet(shading, DKN.ColorSpace))) return false;
  // The higher kinds are meshes, which have their places in their data and not in Coords.
  if (kind > 3) return true;
  if (domain.size() != known.size()) return false;
  // The function has to cover the whole domain of the shading: one known from 0 to 0.5 is refused
  // for a shading from 0 to 1.
  for (std::size_t i = 0; i + 1 < domain.size(); i += 2)
    if (domain[i] >= domain[i + 1] || known[i] > domain[i] || known[i + 1] < domain[i + 1]) return false;
  if (kind == 2) return at.size() == 4 && std::hypot(at[2] - at[0], at[3] - at[1]) > kLeast;
  // Coords are x, y and radius of two circles. 10 10 0 and 10 10 50 share a centre but differ by
  // 50 in radius, which is enough; the same circle twice gives 0 and is refused.
  return kind == 1 || (at.size() == 6 && at[2] >= 0 && at[5] >= 0 &&
                       std::hypot(at[3] - at[0], at[4] - at[1]) + std::fabs(at[5] - at[2]) > kLeast);
}

bool dkProfileIsPlain(const DKColourSpace& space) {
  constexpr double kDark = 0.3, kLight = 0.8;
  const std::size_t count = space.components;
  // Room for four components, so a space with more must not be passed in.
  const double none[4] = {0, 0, 0, 0}, full[4] = {1, 1, 1, 1}, half[4] = {0.5, 0.5, 0.5, 0.5};
  const double low = dkRGBGetLight(space.ToRGB(none)), high = dkRGBGetLight(space.ToRGB(full)),
               middle = dkRGBGetLight(space.ToRGB(half));
  // With four components, which are inks, nothing is light and full is dark; with fewer it is the
  // other way round.
  if (count == 4 ? low < kLight || high > kDark : low > kDark || high < kLight) return false;
  if (count != 4 && (middle < 0.2 || middle > 0.85)) return false;
  // Each part changes its own colour most; inks take it away.
  for (std::size_t i = 0; count >= 3 && i < 3; ++i) {
    double one[4] = {0, 0, 0, 0};
    one[i] = 1;
    const DKRGB colour = space.ToRGB(one);
    const float parts[3] = {colour.r, colour.g, colour.b};
    // Full red has to be strongest in red, while full cyan has to leave red the weakest, then
    // magenta green and yellow blue.
    const auto own = count == 3 ? std::ranges::max_element(parts) : std::ranges::min_element(parts);
    if (own - parts != static_cast<std::ptrdiff_t>(i)) return false;
  }
  return true;
}

bool dkVisualMultiplies(const DKVisual* visual) {
  for (; visual; visual = visual->parent) {
    // Asked before the group's isolation, as the blending of a group itself still meets what lies
    // under the group.
    if (visual->gstate && visual->gstate->blend == DKBlend::Multiply) return true;
    const auto* group = visual->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(visual) : nullptr;
    if (group && group->transparency && group->isolated) return false;  // it has nothing below it
  }
  return false;
}

bool dkVisualIsBlendedAlike(const DKVisual* visual) {
  const DKGState* state = visual->gstate;
  if (!state) return true;
  // On bare paper some programs blend with white, and others with nothing: these have to give the same.
  if (state->blend != DKBlend::Normal && state->blend != DKBlend::Multiply && state->blend != DKBlend::Darken)
    return false;
  // Some programs show what a press would print: what is light there leaves the inks below.
  const auto shines = [&](const DKColour& colour, DKName key) {
    constexpr double kLight = 0.6;
    if (colour.isPattern() && colour.pattern.isNull()) return true;  // for some it is black
    using Family = DKColourSpace::Family;
    // Without overprint, or without a known space, the colour just covers what is below.
    if (!dkDictGet(state->ext, key).asBool() || !colour.space) return false;
    const Family family = colour.space->family;
    const bool inks = (family == Family::CMYK && dkDictGetInt(state->ext, dkNameCreate("OPM")) == 1) ||
                      family == Family::Separation || family == Family::DeviceN;
    return inks && dkRGBGetLight(colour.rgb()) > kLight;
  };
  // Fills go by "op" where it is there, and otherwise by "OP", which lines always use.
  const DKName stroke = dkNameCreate("OP"),
               fill = dkDictFind(state->ext, dkNameCreate("op")) ? dkNameCreate("op") : stroke;
  // For a group only its blending counts here; its colours paint nothing by themselves.
  const bool group = visual->kind == DKVisualKind::Group;
  return group || (!(dkVisIsFilled(visual) && shines(state->fill, fill)) &&
                   !(dkVisIsStroked(visual) && shines(state->stroke, stroke)));
}

bool dkVisualIsOpaque(const DKVisual* visual) {
  const DKGState* state = visual->gstate;
  const bool drawn = visual->kind == DKVisualKind::Path || visual->kind == DKVisualKind::Text,
             group = visual->kind == DKVisualKind::Group && !static_cast<const DKGroup*>(visual)->transparency;
  // Groups without transparency pass, since what they hold is judged piece by piece. An opacity
  // counts only where it is used: a path that is only stroked may have any fillAlpha, but pictures
  // and shadings go by it.
  return !state || group || visual->kind == DKVisualKind::Mark ||
         (state->blend == DKBlend::Normal && !state->softMask &&
          (state->fillAlpha == 1 || (drawn && !dkVisIsFilled(visual))) &&
          (state->strokeAlpha == 1 || !drawn || !dkVisIsStroked(visual)));
}

bool dkVisualShinesAlike(DKDoc* doc, const DKVisual* visual) {
  constexpr double kThin = 0.1;  // of its height
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  const auto* image = visual->kind == DKVisualKind::Image ? static_cast<const DKImage*>(visual) : nullptr;
  const double height = path ? dkPathGetBounds(path->path).height() : visual->bbox.height();
  const DKGroup* around = visual->parent;
  while (around && !around->knockout) around = around->parent;
  // Reads the graphics state unchecked, so the caller has to ask dkVisualIsOpaque first, which
  // accepts objects without one.
  const bool tiled = visual->gstate->fill.isPattern() && dkVisIsFilled(visual) &&
                     dkDictGetInt(dkDocResolve(doc, visual->gstate->fill.pattern).asDict(), DKN.PatternType) == 1,
             edged = dkVisIsFilled(visual) && dkVisGetLineWidth(visual) > kThin * height,
             masked = visual->gstate->softMask && (image ? dkDictFind(image->stream->dict, DKN.Mask) != nullptr
                                                         : visual->kind == DKVisualKind::Shading);
  return !around && !tiled && !edged && !masked;
}

bool dkVisualIsLinedAlike(const DKVisual* visual) {
  constexpr double kThinnest = 0.1;  // points
  constexpr int kRound = 1;
  if (visual->kind == DKVisualKind::Group || !dkVisIsStroked(visual)) return true;
  if (visual->gstate->stroke.isPattern()) return false;  // some draw none
  if (visual->kind == DKVisualKind::Path && hasLongTips(static_cast<const DKPathObject*>(visual))) return false;
  const DKDash& dash = visual->gstate->dash;
  const bool dots =
      std::any_of(dash.lengths, dash.lengths + dash.count, [](double length) { return length < kThinnest; });
  // Dashes of 0 and 4 pass on a path with round caps, which make dots of them, and are refused
  // with others. Text may have no dashes at all, and without a fill its line needs a width of 0.1;
  // for paths the width isn't judged here.
  return (!dots || visual->gstate->lineCap == kRound) && (visual->kind == DKVisualKind::Path || dash.count == 0) &&
         (visual->kind == DKVisualKind::Path || dkVisIsFilled(visual) || dkVisGetLineWidth(visual) >= kThinnest);
}
