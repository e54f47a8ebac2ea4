// Without what may have come later both revisions have to give the same pixels, for the same objects always do. Then
// all that came later is drawn, too: every sign that it lies on has to stay legible.
#include "dkd/security/dksignlooks.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "rip/rip.h"

namespace {

using Picture = std::unique_ptr<RipSurface>;

constexpr double kScale = 2;          // pixels a point
constexpr double kMostPixels = 16e6;  // of a picture
constexpr double kLargest = 36;       // points: of a sign
constexpr double kLeast = 2.5;        // points: dots are there to write on
constexpr double kLine = 5;           // times as long as thick: "1" and "-" are shorter
constexpr double kAllAlong = 0.9;
constexpr int kContrast = 80;       // of 255
constexpr double kLegible = 0.3;    // of its contrast
constexpr double kReshaped = 0.12;  // of its place
constexpr std::size_t kMostLetters = 60;

// Letters, and drawings of their size. Long lines and boxes are there to write on.
class Signs {
 public:
  /// Who signs paints where he likes: in `places` signs have to keep their shape, too.
  Signs(RipSurface& before, RipSurface& after, const RipBox& box, double scale, const std::vector<RipBox>& places)
      : place_(box),
        width_(box.width()),
        height_(box.height()),
        scale_(scale),
        places_(places),
        before_(greysOf(before, box)),
        after_(greysOf(after, box)),
        ink_(inkOf(before_)),
        inkAfter_(inkOf(after_)) {
    dropLines();
  }

  /// The first one that reads otherwise in the second picture, as a box of the page; empty without one.
  RipBox FindOther() {
    std::vector<bool> left = ink_;
    for (int start = 0; start < width_ * height_; ++start) {
      if (!left[at(start)]) continue;
      const RipBox box = takeInk(left, start);
      if (isSign(box) && (contrast(after_, box) < kLegible * contrast(before_, box) || isReshaped(box)))
        return {box.left + place_.left, box.top + place_.top, box.right + place_.left, box.bottom + place_.top};
    }
    return {};
  }

 private:
  using Greys = std::vector<int>;
  using Ink = std::vector<bool>;

  static std::size_t at(int i) { return static_cast<std::size_t>(i); }

  static Greys greysOf(RipSurface& picture, const RipBox& box) {
    Greys greys;
    greys.reserve(at(box.width() * box.height()));
    for (int y = box.top; y < box.bottom; ++y) {
      const std::uint8_t* pixel = picture.at(box.left, y);
      for (int x = 0; x < box.width(); ++x, pixel += 4) greys.push_back((pixel[0] * 3 + pixel[1] * 6 + pixel[2]) / 10);
    }
    return greys;
  }

  // What stands out from the ground around it.
  Ink inkOf(const Greys& greys) const {
    const int cell = static_cast<int>(kLargest * scale_);
    Greys sorted;
    Ink ink(greys.size());
    for (int top = 0; top < height_; top += cell)
      for (int left = 0; left < width_; left += cell) {
        const int right = std::min(left + cell, width_), bottom = std::min(top + cell, height_);
        sorted.clear();
        for (int y = top; y < bottom; ++y)
          sorted.insert(sorted.end(), greys.begin() + y * width_ + left, greys.begin() + y * width_ + right);
        std::ranges::nth_element(sorted, sorted.begin() + std::ssize(sorted) / 2);
        const int ground = sorted[sorted.size() / 2];
        for (int y = top; y < bottom; ++y)
          for (int x = left; x < right; ++x)
            ink[at(y * width_ + x)] = std::abs(greys[at(y * width_ + x)] - ground) > kContrast;
      }
    return ink;
  }

  // Takes ink away that runs on further than in any letter.
  void dropLines() {
    const Ink all = ink_;
    const auto drop = [&](int first, int step, int count) {
      for (int i = 0, end; i < count; i = end + 1) {
        for (end = i; end < count && all[at(first + end * step)];) ++end;
        for (int k = i; k < end && end - i > kLargest * scale_; ++k) ink_[at(first + k * step)] = false;
      }
    };
    for (int y = 0; y < height_; ++y) drop(y * width_, 1, width_);
    for (int x = 0; x < width_; ++x) drop(x, width_, height_);
  }

