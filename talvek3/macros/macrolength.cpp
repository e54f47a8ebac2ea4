#include "talvek3/macros/macrolength.h"

#include <algorithm>

#include "global/vnkerror.h"
#include "global/vnknumbers.h"

int macroAppendLength(double points, const Srep::Arguments& arguments, std::string& out, std::size_t from) {
  for (std::size_t i = from; i < arguments.size(); ++i) {
    const std::string& unit = arguments[i];
    constexpr double kInch = 72, kCentimetres = 2.54, kTwips = 20, kPixels = 96;
    double scale = 0;
    if (unit == "cm")
      points *= kCentimetres / kInch;
    else if (unit == "mm")
      points *= 10 * kCentimetres / kInch;
    else if (unit == "in")
      points /= kInch;
    else if (unit == "tw")
      return vnkAppendFixed(out, points * kTwips, 0), 0;
    else if (unit == "px")
      return vnkAppendFixed(out, std::max(points * kPixels / kInch, 1.0), 0), 0;
    else if (vnkReadReal(unit, scale) == 0 || scale == 0)
      return vnkErrorSet(VNK_SYNTAX, "Invalid argument: %s", unit.c_str());
    else
      points *= scale;
  }
  vnkAppendFixed(out, points, 2);
  return 0;
}
