// Pages of files for archives of the first kind, which know nothing transparent: such an object becomes a picture of
// itself with what lies below it. Text stays text, seen or not, and what no object touches stays what it was.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "dkd/content/dkimagedata.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfarun.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimageout.h"
#include "global/vnkprogress.h"

namespace {

// 300 pixels per inch as pixels per point, about 4.17, and the number of pixels above which draw()
// takes a coarser scale.
constexpr double kFine = 300.0 / 72, kMostPixels = 3e7;
constexpr std::size_t kMostPictures = 8;  // of a page; with more of them the page becomes one
// The largest difference in one colour channel, of 255, that still counts as unchanged.
constexpr int kSameColour = 2;

bool isTransparent(const DKGState& state) {
  return state.fillAlpha != 1 || state.strokeAlpha != 1 || state.blend != DKBlend::Normal || state.softMask;
}

// A colour lets something through only by way of its pattern, so plain colours are false here.
bool isTransparent(DKDoc* doc, const DKColour& colour) {
  const DKStream* pattern = colour.isPattern() ? dkDocResolve(doc, colour.pattern).asStream() : nullptr;
  return pattern && dkPDFADrawsTransparent(pattern->dict);
}

bool isTransparent(DKDoc* doc, const DKVisual* visual) {
  if (visual->kind == DKVisualKind::Mark || !visual->gstate) return false;
  // Only a group that is composited as a whole counts by its own state. For any other the walk in
  // convertPage goes on to the objects inside.
  if (visual->kind == DKVisualKind::Group) {
    const auto* group = static_cast<const DKGroup*>(visual);
    return group->transparency && isTransparent(*group->gstate);
  }
  if (visual->kind == DKVisualKind::Image) {
    const DKDict* dict = static_cast<const DKImage*>(visual)->stream->dict;
    if (dkDictGet(dict, DKN.SMask).type == DKType::Stream || dkDictGetInt(dict, DKN.SMaskInData)) return true;
  }
  // A pattern matters only if it is used: a path that is just stroked isn't judged by its fill
  // colour. For other kinds both colours are looked at.
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  return isTransparent(*visual->gstate) || ((!path || path->fill) && isTransparent(doc, visual->gstate->fill)) ||
         ((!path || path->stroke) && isTransparent(doc, visual->gstate->stroke));
}

// While it lives, a page ends with this object.
class PageCut {
 public:
  // Cutting `next` of the object alone would still let what follows its groups be drawn, so the
  // link is cut at each level up to the root. The root has no parent and is left alone.
  explicit PageCut(DKVisual* last) {
    for (DKVisual* each = last; each && each->parent; each = each->parent) {
      cuts_.emplace_back(each, each->next);
      each->next = nullptr;
    }
  }
  ~PageCut() {
    for (const auto& [visual, next] : cuts_) visual->next = next;
  }
  PageCut(const PageCut&) = delete;
  PageCut& operator=(const PageCut&) = delete;

 private:
  std::vector<std::pair<DKVisual*, DKVisual*>> cuts_;
};

// A page's transparent objects are found first, then replaced one by one or, if there are too
// many, by one picture of the page. The tree of the page is changed, and its content is written
// anew from that at the end.
class Pages {
 public:
  explicit Pages(DKPDFARun& run) : run_(run), doc_(run.doc) {}

  int Run() {
    // A cheap look before any page is read: without layers and without a transparent dictionary
    // the document has nothing to convert.
    bool any = dkDictFind(doc_->catalog, DKN.OCProperties) != nullptr;
    const auto look = [&](const DKObj& each) { any |= dkPDFAIsTransparent(each.asDict()); };
    if (const int error = dkDocForEachContainer(doc_, look, run_.progress)) return error;
    if (!any) return 0;
    const auto convert = [this](DKPage* page, int index) { return convertPage(page, index); };
    return dkDocForEachPage(doc_, dkDocGetAllPages(doc_), run_.progress, convert, 0.5);
  }

