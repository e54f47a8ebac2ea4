#include "corvan2/flow/tree/takenodes.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/flow/rows/stripes.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/nodechange.h"
#include "corvan2/flow/tree/overlaycopies.h"
#include "corvan2/flow/tree/paragraphpitch.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/linereach.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/treelists.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

using Texts = std::unordered_set<const DKVisual*>;

const DKVisual* highestOf(const Texts& texts) {
  return *std::ranges::max_element(texts, {},
                                   [](const DKVisual* each) { return std::pair(each->bbox.top, -each->bbox.left); });
}

// Neighbours in a stack.
struct Run {
  const VNKNode* stack = nullptr;
  std::size_t first = 0, end = 0;

  const VNKNode& At(std::size_t i) const { return *stack->kids[i]; }
  bool IsRule(std::size_t i) const { return i < stack->kids.size() && vnkIsLevelRule(At(i)); }
};

bool hasMarked(const VNKNode& text, const Texts& marked) {
  return std::ranges::any_of(text.visuals, [&marked](const DKVisual* each) { return marked.contains(each); });
}

// Words may be drawn one by one, and some of them stay. Signs before them needn't be marked, nor what lies below them,
// such as their shadow.
bool isMarked(const VNKNode& text, const Texts& marked) {
  const std::vector<DKVisual*> signs = vnkTextGetSigns(text);
  const auto liesBelow = [&](const DKVisual* each) {
    return std::ranges::any_of(text.visuals, [&](const DKVisual* other) {
      return marked.contains(other) && rectHasPoint(other->bbox, rectCentre(each->bbox));
    });
  };
  return hasMarked(text, marked) && std::ranges::all_of(text.visuals, [&](DKVisual* each) {
           return marked.contains(each) || vnkVisualGetLetters(each).empty() ||
                  std::ranges::find(signs, each) != signs.end() || liesBelow(each);
         });
}

// Whether all texts of a node are marked, but for icons, and for bullets, numbers and arrows on their lines.
bool isWhole(const VNKNode& node, const Texts& marked) {
  constexpr double kMost = 2;  // ems
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(node);
  const auto isOwn = [&marked](const VNKNode* text) { return isMarked(*text, marked); };
  return std::ranges::any_of(texts, isOwn) && std::ranges::all_of(texts, [&](const VNKNode* text) {
           const auto isBeside = [&](const VNKNode* each) {
             const double middle = rectCentre(text->box).y;
             return !vnkTextSays(*text) || (middle < each->box.top && middle > each->box.bottom && isOwn(each));
           };
           return isOwn(text) || (text->box.width() < kMost * text->size && std::ranges::any_of(texts, isBeside));
         });
}

bool findRun(const VNKPageTree& tree, const Texts& marked, Run& run) {
  constexpr double kAround = 6;  // ems of a card above and below its text
  std::vector<const VNKNode*> texts;
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root))
    if (hasMarked(*text, marked)) texts.push_back(text);
  if (texts.empty()) return false;
  const auto holds = [&](const VNKNode& node) {
    return std::ranges::all_of(texts, [&node](const VNKNode* text) {
      while (text && text != &node) text = text->up;
      return text != nullptr;
    });
  };
  const VNKNode* node = texts.front();
  while (!holds(*node)) node = node->up;
  // Its bullet, its lines and its ground go along, but no photo that it names, and no curves around it.
  const double most = kAround * texts.front()->size;
  while (node->up && isWhole(*node->up, marked) && node->up->box.height() < node->box.height() + most) node = node->up;
  if (isWhole(*node, marked)) {
    if (!node->up || node->up->kind != VNKNodeKind::Stack) return false;
    run = {node->up, node->PlaceInUp(), node->PlaceInUp() + 1};
    return true;
  }
  if (node->kind != VNKNodeKind::Stack) return false;
  run = {node, node->kids.size(), 0};
  for (std::size_t i = 0; i < node->kids.size(); ++i) {
    const std::vector<const VNKNode*> own = vnkNodeGetTexts(*node->kids[i]);
    if (std::ranges::none_of(own, [&](const VNKNode* text) { return hasMarked(*text, marked); })) continue;
    if (!isWhole(*node->kids[i], marked)) return false;
    run.first = std::min(run.first, i);
    run.end = i + 1;
  }
  for (std::size_t i = run.first; i < run.end; ++i)
    if (run.At(i).HasText() && !isWhole(run.At(i), marked)) return false;
  return true;
}

