/*
 * Gives pages a new size and takes along what is tied to it. dkDocResizePages works out two
 * factors for each page and hands them to one Resizer, whose Page computes the new boxes. When the
 * contents are scaled too, a matrix goes in front of the content stream, and patterns, guides and
 * annotations are moved by it. The Resizer outlives the loop: pages with the same matrix can share
 * what was made for it, and its destructor moves destinations and puts hidden objects back.
 */
#include "dkd/document/dkpageresize.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <unordered_map>

#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkguides.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkprogress.h"

namespace {

constexpr double kSameSize = 0.0005;                     // factors this near to 1 change nothing
constexpr double kSmallestSide = 1, kLargestSide = 1e6;  // what readers accept for a page, in points

Rect scaledAboutCentre(const Rect& box, double x, double y) {
  const double centreX = (box.left + box.right) / 2, centreY = (box.bottom + box.top) / 2;
  const double halfWidth = box.width() * x / 2, halfHeight = box.height() * y / 2;
  return {centreY + halfHeight, centreX - halfWidth, centreY - halfHeight, centreX + halfWidth};
}

Rect scaledDownward(Rect box, double y, int rotation) {
  // The side shown at the top stays where it is; for rotation 1 that is the left side of the
  // unturned page.
  switch (rotation) {
    case 1:
      box.right = box.left + box.width() * y;
      break;
    case 2:
      box.top = box.bottom + box.height() * y;
      break;
    case 3:
      box.left = box.right - box.width() * y;
      break;
    default:
      box.bottom = box.top - box.height() * y;
  }
  return box;
}

// Circles stay circles: what lies in `from` is fitted into `to`, and centred there.
DKMatrix fitted(const Rect& from, const Rect& to) {
  // The smaller factor keeps everything inside. A page of 612 by 792 that becomes 792 wide keeps
  // scale 1, and its content moves right by 90.
  const double scale = std::min(to.width() / from.width(), to.height() / from.height());
  const Point old = rectCentre(from), now = rectCentre(to);
  return {scale, 0, 0, scale, now.x - old.x * scale, now.y - old.y * scale};
}

// A side that was the page's stays that; others go with the content.
Rect followPage(Rect box, const Rect& from, const Rect& to, const DKMatrix& content) {
  const Rect moved = dkRectTransform(box, content);
  // If the content moves right by 90 within a wider page, a box side on the old left edge still
  // goes to the new left edge. The tolerance takes up rounding.
  const auto side = [&](double Rect::*s) { return std::fabs(box.*s - from.*s) < 0.01 ? to.*s : moved.*s; };
  return {side(&Rect::top), side(&Rect::left), side(&Rect::bottom), side(&Rect::right)};
}

class Resizer {
 public:
  // Hidden objects are fetched before any page is touched, because Contents drops the page's
  // objects and nothing else remembers which were hidden.
  explicit Resizer(DKDoc* doc) : doc_(doc), hidden_(dkDocGetHiddenObjects(doc)) {}
  ~Resizer() {
    // Runs after errors and cancelling too, for the pages that were done. Only Contents fills
    // `moved_`; a page that isn't in it still has its objects, so its hidden ones need no
    // restoring.
    dkDocMoveDests(doc_, moved_);
    std::erase_if(hidden_, [this](const DKHiddenObjects& each) {
      return !moved_.count(dkRefNumber(doc_->pages[static_cast<std::size_t>(each.page)].ref));
    });
    dkDocSetHiddenObjects(doc_, hidden_);
  }
  Resizer(const Resizer&) = delete;
  Resizer& operator=(const Resizer&) = delete;

