#include "corvan2/flow/tree/treemoves.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/tree/nodeslike.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"

namespace {

constexpr double kSame = 2, kLeastMargin = 12;  // points

bool isUprightRule(const VNKNode& node) {
  return node.kind == VNKNodeKind::Drawn && node.box.width() < 6 && node.box.height() > 3 * node.box.width();
}

// Whether a card is the ground of a few words in a text, such as those of program code: it has round corners, and no
// more white above its letters than they have themselves.
bool isChip(const VNKNode& card) {
  constexpr double kHigh = 1.8;  // ems
  if (card.kind != VNKNodeKind::Card) return false;
  const VNKNode* text = card.kids.front().get();
  while (text->kind == VNKNodeKind::Card) text = text->kids.front().get();
  return text->kind == VNKNodeKind::Text && card.box.height() < kHigh * text->size &&
         std::ranges::any_of(card.visuals, [](const DKVisual* each) {
           return each->kind == DKVisualKind::Path && !dkPathIsRectangle(static_cast<const DKPathObject*>(each)->path);
         });
}

const VNKNode& contentOf(const VNKNode& card) {
  return *card.kids.front();
}

// Whether a card is a button or a field, with a few words or an icon: it keeps its height beside a text. The cells of a
// table are as high as their row.
bool isControl(const VNKNode& card) {
  constexpr double kHigh = 3;       // ems
  constexpr double kHighIcon = 30;  // points
  if (card.kind != VNKNodeKind::Card) return false;
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(card);
  if (texts.empty()) return card.box.height() < kHighIcon;
  return texts.size() == 1 && !texts.front()->tagged.cell && card.box.height() < kHigh * texts.front()->size;
}

bool isLevelRule(const VNKNode& node) {
  return node.kind == VNKNodeKind::Drawn && vnkIsLevelLine(node.box);
}

// So much more white below than above something, and its author gave it a height: less may belong to a paragraph.
constexpr double kGivenWhite = 18;  // points

// Between the upper end of the lines at the sides of a row and what stands between them.
double whiteAbove(const VNKNode& row) {
  double top = -HUGE_VAL;
  for (const auto& kid : row.kids)
    if (!isUprightRule(*kid)) top = std::max(top, kid->box.top);
  return std::max(row.box.top - top, 0.0);
}

// Whether a picture fills it that nobody has cut: it was made for a box of this height. One with a shape of its own,
// such as round corners, would lose that, and browsers copy a photo as it is only where all of it is shown.
bool isPicture(const VNKNode& card) {
  const auto isWhole = [](const DKDict* image) {
    return dkDictFind(image, DKN.SMask) || dkDictGetName(image, DKN.Filter) == DKN.DCTDecode;
  };
  return std::ranges::any_of(card.visuals, [&](const DKVisual* each) {
    return each->kind == DKVisualKind::Image && std::fabs(each->bbox.height() - card.box.height()) < kSame &&
           std::fabs(each->bbox.width() - card.box.width()) < kSame &&
           isWhole(static_cast<const DKImage*>(each)->stream->dict);
  });
}

// Whether nothing on the page begins higher than a card.
bool beginsPage(const VNKNode& card) {
  const VNKNode* highest = &card;
  while (highest->up && highest->up->up) highest = highest->up;
  return highest->box.top < card.box.top + kSame;
}

// The white below the content of a card as far as it is no more than above or beside: else its author gave it a height.
// One that was `cut` above has had more there.
double padOf(const VNKNode& card, bool cut) {
  constexpr double kMost = 24;  // points
  if (isPicture(card)) return 0;
  double left = contentOf(card).box.left - card.box.left;
  if (left < kSame && contentOf(card).kind == VNKNodeKind::Stack) {  // a bar may fill its head
    left = HUGE_VAL;
    for (const auto& kid : contentOf(card).kids)
      if (kid->kind == VNKNodeKind::Text) left = std::min(left, kid->box.left - card.box.left);
    if (left == HUGE_VAL) left = 0;
  }
  const double above = std::min(card.box.top - contentOf(card).box.top, kMost);
  const double below = contentOf(card).box.bottom - card.box.bottom;
  const double around = std::max(above, left);
  return below - around > kGivenWhite && !cut ? std::max(around, 0.0) : below;
}

// Whether a card has so much more white below its content than above that.
bool canSpare(const VNKNode& card, double by) {
  if (card.kind != VNKNodeKind::Card || card.table || by <= 0) return false;
  const Rect& content = contentOf(card).box;
  return content.bottom - card.box.bottom - std::max(card.box.top - content.top, 0.0) > by;
}

// The white above the last thing of a card, such as its button.
double whiteAboveFoot(const VNKNode& card) {
  const auto& kids = contentOf(card).kids;
  return kids[kids.size() - 2]->box.bottom - kids.back()->box.top;
}

bool areLikeFeet(const VNKNode& a, const VNKNode& b) {
  return a.kind == b.kind && a.kids.size() == b.kids.size() && std::fabs(a.box.bottom - b.box.bottom) < kSame &&
         std::fabs(a.box.top - b.box.top) < kSame;
}

// Whether the last things of cards beside each other are alike and stand at one height, whatever is above them.
bool haveLevelFeet(const VNKNode& row) {
  constexpr double kLess = 4;  // points
  double least = HUGE_VAL, most = 0;
  const VNKNode* foot = nullptr;
  for (const auto& kid : row.kids) {
    if (kid->kind != VNKNodeKind::Card || contentOf(*kid).kind != VNKNodeKind::Stack) return false;
    if (!foot) foot = contentOf(*kid).kids.back().get();
    if (!areLikeFeet(*foot, *contentOf(*kid).kids.back())) return false;
    least = std::min(least, whiteAboveFoot(*kid));
    most = std::max(most, whiteAboveFoot(*kid));
  }
  return row.kids.size() > 1 && most > least + kLess;
}

// Whether much white is above and below it in its card, which has a height of its own then.
bool isInMiddle(const VNKNode& row) {
  constexpr double kWide = 30;  // points
  if (!row.up || row.up->kind != VNKNodeKind::Card) return false;
  const double above = row.up->box.top - row.box.top, below = row.box.bottom - row.up->box.bottom;
  return above > kWide && std::fabs(above - below) < 2 * kSame;
}

// Whether a part of a row has as much white above as below it, beside a higher one.
bool isInMiddleOf(const VNKNode& row, const VNKNode& node) {
  const double above = row.box.top - node.box.top, below = node.box.bottom - row.box.bottom;
  const auto isHigher = [&node](const auto& kid) {
    return !isUprightRule(*kid) && kid->box.height() > node.box.height() + kSame;
  };
  return above > kSame && std::fabs(above - below) < kSame && node.kind != VNKNodeKind::Card &&
         std::ranges::any_of(row.kids, isHigher);
}

// Whether a part of a row has as much white around it as its card gives, beside a picture that fills that to its foot.
bool keepsPadding(const VNKNode& row, const VNKNode& node) {
  const VNKNode* card = row.up;
  if (!card || card->kind != VNKNodeKind::Card || !card->up || row.box.bottom > card->box.bottom + kSame) return false;
  const double above = card->box.top - node.box.top, below = node.box.bottom - card->box.bottom;
  return above > kSame && std::fabs(above - below) < kSame;
}

// Whether the same is true of all that a sheet has, as on slides: hardly any page is as full by chance.
bool isInMiddleOfSheet(const VNKNode& paper) {
  constexpr double kWide = 60;  // points
  const Rect& all = contentOf(paper).box;
  const double above = paper.box.top - all.top, below = all.bottom - paper.box.bottom;
  return above > kWide && std::fabs(above - below) < 2 * kSame;
}

// Whether a cell has its text in the middle: more white is around that than others leave, and no longer or shorter text
// beside it begins at the same height.
bool hasMiddle(const VNKNode& card, double tight) {
  constexpr double kMore = 6;  // points
  const Rect& content = contentOf(card).box;
  const double above = card.box.top - content.top, below = content.bottom - card.box.bottom;
  const auto beginsThere = [&content](const auto& kid) {
    return kid->kind == VNKNodeKind::Card && contentOf(*kid).kind == VNKNodeKind::Stack &&
           std::fabs(contentOf(*kid).box.top - content.top) < kSame &&
           std::fabs(contentOf(*kid).box.height() - content.height()) > 2 * kSame;
  };
  return above > tight + kMore && std::fabs(above - below) < 2 * kSame &&
         std::ranges::none_of(card.up->kids, beginsThere);
}

// Whether a short rule has only smaller text below it.
bool beginsNotes(const VNKNode& stack, std::size_t rule) {
  constexpr double kShort = 0.4, kSmaller = 0.95;
  if (!isLevelRule(*stack.kids[rule]) || stack.kids[rule]->box.width() > kShort * stack.box.width() ||
      !stack.kids.back()->HasText())
    return false;
  const auto sizeOf = [](const VNKNode& node) {
    double size = 0;
    vnkNodeForEach(node, [&size](const VNKNode& each) { size = std::max(size, each.size); });
    return size;
  };
  const double above = sizeOf(*stack.kids[rule - 1]);
  return std::ranges::all_of(stack.kids.begin() + static_cast<std::ptrdiff_t>(rule) + 1, stack.kids.end(),
                             [&](const auto& kid) { return sizeOf(*kid) < kSmaller * above; });
}

bool isInRowWithLevelFeet(const VNKNode& stack) {
  const VNKNode* card = stack.up;
  return card && card->kind == VNKNodeKind::Card && card->up && card->up->kind == VNKNodeKind::Row &&
         haveLevelFeet(*card->up);
}

}  // namespace