// The rule below a row goes with it; below the last one of a list that ends with its text, the one above.
void takeRule(Run& run) {
  const auto isLike = [&run](std::size_t at) {
    return at < run.stack->kids.size() && vnkNodeIsLike(run.At(run.first), run.At(at));
  };
  const bool above = run.first > 1 && run.IsRule(run.first - 1) && isLike(run.first - 2);
  // Below a text, and below rows that no lines part, it may belong to all that is above it.
  const bool isRow = run.At(run.first).kind != VNKNodeKind::Text;
  const bool joined =
      run.first > 0 && (isRow ? run.At(run.first - 1).kind == run.At(run.first).kind : isLike(run.first - 1));
  const bool own = isLike(run.end + 1) ? isRow || !joined : isRow && !joined;
  // A thicker one closes the list.
  const auto isThicker = [&run] {
    constexpr double kMore = 0.5;  // points
    return run.At(run.end).box.height() > run.At(run.first - 1).box.height() + kMore;
  };
  if (run.IsRule(run.end) && (above || own) && !(above && isThicker()))
    ++run.end;
  else if (above)
    --run.first;
}

bool isSameLook(const VNKNode& node, const VNKNode& other) {
  return vnkTextIsBold(*vnkNodeGetTexts(node).front()) == vnkTextIsBold(*vnkNodeGetTexts(other).front());
}

// How far what is below comes up.
double findHeight(const Run& run, bool browser) {
  const std::size_t first = run.first + run.IsRule(run.first), last = run.end - 1 - run.IsRule(run.end - 1);
  const auto findLike = [&run](std::size_t own, std::size_t at) {
    return at < run.stack->kids.size() && vnkNodeIsLike(run.At(own), run.At(at)) ? &run.At(at) : nullptr;
  };
  const std::size_t before = run.first - 1 - (run.first > 1 && run.IsRule(run.first - 1));
  const VNKNode *above = findLike(last, before), *below = findLike(first, run.end + run.IsRule(run.end));
  const double down = below ? vnkNodeGetBase(run.At(first), true) - vnkNodeGetBase(*below, true) : HUGE_VAL;
  const double up = above ? vnkNodeGetBase(*above, false) - vnkNodeGetBase(run.At(last), false) : HUGE_VAL;
  // More white on one side of three alike ones is there for another reason, such as blank lines.
  const bool upper = above && isSameLook(*above, run.At(last)), lower = below && isSameLook(run.At(first), *below);
  if (upper && lower) return std::min(up, down);
  if (upper || lower) return lower ? down : up;
  if (above || below) return below ? down : up;
  const double top = run.At(run.first).box.top, bottom = run.At(run.end - 1).box.bottom;
  if (run.first == 0) return top - (run.end < run.stack->kids.size() ? run.At(run.end).box.top : bottom);
  // The larger white is its own, unless what stands there has a place of its own.
  constexpr double kFar = 30;  // points
  const double white = run.At(run.first - 1).box.bottom - top;
  // Sums stand among the rows above them, though they may begin elsewhere.
  const auto isRow = [&run](std::size_t i) { return run.At(i).kind == VNKNodeKind::Row && run.At(i).HasText(); };
  if (run.end == run.stack->kids.size() || (isRow(run.first - 1) && isRow(run.first) && !isRow(run.end)))
    return white + top - bottom;
  const auto [less, more] = std::minmax({white, bottom - run.At(run.end).box.top});
  // Margins of its neighbours hide its own, or are one with them. Above a list stands a blank line, or a title.
  const VNKNode& node = run.At(run.first);
  const bool isItem = node.kind == VNKNodeKind::Row && vnkSignFindWords(*node.kids.front());
  if (browser || isItem) return top - bottom + less;
  return top - bottom + (more < less + kFar ? more : less);
}

// The same for paragraphs of office programs: blank lines above or below are no part of them, nor is the white of a
// title. What is less is their own.
double findHeightOfParagraph(DKPage* page, const Run& run) {
  const double top = vnkNodeGetEdge(run.At(run.first), true), bottom = vnkNodeGetEdge(run.At(run.end - 1), false);
  const double above = run.first > 0 ? vnkNodeGetEdge(run.At(run.first - 1), false) - top : HUGE_VAL;
  const double below = run.end < run.stack->kids.size() ? bottom - vnkNodeGetEdge(run.At(run.end), true) : HUGE_VAL;
  // Its style tells how much white is below it, whatever else stands there.
  const VNKNode& last = run.At(run.end - 1);
  if (run.end < run.stack->kids.size() && (run.end - run.first > 1 || vnkTextGetReach(last))) {
    const double line = vnkNodeGetEdge(last, true) - vnkNodeGetEdge(last, false), white = std::max(above, 0.0) + below;
    const double leading = run.end - run.first > 1 ? run.At(run.end - 2).base - last.base : line;
    if (const std::optional<double> pitch = vnkFindPitchOfParagraphs(page, last, leading))
      return top - bottom + std::min(*pitch - line, white);
  }
  // Tables want no white, so that above one belongs to the paragraph.
  const auto isTable = [&run](std::size_t i) { return i < run.stack->kids.size() && run.At(i).table; };
  if (isTable(run.end)) return top - bottom + below + (isTable(run.first - 1) && above < top - bottom ? above : 0);
  // Between paragraphs that are alike the white below one is its own, though a title stands nearer above it.
  const bool isOwn = run.end < run.stack->kids.size() && vnkNodeIsLike(run.At(run.end - 1), run.At(run.end)) &&
                     isSameLook(run.At(run.end - 1), run.At(run.end)) &&
                     below < above + vnkNodeGetTexts(run.At(run.first)).front()->size;
  return top - bottom + (isOwn ? below : std::min(above, below));
}

