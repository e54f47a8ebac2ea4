#include "dkd/layout/dkrunaround.h"

#include <algorithm>

DKTLPush dkTLGalleyGetPush(const DKTLGalley& galley, double baseline, double size) {
  DKTLPush push;
  const double middle = baseline + kMiddleOfLetters * size;
  for (const Rect& place : galley.around) {
    if (middle >= place.top || middle <= place.bottom) continue;
    const double left = place.left - galley.box.left, right = galley.box.right - place.right;
    if (std::max(left, right) <= 0) continue;  // there is no room on either side
    if (left > right)
      push.right = std::max(push.right, galley.box.right - place.left);
    else
      push.left = std::max(push.left, place.right - galley.box.left);
  }
  return push;
}
