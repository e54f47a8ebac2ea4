/*
 * Draws a page, or one box of it, into a new surface. ripRender settles the box, gets the content,
 * fills the RipShared that its painters work with, paints the page's objects and then the
 * annotations over them. ripRenderBands cuts the same box into strips and sends each through
 * ripRender, so limits and looks are handled in one place. Boxes count in pixels of the whole
 * shown page, also those of a band.
 */
#include "rip/rip.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dklayoutinfo.h"
#include "dkd/form/dkannot.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "rip/rippainter.h"
#include "rip/ripupdate.h"

static constexpr double kMostPixels = 1e8;
static constexpr int kBandPixels = 1 << 24;
static constexpr double kPale = 0.25;

RipBox ripPageBox(const DKPage* page, double scaleX, double scaleY) {
  // The small deduction keeps rounding noise from adding a pixel: 595.0004 becomes 595, but 595.3
  // becomes 596.
  const auto size = [](double points) { return static_cast<int>(std::clamp(std::ceil(points - 1e-3), 1.0, 1e6)); };
  return {0, 0, size(dkPageGetShownWidth(page) * scaleX), size(dkPageGetShownHeight(page) * scaleY)};
}

RipBox ripBoxToDraw(const RipParams& params) {
  const RipBox whole = ripPageBox(params.page, params.scaleX, params.scaleY);
  return params.area.empty() ? whole : ripBoxIntersect(params.area, whole);
}

int ripRender(const RipParams& params, std::unique_ptr<RipSurface>& surface) {
  DKPage* page = params.page;
  const RipBox area = ripBoxToDraw(params);
  if (area.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "Nothing of the page lies there");
  // Sides can reach a million pixels each, so the product is taken as a double; an int would
  // overflow.
  if (static_cast<double>(area.width()) * area.height() > kMostPixels)
    return vnkErrorSet(VNK_LIMIT, "The picture would be too large");
  RipUpdates updates(params.update);
  const DKPageContent* content = params.content ? params.content : dkPageGetContent(page, params.progress);
  if (!content) return VNK_CANCEL;
  RipShared shared;
  shared.doc = page->doc;
  shared.progress = params.progress;
  shared.look = params;
  shared.blackAndWhite = params.device == RipDevice::Bitmap;
  shared.updates = &updates;
  if (dkDocGetOCRCorrectionMode(page->doc)) {
    shared.look.hiddenText = true;
    shared.look.strength = kPale;
  }
  // Where objects blend, the page is composed by itself and only then laid on the paper, with which nothing blends.
  const bool paper = params.device != RipDevice::RGBA;
  const bool group = paper && shared.inside(content->root).blends;
  surface = std::make_unique<RipSurface>(
      area, paper && !group, params.device == RipDevice::CMYK ? RipPixel::CMYK : RipPixel::RGB, params.progress);
  if (params.device == RipDevice::Bitmap) surface->SetHardEdges();
  updates.SetSurface(*surface);
  shared.screen = params.screen;
  // Where letters are mixed with what lies below them later, their edges can't have colours.
  if (paper && !group && params.device == RipDevice::RGB) shared.paper = surface.get();
  // Turns the y axis over: with a height of 800 points and a scale of 2, y = 800 becomes row 0 and
  // y = 0 row 1600.
  const DKMatrix toDevice = dkMatrixConcat(
      dkPageGetMatrix(page), {params.scaleX, 0, 0, -params.scaleY, 0, dkPageGetShownHeight(page) * params.scaleY});
  RipPainter painter(shared, *surface, {area, {}});
  int objects = 0;
  for (const DKVisual* each = content->root->first; each; each = each->next) ++objects;
  RipSteps steps(params.progress, params.progressSpan, objects);
  painter.Draw(content->root, toDevice, page->resources, &steps);
  if (group) surface->LayOnWhite();
  // The painters below use the same object, so outlines, paleness and the rest must be reset
  // before they start.
  shared.look = {};
  if (params.annotations && !params.content) {
    for (const auto& appearance : dkPageGetAppearances(page, params.annotView)) {
      RipPainter over(shared, *surface, {area, {}});
      over.Draw(appearance->root, toDevice, page->resources);
    }
  }
  if (params.progress && params.progress->cancelled()) return VNK_CANCEL;
  // Only ever set to true, so that one flag gathers the flaws of several bands; the caller has to
  // clear it.
  if (params.flawed && (shared.flawed || !content->complete)) *params.flawed = true;
  return 0;
}

int ripRenderBands(const RipParams& params, const std::function<int(RipSurface&)>& use) {
  const RipBox area = ripBoxToDraw(params);
  if (area.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "Nothing of the page lies there");
  // A sheet 10000 pixels wide gets bands of 1677 rows.
  const int rows = std::max(1, kBandPixels / area.width());
  RipParams band = params;
  for (int top = area.top; top < area.bottom; top += rows) {
    // Can't be empty here, which matters because an empty area would mean the whole page.
    band.area = {area.left, top, area.right, std::min(top + rows, area.bottom)};
    band.progressSpan = params.progressSpan * band.area.height() / area.height();
    // Freed before the next band is drawn, so `use` must not hold on to it.
    std::unique_ptr<RipSurface> surface;
    if (const int error = ripRender(band, surface)) return error;
    if (const int error = use(*surface)) return error;
  }
  return 0;
}