const VNKNode* vnkTreeFindLine(const VNKPageTree& tree, const VNKFlowMark& line) {
  const VNKNode* text = tree.Find(line.text);
  const VNKNode* words = text ? vnkSignFindWords(*text) : nullptr;
  return words && line.length > vnkTextGetLetters(*text).size() + 1 ? words : text;  // a number may be a cell
}

const VNKNode* vnkTextFindBullet(const VNKNode& text) {
  constexpr double kLargest = 0.6;  // ems
  if (text.kind != VNKNodeKind::Text || !text.up || text.up->kind != VNKNodeKind::Row || text.PlaceInUp() == 0)
    return nullptr;
  const VNKNode& drawn = *text.up->kids[text.PlaceInUp() - 1];
  const bool isSmall = std::max(drawn.box.width(), drawn.box.height()) < kLargest * text.size;
  return isSmall && !drawn.HasText() ? &drawn : nullptr;
}

bool vnkDrawnTouchesOthers(const VNKNode& root, const VNKNode& drawn, double near) {
  Rect around = drawn.box;
  rectGrow(around, near, near);
  bool touches = false;
  vnkNodeForEach(root, [&](const VNKNode& node) {
    touches |= &node != &drawn && node.up && node.kind != VNKNodeKind::Text && !node.visuals.empty() &&
               rectOverlap(node.box, around);
  });
  return touches;
}

