#include "corvan2/doc/pageflip.h"

#include <algorithm>
#include <cmath>
#include <numeric>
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
    std::vector<DKVisual*> all = texts_;  // lines under words belong to their box
    all.insert(all.end(), drawn_.begin(), drawn_.end());
    for (const VNKTextBox& box : vnkPageFindTextBoxes(page_, all)) addBox(box);
    for (DKVisual* each : texts_)
      if (known_.insert(each).second) units_.push_back({{each}, {}, each->bbox, true});
    joinLines();
    for (const Unit& unit : units_) add(unit);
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

  /// What is read as one.
  struct Unit {
    std::vector<DKVisual*> objects;
    std::vector<DKDict*> annots;
    Rect box;
    bool alone = false;  ///< a text that belongs to no text box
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
    Unit unit{{}, {}, rectFromQuad(box.frame)};
    for (DKVisual* each : box.objects)
      if (known_.insert(each).second) unit.objects.push_back(each);
    for (DKDict* annot : box.annots)
      if (knownAnnots_.insert(annot).second) unit.annots.push_back(annot);
    if (!unit.objects.empty()) units_.push_back(std::move(unit));
  }

  // What stands close together on a line is read as one, though it may have been taken for two columns.
  void joinLines() {
    constexpr double kBlank = 0.4, kPieces = 1;  // times the height of the letters; the second: of texts without a box
    struct Piece {
      Rect box;
      std::size_t unit;
    };
    std::vector<Piece> pieces;
    for (std::size_t i = 0; i < units_.size(); ++i)
      for (const DKVisual* each : units_[i].objects)
        if (each->kind == DKVisualKind::Text) pieces.push_back({each->bbox, i});
    std::ranges::stable_sort(pieces, {}, [](const Piece& each) { return each.box.left; });
    std::vector<std::size_t> joined(units_.size());
    std::iota(joined.begin(), joined.end(), std::size_t{0});
    const auto find = [&joined](std::size_t unit) {
      while (joined[unit] != unit) unit = joined[unit] = joined[joined[unit]];
      return unit;
    };
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      const Rect& line = pieces[i].box;
      for (std::size_t k = i + 1; k < pieces.size() && pieces[k].box.left < line.right + line.height(); ++k) {
        const Rect& next = pieces[k].box;
        const std::size_t one = find(pieces[i].unit), other = find(pieces[k].unit);
        const double height = std::min(line.height(), next.height()),
                     most = units_[pieces[i].unit].alone && units_[pieces[k].unit].alone ? kPieces : kBlank;
        if (one != other && std::min(line.top, next.top) - std::max(line.bottom, next.bottom) > height / 2 &&
            next.left - line.right < most * height)
          joined[std::max(one, other)] = std::min(one, other);
      }
    }
    for (std::size_t i = units_.size(); i-- > 0;) {
      const std::size_t into = find(i);
      if (into == i) continue;
      Unit &from = units_[i], &to = units_[into];
      to.objects.insert(to.objects.end(), from.objects.begin(), from.objects.end());
      to.annots.insert(to.annots.end(), from.annots.begin(), from.annots.end());
      to.box = rectUnion(to.box, from.box);
      from.objects.clear();
    }
  }

  void add(const Unit& unit) {
    if (unit.objects.empty()) return;
    const DKMatrix matrix = shiftOf(unit.box);
    moves_.push_back({unit.objects, matrix});
    for (DKDict* annot : unit.annots) annots_.push_back({annot, matrix});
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
  std::vector<Unit> units_;
  std::vector<Move> moves_;
  std::vector<std::pair<DKDict*, DKMatrix>> annots_;
};

}  // namespace

int vnkPageFlip(DKPage* page) {
  if (!dkPageIsEditable(page)) return vnkErrorSet(VNK_NOT_AVAILABLE, "The page could not be read to its end");
  return Flip(page).Run();
}