  // Takes away all ink that hangs together with that of a pixel, and gives its bounds. Ends where they exceed `most`.
  RipBox takeInk(Ink& ink, int start, double most = 1e9) const {
    RipBox box{width_, height_, 0, 0};
    std::vector<int> open{start};
    ink[at(start)] = false;
    while (!open.empty() && std::max(box.width(), box.height()) <= most) {
      const int x = open.back() % width_, y = open.back() / width_;
      open.pop_back();
      box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1), std::max(box.bottom, y + 1)};
      for (int row = std::max(y - 1, 0); row <= std::min(y + 1, height_ - 1); ++row)
        for (int column = std::max(x - 1, 0); column <= std::min(x + 1, width_ - 1); ++column) {
          const int beside = row * width_ + column;
          if (!ink[at(beside)]) continue;
          ink[at(beside)] = false;
          open.push_back(beside);
        }
    }
    return box;
  }

  bool isSign(const RipBox& box) const {
    const auto [least, most] = std::minmax({box.width() / scale_, box.height() / scale_});
    return most > kLeast && most < kLargest && most < kLine * least && !isBox(box);
  }
  // To be ticked: it has ink all along its sides.
  bool isBox(const RipBox& box) const {
    int inked = 0;
    for (int x = box.left; x < box.right; ++x)
      inked += ink_[at(box.top * width_ + x)] + ink_[at((box.bottom - 1) * width_ + x)];
    for (int y = box.top; y < box.bottom; ++y)
      inked += ink_[at(y * width_ + box.left)] + ink_[at(y * width_ + box.right - 1)];
    return inked > kAllAlong * 2 * (box.width() + box.height());
  }

  // How far its ink stands out from what lies between it.
  double contrast(const Greys& greys, const RipBox& box) const {
    double sums[2] = {}, counts[2] = {};
    for (int y = std::max(box.top - 1, 0); y < std::min(box.bottom + 1, height_); ++y)
      for (int x = std::max(box.left - 1, 0); x < std::min(box.right + 1, width_); ++x) {
        const int i = y * width_ + x;
        sums[ink_[at(i)]] += greys[at(i)];
        counts[ink_[at(i)]] += 1;
      }
    return counts[0] && counts[1] ? std::fabs(sums[0] / counts[0] - sums[1] / counts[1]) : 0;
  }

  // An 8 can be made a 3, and a 1 a 4. A pen or a frame that runs through a letter goes on behind it.
  bool isReshaped(const RipBox& box) const {
    const RipBox onPage{box.left + place_.left, box.top + place_.top, box.right + place_.left, box.bottom + place_.top};
    if (std::ranges::all_of(places_, [&](const RipBox& each) { return ripBoxIntersect(each, onPage).empty(); }))
      return false;
    double changed = 0;
    for (int y = box.top; y < box.bottom; ++y)
      for (int x = box.left; x < box.right; ++x)
        changed += std::abs(after_[at(y * width_ + x)] - before_[at(y * width_ + x)]);
    if (changed < kReshaped * contrast(before_, box) * box.width() * box.height()) return false;
    Ink ink = inkAfter_;
    for (int y = box.top; y < box.bottom; ++y)
      for (int x = box.left; x < box.right; ++x) {
        if (!ink[at(y * width_ + x)]) continue;
        const RipBox now = takeInk(ink, y * width_ + x, kLargest * scale_);
        if (std::max(now.width(), now.height()) > kLargest * scale_) return false;
      }
    return true;
  }

  const RipBox place_;
  const int width_, height_;
  const double scale_;
  const std::vector<RipBox>& places_;
  const Greys before_, after_;
  Ink ink_;
  const Ink inkAfter_;
};

class Looks {
 public:
  Looks(DKPage* before, DKPage* now, const DKLaterLooks& later, VNKProgress* progress)
      : before_(before), now_(now), later_(later), progress_(progress) {
    const double area = dkPageGetShownWidth(now) * dkPageGetShownHeight(now);
    scale_ = std::min(kScale, std::sqrt(kMostPixels / std::max(area, 1.0)));
  }

  int Find(std::string& where) {
    for (const bool print : {false, true}) {
      if (print && !isPrintedOtherwise(before_) && !isPrintedOtherwise(now_)) break;
      Picture before, now, whole;
      if (const int error = draw(before_, print, false, before)) return error;
      if (const int error = draw(now_, print, false, now)) return error;
      RipBox other;
      if (differ(*before, *now, other)) {
        where = describe(other);
        return 0;
      }
      if (!hasLater()) continue;
      if (const int error = draw(now_, print, true, whole)) return error;
      if (differ(*now, *whole, other) && hides(*now, *whole, other)) {
        where = describe(other);
        return 0;
      }
    }
    // What nobody sees is searched, copied and read aloud.
    if (textOf(before_) != textOf(now_)) where = describe({});
    return 0;
  }

 private:
  int draw(DKPage* page, bool print, bool later, Picture& picture) const {
    RipParams params;
    params.page = page;
    params.scaleX = params.scaleY = scale_;
    params.annotView.print = print;
    params.annotView.comments = !later_.comments;
    params.annotView.without = later ? nullptr : &later_.widgets;
    params.progress = progress_;
    return ripRender(params, picture);
  }

