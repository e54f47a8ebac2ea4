#include "corvan2/flow/tree/fixedplaces.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kSame = 1.5;  // points
constexpr double kNear = 6;    // likewise; a rule below a title belongs to that

bool isNear(double a, double b) {
  return std::fabs(a - b) < kSame;
}

// Running heads that other pages don't have at the same place, such as those of left and right pages. Browsers print
// none.
void addRunning(DKPage* page, std::unordered_set<const DKVisual*>& fixed) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  std::unordered_set<const DKVisual*> others;
  for (const bool running : {false, true})
    for (const VNKLine& line : read->lines) {
      if (line.running != running) continue;
      for (const std::uint32_t word : line.words) {
        const DKVisual* text = read->words[word].text;
        if (!running)
          others.insert(text);
        else if (!others.contains(text))
          fixed.insert(text);
      }
    }
}

// Beyond all other text, a box with the number of the page holds the head or foot, whatever else it says. What is as
// wide as the paper may be a strip of its ground.
void addBoxesOfHeads(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed) {
  constexpr double kHigh = 0.2;  // of the paper
  const Rect& paper = page.root->box;
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*page.root);
  const auto isHead = [&fixed](const VNKNode* text) { return fixed.contains(text->visuals.front()); };
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    if (node.kind != VNKNodeKind::Card || !node.up || node.box.height() > kHigh * paper.height() ||
        node.box.width() > paper.width() - kSame)
      return;
    const std::vector<const VNKNode*> own = vnkNodeGetTexts(node);
    if (std::ranges::none_of(own, isHead)) return;
    const auto isOther = [&](const VNKNode* text) {
      return !isHead(text) && std::ranges::find(own, text) == own.end();
    };
    const auto isAbove = [&](const VNKNode* text) { return !isOther(text) || text->box.bottom > node.box.top; };
    const auto isBelow = [&](const VNKNode* text) { return !isOther(text) || text->box.top < node.box.bottom; };
    if (std::ranges::any_of(texts, isOther) &&
        (std::ranges::all_of(texts, isAbove) || std::ranges::all_of(texts, isBelow)))
      vnkNodeForEach(node, [&fixed](const VNKNode& each) { fixed.insert(each.visuals.begin(), each.visuals.end()); });
  });
}

// What is drawn beside a head or foot belongs to it, such as a bar that changes sides with the number of the page, and
// so do its ground and the rules above and below it.
void addDrawnBeside(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed) {
  double first = -HUGE_VAL, last = HUGE_VAL;  // of the text
  std::vector<const VNKNode*> heads;
  for (const VNKNode* text : vnkNodeGetTexts(*page.root))
    if (fixed.contains(text->visuals.front()))
      heads.push_back(text);
    else
      first = std::max(first, text->box.top), last = std::min(last, text->box.bottom);
  const auto isBeside = [](const VNKNode& drawn, const VNKNode* head) {
    const double near = drawn.box.height() < kVNKNodeThin ? kNear : 0;
    return drawn.box.bottom < head->box.top + near && drawn.box.top > head->box.bottom - near;
  };
  const auto isHead = [&fixed](const VNKNode* text) { return fixed.contains(text->visuals.front()); };
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Card && node.up && node.HasText() &&
        std::ranges::all_of(vnkNodeGetTexts(node), isHead))
      return vnkNodeForEach(node,
                            [&fixed](const VNKNode& each) { fixed.insert(each.visuals.begin(), each.visuals.end()); });
    if (node.kind == VNKNodeKind::Drawn && (node.box.bottom > first || node.box.top < last) &&
        std::ranges::any_of(heads, [&](const VNKNode* head) { return isBeside(node, head); }))
      fixed.insert(node.visuals.begin(), node.visuals.end());
  });
}