VNKTreeMoves::VNKTreeMoves(const VNKPageTree& tree, std::optional<double> cut) : tree_(&tree), cut_(cut) {
  constexpr double kMostMargin = 60;  // points
  constexpr double kFeet = 0.25;      // of the paper
  constexpr double kAbove = 6;        // points of white
  const Rect& paper = tree.root->box;
  Rect all = paper;
  bool any = false;
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Text) all = any ? rectUnion(all, node.box) : node.box, any = true;
  });
  const double margin = std::clamp(std::min(paper.top - all.top, all.left - paper.left), kLeastMargin, kMostMargin);
  foot_ = cut ? *cut : std::max(std::min(paper.bottom + margin, all.bottom), paper.bottom);
  for (const Rect& fixed : tree.fixed)
    if (any && fixed.bottom < all.bottom && fixed.top < paper.bottom + kFeet * paper.height())
      feet_ = std::max(feet_, fixed.top);
  foot_ = std::max(foot_, feet_ + kAbove);
}

void VNKTreeMoves::Shift(const VNKNode& node, double down) {
  vnkNodeForEach(node, [&](const VNKNode& each) {
    if (!each.visuals.empty()) down_[&each] += down;
  });
}

// What the end of the page cuts ends there as before, however far down it has gone.
void VNKTreeMoves::endAtCut(const VNKNode& node, double down) {
  vnkNodeForEach(node, [&](const VNKNode& each) {
    if (each.kind != VNKNodeKind::Text && !each.visuals.empty() && std::fabs(each.box.bottom - *cut_) < kSame &&
        each.box.height() - down > kSame)
      lengthen(each, -down);
  });
}

// With what has grown in it.
void VNKTreeMoves::raise(const VNKNode& node, double by) {
  Shift(node, -by);
  raised_ += by;
}

double VNKTreeMoves::Of(const VNKNode& node) const {
  const auto found = down_.find(&node);
  return found == down_.end() ? 0 : found->second;
}

template <class Move>
static std::vector<std::pair<const VNKNode*, Move>> sortMoves(const std::unordered_map<const VNKNode*, Move>& moves,
                                                              const VNKNode& root) {
  std::vector<std::pair<const VNKNode*, Move>> sorted;
  vnkNodeForEach(root, [&](const VNKNode& node) {
    if (const auto found = moves.find(&node); found != moves.end()) sorted.push_back(*found);
  });
  return sorted;
}

std::vector<std::pair<const VNKNode*, double>> VNKTreeMoves::GetDown() const {
  return sortMoves(down_, *tree_->root);
}

std::vector<std::pair<const VNKNode*, std::vector<VNKLonger>>> VNKTreeMoves::GetLonger() const {
  return sortMoves(longer_, *tree_->root);
}

double VNKTreeMoves::At(const VNKNode& node, double height) const {
  const auto found = longer_.find(&node);
  double down = Of(node);
  if (found != longer_.end())
    for (const Longer& each : found->second) down += height < each.from ? each.by : 0;
  return down;
}

double VNKTreeMoves::longerBy(const VNKNode& node) const {
  double by = 0;
  if (const auto found = longer_.find(&node); found != longer_.end())
    for (const Longer& each : found->second) by += each.by;
  return by;
}

void VNKTreeMoves::lengthen(const VNKNode& node, double by, std::optional<double> at) {
  if (std::fabs(by) < kLeast) return;
  if (tree_->browser && by > 0 && node.box.bottom < cut_.value_or(-HUGE_VAL) + kSame) return;  // it goes on behind that
  const double from = node.kind == VNKNodeKind::Card ? node.kids.front()->box.bottom : rectCentre(node.box).y;
  longer_[&node].push_back({std::max(at.value_or(from), node.box.bottom + kLeast), by});
}

