#include "corvan2/doc/replace/closeup.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/flow/rows/pagefooter.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

// The column of marked lines, cut where they stood.
class Strip {
 public:
  Strip(DKPage* page, const DKPageText& text, const DKTextRange& range)
      : page_(page), read_(vnkPageRead(page)), places_(text, range) {
    const std::vector<DKPageText> texts = vnkPageGetLineTexts(*read_);
    for (std::size_t i = 0; i < texts.size(); ++i) {
      const VNKLine& line = read_->lines[i];
      if (!dkMatrixIsIdentity(read_->turns[line.turn])) continue;
      const auto isMarked = [&](const Rect& box) { return places_.Have(box); };
      const bool marked = std::ranges::any_of(texts[i].boxes, isMarked);
      for (std::size_t at = 0; marked && at < texts[i].text.size(); ++at)
        partly_ |= texts[i].owners[at] && texts[i].text[at] != u' ' && !isMarked(texts[i].boxes[at]);
      (marked ? marked_ : others_).push_back(&line);
    }
  }

  bool Find() {
    const auto isRuled = [this](const VNKLine* line) {
      return line->running || (line->place.grid >= 0 && read_->grids[static_cast<std::size_t>(line->place.grid)].ruled);
    };
    if (marked_.empty() || read_->cards || vnkPageKeepsPlaces(page_) || std::ranges::any_of(marked_, isRuled))
      return false;
    std::ranges::sort(marked_, isBefore);
    std::ranges::sort(others_, isBefore);
    left_ = marked_.front()->left;
    right_ = marked_.front()->right;
    for (const VNKLine* line : marked_) widen(*line);
    findPicture();
    const VNKLine &first = *marked_.front(), &last = *marked_.back();
    if (std::ranges::any_of(others_, [&](const VNKLine* line) {
          return isInColumn(*line) && line->base < first.base + kVNKNear && line->base > last.base - kVNKNear;
        }))
      return false;
    foot_ = vnkPageFindFooter(*read_, {}, last.bottom);
    const VNKLine* above = nullptr;
    std::vector<const VNKLine*> below;
    for (const VNKLine* line : others_) {
      if (line->base > first.base) {
        if (isInColumn(*line)) above = line;
      } else if (line->base < last.base && line->base > foot_) {
        const bool goesOn = !below.empty() && vnkIsNear(below.back()->base, line->base) && isNextTo(*line);
        if (!isInColumn(*line) && !(goesOn && !isBelowOthers(*line))) continue;
        if (isBelowOthers(*line)) {
          keepFrom(*line, below);
          break;
        }
        widen(*line);
        below.push_back(line);
      }
    }
    if (below.empty()) return false;
    return findHeight(first, last, above, *below.front());
  }

  bool HasPicture() const { return picture_ && !partly_; }