 private:
  int convertPage(DKPage* page, int index) {
    DKPageContent* content = dkPageGetContent(page, run_.progress);
    if (!content) return VNK_CANCEL;
    std::vector<DKVisual*> clear, gone;
    for (DKVisual* each = content->root->first; each;) {
      if (!dkLayerChainIsVisible(doc_, each->layer)) gone.push_back(each);
      const bool picture = isTransparent(doc_, each);
      if (picture) clear.push_back(each);
      // A picture shows all that is inside its object, so the walk steps over the inside.
      // Otherwise objects within it would be replaced a second time.
      each = picture ? nextBehind(each, content->root) : dkVisGetNextInTree(each, content->root);
    }
    if (clear.empty() && gone.empty()) return 0;
    if (!clear.empty()) run_.Note(DKPDFAChange::Pictured, index, u"transparent object");
    if (!gone.empty()) run_.Note(DKPDFAChange::LeftOut, index, u"layer");
    if (run_.edited) return 0;  // who keeps the level may change nothing that is seen
    if (!content->complete || !run_.draw)
      return run_.Refuse(index, vnkErrorSet(VNK_INVALID_DATA, "Page %d could not be read to its end", index + 1));
    for (DKVisual* each : gone) {
      // Objects without a parent are out of the tree already. Marks stay.
      if (each->parent && each->kind != DKVisualKind::Mark) dkVisRemove(each);
    }
    // What has been taken out with its layer needs no picture any more.
    std::erase_if(clear, [&](const DKVisual* each) { return std::ranges::find(gone, each) != gone.end(); });
    if (clear.size() > kMostPictures) {
      if (const int error = replacePage(page, content)) return error;
    } else {
      for (DKVisual* each : clear) {
        if (const int error = replace(page, content, each)) return error;
      }
    }
    page->changed = true;
    return dkPageStreamModify(page);
  }

  // The next object that isn't in this one.
  static DKVisual* nextBehind(DKVisual* visual, const DKGroup* root) {
    // Goes up until some level has a next object; reaching the root means that the tree is done.
    for (; visual && visual != root; visual = visual->parent) {
      if (visual->next) return visual->next;
    }
    return nullptr;
  }

  // The order in a Rect is top, left, bottom, right, and y grows upwards.
  static Rect wholeOf(const DKPage* page) { return {dkPageGetShownHeight(page), 0, 0, dkPageGetShownWidth(page)}; }

  int draw(DKPage* page, const Rect& shown, DKPDFAPicture& picture) const {
    // An A4 page of 595 by 842 points takes about 8.7 million pixels and is drawn at full scale.
    // One of 2384 by 3370 would take about 139 million, so its scale falls from 4.17 to about
    // 1.93. The root is there because the scale counts in both directions.
    const double area = shown.width() * shown.height() * kFine * kFine;
    return run_.draw(page, shown, area > kMostPixels ? kFine * std::sqrt(kMostPixels / area) : kFine, run_.progress,
                     picture);
  }

  int replace(DKPage* page, DKPageContent* content, DKVisual* visual) {
    Rect seen;
    // An object that can't be seen gets no picture, but its texts are still kept below.
    if (dkVisGetVisibleRect(page, visual, seen)) {
      const Rect whole = wholeOf(page);
      Rect shown = dkRectTransform(seen, dkPageGetMatrix(page));
      // One point more on each side takes in soft edges, but not beyond the page: a top edge of
      // 841.5 on a page 842 high becomes 842.
      shown = {std::min(shown.top + 1, whole.top), std::max(shown.left - 1, 0.0), std::max(shown.bottom - 1, 0.0),
               std::min(shown.right + 1, whole.right)};
      DKPDFAPicture with, without;
      {
        // The cut must end before the picture is linked in. Its destructor puts back the old
        // `next` of the object, and would drop the picture from the list.
        const PageCut cut(visual);
        if (const int error = draw(page, shown, with)) return error;
        // Drawn a second time without the object, so that imageOf can tell which pixels it
        // changed. The flag is reset before the error is looked at, so a drawing that fails
        // doesn't leave the object hidden.
        visual->hidden = true;
        const int error = draw(page, shown, without);
        visual->hidden = false;
        if (error) return error;
      }
      dkVisLinkAfter(visual->parent, visual, imageOf(page, content, with, &without));
    }
    // The copies are linked directly after the object and thus come before the picture, which
    // covers them. The object itself must go last, as both places are found through it.
    hide(content, visual);
    dkVisSetChanged(page, visual);
    dkVisRemove(visual);
    return 0;
  }