bool VNKTreeMoves::endsAtPage(const VNKNode& card) const {
  return card.box.bottom < cut_.value_or(tree_->root->box.bottom) + kSame;
}

// Whether all cards beside this one end where it does.
bool VNKTreeMoves::endsWithRow(const VNKNode& card) const {
  return std::ranges::all_of(card.up->kids, [&card](const auto& kid) {
    return kid->kind != VNKNodeKind::Card || std::fabs(kid->box.bottom - card.up->box.bottom) < kSame;
  });
}

// The first of the last nodes of a stack that stand by themselves at the foot of the page; else their number.
std::size_t VNKTreeMoves::findFoot(const VNKNode& stack, std::size_t from, double by) const {
  constexpr double kFar = 30, kKept = 6, kLow = 0.12, kHigh = 0.2;  // points; parts of the page
  if (cut_) return stack.kids.size();
  const Rect& paper = tree_->root->box;
  for (const VNKNode* up = stack.up; up; up = up->up)
    if (up->kind != VNKNodeKind::Card || !endsAtPage(*up)) return stack.kids.size();
  for (std::size_t i = std::max<std::size_t>(from, 1); i + 1 < stack.kids.size(); ++i)
    if (beginsNotes(stack, i)) return i;
  if (stack.box.bottom > paper.bottom + kLow * paper.height()) return stack.kids.size();
  double widest = 0;
  for (std::size_t i = 1; i < stack.kids.size(); ++i) {
    const double white = stack.kids[i - 1]->box.bottom - stack.kids[i]->box.top;
    if (i >= from && white > std::max(kFar, 1.8 * widest) && white - by > kKept &&
        stack.kids[i]->box.top - stack.box.bottom < kHigh * paper.height())
      return i;
    if (stack.kids[i - 1]->HasText()) widest = std::max(widest, white);  // a picture may fill the head of the page
  }
  return stack.kids.size();
}

// The node below the white that is taken, where one has room for so much more; else their number.
std::size_t VNKTreeMoves::findWhite(const VNKNode& stack, std::size_t from, double by) const {
  const double left = takesNext_ ? 3 : 10;  // points
  std::size_t found = stack.kids.size();
  if (!takesWhite_) return found;
  double widest = by + left;
  for (std::size_t i = from; i < stack.kids.size(); ++i) {
    const double white = stack.kids[i - 1]->box.bottom - stack.kids[i]->box.top;
    if (white > widest) found = i, widest = white;
    if (takesNext_ && found == i) break;
  }
  return found;
}

// Whether a text of another stack of its row is on one line with the first one of a node.
static bool isLevelWithOther(const VNKNode& stack, const VNKNode& node) {
  constexpr double kLevel = 0.5;  // points
  const std::vector<const VNKNode*> own = vnkNodeGetTexts(node);
  return !own.empty() && std::ranges::any_of(stack.up->kids, [&](const auto& other) {
    return other.get() != &stack && other->kind == VNKNodeKind::Stack &&
           std::ranges::any_of(vnkNodeGetTexts(*other), [&own](const VNKNode* text) {
             return std::fabs(text->base - own.front()->base) < kLevel;
           });
  });
}

// The first node that stays with what is beside it, such as the rows below the address of a letter; else their number.
std::size_t VNKTreeMoves::findLevel(const VNKNode& stack, std::size_t from, double by) const {
  constexpr double kWide = 3;  // ems of white that stay above it
  if (!keepsLevel_ || !stack.up || stack.up->kind != VNKNodeKind::Row) return stack.kids.size();
  for (std::size_t i = from; i < stack.kids.size(); ++i) {
    const VNKNode &above = *stack.kids[i - 1], &node = *stack.kids[i];
    const double white = above.box.bottom - node.box.top - std::max(by, 0.0);
    if (above.kind == VNKNodeKind::Text && white > kWide * above.size && isLevelWithOther(stack, node)) return i;
  }
  return stack.kids.size();
}

// Grounds and lines of cells that end with their row, also of empty ones.
void VNKTreeMoves::lengthenFoot(const VNKNode& node, const VNKNode& row, double by) {
  if (std::fabs(node.box.bottom - row.box.bottom) >= kSame || isChip(node)) return;
  const bool asHigh = std::fabs(node.box.top - row.box.top) < kSame;
  if (node.kind == VNKNodeKind::Card) lengthenFoot(contentOf(node), row, by);
  if (node.kind == VNKNodeKind::Card || (node.kind == VNKNodeKind::Drawn && asHigh))
    lengthen(node, by);
  else if (isLevelRule(node))
    Shift(node, by);
  else if (node.kind == VNKNodeKind::Row || node.kind == VNKNodeKind::Heap)
    for (const auto& kid : node.kids) lengthenFoot(*kid, row, by);
  else if (node.kind == VNKNodeKind::Stack && isLevelRule(*node.kids.back()))
    Shift(*node.kids.back(), by);
}