  int Page(DKPage* page, double x, double y, DKResize kind) {
    const Rect media = page->mediaBox;
    // Leaves the media box's lower left corner in place: left * x + left * (1 - x) is left. The
    // crop box goes through the same matrix, so its distance from that corner is scaled too.
    const DKMatrix fromCorner{x, 0, 0, y, media.left * (1 - x), media.bottom * (1 - y)};
    const auto resized = [&](const Rect& box) {
      if (kind == DKResize::Centred) return scaledAboutCentre(box, x, y);
      if (kind == DKResize::ShownHeight) return scaledDownward(box, y, page->rotation);
      return dkRectTransform(box, fromCorner);
    };
    Rect newMedia = resized(media);
    const Rect newCrop = resized(page->cropBox);
    for (const double side : {newMedia.width(), newMedia.height()}) {
      // Put this way round, the test also refuses NaN. This method has changed nothing of the page
      // yet.
      if (!(side >= kSmallestSide && side <= kLargestSide))
        return vnkErrorSet(VNK_OUT_OF_RANGE, "A page cannot have this size");
    }
    const DKMatrix content = fitted(page->cropBox, newCrop);
    if (kind == DKResize::Contents) {
      // Media sides that lie on the crop box stay on it, others go with the content; the union
      // keeps the crop box inside.
      newMedia = rectUnion(newCrop, followPage(media, page->cropBox, newCrop, content));
      if (const int error = Contents(page, content)) return error;
    }
    // Boxes within the crop box follow it, or are cut where the content stays.
    for (const DKName key : {DKN.BleedBox, DKN.TrimBox, DKN.ArtBox}) {
      Rect box, common;
      if (!dkArrayToRect(dkDictGetArray(page->dict, key), box)) continue;
      if (kind == DKResize::Contents)
        dkDictPut(page->dict, key, DKObj(dkRectToArray(doc_, followPage(box, page->cropBox, newCrop, content))));
      else if (kind == DKResize::FromCorner)
        dkDictPut(page->dict, key, DKObj(dkRectToArray(doc_, resized(box))));
      else if (rectIntersect(common, box, newMedia))
        dkDictPut(page->dict, key, DKObj(dkRectToArray(doc_, common)));
      else
        dkDictRemove(page->dict, key);
    }
    // Comes after the other boxes, as followPage needs the record's old crop box.
    dkPageSetMediaBox(page, newMedia);
    dkPageSetCropBox(page, newCrop);
    return 0;
  }

 private:
  int Contents(DKPage* page, const DKMatrix& matrix) {
    if (page->changed) {
      // The objects are dropped below; changes that aren't in the stream by then would be lost.
      if (const int error = dkPageStreamModify(page)) return error;
    }
    const DKObj* old = dkDictFind(page->dict, DKN.Contents);
    if (old && !dkDocResolve(doc_, *old).isNull()) {
      DKArray* contents = dkArrayCreate(doc_, doc_->pool, 2);
      // The old streams stay unchanged, as other pages may use them. Parts of an array are added
      // one by one, because Contents can't hold arrays within arrays.
      dkArrayAppend(contents, DKObj::Ref(Operator(matrix)));
      if (const DKArray* parts = dkDocResolve(doc_, *old).asArray()) {
        for (const DKObj& part : *parts) dkArrayAppend(contents, part);
      } else {
        dkArrayAppend(contents, *old);
      }
      dkDictPut(page->dict, DKN.Contents, DKObj(contents));
    }
    Patterns(page, matrix);
    dkPageMoveGuides(page, matrix);
    dkPageMoveAnnots(page, matrix);
    moved_[dkRefNumber(page->ref)] = matrix;
    page->content.reset();  // it is read again when somebody asks for it
    dkPageCountChange(page);
    return 0;
  }

  // No q and Q around the old content: what it leaves open or closes too often would end the scaling too early.
  DKRef Operator(const DKMatrix& m) {
    // There is no source object: the operator depends on the matrix alone, so pages scaled alike
    // share one stream.
    DKRef& ref = Made(nullptr, m);
    if (!ref) {
      std::string text;
      for (const double value : {m.a, m.b, m.c, m.d, m.e, m.f}) {
        vnkAppendReal(text, value);
        text += ' ';
      }
      ref = dkDocAddObj(doc_, DKObj(dkStreamCreate(doc_, doc_->pool, nullptr, text + "cm\n")));
    }
    return ref;
  }

