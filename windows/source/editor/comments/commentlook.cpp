/*
 * Renders single annotations to pictures. Both uses end in draw: DrawComment gives it the real
 * page at the scale of the view, while the icon functions describe a new annotation and drawIcon
 * places that on a page of a temporary document. What can't be drawn gives an empty picture.
 */
#include "editor/comments/commentlook.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "editor/comments/annotmaster.h"
#include "global/vnkerror.h"
#include "rip/rip.h"
#include "sevo/view/view.h"

namespace {

constexpr double kMostPixels = 4e6;  // a picture that only follows the mouse may be coarse

// `box` in points of the page as it is shown.
QImage draw(DKPage* page, const DKDict* annot, const Rect& box, double scale, const DKAnnotView& annots) {
  const VNKErrorGuard guard;
  const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, annot, annots);
  if (!look || rectIsEmpty(box)) return {};
  // Pixels grow with the square of the scale, hence the root. A box of 1000 by 1000 points at
  // scale 4 would take 16 million; here the scale falls to 2.
  scale = std::min(scale, std::sqrt(kMostPixels / rectArea(box)));
  const double height = dkPageGetShownHeight(page);
  const auto pixel = [scale](double at) { return static_cast<int>(std::lround(at * scale)); };
  RipParams params;
  params.page = page;
  params.device = RipDevice::RGBA;
  params.scaleX = params.scaleY = scale;
  // Pages count upwards and pixels downwards. On a page 800 high at scale 2, a box from 700 down
  // to 600 covers the rows 200 to 400.
  params.area = {pixel(box.left), pixel(height - box.top), pixel(box.right), pixel(height - box.bottom)};
  params.content = look.get();
  std::unique_ptr<RipSurface> surface;
  if (params.area.empty() || ripRender(params, surface) || !surface) return {};
  const RipBox& drawn = surface->box();
  // Only what lies on the page is drawn.
  QImage image(params.area.width(), params.area.height(), QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  // If the box starts 10 pixels left of the page, the drawn part moves right by 10. The inner
  // image only borrows the memory of `surface`, so it has to be copied while that lives.
  QPainter(&image).drawImage(drawn.left - params.area.left, drawn.top - params.area.top,
                             QImage(surface->at(drawn.left, drawn.top), drawn.width(), drawn.height(),
                                    qsizetype{4} * drawn.width(), QImage::Format_RGBA8888_Premultiplied));
  return image;
}

// Of a comment that is made for nothing else.
QIcon drawIcon(const DKNewComment& comment, Point size, const QColor& ground = Qt::transparent) {
  constexpr double kScale = 2;  // for sharp screens
  const VNKErrorGuard guard;
  const std::unique_ptr<DKDoc> doc = dkDocCreate(size.x, size.y);
  DKPage* page = doc ? dkDocGetPage(doc.get(), 0) : nullptr;
  const DKDict* annot = page ? dkAnnotItemNew(page, comment) : nullptr;
  if (!annot) return {};
  const QImage look = draw(page, annot, {size.y, 0, 0, size.x}, kScale, {});
  QPixmap picture(look.size());
  picture.fill(ground);
  QPainter(&picture).drawImage(0, 0, look);
  // The picture has twice the pixels; this makes 36 rows show as 18.
  picture.setDevicePixelRatio(kScale);
  return picture;
}

}  // namespace

QImage DrawComment(const CTalvekSevoView& view, const Comment& comment) {
  DKPage* page = view.GetDKPage(comment.page);
  Rect rect;
  const double zoom = view.GetZoomScale();
  // What is seen depends on the zoom, so the same zoom goes to draw as well.
  if (!page || !dkAnnotGetSeenRect(page, comment.annot, rect, zoom)) return {};
  return draw(page, comment.annot, dkRectTransform(rect, dkPageGetMatrix(page)),
              view.column().zoom() * view.devicePixelRatioF(), {zoom});
}

QIcon DrawNoteIcon(const std::string& name, const DKRGB& colour) {
  const DKNoteIcon& icon = dkNoteIconFind(name);
  DKNewComment note;
  note.subtype = DKN.Text;
  note.name = name;
  note.colour = colour;
  note.rect = {icon.height, 0, 0, icon.width};
  return drawIcon(note, {icon.width, icon.height});
}

QIcon DrawStampIcon(const std::string& name) {
  constexpr double kHeight = 18;
  DKNewComment stamp;
  stamp.subtype = DKN.Stamp;
  stamp.name = name;
  // Needed only to ask for the size of the stamp.
  const std::unique_ptr<DKDoc> doc = dkDocCreate(1, 1);
  const Point size = dkStampGetSize(doc.get(), name);
  if (size.y <= 0) return {};
  // Keeps the proportions: 150 by 50 becomes 54 by 18. The test above keeps the division from a
  // height of zero.
  const double width = size.x * kHeight / size.y;
  stamp.rect = {kHeight, 0, 0, width};
  return drawIcon(stamp, {width, kHeight}, Qt::white);  // their colours are made for paper
}
