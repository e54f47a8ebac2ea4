/*
 * Puts an image file on a page, either freely within an area or in the place of another object.
 * The file is read first, then the matrix is worked out, and only then does the tree change: the
 * new image goes in behind its target, takes over what it needs from it, and the target is
 * removed. If the image sticks out of the old frame, it is clipped at the end. Frames count their
 * corners from the lower left through the upper left, so side 0 to 1 is up and 0 to 3 is across.
 */
#include "dkd/visual/dkinsertimage.h"

#include <algorithm>

#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkgstate.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

using Fit = DKInsertImage::Fit;

// From the unit square to page space, upright as the page is shown.
bool placeFreely(const DKPage* page, const DKInsertImage& request, const DKImageXObject& file, DKMatrix& matrix) {
  const Rect& area = request.area;
  DKMatrix back;
  if (area.width() <= 0 || area.height() <= 0 || !calcInverseMatrix(back, dkPageGetMatrix(page))) return false;
  // The limit of 1 keeps small images from being enlarged. A file of 1200 by 600 in an area of 600
  // by 600 gets the scale 0.5 and covers 600 by 300.
  const double scale = std::min({area.width() / file.width, area.height() / file.height, 1.0});
  const double width = file.width * scale, height = file.height * scale;
  const Point middle = dkMiddleWithin(area, width, height, request.middle.value_or(rectCentre(area)));
  // The area is in the space of the page as shown, so the placed square has to go back through the
  // inverse of the page's matrix.
  matrix = dkMatrixConcat({width, 0, 0, height, middle.x - width / 2, middle.y - height / 2}, back);
  return true;
}

DKImage* asImage(DKVisual* visual) {
  return visual && visual->kind == DKVisualKind::Image ? static_cast<DKImage*>(visual) : nullptr;
}

Fit fitFor(const DKInsertImage& request, const DKImageFit& tag) {
  const DKImage* old = asImage(request.target);
  if (request.fit != DKInsertImage::Tagged) return request.fit;
  // A tag counts only on an image that has a name and is unscaled; then the new picture fills the
  // frame. Otherwise it is fitted inside.
  return old && !dkImageGetName(old).empty() && tag.scale == 1 ? DKInsertImage::Fill : DKInsertImage::Inside;
}

// Scans often lie on their side, and their pages are shown turned: the frame begins at the corner that people see at
// the lower left.
Quad uprightAsShown(const DKPage* page, const Quad& frame) {
  const Quad shown = dkQuadTransform(frame, dkPageGetMatrix(page));
  const auto steepness = [&shown](int corner) {
    const Point from = shown.p[corner], to = shown.p[(corner + 1) % 4];
    // The rise of a side by its length, from -1 to 1; the side that rises most becomes the left
    // one. The tolerance prevents a division by zero for a side without length.
    return (to.y - from.y) / std::max(pointsDistance(from, to), kGeometryTolerance);
  };
  Quad upright = frame;
  const int first = std::ranges::max({0, 1, 2, 3}, {}, steepness);
  // Turns the order of the corners, not the frame. On a page shown turned clockwise by 90 degrees,
  // p[3] comes first.
  std::rotate(upright.p, upright.p + first, upright.p + 4);
  return upright;
}

// Along the edges of a frame, however it is turned. `covered` is the part of the frame's sides that the image takes;
// more than 1 sticks out.
struct Covered {
  double across = 1, up = 1;
};
DKMatrix placeIn(const Quad& frame, const DKImageXObject& file, Fit fit, const DKImageFit& tag, Covered& covered) {
  const double across = pointsDistance(frame.p[0], frame.p[3]), up = pointsDistance(frame.p[0], frame.p[1]);
  const double scaleX = across / file.width, scaleY = up / file.height;
  if (fit != DKInsertImage::Stretch) {
    // In a frame of 200 by 100, a file of 100 by 100 has the scales 2 and 1. Fill takes 2 and
    // covers 1 across and 2 up; the others take 1 and cover 0.5 and 1. Stretch keeps both at 1.
    const double scale = fit == DKInsertImage::Fill ? std::max(scaleX, scaleY) : std::min(scaleX, scaleY);
    covered = {scale / scaleX, scale / scaleY};
  }
  // The free part of the frame goes before the image by its alignment, the middle unless the tag
  // says otherwise. When the image sticks out this is negative: with 2 covered up, y is -0.5, and
  // half a frame hangs out on either side.
  const double x = (1 - covered.across) * (tag.alignH == 'L' ? 0 : tag.alignH == 'R' ? 1 : 0.5);
  const double y = (1 - covered.up) * (tag.alignV == 'B' ? 0 : tag.alignV == 'T' ? 1 : 0.5);
  const Point o = frame.p[0], a{frame.p[3].x - o.x, frame.p[3].y - o.y}, b{frame.p[1].x - o.x, frame.p[1].y - o.y};
  return {a.x * covered.across, a.y * covered.across,    b.x * covered.up,
          b.y * covered.up,     o.x + x * a.x + y * b.x, o.y + x * a.y + y * b.y};
}

bool hasSamePixels(const DKDict* one, const DKDict* other) {
  return dkDictGetInt(one, DKN.Width) == dkDictGetInt(other, DKN.Width) &&
         dkDictGetInt(one, DKN.Height) == dkDictGetInt(other, DKN.Height);
}

