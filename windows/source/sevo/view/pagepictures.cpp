#include "sevo/view/pagepictures.h"

#include <QLabel>
#include <QPainter>
#include <algorithm>
#include <cmath>
#include <cstring>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "rip/rip.h"
#include "utils/prefs.h"

namespace {

constexpr int kOlderNear = 5;         // pages around the current one that may show an older picture
constexpr int kWholePage = 3000;      // device pixels up to which a page is drawn whole
constexpr int kPatchBytes = 1 << 19;  // drawn at once: more would be new memory, which costs more than the drawing

// The pixels of a surface, which must live longer: a copy of a large one would take as long as drawing it.
QImage imageOn(RipSurface& surface, QImageCleanupFunction release = nullptr) {
  const RipBox& box = surface.box();
  return QImage(surface.at(box.left, box.top), box.width(), box.height(), qsizetype{4} * box.width(),
                QImage::Format_RGBA8888_Premultiplied, release, &surface);
}

// The same; the surface goes with the image.
QImage imageOf(std::unique_ptr<RipSurface> surface) {
  return imageOn(*surface.release(), [](void* held) { delete static_cast<RipSurface*>(held); });
}

// As the desktop draws its own text: black letters have colours at their left edge when it uses those of the screen.
RipScreen screenOfDesktop() {
  constexpr int kColoured = 20;  // of 255
  QLabel letter(QStringLiteral("l"));
  QPalette colours;
  colours.setColor(QPalette::Window, Qt::white);
  colours.setColor(QPalette::WindowText, Qt::black);
  letter.setPalette(colours);
  letter.setAutoFillBackground(true);
  letter.resize(letter.sizeHint());
  const QImage picture = letter.grab().toImage().convertToFormat(QImage::Format_RGB32);
  int most = 0;
  for (int y = 0; y < picture.height(); ++y) {
    for (int x = 0; x < picture.width(); ++x) {
      const QRgb pixel = picture.pixel(x, y);
      if (pixel == qRgb(255, 255, 255)) continue;
      const int difference = qRed(pixel) - qBlue(pixel);
      if (std::abs(difference) > std::abs(most)) most = difference;
      break;
    }
  }
  return most > kColoured ? RipScreen::RGB : most < -kColoured ? RipScreen::BGR : RipScreen::Grey;
}

// The whole page, or what is seen with half as much again on every side.
QRect partToDraw(const QRect& whole, const PagePictures::Wish& wish) {
  if (whole.width() <= kWholePage && whole.height() <= kWholePage) return whole;
  const int x = wish.seen.width() / 2, y = wish.seen.height() / 2;
  return wish.seen.adjusted(-x, -y, x, y) & whole;
}

}  // namespace

bool PagePictures::Has(const Wish& wish) const {
  if (wish.seen.isEmpty()) return true;
  const auto found = pictures_.find(wish.page);
  if (found == pictures_.end() || found->second.scale != wish.scale) return false;
  const Picture& picture = found->second;
  // The place of a page in the window is rounded up, and can be a little larger than the page.
  return picture.failed || (picture.finished && picture.part.contains(wish.seen & picture.page));
}

RipParams PagePictures::paramsFor(DKPage* page, double scale, const QRect& part, const DKAnnotView& annots) const {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = scale;
  params.area = {part.left(), part.top(), part.right() + 1, part.bottom() + 1};
  params.outlines = dkSettings().outlineView;
  params.annotView = annots;
  params.fadeLocked = dkSettings().fadeLocked;
  params.showClips = clips_;
  static const RipScreen screen = screenOfDesktop();
  params.screen = screen;
  if (const TalvekPreferences& preferences = GetTalvekPreferences(); preferences.showChanges) {
    const ChangeColour& colour = preferences.GetChangeColour();
    params.changes = {colour.red, colour.green, colour.blue};
  }
  return params;
}

bool PagePictures::Patch(DKDoc* doc, int index, const QRectF& area, const DKAnnotView& annots) {
  const auto found = pictures_.find(index);
  if (found == pictures_.end() || !found->second.finished || older_.count(index)) return false;
  Picture& picture = found->second;
  DKPage* page = dkDocGetPage(doc, index);
  const double height = dkPageGetShownHeight(page), scale = picture.scale;
  const QRectF place(area.left() * scale, (height - area.bottom()) * scale, area.width() * scale,
                     area.height() * scale);
  const QRect part = place.toAlignedRect().adjusted(-1, -1, 1, 1) & picture.part;
  if (part.isEmpty()) return true;
  const int rows = std::max(1, kPatchBytes / (4 * part.width()));
  for (int top = part.top(); top <= part.bottom(); top += rows) {
    const QRect strip = part & QRect(part.left(), top, part.width(), rows);
    std::unique_ptr<RipSurface> surface;
    const int error = ripRender(paramsFor(page, scale, strip, annots), surface);
    vnkErrorClear();
    if (error || !surface) return false;
    const QImage patch = imageOn(*surface);
    const QPoint corner = strip.topLeft() - picture.part.topLeft();
    for (int y = 0; y < patch.height(); ++y) {
      std::memcpy(picture.image.scanLine(corner.y() + y) + std::ptrdiff_t{4} * corner.x(), patch.constScanLine(y),
                  std::size_t{4} * static_cast<std::size_t>(patch.width()));
    }
  }
  return true;
}