  int replacePage(DKPage* page, DKPageContent* content) {
    DKPDFAPicture picture;
    if (const int error = draw(page, wholeOf(page), picture)) return error;
    // Listed before anything is added, so that neither the new picture nor the copies of texts are
    // removed with the old objects.
    std::vector<DKVisual*> old;
    for (DKVisual* each = content->root->first; each; each = each->next) old.push_back(each);
    dkGroupAppend(content->root, imageOf(page, content, picture, nullptr));
    for (DKVisual* each : old) {
      hide(content, each);
      dkVisRemove(each);
    }
    return 0;
  }

  // The texts of an object stand behind it from now on, where nobody sees them: they can be searched and copied.
  void hide(DKPageContent* content, DKVisual* visual) {
    // One opaque state with the initial colours serves all copies, so that none brings back the
    // transparency or the pattern of its original.
    auto* plain = content->pool.New<DKGState>();
    plain->fill = plain->stroke = dkInitialColour();
    std::vector<DKText*> texts;
    const auto add = [&texts](DKVisual* each) {
      if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<DKText*>(each));
    };
    add(visual);
    if (visual->kind == DKVisualKind::Group) {
      const auto* group = static_cast<const DKGroup*>(visual);
      for (DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) add(each);
    }
    // Each copy is linked behind the one before, which keeps the texts in their order.
    DKVisual* after = visual;
    for (DKText* text : texts) {
      DKText* copy = content->pool.New<DKText>(*text);
      // The copy took over the links of its original, which is still in the tree, so they are
      // cleared before it is linked in.
      copy->prev = copy->next = nullptr;
      copy->parent = nullptr;
      // Mode 3 neither fills nor strokes. The layer goes too, so that the text doesn't depend on
      // its being shown.
      copy->mode = 3;
      copy->gstate = plain;
      copy->layer = nullptr;
      dkVisLinkAfter(visual->parent, after, copy);
      after = copy;
    }
  }

  // With `below` only those pixels paint that the object has changed.
  DKImage* imageOf(DKPage* page, DKPageContent* content, const DKPDFAPicture& picture, const DKPDFAPicture* below) {
    DKImageData data;
    data.width = picture.width;
    data.height = picture.height;
    data.colours = DKObj(DKN.DeviceRGB);
    data.data = dkPDFAPack(picture);
    DKStream* stream = dkImageCreate(doc_, data);
    if (below) {
      // Rows of a mask are filled up to whole bytes: 10 pixels take (10 + 7) / 8 = 2.
      const std::size_t row = (static_cast<std::size_t>(picture.width) + 7) / 8;
      std::string bits(row * static_cast<std::size_t>(picture.height), '\xFF');  // 1: nothing is painted
      bool any = false;
      // `at` runs through both pictures alike, so they must have the same size, as replace sees to
      // by drawing the same area twice.
      for (int y = 0, at = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x, at += 3) {
          const auto differs = [&](int i) {
            const auto place = static_cast<std::size_t>(at + i);
            return std::abs(static_cast<unsigned char>(picture.rgb[place]) -
                            static_cast<unsigned char>(below->rgb[place])) > kSameColour;
          };
          // All three channels must be close: 120 against 122 is the same, 120 against 123 isn't.
          if (!differs(0) && !differs(1) && !differs(2)) {
            any = true;
            continue;
          }
          // The leftmost pixel is the highest bit: x = 10 clears 0x80 >> 2 = 0x20 in the second
          // byte of its row.
          char& byte = bits[static_cast<std::size_t>(y) * row + static_cast<std::size_t>(x) / 8];
          byte = static_cast<char>(byte & ~(0x80 >> x % 8));
        }
      }
      // If each pixel was changed, the picture covers its whole area and needs no mask.
      if (any) {
        DKImageData mask;
        mask.width = picture.width;
        mask.height = picture.height;
        mask.bits = 1;
        mask.data.bytes = std::move(bits);
        DKStream* stencil = dkImageCreate(doc_, mask);
        // A stencil mask may have no colour space.
        dkDictRemove(stencil->dict, DKN.ColorSpace);
        dkDictPut(stencil->dict, DKN.ImageMask, DKObj(true));
        dkDictPut(stream->dict, DKN.Mask, DKObj::Ref(stencil->dict->ref));
      }
    }
    auto* image = content->pool.New<DKImage>();
    image->kind = DKVisualKind::Image;
    image->stream = stream;
    image->ref = stream->dict->ref;
    auto* state = content->pool.New<DKGState>();
    state->fill = state->stroke = dkInitialColour();
    image->gstate = state;
    DKMatrix back;
    calcInverseMatrix(back, dkPageGetMatrix(page));
    const Rect& place = picture.place;
    // A picture fills the unit square, which is first stretched over its place on the shown page:
    // with left 100, bottom 200, width 50 and height 30 the corner (1, 1) comes to (150, 230). The
    // inverse of the page matrix then leads back to the coordinates of the content.
    image->matrix = dkMatrixConcat({place.width(), 0, 0, place.height(), place.left, place.bottom}, back);
    dkVisUpdateBounds(image);
    return image;
  }

  DKPDFARun& run_;
  DKDoc* doc_;
};

}  // namespace

