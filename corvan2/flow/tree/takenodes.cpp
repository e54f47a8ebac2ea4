#include "corvan2/flow/tree/takenodes.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/rows/stripes.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

using Texts = std::unordered_set<const DKVisual*>;

// Neighbours in a stack.
struct Run {
  const VNKNode* stack = nullptr;
  std::size_t first = 0, end = 0;

  const VNKNode& At(std::size_t i) const { return *stack->kids[i]; }
  bool IsRule(std::size_t i) const {
    return i < stack->kids.size() && !At(i).HasText() && At(i).box.height() < 6 && At(i).box.width() > 12;
  }
};

// Bullets and numbers go with their words.
bool isSign(const VNKNode& text) {
  constexpr double kMost = 2;  // ems
  return text.box.width() < kMost * text.size;
}

bool isMarked(const VNKNode& text, const Texts& marked) {
  return std::ranges::any_of(text.visuals, [&marked](const DKVisual* each) { return marked.contains(each); });
}

// Whether all texts of a node are marked, but for signs beside them.
bool isWhole(const VNKNode& node, const Texts& marked) {
  bool any = false;
  for (const VNKNode* text : vnkNodeGetTexts(node)) {
    const bool own = isMarked(*text, marked);
    if (!own && !isSign(*text)) return false;
    any |= own;
  }
  return any;
}

bool findRun(const VNKPageTree& tree, const Texts& marked, Run& run) {
  std::vector<const VNKNode*> texts;
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root))
    if (isMarked(*text, marked)) texts.push_back(text);
  if (texts.empty()) return false;
  const auto holds = [&](const VNKNode& node) {
    return std::ranges::all_of(texts, [&node](const VNKNode* text) {
      while (text && text != &node) text = text->up;
      return text != nullptr;
    });
  };
  const VNKNode* node = texts.front();
  while (!holds(*node)) node = node->up;
  while (node->up && isWhole(*node->up, marked)) node = node->up;
  if (isWhole(*node, marked)) {
    if (!node->up || node->up->kind != VNKNodeKind::Stack) return false;
    run = {node->up, node->PlaceInUp(), node->PlaceInUp() + 1};
    return true;
  }
  if (node->kind != VNKNodeKind::Stack) return false;
  run = {node, node->kids.size(), 0};
  for (std::size_t i = 0; i < node->kids.size(); ++i) {
    const std::vector<const VNKNode*> own = vnkNodeGetTexts(*node->kids[i]);
    if (std::ranges::none_of(own, [&](const VNKNode* text) { return isMarked(*text, marked); })) continue;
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
  if (run.IsRule(run.end))
    ++run.end;
  else if (run.first > 1 && run.IsRule(run.first - 1) && vnkNodeIsLike(run.At(run.first), run.At(run.first - 2)))
    --run.first;
}

// How far what is below comes up.
double findHeight(const Run& run) {
  const std::size_t first = run.first + run.IsRule(run.first), last = run.end - 1 - run.IsRule(run.end - 1);
  const VNKNode* above = vnkNodeFindLike(run.At(first), false);
  const VNKNode* below = vnkNodeFindLike(run.At(last), true);
  if (below) return vnkNodeGetBase(run.At(first), true) - vnkNodeGetBase(*below, true);
  if (above) return vnkNodeGetBase(*above, false) - vnkNodeGetBase(run.At(last), false);
  const double top = run.At(run.first).box.top, bottom = run.At(run.end - 1).box.bottom;
  if (run.first == 0) return top - (run.end < run.stack->kids.size() ? run.At(run.end).box.top : bottom);
  const double white = run.At(run.first - 1).box.bottom - top;
  if (run.end == run.stack->kids.size()) return white + top - bottom;
  return top - bottom + std::min(white, bottom - run.At(run.end).box.top);
}

}  // namespace

int vnkPageTakeNodes(DKPage* page, const Texts& texts) {
  const auto refuse = [] { return vnkErrorSet(VNK_NOT_IN_SCOPE, "These are no rows"); };
  const VNKPageTree tree = vnkPageMakeTree(page);
  Run run;
  if (vnkPageKeepsPlaces(page) || !findRun(tree, texts, run)) return refuse();
  takeRule(run);
  if (run.first == 0 && run.end == run.stack->kids.size()) return refuse();
  const double height = findHeight(run);
  VNKTreeMoves moves(tree);
  const bool last = dkDocFindPage(page->doc, page->ref) + 1 == dkDocGetPageCount(page->doc);
  if (!last && moves.IsFull()) return refuse();
  moves.Grow(run.At(run.end - 1), -height);
  std::unordered_set<const DKVisual*> going;
  for (std::size_t i = run.first; i < run.end; ++i)
    vnkNodeForEach(run.At(i),
                   [&going](const VNKNode& node) { going.insert(node.visuals.begin(), node.visuals.end()); });
  if (!moves.IsSound(going)) return refuse();
  const Rect place{run.At(run.first).box.top, run.stack->box.left, run.At(run.end - 1).box.bottom,
                   run.stack->box.right};
  std::vector<DKVisual*> gone;
  for (std::size_t i = run.first; i < run.end; ++i)
    vnkNodeForEach(run.At(i),
                   [&gone](const VNKNode& node) { gone.insert(gone.end(), node.visuals.begin(), node.visuals.end()); });
  for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    Rect box;
    if (annot && dkAnnotGetRect(annot, box) && rectHasPoint(place, rectCentre(box)) &&
        dkDictGetName(annot, DKN.Subtype) == DKN.Link)
      if (const int error = dkPageDeleteAnnot(page, i)) return error;
  }
  vnkPageMoveNodes(page, moves, {}, [](const Rect&, bool) {});
  for (DKVisual* each : gone)
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return vnkPageMendStripes(page, {rectCentre(place).x, place.top + 1});
}