// An item may hold others, which stay: the bullet or number before all of them is its own, and goes with its text.
const VNKNode* findSign(const Run& run) {
  const VNKNode* row = run.stack->up;
  const bool holds = run.first == 0 && run.end < run.stack->kids.size() && row && row->kind == VNKNodeKind::Row &&
                     row->kids.size() == 2 && row->kids.back().get() == run.stack;
  const VNKNode* sign = holds ? row->kids.front().get() : nullptr;
  return sign && sign->kind == VNKNodeKind::Text && vnkSignFindWords(*sign) ? sign : nullptr;
}

// How a page is laid out without some of its nodes.
class Removal {
 public:
  Removal(DKPage* page, const Texts& texts)
      : page_(page),
        change_(page, rectCentre(highestOf(texts)->bbox), highestOf(texts), false,
                [&](const VNKPageTree& tree, VNKNodeChange::Nodes& nodes) { return find(tree, texts, nodes); }) {}

  bool IsSound() const { return change_.IsSound(); }

  int Apply() const {
    for (int i = dkPageGetAnnotCount(page_); i-- > 0;) {
      const DKDict* annot = dkPageGetAnnot(page_, i);
      Rect box;
      if (annot && dkAnnotGetRect(annot, box) && rectHasPoint(place_, rectCentre(box)) &&
          dkDictGetName(annot, DKN.Subtype) == DKN.Link)
        if (const int error = dkPageDeleteAnnot(page_, i)) return error;
    }
    change_.Move();
    for (DKVisual* each : gone_)
      if (const int error = dkPageRemoveVisObject(page_, each)) return error;
    joinLines();
    if (page_->rotation != 0) return 0;
    return vnkPageMendStripes(page_, {rectCentre(place_).x, place_.top + 1});
  }

 private:
  // Those above and below a row that has gone lie on each other, and may be parts of one path.
  void joinLines() const {
    for (const VNKDrawn& each : vnkPageFindDrawn(page_)) {
      if (each.visual->kind != DKVisualKind::Path || !rectOverlap(each.box, place_)) continue;
      auto* path = static_cast<DKPathObject*>(each.visual);
      if (!path->fill || !path->evenOdd) continue;
      if (const Point* points = dkPathJoinLines(dkPageGetContent(page_)->pool, path->path))
        dkPathReshape(page_, path, points);
    }
  }

  bool find(const VNKPageTree& tree, const Texts& texts, VNKNodeChange::Nodes& nodes) {
    Run run;
    if (vnkPageKeepsPlaces(page_) || !findRun(tree, texts, run)) return false;
    takeRule(run);
    if (run.first == 0 && run.end == run.stack->kids.size()) return false;
    const bool browser = vnkDocIsFromBrowser(page_->doc);
    const bool isParagraph =
        !browser && run.At(run.first).kind == VNKNodeKind::Text && run.At(run.end - 1).kind == VNKNodeKind::Text;
    nodes.moves.Grow(run.At(run.end - 1),
                     -(isParagraph ? findHeightOfParagraph(page_, run) : findHeight(run, browser)));
    gone_.clear();
    for (std::size_t i = run.first; i < run.end; ++i)
      vnkNodeForEach(run.At(i), [this](const VNKNode& node) {
        gone_.insert(gone_.end(), node.visuals.begin(), node.visuals.end());
        gone_.insert(gone_.end(), node.blanks.begin(), node.blanks.end());
      });
    if (const VNKNode* sign = findSign(run)) std::ranges::copy(sign->visuals, std::back_inserter(gone_));
    nodes.gone.insert(gone_.begin(), gone_.end());
    place_ = {run.At(run.first).box.top, run.stack->box.left, run.At(run.end - 1).box.bottom, run.stack->box.right};
    place_ = dkRectTransform(place_, tree.turn);
    return true;
  }

  DKPage* page_;
  std::vector<DKVisual*> gone_;
  Rect place_{};
  VNKNodeChange change_;
};

}  // namespace

bool vnkPageCanTakeNodes(DKPage* page, const Texts& texts) {
  return !texts.empty() && Removal(page, texts).IsSound();
}

int vnkPageTakeNodes(DKPage* page, const Texts& texts) {
  const Removal removal(page, texts);
  if (!removal.IsSound()) return vnkErrorSet(VNK_NOT_IN_SCOPE);
  const VNKOverlayCopies copies(page, rectCentre(highestOf(texts)->bbox));
  const int error = removal.Apply();
  return error ? error : copies.Follow();
}