  /// False where something is drawn in their place that isn't theirs.
  bool FindDrawn() {
    const DKGroup* root = dkPageGetContent(page_)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      const bool form = each->kind == DKVisualKind::Group && dkVisIsForm(each);
      if ((each->kind == DKVisualKind::Group && !form) || each->kind == DKVisualKind::Mark || dkVisGetFormGroup(each))
        continue;
      const bool path = each->kind == DKVisualKind::Path;
      const Rect box = path ? dkPathGetBounds(static_cast<DKPathObject*>(each)->path) : each->bbox;
      const Point middle = rectCentre(box);
      if (middle.x < left_ - kBeside || middle.x > right_ + kBeside || middle.y < foot_) continue;
      if (box.height() > height_ + kVNKNear && box.top > bottom_ + height_ && box.bottom < bottom_) {
        if (path && box.left > left_ - kBeside && box.right < right_ + kBeside)
          around_.push_back(static_cast<DKPathObject*>(each));
      } else if (middle.y < bottom_) {
        moved_.push_back(each);
      } else if (middle.y < bottom_ + height_) {
        const auto* letters = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
        if (letters && isMarked(letters)) continue;
        if (letters ? hasWords(letters) : each != picture_ && !isBesideMarked(box)) return false;
        gone_.push_back(each);
      }
    }
    return true;
  }

  int Close() {
    for (DKPathObject* each : around_) vnkGroundMoveEdges(page_, each, 0, height_);
    if (const int error = dkVisListTransform(page_, moved_, dkMatrixTranslation(0, height_))) return error;
    for (DKVisual* each : gone_)
      if (const int error = dkPageRemoveVisObject(page_, each)) return error;
    return closeAnnots();
  }

 private:
  static constexpr double kBeside = 18;  // points; bullets stand there, and the edges of cards

  // Bullets, dots and grounds are no higher than the lines, but for the white around them. Rules part entries.
  bool isBesideMarked(const Rect& box) const {
    const VNKLine &first = *marked_.front(), &last = *marked_.back();
    return box.height() < kVNKRuleThin || (box.top < first.top + first.size && box.bottom > last.bottom - last.size &&
                                           box.top > last.bottom && box.bottom < first.top);
  }
  bool isMarked(const DKText* text) const {
    bool marked = false;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) { marked |= places_.Have(rectFromQuad(dkTextCell(text, c))); });
    return marked;
  }
  // As a bullet or a tick before an item has none, which needn't be marked.
  static bool hasWords(const DKText* text) {
    bool words = false;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      for (const ichar each : dkTextOfCode(text->font, c.code, c.length))
        words |= vnkIsAlpha(char32_t{each}) || vnkIsDigit(char32_t{each});
    });
    return words;
  }

  // Each thing of a list may have a picture before it, all as large as each other and with no other text beside them.
  void findPicture() {
    const DKGroup* root = dkPageGetContent(page_)->root;
    std::vector<DKVisual*> pictures;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Image && each->bbox.right < left_) pictures.push_back(each);
    const auto isBeside = [this](const DKVisual* picture) {
      const double middle = rectCentre(picture->bbox).y;
      return middle < marked_.front()->top && middle > marked_.back()->bottom &&
             left_ - picture->bbox.right < picture->bbox.width() &&
             std::ranges::none_of(others_, [picture](const VNKLine* line) {
               return line->base < picture->bbox.top && line->base > picture->bbox.bottom;
             });
    };
    const auto own = std::ranges::find_if(pictures, isBeside);
    if (own == pictures.end()) return;
    const Rect& box = (*own)->bbox;
    const auto isLike = [&](const DKVisual* other) {
      return other != *own && vnkIsNear(other->bbox.left, box.left) && vnkIsNear(other->bbox.width(), box.width()) &&
             vnkIsNear(other->bbox.height(), box.height());
    };
    if (std::ranges::none_of(pictures, isLike)) return;
    picture_ = *own;
    left_ = box.left;
  }

  static bool isBefore(const VNKLine* a, const VNKLine* b) {
    return vnkIsNear(a->base, b->base) ? a->left < b->left : a->base > b->base;
  }
  bool isInColumn(const VNKLine& line) const { return line.right > left_ && line.left < right_; }
  void widen(const VNKLine& line) {
    left_ = std::min(left_, line.left);
    right_ = std::max(right_, line.right);
  }
  // As the next one of several labels in a row.
  bool isNextTo(const VNKLine& line) const {
    constexpr double kFar = 3;  // ems
    return line.left > right_ && line.left < right_ + kFar * line.size;
  }
  // What is wider than the column belongs to it, unless something else stands above it there.
  bool isBelowOthers(const VNKLine& line) const {
    const double left = std::min(left_, line.left), right = std::max(right_, line.right);
    return std::ranges::any_of(others_, [&](const VNKLine* other) {
      return !isInColumn(*other) && other->right > left && other->left < right && other->base > line.base + kVNKNear &&
             other->base < marked_.front()->base + marked_.front()->size;
    });
  }
  // That stays with all that is below both, and so does its title, which is nearer to it than to what is above.
  void keepFrom(const VNKLine& line, std::vector<const VNKLine*>& below) {
    const VNKLine* first = &line;
    while (below.size() > 1 &&
           below.back()->base - first->base < below[below.size() - 2]->base - below.back()->base - kVNKNear) {
      first = below.back();
      below.pop_back();
    }
    foot_ = std::max(foot_, first->top);
  }

  // The next entry comes to where the first line stood, and other text keeps its white above itself.
  bool findHeight(const VNKLine& first, const VNKLine& last, const VNKLine* above, const VNKLine& below) {
    if (vnkIsSameSize(first.size, below.size) && vnkIsNear(first.left, below.left)) {
      bottom_ = below.top;
      height_ = first.base - below.base;
    } else if (above) {
      bottom_ = last.bottom;
      height_ = above->base - last.base;
    }
    return height_ > 0;
  }

  int closeAnnots() {
    for (int i = dkPageGetAnnotCount(page_); i-- > 0;) {
      DKDict* annot = dkPageGetAnnot(page_, i);
      Rect box;
      if (!annot || !dkAnnotGetRect(annot, box)) continue;
      const Point middle = rectCentre(box);
      if (middle.x < left_ || middle.x > right_ || middle.y < foot_ || middle.y > bottom_ + height_) continue;
      if (middle.y < bottom_)
        dkAnnotMove(annot, dkMatrixTranslation(0, height_));
      else if (dkDictGetName(annot, DKN.Subtype) == DKN.Link)
        if (const int error = dkPageDeleteAnnot(page_, i)) return error;
    }
    return 0;
  }

  DKPage* page_;
  const std::shared_ptr<const VNKPage> read_;
  const VNKMarkedPlaces places_;
  std::vector<const VNKLine*> marked_, others_;  ///< from top to bottom
  bool partly_ = false;                          ///< something of a line is marked, and something isn't
  double left_ = 0, right_ = 0;                  ///< of the column
  double bottom_ = 0, height_ = 0;               ///< of what goes
  double foot_ = 0;                              ///< what is below this stays
  std::vector<DKVisual*> gone_, moved_;          ///< the first ones without the marked texts
  const DKVisual* picture_ = nullptr;            ///< of what goes
  std::vector<DKPathObject*> around_;            ///< higher than what goes
};

}  // namespace

int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  const VNKMarkedPlaces marked(text, range);
  const DKGroup* root = dkPageGetContent(page)->root;
  std::vector<DKText*> texts;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<DKText*>(each));
  for (DKText* each : texts) {
    std::vector<bool> goes;
    dkTextForEachChar(each,
                      [&](const DKPlacedChar& c) { goes.push_back(marked.Have(rectFromQuad(dkTextCell(each, c)))); });
    for (std::size_t end = goes.size(); end > 0;) {  // from the end on, where the numbers of the others stay
      std::size_t first = end - 1;
      while (first > 0 && goes[first - 1] == goes[end - 1]) --first;
      if (goes[end - 1]) {
        dkTextSplitAt(page, each, end);
        DKText* gone = first > 0 ? dkTextSplitAt(page, each, first) : each;
        if (const int error = dkPageRemoveVisObject(page, gone)) return error;
      }
      end = first;
    }
  }
  return 0;
}

bool vnkTextHasPicture(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  Strip strip(page, text, range);
  return strip.Find() && strip.HasPicture();
}

int vnkPageCloseUp(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  Strip strip(page, text, range);
  if (!strip.Find() || !strip.FindDrawn()) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This text cannot be changed");
  const int error = vnkPageEmptyText(page, text, range);
  return error ? error : strip.Close();
}