// The white that the last node of a stack has below it as others of its kind do, such as people with their photos.
// Between single lines that is their leading.
static double whiteBelowLast(const VNKNode& stack) {
  constexpr double kHigh = 2;  // lines
  if (stack.kind != VNKNodeKind::Stack) return 0;
  const VNKNode &last = *stack.kids.back(), &above = *stack.kids[stack.kids.size() - 2];
  if (last.kind == VNKNodeKind::Text || vnkNodeFindLike(last, false) != &above) return 0;
  const bool isHigh = last.box.height() > kHigh * vnkNodeGetTexts(last).front()->box.height();
  return isHigh ? std::max(above.box.bottom - last.box.top, 0.0) : 0;
}

// Returns how much higher it gets. Its lines may end anywhere below what has grown, which ended `at` this height.
double VNKTreeMoves::growCard(const VNKNode& card, double by, double at) {
  const double foot = contentOf(card).box.bottom - padOf(card, tree_->goesOn && beginsPage(card));
  by = card.box.bottom - std::min(foot - by, foot > card.box.bottom + kLeast ? card.box.bottom : HUGE_VAL);
  lengthen(card, by, at + kSame / 2);
  return by;
}

// Where the tree has a row as a table does, and nothing else.
VNKCellRow VNKTreeMoves::findCellRow(const VNKNode& row, const VNKNode& node) const {
  const std::vector<const VNKNode*> own = vnkNodeGetTexts(node);
  const auto isIn = [&own](const auto& kid) {
    const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*kid);
    return kid->kind != VNKNodeKind::Card && !texts.empty() && std::ranges::all_of(texts, [&](const VNKNode* text) {
             return text->tagged.row == own.front()->tagged.row && text->tagged.cell == texts.front()->tagged.cell;
           });
  };
  return !own.empty() && std::ranges::all_of(row.kids, isIn) ? vnkTextFindCellRow(*tree_, *own.front()) : VNKCellRow();
}

// Returns how much higher it gets. `node` is a part of it that has grown by so much.
double VNKTreeMoves::growRow(const VNKNode& row, const VNKNode& node, double by, bool isGrown) {
  if (const VNKCellRow beside = tree_->browser ? findCellRow(row, node) : VNKCellRow(); beside.Any()) {
    for (const auto& kid : row.kids)
      if (kid.get() != &node) Shift(*kid, beside.Lower(by));
    raise(node, beside.Raise(by));
    return beside.Grow(by);
  }
  if (tree_->browser && isInMiddleOf(row, node) && node.box.height() + by < row.box.height() + kSame) {
    raise(node, by / 2);
    return 0;
  }
  double pad = 0, least = HUGE_VAL;  // that of the fullest one
  bool even = true;                  // its cards end at one height
  for (const auto& kid : row.kids) {
    if (kid->kind != VNKNodeKind::Card) continue;
    const double below = contentOf(*kid).box.bottom - kid->box.bottom;
    if (below < least) least = below, pad = padOf(*kid, false);
    even &= std::fabs(kid->box.bottom - row.box.bottom) < kSame;
  }
  const bool level = even && haveLevelFeet(row);
  double white = HUGE_VAL;
  if (level)
    for (const auto& kid : row.kids) white = std::min(white, whiteAboveFoot(*kid));
  double tight = HUGE_VAL;  // the least white above its foot
  for (const auto& kid : row.kids)
    if (!isUprightRule(*kid))
      tight = std::min(tight, (kid->kind == VNKNodeKind::Card ? contentOf(*kid) : *kid).box.bottom - row.box.bottom);
  // Cards in it show where it ends.
  const bool hasCard = std::ranges::any_of(row.kids, [](const auto& kid) { return kid->kind == VNKNodeKind::Card; });
  const auto footOf = [&](const VNKNode& kid) {
    if (kid.kind != VNKNodeKind::Card && keepsPadding(row, kid)) return row.box.bottom;
    if (kid.kind != VNKNodeKind::Card || !even) return kid.box.bottom - (hasCard ? 0 : whiteBelowLast(kid));
    if (hasMiddle(kid, tight)) return kid.box.top - tight - contentOf(kid).box.height();
    return contentOf(kid).box.bottom - pad + (level ? whiteAboveFoot(kid) - white : 0);
  };
  double others = HUGE_VAL;
  for (const auto& kid : row.kids)
    if (kid.get() != &node && !isUprightRule(*kid) && !isChip(*kid)) others = std::min(others, footOf(*kid));
  const double own = footOf(node), before = std::min(others, own), now = std::min(others, own - by);
  const double grown = before - row.box.bottom - whiteAbove(row) > kGivenWhite
                           ? row.box.bottom - std::min(now - whiteAbove(row), row.box.bottom)  // its author's height
                           : before - now;
  if (std::fabs(grown) < kLeast) return 0;
  if (isInMiddle(row)) return grown;
  for (const auto& kid : row.kids) {
    if (kid->kind == VNKNodeKind::Drawn && keepsPadding(row, node) && !keepsPadding(row, *kid) &&
        row.box.top - kid->box.top > kSame) {
      Shift(*kid, grown);  // it stands on the foot of their card
      continue;
    }
    if (level) Shift(*contentOf(*kid).kids.back(), grown);
    const bool moved = kid.get() == &node && (kid->kind == VNKNodeKind::Row || kid->kind == VNKNodeKind::Heap ||
                                              (kid->kind == VNKNodeKind::Stack && isLevelRule(*kid->kids.back())));
    const bool own = kid.get() == &node && kid->kind == VNKNodeKind::Card;
    if (even && own) {
      lengthen(*kid, isGrown ? grown - by : grown);
      lengthenFoot(contentOf(*kid), row, grown - by);  // it has grown already
    } else if (even && std::fabs(kid->box.bottom - row.box.bottom) < kSame) {
      if (tree_->browser && node.kind != VNKNodeKind::Card && isControl(*kid)) continue;
      // Only browsers stretch what is drawn beside a text by itself.
      if (keepsLevel_ && !hasCard && kid->kind == VNKNodeKind::Drawn && !isUprightRule(*kid) &&
          !vnkDrawnTouchesOthers(*tree_->root, *kid, kSame))
        continue;
      lengthenFoot(*kid, row, moved ? grown - by : grown);
      if (kid->kind == VNKNodeKind::Card && hasMiddle(*kid, tight)) Shift(contentOf(*kid), grown / 2);
    } else if (kid.get() != &node && !isUprightRule(*kid) && row.box.height() > 1.6 * kid->box.height() &&
               row.box.top - kid->box.top > kSame &&
               std::fabs(rectCentre(kid->box).y - rectCentre(row.box).y) < kSame &&
               kid.get() != vnkTextFindBullet(node)) {
      Shift(*kid, grown / 2);
    }
  }
  return grown;
}