// Word processors draw the head and the foot of a page before its text. Then what was drawn first and yet stands below
// all else is its foot, though no other page may have the same.
void addFeetDrawnFirst(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed) {
  constexpr int kMost = 3;        // ends that a foot may have; a page that is drawn upwards has more
  constexpr double kHigh = 0.25;  // of the paper
  std::vector<const VNKNode*> texts = vnkNodeGetTexts(*page.root);
  std::ranges::sort(texts, {}, &VNKNode::first);
  std::vector<double> below(texts.size() + 1, HUGE_VAL);  // the lower end of each text and all later ones
  for (std::size_t i = texts.size(); i-- > 0;) below[i] = std::min(below[i + 1], texts[i]->box.bottom);
  const double most = page.root->box.bottom + kHigh * page.root->box.height();
  double top = -HUGE_VAL;
  std::size_t feet = 0;
  int ends = 0, lines = 0;
  for (std::size_t i = 0; i + 1 < texts.size() && (top = std::max(top, texts[i]->box.top)) < most; ++i) {
    lines += i == 0 || !isNear(texts[i]->base, texts[i - 1]->base);
    // Text may run on below what was drawn anew, but not with each line above the one before.
    const double white = lines > ends + 1 ? 2 * texts[i]->size : 0;
    if (top + white < below[i + 1]) feet = i + 1, ++ends;
  }
  if (ends > kMost) return;
  for (std::size_t i = 0; i < feet; ++i) fixed.insert(texts[i]->visuals.begin(), texts[i]->visuals.end());
}

// No text runs to the lower edge of the paper: a bar that is drawn there has its place, and so has all that stands on
// it. The last strip of a ground that is drawn in strips is none.
void addBarAtFoot(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed) {
  constexpr double kHigh = 0.25, kWide = 0.5;  // of the paper
  const Rect& paper = page.root->box;
  std::vector<const VNKNode*> drawn, feet;
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    if (node.up && node.kind != VNKNodeKind::Text && !node.visuals.empty()) drawn.push_back(&node);
  });
  for (const VNKNode* each : drawn)
    if (each->box.bottom < paper.bottom + kSame && each->box.top < paper.bottom + kHigh * paper.height())
      feet.push_back(each);
  const auto isBar = [&](const VNKNode* foot) {
    return foot->box.width() > kWide * paper.width() && std::ranges::none_of(drawn, [foot](const VNKNode* each) {
             return isNear(each->box.bottom, foot->box.top) && isNear(each->box.width(), foot->box.width());
           });
  };
  if (std::ranges::none_of(feet, isBar)) return;
  for (const VNKNode* foot : feet)
    vnkNodeForEach(*foot, [&fixed](const VNKNode& each) { fixed.insert(each.visuals.begin(), each.visuals.end()); });
}

// Short lines at the edge of the paper, apart from all text, tell where to fold or punch that.
void addFoldMarks(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed) {
  constexpr double kMargin = 45, kApart = 12;  // points
  const Rect& paper = page.root->box;
  double left = HUGE_VAL;  // of the text
  for (const VNKNode* text : vnkNodeGetTexts(*page.root)) left = std::min(left, text->box.left);
  const double most = std::min(paper.left + kMargin, left - kApart);
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Drawn && vnkIsLevelLine(node.box) && node.box.right < most)
      fixed.insert(node.visuals.begin(), node.visuals.end());
  });
}

}  // namespace

bool vnkTextIsOnBothPages(const VNKNode& text, const VNKNode& other) {
  const auto readWords = [](const VNKNode& node) {
    istr letters = vnkTextGetLetters(node);
    std::erase_if(letters, [](ichar letter) { return vnkIsDigit(letter); });
    return letters;
  };
  return other.kind == VNKNodeKind::Text && isNear(other.box.top, text.box.top) &&
         isNear(other.box.bottom, text.box.bottom) && std::fabs(other.size - text.size) < 0.1 &&
         readWords(text) == readWords(other);
}

// How much the numbers of two texts differ that say the same besides.
static int countMore(const VNKNode& text, const VNKNode& other) {
  const auto readNumbers = [](const VNKNode& node) {
    std::vector<int> numbers;
    bool within = false;
    for (const ichar letter : vnkTextGetLetters(node)) {
      if (vnkIsDigit(letter) && !within) numbers.push_back(0);
      within = vnkIsDigit(letter);
      if (within) numbers.back() = numbers.back() % 1000 * 10 + (letter - u'0');
    }
    return numbers;
  };
  constexpr int kOthers = 1000;
  const std::vector<int> own = readNumbers(text), others = readNumbers(other);
  if (own.size() != others.size()) return kOthers;
  int more = 0;
  for (std::size_t i = 0; i < own.size(); ++i) more += std::abs(own[i] - others[i]);
  return more;
}