bool PagePictures::Draw(DKDoc* doc, const Wish& wish, const std::function<bool(bool)>& progress) {
  DKPage* page = dkDocGetPage(doc, wish.page);
  const RipBox box = ripPageBox(page, wish.scale, wish.scale);
  const QRect whole(0, 0, box.width(), box.height()), part = partToDraw(whole, wish);
  {
    Picture& picture = pictures_[wish.page];
    if (picture.finished) older_[wish.page] = std::exchange(picture, {});
    if (picture.scale != wish.scale || picture.part != part) picture = {{}, whole, part, wish.scale};
  }
  // The progress lets events through, and one of them may drop the picture.
  const auto picture = [&] {
    const auto found = pictures_.find(wish.page);
    return found == pictures_.end() ? nullptr : &found->second;
  };

  bool fresh = false;
  VNKProgress asked;
  VNKProgress::Callbacks callbacks;
  callbacks.cancel = [&] { return progress(std::exchange(fresh, false)) || !picture(); };
  asked.SetCallbacks(callbacks);

  RipParams params = paramsFor(page, wish.scale, part, wish.annots);
  params.progress = &asked;
  std::unique_ptr<RipSurface> surface;
  int updates = 0;
  params.update = [&](RipSurface& unfinished, const RipBox&) {
    fresh = true;
    // What an interrupted drawing has shown stays until this one has come as far.
    Picture* shown = picture();
    if (!shown || ++updates < shown->updates) return;
    shown->image = imageOn(unfinished);
    shown->updates = updates;
  };
  bool flawed = false;
  params.flawed = &flawed;
  const int error = ripRender(params, surface);
  vnkErrorClear();
  Picture* drawn = picture();
  if (!drawn) return false;
  if (error == VNK_CANCEL) {
    if (updates && updates == drawn->updates) drawn->image = imageOf(std::move(surface));
    return false;
  }
  if (surface) drawn->image = imageOf(std::move(surface));
  drawn->finished = error == 0;
  drawn->failed = error != 0;
  drawn->flawed = flawed;
  older_.erase(wish.page);
  return drawn->finished;
}

void PagePictures::Drop(int page) {
  const auto found = pictures_.find(page);
  if (found == pictures_.end()) return;
  if (found->second.finished) older_[page] = std::move(found->second);
  pictures_.erase(found);
}

void PagePictures::Drop(int first, int last) {
  if (first < 0) return DropAll();
  for (int page = first; page <= last; ++page) Drop(page);
}

void PagePictures::DropAll() {
  while (!pictures_.empty()) Drop(pictures_.begin()->first);
}

void PagePictures::Clear() {
  pictures_.clear();
  older_.clear();
}

bool PagePictures::TakeFlaw(int page) {
  const auto found = pictures_.find(page);
  return found != pictures_.end() && std::exchange(found->second.flawed, false);
}

void PagePictures::Limit(int current, qsizetype bytes) {
  std::erase_if(older_, [=](const auto& each) { return std::abs(each.first - current) > kOlderNear; });
  const auto total = [this] {
    qsizetype sum = 0;
    for (const auto* pictures : {&pictures_, &older_}) {
      for (const auto& [page, picture] : *pictures) sum += picture.image.sizeInBytes();
    }
    return sum;
  };
  while (pictures_.size() > 1 && total() > bytes) {
    const int first = pictures_.begin()->first, last = pictures_.rbegin()->first;
    const int farthest = current - first > last - current ? first : last;
    pictures_.erase(farthest);
    older_.erase(farthest);
  }
}

void PaintPaper(QPainter& painter, const QRect& place) {
  constexpr QRgb kOutline = 0xff707070;
  painter.fillRect(place.adjusted(-1, -1, 1, 1), QColor::fromRgb(kOutline));
  painter.fillRect(place, Qt::white);
}

void PagePictures::Paint(QPainter& painter, int page, const QRect& place, double scale, double ratio) const {
  // An unfinished picture is white where nothing was drawn yet, so it never hides an older one.
  const auto older = older_.find(page), newer = pictures_.find(page);
  if (older != older_.end())
    paint(painter, older->second, place, scale, ratio);
  else if (newer != pictures_.end())
    paint(painter, newer->second, place, scale, ratio);
}

void PagePictures::paint(QPainter& painter, const Picture& picture, const QRect& place, double scale,
                         double ratio) const {
  if (picture.image.isNull()) return;
  const double factor = scale / picture.scale;
  const QPointF corner(std::round(place.left() * ratio), std::round(place.top() * ratio));
  const QPointF at = corner + QPointF(picture.part.topLeft()) * factor;
  // At its own zoom a picture goes pixel by pixel, unless it is dragged round or larger.
  const bool dragged = painter.transform().type() > QTransform::TxTranslate;
  painter.setRenderHint(QPainter::SmoothPixmapTransform, factor != 1 || dragged);
  painter.drawImage(QRectF(at / ratio, QSizeF(picture.part.size()) * factor / ratio), picture.image);
}
