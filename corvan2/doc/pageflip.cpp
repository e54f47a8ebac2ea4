#include "corvan2/doc/pageflip.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/textboxes.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

class Flip {
 public:
  explicit Flip(DKPage* page)
      : page_(page), mirror_(dkPageFromShown(page, {-1, 0, 0, 1, dkPageGetShownWidth(page), 0})) {}

  int Run() {
    collect(dkPageGetContent(page_)->root);
    for (const VNKTextBox& box : vnkPageFindTextBoxes(page_, texts_)) addBox(box);
    for (DKVisual* each : texts_) addAlone(each);
    for (DKVisual* each : pictures_) addAlone(each);
    std::erase_if(drawn_, [this](DKVisual* each) { return known_.contains(each); });
    findAnnots();
    for (const Move& move : moves_)
      if (const int error = dkVisListTransform(page_, move.objects, move.matrix)) return error;
    if (!drawn_.empty())
      if (const int error = dkVisListTransform(page_, drawn_, mirror_)) return error;
    for (const auto& [annot, matrix] : annots_) dkAnnotMove(annot, matrix);
    return 0;
  }

 private:
  struct Move {
    std::vector<DKVisual*> objects;
    DKMatrix matrix;
  };

  static bool isMovedOnly(const DKVisual* visual) {
    return visual->kind == DKVisualKind::Text || visual->kind == DKVisualKind::Image;
  }

  // Groups without texts and pictures are one drawing.
  void collect(DKGroup* group) {
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Mark || each->excluded) continue;
      if (each->kind == DKVisualKind::Text) {
        texts_.push_back(each);
      } else if (each->kind == DKVisualKind::Image) {
        pictures_.push_back(each);
      } else if (each->kind != DKVisualKind::Group) {
        drawn_.push_back(each);
      } else {
        auto* inner = static_cast<DKGroup*>(each);
        bool any = false;
        for (const DKVisual* one = inner->first; one && !any; one = dkVisGetNextInTree(one, inner))
          any = isMovedOnly(one);
        if (any)
          collect(inner);
        else
          drawn_.push_back(each);
      }
    }
  }

  // To where the mirror image of a box is.
  DKMatrix shiftOf(const Rect& box) const {
    const Rect there = dkRectTransform(box, mirror_);
    return {1, 0, 0, 1, there.left - box.left, there.bottom - box.bottom};
  }

  void addBox(const VNKTextBox& box) {
    Move move{{}, shiftOf(rectFromQuad(box.frame))};
    for (DKVisual* each : box.objects)
      if (known_.insert(each).second) move.objects.push_back(each);
    for (DKDict* annot : box.annots)
      if (knownAnnots_.insert(annot).second) annots_.push_back({annot, move.matrix});
    if (!move.objects.empty()) moves_.push_back(std::move(move));
  }

  void addAlone(DKVisual* visual) {
    if (known_.insert(visual).second) moves_.push_back({{visual}, shiftOf(visual->bbox)});
  }

  void findAnnots() {
    for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
      DKDict* annot = dkPageGetAnnot(page_, i);
      Rect rect;
      if (annot && dkAnnotGetRect(annot, rect) && knownAnnots_.insert(annot).second)
        annots_.push_back({annot, shiftOf(rect)});
    }
  }

  DKPage* page_;
  const DKMatrix mirror_;
  std::vector<DKVisual*> texts_, pictures_, drawn_;
  std::unordered_set<const DKVisual*> known_;
  std::unordered_set<const DKDict*> knownAnnots_;
  std::vector<Move> moves_;
  std::vector<std::pair<DKDict*, DKMatrix>> annots_;
};

}  // namespace

int vnkPageFlip(DKPage* page) {
  if (!dkPageIsEditable(page)) return vnkErrorSet(VNK_NOT_AVAILABLE, "The page could not be read to its end");
  return Flip(page).Run();
}