// Whether a text that is on two pages behind each other counts them.
static bool countsPages(const VNKNode& text, const VNKNode& other) {
  return countMore(text, other) == 1;
}

static bool isOnBothPages(const VNKNode& node, const VNKNode& other) {
  if (node.kind == VNKNodeKind::Text)  // figures of tables may stand at one place
    return vnkTextIsOnBothPages(node, other) && countMore(node, other) <= 1;
  return other.kind == node.kind && isNear(other.box.top, node.box.top) && isNear(other.box.bottom, node.box.bottom) &&
         isNear(other.box.left, node.box.left) && isNear(other.box.right, node.box.right);
}

// The place of a text that is on two pages, though somebody has typed into it on one of them. None where less than half
// of it is the same.
static std::optional<Rect> findEdited(const VNKPageTree& page, const VNKPageTree& other,
                                      const std::unordered_set<const DKVisual*>& edited) {
  std::optional<Rect> place;
  for (const DKVisual* each : edited)
    for (const VNKPageTree* tree : {&page, &other})
      if (const VNKNode* text = tree->Find(each)) place = place ? rectUnion(*place, text->box) : text->box;
  if (!place) return {};
  const auto getTexts = [&place](const VNKPageTree& tree) {
    std::vector<const VNKNode*> texts = vnkNodeGetTexts(*tree.root);
    std::erase_if(texts, [&place](const VNKNode* text) {  // the bullets of all lists are the same
      return !rectHasPoint(*place, rectCentre(text->box)) || !vnkTextSays(*text);
    });
    return texts;
  };
  const std::vector<const VNKNode*> own = getTexts(page), others = getTexts(other);
  const auto same = std::ranges::count_if(own, [&others](const VNKNode* text) {
    return std::ranges::any_of(others, [text](const VNKNode* each) { return vnkTextIsOnBothPages(*text, *each); });
  });
  return same > 0 && 2 * same >= std::max(std::ssize(own), std::ssize(others)) ? place : std::nullopt;
}

std::unordered_set<const DKVisual*> vnkTreeFindSame(const VNKPageTree& page, const VNKPageTree& other,
                                                    const std::unordered_set<const DKVisual*>& edited) {
  constexpr double kHigh = 0.5, kOuter = 0.2;  // of the paper; higher grounds are cut by each page
  std::unordered_set<const DKVisual*> fixed;
  std::vector<const VNKNode*> others;
  vnkNodeForEach(*other.root, [&others](const VNKNode& node) {
    if (!node.visuals.empty()) others.push_back(&node);
  });
  const Rect& paper = page.root->box;
  const std::optional<Rect> typed = findEdited(page, other, edited);
  std::vector<const VNKNode*> same;
  double number = -HUGE_VAL;                  // of the page, in its head
  double first = -HUGE_VAL, last = HUGE_VAL;  // of what only this page has
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    if (node.visuals.empty()) return;
    const bool high = node.kind != VNKNodeKind::Text && !node.table && node.box.height() > kHigh * paper.height();
    if (high && node.box.bottom > paper.bottom + kSame) return;
    const auto found = std::ranges::find_if(others, [&](const VNKNode* each) { return isOnBothPages(node, *each); });
    if (found != others.end()) {
      same.push_back(&node);
      if (node.kind == VNKNodeKind::Text && countsPages(node, **found)) number = std::max(number, node.box.bottom);
    } else if (typed && node.kind == VNKNodeKind::Text && rectHasPoint(*typed, rectCentre(node.box)))
      same.push_back(&node);
    else if (!high)
      first = std::max(first, node.box.top), last = std::min(last, node.box.bottom);
  });
  // Lines and figures of tables may stand at one place by chance. Bills repeat all that is above their rows, with the
  // number of the page.
  const auto isApart = [&](const VNKNode* node) {
    const bool outer = node->box.bottom > paper.top - kOuter * paper.height() || number > first;
    return node->box.height() > kHigh * paper.height() || (node->box.bottom > first + kNear && outer) ||
           (node->box.top < last - kNear && node->box.top < paper.bottom + kOuter * paper.height());
  };
  for (auto rest = same.end(); (rest = std::ranges::partition(same, isApart).begin()) != same.end();) {
    for (auto own = rest; own != same.end(); ++own)
      first = std::max(first, (*own)->box.top), last = std::min(last, (*own)->box.bottom);
    same.erase(rest, same.end());
  }
  for (const VNKNode* node : same) fixed.insert(node->visuals.begin(), node->visuals.end());
  return fixed;
}

