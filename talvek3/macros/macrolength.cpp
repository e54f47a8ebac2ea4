#include "talvek3/macros/macrolength.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "global/vnkerror.h"
#include "global/vnknumbers.h"

int macroAppendLength(double points, const Srep::Arguments& arguments, std::string& out, std::size_t from) {
  constexpr double kInch = 72, kCentimetres = 2.54, kTwips = 20, kPixels = 96;
  constexpr double kMostTwips = 31'600;  // that word processors take
  constexpr struct {
    std::string_view name;
    double perPoint;
    int decimals = 2;
    double least = -HUGE_VAL, most = HUGE_VAL;
  } kUnits[] = {{"cm", kCentimetres / kInch},
                {"mm", 10 * kCentimetres / kInch},
                {"in", 1 / kInch},
                {"tw", kTwips, 0, -HUGE_VAL, kMostTwips},
                {"px", kPixels / kInch, 0, 1}};
  const auto* chosen = std::end(kUnits);
  for (std::size_t i = from; i < arguments.size(); ++i) {
    const auto* unit = std::ranges::find(kUnits, arguments[i], [](const auto& each) { return each.name; });
    double scale = 0;
    if (unit != std::end(kUnits))
      chosen = std::min(chosen, unit);
    else if (vnkReadReal(arguments[i], scale) == 0 || scale == 0)
      return vnkErrorSet(VNK_SYNTAX, "Invalid argument: %s", arguments[i].c_str());
    else
      points *= scale;
  }
  if (chosen == std::end(kUnits)) return vnkAppendFixed(out, points, 2), 0;
  return vnkAppendFixed(out, std::clamp(points * chosen->perPoint, chosen->least, chosen->most), chosen->decimals), 0;
}