// Some programs draw the lines beside a table anew for each row: those below a text that has grown, or below the line
// of a row that goes, go along. What ends with the row may have got longer with it. `before`: how much each kid had.
void VNKTreeMoves::growPieces(const VNKNode& row, double by, const Rect& from, const std::vector<double>& before) {
  constexpr double kSamePlace = 0.5;  // points
  for (std::size_t i = 0; i < row.kids.size(); ++i) {
    const VNKNode* kid = row.kids[i].get();
    const Rect& box = kid->box;
    const auto isBesideText = [&](const auto& other) {
      return isUprightRule(*other) && std::fabs(other->box.left - box.left) < kSamePlace &&
             other->box.top > rectCentre(from).y && other->box.bottom < rectCentre(from).y + kSamePlace;
    };
    if (!isUprightRule(*kid) || std::ranges::none_of(row.kids, isBesideText)) continue;
    if (box.top < from.bottom + kSame)
      Shift(*kid, by);
    else if (box.bottom < from.bottom + kSame)
      lengthen(*kid, by - (longerBy(*kid) - before[i]));
  }
}

static double whiteAboveKid(const VNKNode& stack, std::size_t kid) {
  return stack.kids[kid - 1]->box.bottom - stack.kids[kid]->box.top;
}

// Of the white above a node. Paragraphs keep what is between their lines, and rows all of it.
static double whiteToGive(const VNKNode& stack, std::size_t kid) {
  constexpr double kPart = 0.5, kLeast = 5;  // points
  const double white = whiteAboveKid(stack, kid);
  const auto areLines = [&stack](std::size_t i) {
    return stack.kids[i]->kind == VNKNodeKind::Text && vnkNodeIsLike(*stack.kids[i - 1], *stack.kids[i]);
  };
  if (!areLines(kid))
    return white < kLeast || vnkNodeIsLike(*stack.kids[kid - 1], *stack.kids[kid]) ? 0 : kPart * white;
  double least = white;
  for (std::size_t i = 1; i < stack.kids.size(); ++i)
    if (areLines(i)) least = std::min(least, whiteAboveKid(stack, i));
  return kPart * (white - least);
}