void vnkTreeAddKnown(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed, const VNKPageTree& before,
                     const std::unordered_set<const DKVisual*>& known) {
  std::vector<const VNKNode*> heads;
  vnkNodeForEach(*before.root, [&](const VNKNode& node) {
    if (!node.visuals.empty() && known.contains(node.visuals.front())) heads.push_back(&node);
  });
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    if (std::ranges::any_of(heads, [&node](const VNKNode* head) { return isOnBothPages(node, *head); }))
      fixed.insert(node.visuals.begin(), node.visuals.end());
  });
}

void vnkTreeAddFirstRow(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed) {
  const VNKNode* row = page.root.get();
  while (row->kind != VNKNodeKind::Row && !row->kids.empty()) row = row->kids.front().get();
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*row);
  const auto isHead = [&](const VNKNode* text) {
    return std::ranges::any_of(texts, [&](const VNKNode* head) {
      return fixed.contains(head->visuals.front()) && text->box.bottom < head->box.top &&
             text->box.top > head->box.bottom;
    });
  };
  if (row->kind == VNKNodeKind::Row && !texts.empty() && std::ranges::all_of(texts, isHead))
    vnkNodeForEach(*row, [&fixed](const VNKNode& each) { fixed.insert(each.visuals.begin(), each.visuals.end()); });
}

namespace {

// The rows at the head of a page that the one before has, too: names of columns, and what bills repeat above them.
class RepeatedRows {
 public:
  using Texts = std::vector<const VNKNode*>;

  RepeatedRows(const Texts& texts, const Texts& before) : texts_(texts), before_(before) {}

  // Where they end: behind the names of columns, or without these behind the first ones.
  Texts::const_iterator Find() const {
    auto end = texts_.begin();
    for (auto row = texts_.begin(); row != texts_.end(); row = std::max(end, endOf(row))) {
      for (const VNKNode* twin : before_)
        if (isSame(**row, *twin, false)) end = std::max(end, findFrom(row, twin->base - (*row)->base));
      if (end > row && !hasNumber(row)) break;
    }
    return end;
  }

 private:
  Texts::const_iterator endOf(Texts::const_iterator row) const {
    const double middle = rectCentre((*row)->box).y;
    return std::find_if(row, texts_.end(), [middle](const VNKNode* text) { return text->box.top < middle; });
  }
  bool hasNumber(Texts::const_iterator row) const {
    return std::any_of(row, endOf(row), [](const VNKNode* text) { return vnkHasDigit(vnkTextGetLetters(*text)); });
  }
  bool isSame(const VNKNode& text, const VNKNode& other, bool anyNumber) const {
    const auto read = [&](const VNKNode& node) {
      const auto [known, fresh] = letters_.try_emplace(&node);
      if (fresh) known->second = vnkTextGetLetters(node);
      istr letters = known->second;
      if (anyNumber) std::erase_if(letters, [](ichar letter) { return vnkIsDigit(letter); });
      return letters;
    };
    return isNear(other.box.left, text.box.left) && isNear(other.size, text.size) && read(other) == read(text);
  }
  bool isThere(const VNKNode* text, double up, bool anyNumber) const {
    return std::ranges::any_of(before_, [&](const VNKNode* other) {
      return isNear(other->base, text->base + up) && isSame(*text, *other, anyNumber);
    });
  }
  // Somebody may have changed an address or a date on the page before: above names of columns it is enough that most is
  // the same, there or as far up as these.
  Texts::const_iterator findFrom(Texts::const_iterator row, double up) const {
    const auto isRepeated = [&](const VNKNode* text) { return isThere(text, up, false); };
    const auto isKnown = [&](const VNKNode* text) { return isThere(text, 0, true) || isThere(text, up, true); };
    auto end = endOf(row);
    if (end - row < 2 || (row != texts_.begin() && hasNumber(row)) || !std::all_of(row, end, isRepeated) ||
        2 * std::count_if(texts_.begin(), row, isKnown) < row - texts_.begin())
      return texts_.begin();
    constexpr double kNext = 1.5;  // ems to the next line of a name
    while (end != texts_.end()) {
      const auto next = endOf(end);
      const bool isLine = (*std::prev(end))->base - (*end)->base < kNext * (*end)->size;
      if ((next - end < 2 && !isLine) || !std::all_of(end, next, isRepeated)) break;
      end = next;
    }
    return end;
  }