  // The patterns that a page names are placed on the page, whatever its content says.
  void Patterns(DKPage* page, const DKMatrix& matrix) {
    const DKDict* old = dkDictGetDict(page->resources, DKN.Pattern);
    if (!old || !old->count) return;
    // Pattern adds entries to the same map before `ref` is set; references into a std::map stay
    // valid then.
    DKRef& ref = Made(page->resources, matrix);
    if (!ref) {
      DKDict* patterns = dkDictCreate(doc_, doc_->pool);
      for (const DKDictEntry& entry : *old) dkDictPut(patterns, entry.key, Pattern(dkDictGet(old, entry.key), matrix));
      // Resources may be inherited or shared with pages that keep their size, so a copy is
      // changed.
      DKDict* resources = dkDictCopy(doc_, doc_->pool, page->resources);
      dkDictPut(resources, DKN.Pattern, DKObj(patterns));
      ref = dkDocAddObj(doc_, DKObj(resources));
    }
    dkDictPut(page->dict, DKN.Resources, DKObj::Ref(ref));
    page->resources = dkDocGetObj(doc_, ref).asDict();
  }

  DKObj Pattern(const DKObj& value, const DKMatrix& matrix) {
    const DKDict* old = value.asDict();
    if (!old) return value;
    DKRef& ref = Made(old, matrix);
    if (!ref) {
      DKDict* dict = dkDictCopy(doc_, doc_->pool, old);
      // A pattern's matrix leads to the page's own space and isn't affected by the cm in the
      // content, so the page's scaling is applied after the old matrix.
      dkDictPutMatrix(dict, DKN.Matrix, dkMatrixConcat(dkDictGetMatrix(old, DKN.Matrix), matrix));
      // The stream record is copied so that the original keeps its own dictionary and matrix.
      DKStream* stream = value.asStream() ? doc_->pool.New<DKStream>(*value.stream) : nullptr;
      if (stream) stream->dict = dict;
      ref = dkDocAddObj(doc_, stream ? DKObj(stream) : DKObj(dict));
    }
    return DKObj::Ref(ref);
  }

  // Pages that share something go on sharing what was made of it.
  DKRef& Made(const void* of, const DKMatrix& m) { return made_[{of, m.a, m.d, m.e, m.f}]; }

  DKDoc* doc_;
  std::vector<DKHiddenObjects> hidden_;
  // By source object and matrix; 0 means not made yet. The numbers b and c are left out of the
  // key, as fitted gives 0 for both.
  std::map<std::tuple<const void*, double, double, double, double>, DKRef> made_;
  std::unordered_map<std::uint32_t, DKMatrix> moved_;
};

}  // namespace

int dkDocResizePages(DKDoc* doc, const std::vector<int>& pages, double width, double height, DKResize kind,
                     VNKProgress* progress, DKNewSize size) {
  Resizer resizer(doc);
  for (const int index : pages) {
    if (progress) {
      progress->Status(0, "resizing page %d", index + 1);
      if (progress->Add(progress->total() / static_cast<double>(pages.size()))) return VNK_CANCEL;
    }
    DKPage* page = dkDocGetPage(doc, index);
    if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
    const double shownWidth = dkPageGetShownWidth(page), shownHeight = dkPageGetShownHeight(page);
    // Paper is turned to suit the page: for a page shown as 792 by 612, paper of 595 by 842 gives
    // the factors 842 / 792 and 595 / 612.
    const bool turned = size == DKNewSize::Paper && (shownWidth > shownHeight) != (width > height);
    double x = (turned ? height : width) / shownWidth, y = (turned ? width : height) / shownHeight;
    if (size == DKNewSize::Factors) {
      x = width, y = height;
    } else if (dkDictFind(page->dict, DKN.UserUnit)) {
      dkDictRemove(page->dict, DKN.UserUnit);  // other programs would multiply the new size by it
      dkPageCountChange(page);
    }
    if (std::fabs(x - 1) < kSameSize && std::fabs(y - 1) < kSameSize) continue;
    // The factors were for the page as it is shown, but its boxes are stored unturned.
    if (page->rotation & 1) std::swap(x, y);
    if (const int error = resizer.Page(page, x, y, kind)) return error;
  }
  return 0;
}