void VNKTreeMoves::Grow(const VNKNode& from, double by) {
  double at = from.box.bottom;
  for (const VNKNode* node = &from; node->up && std::fabs(by) >= kLeast; node = node->up) {
    const VNKNode& up = *node->up;
    if (up.kind != VNKNodeKind::Card) at = (up.kind == VNKNodeKind::Stack ? *node : up).box.bottom;
    if (up.kind == VNKNodeKind::Card) {
      if (tree_->browser && !cut_ && !up.up && isInMiddleOfSheet(up)) raise(contentOf(up), by / 2);
      // Cards beside each other end at one height.
      const bool beside = up.up && (up.up->kind == VNKNodeKind::Row || up.up->kind == VNKNodeKind::Heap);
      if (!endsAtPage(up) && !(beside && endsWithRow(up))) by = growCard(up, by, at);
    } else if (up.kind == VNKNodeKind::Stack) {
      const std::size_t begin = node->PlaceInUp() + 1;
      const bool level = begin < up.kids.size() && isInRowWithLevelFeet(up);
      const std::size_t foot =
          level ? up.kids.size() - 1
                : std::min({findFoot(up, begin, by), findWhite(up, begin, by), findLevel(up, begin, by)});
      for (std::size_t i = begin; i < foot; ++i) {
        if (squeezes_) by -= std::clamp(whiteToGive(up, i), 0.0, std::max(by, 0.0));
        Shift(*up.kids[i], by);
        if (cut_ && tree_->browser) endAtCut(*up.kids[i], by);
        if (!takesWhite_ || !canSpare(*up.kids[i], by)) continue;
        lengthen(*up.kids[i], -by);  // its foot stays
        return;
      }
      if (foot < up.kids.size() && !level) return;
    } else {
      std::vector<double> before;
      for (const auto& kid : up.kids) before.push_back(longerBy(*kid));
      const double grown = growRow(up, *node, by, node == &from);
      growPieces(up, by, from.box, before);
      by = grown;
    }
  }
}

bool VNKTreeMoves::Fits(double feet) const {
  const double foot = std::min(foot_, std::max(tree_->root->box.bottom + kLeastMargin, feet));
  const auto hasRoom = [this, foot](const auto& each) {
    const auto& [node, down] = each;
    return down <= 0 || boxOf(*node).bottom > std::min(foot, node->box.bottom) - kSame;
  };
  const auto endsAboveFeet = [this](const auto& each) {
    return boxOf(*each.first).bottom > std::min(feet_, each.first->box.bottom) - kSame;
  };
  return cut_ || tree_->endless || (std::ranges::all_of(down_, hasRoom) && std::ranges::all_of(longer_, endsAboveFeet));
}

// Where it is when all has moved.
Rect VNKTreeMoves::boxOf(const VNKNode& node) const {
  Rect box = node.box;
  if (const auto found = longer_.find(&node); found != longer_.end())
    for (const Longer& each : found->second) box.bottom -= each.by;
  const double down = Of(node);
  return {box.top - down, box.left, box.bottom - down, box.right};
}

// Letters don't fill their boxes.
static bool liesOn(const Rect& text, const Rect& other, double part) {
  const double in = part * text.height(), both = std::min(text.top, other.top) - std::max(text.bottom, other.bottom);
  constexpr double kOver = 1;  // points; also of a line that is thinner than that
  const double middle = rectCentre(other).x;
  return both > (other.height() > in ? in : 0) &&
         (std::min(text.right, other.right) - std::max(text.left, other.left) > kOver ||
          (middle > text.left + kOver && middle < text.right - kOver));
}

static bool isThin(const VNKNode& node) {
  return node.kind == VNKNodeKind::Drawn && std::min(node.box.width(), node.box.height()) < 3;
}

// A text may begin with an icon, which its frame doesn't know.
static bool isOf(const VNKNode& node, const std::unordered_set<const DKVisual*>& own) {
  const auto says = std::ranges::find_if(node.visuals, vnkVisualSays);
  return own.contains(says == node.visuals.end() ? node.visuals.front() : *says);
}

bool VNKTreeMoves::HaveRoom(const VNKNode& edited, const std::unordered_set<const DKVisual*>& own,
                            const std::vector<Rect>& texts) const {
  constexpr double kOut = 2;  // points
  const VNKNode* card = edited.up;
  while (card->up && card->kind != VNKNodeKind::Card) card = card->up;
  const Rect ground = boxOf(*card);
  std::vector<const VNKNode*> before;
  bool clear = true;
  vnkNodeForEach(*tree_->root, [&](const VNKNode& node) {
    if (!node.visuals.empty() && isOf(node, own)) before.push_back(&node);
  });
  // The same frame may go on below the card.
  const auto below = std::ranges::count_if(
      before, [card](const VNKNode* text) { return text->box.bottom <= card->box.bottom - kOut; });
  const double foot = std::min(ground.bottom, card->box.bottom) - kOut;
  clear &= std::ranges::count_if(texts, [foot](const Rect& text) { return text.bottom <= foot; }) <= below;
  vnkNodeForEach(*tree_->root, [&](const VNKNode& node) {
    if (!clear || node.visuals.empty() || isOf(node, own)) return;
    if (node.kind != VNKNodeKind::Text && !isThin(node)) return;
    const Rect now = boxOf(node);
    const auto lay = [&node](const VNKNode* text) { return liesOn(text->box, node.box, 0.2); };
    clear = std::ranges::none_of(texts, [&now](const Rect& text) { return liesOn(text, now, 0.25); }) ||
            std::ranges::any_of(before, lay);
  });
  return clear;
}