bool dkPDFAIsTransparent(const DKDict* dict) {
  if (!dict) return false;
  constexpr double kSeen = 1e-4;  // programs write numbers with what their arithmetic left over
  // 0.99995 counts as opaque, 0.999 doesn't. A missing key counts as 1.
  const auto isBelowOne = [dict](DKName key) { return std::abs(dkDictGetReal(dict, key, 1) - 1) > kSeen; };
  const DKObj blend = dkDictGet(dict, DKN.BM), mask = dkDictGet(dict, DKN.SMask);
  // CA beside MK isn't taken for an opacity. A soft mask counts only as a stream or dictionary, so
  // the name None is no mask.
  return isBelowOne(DKN.ca) || (isBelowOne(DKN.CA) && !dkDictFind(dict, DKN.MK)) || mask.type == DKType::Stream ||
         mask.type == DKType::Dict || dkDictGetInt(dict, DKN.SMaskInData) != 0 ||
         (!blend.isNull() && dkBlendFromName(blend) != DKBlend::Normal);
}

bool dkPDFADrawsTransparent(const DKDict* form, int depth) {
  // The limit also ends the search where forms contain each other in a circle. At the deepest
  // level graphics states are still looked at, but no further objects.
  constexpr int kDeepest = 5;
  const DKDict* resources = dkDictGetDict(form, DKN.Resources);
  const DKDict *states = dkDictGetDict(resources, DKN.ExtGState), *objects = dkDictGetDict(resources, DKN.XObject);
  for (std::uint32_t i = 0; states && i < states->count; ++i) {
    if (dkPDFAIsTransparent(dkDictGetDict(states, states->entries[i].key))) return true;
  }
  for (std::uint32_t i = 0; depth < kDeepest && objects && i < objects->count; ++i) {
    const DKDict* each = dkDictGetDict(objects, objects->entries[i].key);
    if (dkPDFAIsTransparent(each) || dkPDFADrawsTransparent(each, depth + 1)) return true;
  }
  return false;
}

int dkPDFAConvertPages(DKPDFARun& run) {
  return run.part == 1 ? Pages(run).Run() : 0;
}

// As JPEG, but where the pixels themselves take less room.
DKPackedData dkPDFAPack(const DKPDFAPicture& picture) {
  constexpr std::size_t kSmall = 20000;
  int colours = 0;
  // Counts how often a pixel differs from the one before it. Flat drawings have few such changes
  // and press well without loss.
  for (std::size_t i = 3; i + 3 <= picture.rgb.size() && colours < 4096; i += 3)
    colours += picture.rgb.compare(i, 3, picture.rgb, i - 3, 3) != 0;
  // 100 by 100 pixels are 30000 bytes and stay plain with fewer than 600 changes. Counting may end
  // at 4096, since 4096 * 50 = 204800 is the highest bound there is, and from there on it is JPEG
  // in any case.
  if (picture.rgb.size() < kSmall ||
      static_cast<std::size_t>(colours) * 50 < std::min<std::size_t>(picture.rgb.size(), 204800))
    return {picture.rgb};
  VNKMemoryOutput out;
  std::unique_ptr<VNKImageOutput> writer;
  VNKImagePage page;
  page.width = picture.width;
  page.height = picture.height;
  // Failing to write JPEG is no error here: the plain pixels are always a valid answer.
  if (VNKImageOutput::Create(VNKImageFormat::JPEG, out, writer) || writer->Begin(page)) return {picture.rgb};
  for (int y = 0; y < picture.height; ++y)
    writer->WriteRow(reinterpret_cast<const std::uint8_t*>(picture.rgb.data()) +
                     static_cast<std::size_t>(y) * static_cast<std::size_t>(picture.width) * 3);
  if (writer->End()) return {picture.rgb};
  return {out.Take(), DKN.DCTDecode};
}
