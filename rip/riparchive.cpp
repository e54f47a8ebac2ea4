/*
 * Renders a rectangle of a page, given in points with y upward, without annotations and packs it
 * as three bytes a pixel. The picture is filled only after the drawing succeeded.
 */
#include "rip/riparchive.h"

#include <cmath>

#include "dkd/visual/dkpagecontent.h"
#include "rip/rip.h"

int ripArchiveDraw(DKPage* page, const Rect& place, double scale, VNKProgress* progress, DKPDFAPicture& picture) {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = scale;
  params.content = dkPageGetContent(page);
  params.annotations = false;
  params.progress = progress;
  const double height = dkPageGetShownHeight(page);
  // Rounds outward, so that pixels touched in part are included: at scale 2, 10.3 to 20.3 points
  // become columns 20 to 41.
  const auto pixel = [scale](double points, bool up) {
    return static_cast<int>(up ? std::ceil(points * scale) : std::floor(points * scale));
  };
  params.area = {pixel(place.left, false), pixel(height - place.top, false), pixel(place.right, true),
                 pixel(height - place.bottom, true)};
  const RipBox box = ripBoxToDraw(params);
  std::unique_ptr<RipSurface> surface;
  if (const int error = ripRender(params, surface)) return error;
  picture.width = box.width();
  picture.height = box.height();
  // The place that the whole pixels cover, not the one asked for: in that example 10 to 20.5
  // points.
  picture.place = {height - box.top / scale, box.left / scale, height - box.bottom / scale, box.right / scale};
  picture.rgb.clear();
  picture.rgb.reserve(static_cast<std::size_t>(box.width()) * static_cast<std::size_t>(box.height()) * 3);
  for (int y = box.top; y < box.bottom; ++y) {
    const std::uint8_t* at = surface->at(box.left, y);
    for (int x = 0; x < box.width(); ++x, at += 4) picture.rgb.append(reinterpret_cast<const char*>(at), 3);
  }
  return 0;
}