bool VNKTreeMoves::bendsAny() const {
  DKMatrix upright;
  calcInverseMatrix(upright, tree_->turn);
  std::vector<Point> points;
  const auto bends = [&](const DKVisual* visual, double height) {
    if (visual->kind != DKVisualKind::Path || dkPathIsRectangle(static_cast<const DKPathObject*>(visual)->path))
      return false;
    const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
    points.assign(path.points, path.points + path.pointCount);
    for (Point& each : points) each = dkPointTransform(each, upright);
    return dkPathBendsAt(path, points.data(), dkPathGetLengthenHeight(path, points.data(), height));
  };
  return std::ranges::any_of(longer_, [&](const auto& node) {
    return std::ranges::any_of(node.second, [&](const Longer& each) {
      return std::ranges::any_of(node.first->visuals, [&](const DKVisual* visual) { return bends(visual, each.from); });
    });
  });
}

bool VNKTreeMoves::IsSound(const std::unordered_set<const DKVisual*>& own) const {
  constexpr std::size_t kMost = 3000;  // a map
  constexpr double kTouch = 1;         // point
  struct Thing {
    Rect before, now;
    bool text, rule, moves;
  };
  std::vector<Thing> things;
  vnkNodeForEach(*tree_->root, [&](const VNKNode& node) {
    if (node.visuals.empty() || isOf(node, own)) return;
    const Rect now = boxOf(node);
    const bool moves = std::fabs(now.top - node.box.top) > kLeast || std::fabs(now.bottom - node.box.bottom) > kLeast;
    things.push_back({node.box, now, node.kind == VNKNodeKind::Text, isThin(node), moves});
  });
  if (things.size() > kMost || bendsAny()) return false;
  const auto touch = [](const Rect& a, const Rect& b, double by) {
    return a.left < b.right + by && b.left < a.right + by && a.bottom < b.top + by && b.bottom < a.top + by;
  };
  const auto metAtNewRow = [&](const Rect& a, const Rect& b) {
    return part_ && std::max(a.bottom, b.bottom) > *part_ - kTouch && std::min(a.top, b.top) < *part_ + kTouch;
  };
  for (std::size_t i = 0; i < things.size(); ++i) {
    const Thing& one = things[i];
    for (std::size_t j = 0; j < i; ++j) {
      const Thing& other = things[j];
      if (!one.moves && !other.moves) continue;
      if (std::min(one.now.top, other.now.top) < cut_.value_or(-HUGE_VAL)) continue;  // it goes on to the next page
      if (one.text || other.text) {
        const Thing &text = one.text ? one : other, &thing = one.text ? other : one;
        if ((thing.text || thing.rule) && liesOn(text.now, thing.now, 0.25) && !liesOn(text.before, thing.before, 0.2))
          return false;
      } else if (touch(one.before, other.before, 0) && !touch(one.now, other.now, kTouch) &&
                 !metAtNewRow(one.before, other.before)) {
        return false;
      }
    }
  }
  return true;
}

bool VNKTreeMoves::IsFull() const {
  constexpr double kFree = 0.1;  // of the page
  double lowest = HUGE_VAL;
  vnkNodeForEach(*tree_->root, [&lowest](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Text) lowest = std::min(lowest, node.box.bottom);
  });
  return lowest < foot_ + kFree * tree_->root->box.height();
}

const VNKNode* VNKTreeMoves::FindUnder(const Rect& box) const {
  const VNKNode* under = nullptr;
  const Point middle = rectCentre(box);
  vnkNodeForEach(*tree_->root, [&](const VNKNode& node) {
    if (!node.visuals.empty() && rectHasPoint(node.box, middle) &&
        (!under || rectArea(node.box) < rectArea(under->box)))
      under = &node;
  });
  return under;
}

bool VNKTreeMoves::TakeBack(const VNKTreeSteps::Step& step) {
  if (!std::ranges::all_of(step.things, [this](const auto& thing) { return Knows(thing.visual); })) return false;
  for (const VNKTreeSteps::Thing& thing : step.things) {
    const VNKNode* node = tree_->Find(thing.visual);
    if (thing.down != 0) down_[node] = -thing.down;
    std::vector<Longer> longer;
    for (std::size_t i = thing.longer.size(); i-- > 0;)
      longer.push_back({thing.longer[i].from - thing.longer[i].by - thing.down, -thing.longer[i].by});
    if (!longer.empty()) longer_[node] = std::move(longer);
  }
  return true;
}

VNKTreeSteps::Step VNKTreeMoves::GetStep(double by, std::vector<double> lines,
                                         const std::unordered_set<const DKVisual*>& own) const {
  std::unordered_map<const VNKNode*, VNKTreeSteps::Thing> things;
  for (const auto& [node, down] : down_) things[node].down = down;
  for (const auto& [node, longer] : longer_) things[node].longer = longer;
  VNKTreeSteps::Step step{by, {}, std::move(lines), raised_};
  for (const auto& [node, thing] : things)
    for (const DKVisual* visual : node->visuals)
      if (!own.contains(visual)) step.things.push_back({visual, thing.down, thing.longer});
  return step;
}