// A picture that was edited elsewhere comes back without its transparency. Any other would be cut out in the shape of
// the old one. Colours that were made transparent there mean nothing here.
void takeOver(DKPage* page, DKImage* old, DKImage* image, const DKImageFit& tag) {
  DKDict* dict = image->stream->dict;
  if (!dkDictFind(dict, DKN.SMask) && hasSamePixels(old->stream->dict, dict)) {
    for (const DKName key : {DKN.SMask, DKN.Mask}) {
      const DKObj* mask = dkDictFind(old->stream->dict, key);
      // Mask can also be an array of colours, which isn't taken over; only streams are.
      if (mask && dkDictGet(old->stream->dict, key).asStream()) dkDictPut(dict, key, *mask);
    }
  }
  const istr name = dkImageGetName(old);
  if (name.empty()) return;
  dkImageSetName(page, image, name);
  dkImageSetFit(page, image, tag);
}

int cropTo(DKPage* page, DKImage* image, const Quad& frame) {
  DKGroup* clip = nullptr;
  // The clip is first made for the upright box around the frame, then its points are replaced by
  // the frame's own corners, as a turned frame is smaller than its box. The bounds must be worked
  // out again after that.
  if (const int error = dkVisClipToRect(page, image, image, rectFromQuad(frame), clip)) return error;
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(4);
  std::copy(frame.p, frame.p + 4, points);
  clip->path.points = points;
  dkVisUpdateBounds(clip);
  return 0;
}

// The clip of the old image may have done all that is needed.
bool isSeenIn(const DKImage* image, const Quad& frame) {
  constexpr double kNear = 0.1;
  const Quad seen = dkVisGetFrame(image);
  // Corners are compared in their order, so the same frame counted from another corner is not
  // equal.
  return std::equal(seen.p, seen.p + 4, frame.p, [](Point a, Point b) { return pointsNear(a, b, kNear); });
}

}  // namespace

Point dkMiddleWithin(const Rect& area, double width, double height, Point wanted) {
  const auto within = [](double low, double high, double size, double value) {
    // The lower bound is applied last and wins when the image is larger than the area. From 0 to
    // 100, a size of 40 wanted at 90 is centred at 80; a size of 120 is centred at 60 and so
    // begins at the lower edge. std::clamp would not allow such crossed bounds.
    return std::max(std::min(value, high - size / 2), low + size / 2);
  };
  return {within(area.left, area.right, width, wanted.x), within(area.bottom, area.top, height, wanted.y)};
}

int dkInsertImageApply(DKPage* page, const DKInsertImage& request, DKImage*& image) {
  DKVisual* target = request.target;
  DKImage* old = asImage(target);
  DKImageXObject file;
  // Comes before any change to the tree, so a file that can't be read leaves the page's objects as
  // they were.
  if (const int error = dkImageBuildXObject(page->doc, request.path, file)) return error;
  DKPageContent* content = dkPageGetContent(page);
  image = content->pool.New<DKImage>();
  image->kind = DKVisualKind::Image;
  const DKImageFit tag = old ? dkImageGetFit(old) : DKImageFit();
  const Fit fit = fitFor(request, tag);
  Quad frame = target ? dkVisGetFrame(target) : Quad();
  if (target && page->rotation != 0) frame = uprightAsShown(page, frame);
  Covered covered;
  // `covered` stays at 1 here, so an image that takes the old matrix isn't cropped. If the target
  // is no image, this fit works like Inside.
  if (fit == DKInsertImage::SamePixels && old)
    image->matrix = old->matrix;
  else if (target)
    image->matrix = placeIn(frame, file, fit, tag, covered);
  DKMatrix back;
  // With a target the inverse itself isn't used; it only shows that the frame has an extent in
  // both directions. This must come before file.upright is joined to the matrix.
  if (!(target ? calcInverseMatrix(back, image->matrix) : placeFreely(page, request, file, image->matrix)))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no room for the image");
  image->matrix = dkMatrixConcat(file.upright, image->matrix);
  image->stream = file.stream;
  image->ref = file.ref;
  if (target) {
    image->gstate = target->gstate;  // with its clip and its opacity
  } else {
    auto* state = content->pool.New<DKGState>();
    state->fill = state->stroke = dkInitialColour();
    image->gstate = state;
  }
  dkVisUpdateBounds(image);
  DKGroup* group = target ? target->parent : content->root;
  // The target has to be still in its group, as it marks the place in the painting order. Without
  // one the image goes behind the last object of the root, on top of the page.
  if (const int error = dkVisInsertAfter(page, group, target ? target : group->last, image)) return error;
  if (!target) return 0;
  if (old) takeOver(page, old, image, tag);
  // Only now can the old image go, since its mask, name and fit have been read. If the insertion
  // failed, it is still there.
  if (const int error = dkPageRemoveVisObject(page, target)) return error;
  const bool sticksOut = covered.across > 1 + kGeometryTolerance || covered.up > 1 + kGeometryTolerance;
  return sticksOut && !isSeenIn(image, frame) ? cropTo(page, image, frame) : 0;
}
