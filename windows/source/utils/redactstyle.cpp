/*
 * Turns the colour number and label of the preferences into the style for redacted places.
 */
#include "utils/redactstyle.h"

#include <algorithm>

#include "utils/prefs.h"

DKRedactStyle GetRedactStyle() {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  const auto last = static_cast<int>(std::size(kRedactColours)) - 1;
  // A number outside the table takes the nearest end, so 40 gives white.
  const RedactColour& colour = kRedactColours[std::clamp(preferences.redactColour, 0, last)];
  const auto share = [](int value) { return static_cast<float>(value) / 255; };
  return {{share(colour.red), share(colour.green), share(colour.blue)}, preferences.redactLabel};
}