  const Texts &texts_, &before_;
  mutable std::unordered_map<const VNKNode*, istr> letters_;
};

}  // namespace

std::optional<double> vnkTreeAddTableHead(DKPage* page, const VNKPageTree& tree,
                                          std::unordered_set<const DKVisual*>& fixed, const VNKPageTree& before) {
  std::vector<const VNKNode*> texts = vnkNodeGetTexts(*tree.root);
  std::erase_if(texts, [&fixed](const VNKNode* text) { return fixed.contains(text->visuals.front()); });
  std::ranges::sort(texts, std::greater(), [](const VNKNode* text) { return text->box.top; });
  const auto rest = RepeatedRows(texts, vnkNodeGetTexts(*before.root)).Find();
  for (auto text = texts.cbegin(); text != rest; ++text) fixed.insert((*text)->visuals.begin(), (*text)->visuals.end());
  if (rest == texts.begin() || rest == texts.end()) return {};
  const double last = (*std::prev(rest))->box.bottom, middle = (last + (*rest)->box.top) / 2;
  double foot = last;                              // of its lowest ground or rule
  for (const auto& [visual, node] : tree.nodes) {  // with its rules and grounds
    Rect box;
    if (!node->up || visual->kind == DKVisualKind::Text || !vnkGetDrawnBox(page, visual, box) ||
        box.bottom < (*rest)->box.top - kSame)
      continue;
    fixed.insert(visual);
    foot = std::min(foot, box.bottom);
  }
  return foot < last ? foot : middle;
}

double vnkTreeFindFeetTop(const VNKPageTree& tree, const std::unordered_set<const DKVisual*>& fixed) {
  double top = -HUGE_VAL;
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root))
    if (text->box.top < rectCentre(tree.root->box).y && fixed.contains(text->visuals.front()))
      top = std::max(top, text->box.top);
  double rule = top;  // above it
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Drawn && vnkIsLevelLine(node.box) && fixed.contains(node.visuals.front()) &&
        node.box.top < top + kNear)
      rule = std::max(rule, node.box.top);
  });
  return rule;
}

// Whether another page has other figures in the place of a text. In a longer one the number of the page may stand
// behind them.
static bool isFigureOfTable(const VNKNode& text, std::span<const VNKPageTree* const> others) {
  constexpr double kLonger = 2;  // times as long
  return std::ranges::any_of(others, [&text](const VNKPageTree* other) {
    return std::ranges::any_of(vnkNodeGetTexts(*other->root), [&text](const VNKNode* each) {
      return each->box.width() < kLonger * text.box.width() && vnkTextIsOnBothPages(text, *each) &&
             countMore(text, *each) > 1;
    });
  });
}

std::unordered_set<const DKVisual*> vnkPageFindFixed(DKPage* page, const VNKPageTree& tree,
                                                     std::span<const VNKPageTree* const> others,
                                                     const std::unordered_set<const DKVisual*>& edited) {
  std::unordered_set<const DKVisual*> fixed;
  for (const VNKPageTree* other : others) fixed.merge(vnkTreeFindSame(tree, *other, edited));
  if (vnkDocIsFromBrowser(page->doc)) return fixed;
  std::unordered_set<const DKVisual*> running;
  addRunning(page, running);
  for (const DKVisual* each : running)
    if (const VNKNode* text = tree.Find(each); !text || !isFigureOfTable(*text, others)) fixed.insert(each);
  addFeetDrawnFirst(tree, fixed);
  addBoxesOfHeads(tree, fixed);
  addDrawnBeside(tree, fixed);
  addBarAtFoot(tree, fixed);
  addFoldMarks(tree, fixed);
  return fixed;
}

VNKLonePage vnkPageReadAlone(DKPage* page) {
  VNKLonePage alone{vnkPageMakeTree(page), -HUGE_VAL};
  const std::unordered_set<const DKVisual*> fixed = vnkPageFindFixed(page, alone.tree, {});
  if (fixed.empty()) return alone;
  alone.feetTop = vnkTreeFindFeetTop(alone.tree, fixed);
  alone.tree = vnkPageMakeTree(page, fixed);
  return alone;
}
