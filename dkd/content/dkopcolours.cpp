// Colour operators.
#include <algorithm>
#include <cmath>
#include <functional>

#include "dkd/content/dkinterpreter.h"
#include "dkd/object/dknames.h"

void DKInterpreter::setValues(DKColour& colour, const double* values, std::size_t count) {
  double* copy = pool_.NewArray<double>(std::max<std::size_t>(count, 4));
  std::copy_n(values, count, copy);
  // Some programs take what is beyond the end of the range as its end, and others as black.
  constexpr double kRounded = 0.01;
  using Family = DKColourSpace::Family;
  const Family family = colour.space->family;
  const bool free = family == Family::Lab || family == Family::Indexed || family == Family::Pattern;
  doubt(!free &&
        std::any_of(values, values + count, [](double value) { return value < -kRounded || value > 1 + kRounded; }));
  colour.values = copy;
  touch();
}

// Whether the content may choose any: that of a letter or a tile may have to leave this to what it is painted with.
bool DKInterpreter::choosesColour() {
  content_.coloured = true;
  doubt(content_.uncoloured);
  return !content_.uncoloured;
}

void DKInterpreter::setSpace(DKColour& colour) {
  if (!choosesColour()) return;
  // Only names: the document remembers spaces by their arrays, and one in the content would not last.
  const DKColourSpace* space = operand(0).asName() ? colourSpace(operand(0)) : nullptr;
  if (!space) return;
  doubt(!space->marks());  // some paint it all the same
  colour.space = space;
  colour.pattern = {};
  const std::vector<double> initial = space->Initial();
  setValues(colour, initial.data(), initial.size());
}

void DKInterpreter::setColour(DKColour& colour) {
  if (!choosesColour() || !colour.space) return;
  std::size_t count = operands_.size();
  if (const DKName name = operand(0).asName()) {
    --count;
    const DKObj pattern = resourceRef(DKN.Pattern, name);
    doubt(!colour.isPattern() || !ops_.empty());
    if (pattern.isNull() && colour.isPattern()) return;
    // Some files name a pattern without having chosen the space; others have a name behind plain numbers.
    if (!pattern.isNull() && !colour.isPattern()) colour.space = dkColourLoadSpace(doc_, DKObj(DKN.Pattern), nullptr);
    colour.pattern = pattern;
  }
  doubt(!std::all_of(operands_.begin(), operands_.begin() + static_cast<std::ptrdiff_t>(count),
                     std::mem_fn(&DKObj::isNumber)));
  double values[kMostComponents] = {};
  const std::size_t wanted = std::min(colour.space->components, kMostComponents);
  doubt(!colour.isPattern() && operands_.size() != wanted);
  for (std::size_t i = 0; i < wanted && i < count; ++i)
    values[i] = operands_[count - std::min(count, wanted) + i].asReal();
  // What lies between or beyond the colours of a space is rounded, cut or kept.
  using Family = DKColourSpace::Family;
  if (colour.space->family == Family::Indexed) doubt(values[0] != std::floor(values[0]));
  if (colour.space->family == Family::Lab) {
    const std::vector<double> ends = colour.space->DefaultDecode(8);
    for (std::size_t i = 0; i < wanted; ++i) doubt(values[i] < ends[2 * i] || values[i] > ends[2 * i + 1]);
  }
  setValues(colour, values, std::max<std::size_t>(wanted, 1));
}

void DKInterpreter::setDevice(DKColour& colour, DKColourSpace::Family family) {
  if (!choosesColour()) return;
  static const DKObj kNames[] = {DKObj(DKN.DeviceGray), DKObj(DKN.DeviceRGB), DKObj(DKN.DeviceCMYK)};
  const DKObj& name = kNames[family == DKColourSpace::Family::CMYK ? 2 : family == DKColourSpace::Family::RGB ? 1 : 0];
  const DKColourSpace* space = colourSpace(name);
  colour.space = space ? space : dkColourDevice(family);
  colour.pattern = {};
  double values[4];
  const std::size_t count = colour.space->components;
  for (std::size_t i = 0; i < count; ++i) values[i] = number(count - 1 - i);
  setValues(colour, values, count);
}

void DKInterpreter::opFillSpace() {
  setSpace(gstate_.fill);
}
void DKInterpreter::opStrokeSpace() {
  setSpace(gstate_.stroke);
}
void DKInterpreter::opFillColour() {
  setColour(gstate_.fill);
}
void DKInterpreter::opStrokeColour() {
  setColour(gstate_.stroke);
}
void DKInterpreter::opFillGrey() {
  setDevice(gstate_.fill, DKColourSpace::Family::Gray);
}
void DKInterpreter::opStrokeGrey() {
  setDevice(gstate_.stroke, DKColourSpace::Family::Gray);
}
void DKInterpreter::opFillRGB() {
  setDevice(gstate_.fill, DKColourSpace::Family::RGB);
}
void DKInterpreter::opStrokeRGB() {
  setDevice(gstate_.stroke, DKColourSpace::Family::RGB);
}
void DKInterpreter::opFillCMYK() {
  setDevice(gstate_.fill, DKColourSpace::Family::CMYK);
}
void DKInterpreter::opStrokeCMYK() {
  setDevice(gstate_.stroke, DKColourSpace::Family::CMYK);
}