  static istr textOf(DKPage* page) {
    istr text;
    const DKPageContent* content = dkPageGetContent(page);
    for (const DKVisual* each = content->root; each; each = dkVisGetNextInTree(each, content->root))
      if (each->kind == DKVisualKind::Text) addText(static_cast<const DKText*>(each), text);
    return text;
  }
  static void addText(const DKText* line, istr& text) {
    dkTextForEachChar(line, [&](const DKPlacedChar& c) { text += dkTextOfCode(line->font, c.code, c.length); });
  }

  bool hasLater() const {
    for (int i = 0; i < dkPageGetAnnotCount(now_); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      if (annot && later_.widgets.contains(annot->ref)) return true;
    }
    return false;
  }

  static bool isPrintedOtherwise(const DKPage* page) {
    for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
      const std::int64_t flags = dkDictGetInt(dkPageGetAnnot(page, i), DKN.F);
      if ((flags & (DK_ANNOT_PRINT | DK_ANNOT_NO_VIEW)) != DK_ANNOT_PRINT) return true;
    }
    return false;
  }

  // What has other pixels, as one box.
  static bool differ(RipSurface& a, RipSurface& b, RipBox& where) {
    const RipBox& box = a.box();
    where = {box.right, box.bottom, box.left, box.top};
    if (box != b.box()) {
      where = box;
      return true;
    }
    for (int y = box.top; y < box.bottom; ++y) {
      if (std::memcmp(a.at(box.left, y), b.at(box.left, y), static_cast<std::size_t>(box.width()) * 4) == 0) continue;
      int left = box.left, right = box.right;
      while (std::memcmp(a.at(left, y), b.at(left, y), 4) == 0) ++left;
      while (std::memcmp(a.at(right - 1, y), b.at(right - 1, y), 4) == 0) --right;
      where = {std::min(where.left, left), std::min(where.top, y), std::max(where.right, right), y + 1};
    }
    return !where.empty();
  }

  // `where` is what has changed, and becomes the first sign in it that reads otherwise.
  bool hides(RipSurface& now, RipSurface& whole, RipBox& where) const {
    const int margin = static_cast<int>(kLargest * scale_);
    const RipBox around{where.left - margin, where.top - margin, where.right + margin, where.bottom + margin};
    where = Signs(now, whole, ripBoxIntersect(around, whole.box()), scale_, findSigned()).FindOther();
    return !where.empty();
  }

  // Where later signatures stand.
  std::vector<RipBox> findSigned() const {
    const DKMatrix toPicture =
        dkMatrixConcat(dkPageGetMatrix(now_), {scale_, 0, 0, -scale_, 0, dkPageGetShownHeight(now_) * scale_});
    std::vector<RipBox> places;
    for (int i = 0; i < dkPageGetAnnotCount(now_); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      Rect place;
      if (annot && later_.widgets.contains(annot->ref) && dkAcroFormGetKind(annot) == DKFieldKind::Signature &&
          dkAnnotGetRect(annot, place))
        places.push_back(ripBoxAround(dkRectTransform(place, toPicture), ripPageBox(now_, scale_, scale_)));
    }
    return places;
  }

  // The page, and the text that stood there.
  std::string describe(const RipBox& box) const {
    const std::string page = "page " + std::to_string(dkDocFindPage(before_->doc, before_->ref) + 1);
    DKMatrix toPage;
    if (!calcInverseMatrix(toPage, dkPageGetMatrix(before_))) return page;
    const double height = dkPageGetShownHeight(before_);
    const Rect place = dkRectTransform(
        {height - box.top / scale_, box.left / scale_, height - box.bottom / scale_, box.right / scale_}, toPage);
    const DKGroup* root = dkPageGetContent(before_)->root;
    const DKVisual* each = root;
    while (each && (each->kind != DKVisualKind::Text || !rectOverlap(each->bbox, place)))
      each = dkVisGetNextInTree(each, root);
    if (!each) return page;
    istr text;
    addText(static_cast<const DKText*>(each), text);
    return page + ", \"" + istrtoUTF8(text.substr(0, kMostLetters)) + '"';
  }

  DKPage *before_, *now_;
  const DKLaterLooks& later_;
  VNKProgress* progress_;
  double scale_;
};

}  // namespace

int dkPageFindOtherLook(DKPage* before, DKPage* now, const DKLaterLooks& later, VNKProgress* progress,
                        std::string& where) {
  where.clear();
  return Looks(before, now, later, progress).Find(where);
}
