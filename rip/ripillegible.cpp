// Marks on words let them be read one by one, and can hide them together.
#include <algorithm>
#include <cmath>
#include <memory>

#include "dkd/form/dkcovered.h"
#include "rip/rip.h"
#include "rip/rippainter.h"

namespace {

std::unique_ptr<RipSurface> draw(DKPage* page, double scale, const std::set<DKRef>* without) {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = scale;
  params.annotView.without = without;
  std::unique_ptr<RipSurface> picture;
  return ripRender(params, picture) == 0 ? std::move(picture) : nullptr;
}

int lightAt(RipSurface& picture, int x, int y) {
  const std::uint8_t* pixel = picture.at(x, y);
  return (pixel[0] * 3 + pixel[1] * 6 + pixel[2]) / 10;
}

// How much of the mean distance between the light and the dark pixels of a word is left, from 0 to 1.
double contrastLeft(RipSurface& before, RipSurface& after, const RipBox& box) {
  int least = 255, most = 0;
  const auto forEach = [&](const auto& each) {
    for (int y = box.top; y < box.bottom; ++y)
      for (int x = box.left; x < box.right; ++x) each(x, y, lightAt(before, x, y));
  };
  forEach([&](int, int, int light) {
    least = std::min(least, light);
    most = std::max(most, light);
  });
  double count[2] = {}, was[2] = {}, is[2] = {};
  forEach([&](int x, int y, int light) {
    const int bright = 2 * light > least + most;
    count[bright] += 1;
    was[bright] += light;
    is[bright] += lightAt(after, x, y);
  });
  if (count[0] == 0 || count[1] == 0) return 1;
  return std::fabs(is[1] / count[1] - is[0] / count[0]) / (was[1] / count[1] - was[0] / count[0]);
}

}  // namespace

std::vector<bool> dkPageFindHidden(DKPage* page, const std::set<DKRef>& added, const std::vector<Rect>& words) {
  constexpr double kScale = 2, kMostPixels = 16e6;  // pixels a point, and of a picture
  constexpr double kLegible = 0.4, kMiddle = 0.2;   // of the contrast before; of a word's height, where it has ink
  std::vector<bool> hidden(words.size());
  if (words.empty()) return hidden;
  const double width = dkPageGetShownWidth(page), height = dkPageGetShownHeight(page);
  const double scale = std::min(kScale, std::sqrt(kMostPixels / std::max(width * height, 1.0)));
  const DKMatrix toPicture = dkMatrixConcat(dkPageGetMatrix(page), {scale, 0, 0, -scale, 0, height * scale});
  const auto before = draw(page, scale, &added), after = draw(page, scale, nullptr);
  for (std::size_t i = 0; i < words.size(); ++i) {
    Rect middle = words[i];
    rectGrow(middle, 0, -kMiddle * middle.height());
    const RipBox area = ripBoxAround(ripDeviceRect(middle, toPicture), ripPageBox(page, scale, scale));
    hidden[i] = !before || !after || (!area.empty() && contrastLeft(*before, *after, area) < kLegible);
  }
  return hidden;
}
