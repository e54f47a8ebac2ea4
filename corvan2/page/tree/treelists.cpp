#include "corvan2/page/tree/treelists.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dktag.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"

namespace {

// Without the signs before its words, and the blanks behind them.
Rect findWords(const VNKNode& text) {
  Rect box = text.box;
  if (vnkTextGetSigns(text).empty()) return box;
  box.left = box.right;
  for (const DKVisual* each : text.visuals)
    if (vnkVisualSays(each))
      dkTextForEachChar(static_cast<const DKText*>(each), [&](const DKPlacedChar& c) {
        if (dkTextOfCode(static_cast<const DKText*>(each)->font, c.code, c.length) != u" ")
          box.left = std::min(box.left, dkPointTransform(c.pen, c.matrix).x);
      });
  return box;
}

// Whether two texts are, as far as the tags of their page tell.
std::optional<bool> areInOneCell(const VNKNode& text, const VNKNode& other) {
  if (!text.tagged.cell || !other.tagged.cell) return {};
  return text.tagged.cell == other.tagged.cell;
}

// The row of a tagged table that has all texts of a node; nullptr without any.
const DKDict* findTaggedRow(const VNKNode& node) {
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(node);
  const DKDict* row = texts.empty() ? nullptr : texts.front()->tagged.row;
  return std::ranges::all_of(texts, [row](const VNKNode* text) { return text->tagged.row == row; }) ? row : nullptr;
}

// Whether two nodes are rows of one table, and neither of them names its columns alone.
bool areTaggedRows(const VNKNode& row, const VNKNode& other) {
  static const DKName kHead = dkNameCreate("TH");
  const DKDict *own = findTaggedRow(row), *its = findTaggedRow(other);
  if (!own || !its || own == its) return false;
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(row), others = vnkNodeGetTexts(other);
  const auto isHead = [](const VNKNode* text) { return dkTagGetName(text->tagged.cell) == kHead; };
  return texts.front()->tagged.table == others.front()->tagged.table &&
         std::ranges::all_of(texts, isHead) == std::ranges::all_of(others, isHead);
}

// A text with the ground that it has in a sentence.
Rect findReach(const VNKNode& text, const VNKNode& row) {
  for (const VNKNode* up = text.up; &text != &row && up != &row; up = up->up)
    if (vnkIsWithinSentence(*up)) return up->box;
  return findWords(text);
}

bool hasOneLine(const VNKTreeCell& cell) {
  constexpr double kLevel = 0.35;  // ems
  return cell.base - cell.last < kLevel * cell.size;
}

// Those of a row from left to right. Some may have several lines.
std::vector<VNKTreeCell> readCells(const VNKNode& row) {
  constexpr double kWhite = 0.45, kLevel = 0.35;  // ems
  std::vector<const VNKNode*> texts = vnkNodeGetTexts(row);
  const auto isAboveWords = [all = texts](const VNKNode* sign) {
    return !vnkTextSays(*sign) && std::ranges::any_of(all, [sign](const VNKNode* text) {
      return vnkTextSays(*text) && sign->box.bottom > text->base && rectOverlapX(sign->box, text->box);
    });
  };
  std::erase_if(texts, isAboveWords);
  std::ranges::sort(texts, {}, [](const VNKNode* text) { return text->box.left; });
  std::vector<VNKTreeCell> cells;
  for (const VNKNode* text : texts) {
    const double size = std::max(text->size, texts.front()->size);
    const bool behindSign = !cells.empty() && vnkTextSays(*text) && !vnkTextSays(*cells.back().text);
    const double white = kWhite * size;
    // Lines of program text are indented.
    const bool isBelow =
        !cells.empty() && text->up != &row && text->up->kind == VNKNodeKind::Stack && text->up == cells.back().text->up;
    const std::optional<bool> told = cells.empty() ? std::nullopt : areInOneCell(*cells.back().text, *text);
    const Rect box = findReach(*text, row);
    if (cells.empty() || !told.value_or(isBelow || (!behindSign && box.left - cells.back().box.right < white))) {
      cells.push_back({box, text->base, text->size, text, text->base});
      continue;
    }
    VNKTreeCell& cell = cells.back();
    cell.box = rectUnion(cell.box, box);
    cell.last = std::min(cell.last, text->base);
    if (text->base > cell.base + kLevel * size) cell.base = text->base, cell.text = text;
  }
  if (std::ranges::all_of(cells, hasOneLine)) {
    const double highest = vnkNodeGetBase(row, true);
    for (VNKTreeCell& cell : cells) cell.lower = std::max(highest - cell.base, 0.0);
  }
  return cells;
}

std::ptrdiff_t countWords(const VNKNode& row) {
  return std::ranges::count_if(readCells(row), [](const VNKTreeCell& cell) { return vnkTextSays(*cell.text); });
}

// Whether each row has as many texts below one of its columns as this one, as far apart as all lines are.
bool areNotesOfEach(const VNKNode& stack, std::size_t first, std::size_t end) {
  constexpr double kSame = 1;  // point
  const auto& kids = stack.kids;
  const std::size_t count = end - first;
  const std::vector<const VNKNode*> cells = vnkNodeGetTexts(*kids[first - 1]);
  const auto isBelow = [&](const VNKNode* cell) {
    return cell != cells.front() && std::fabs(cell->box.left - kids[first]->box.left) < kSame;
  };
  const auto isText = [&](std::size_t i) { return i < kids.size() && kids[i]->kind == VNKNodeKind::Text; };
  const auto hasNotes = [&](std::size_t row) {
    for (std::size_t i = 1; i <= count; ++i)
      if (!isText(row + i)) return false;
    return row + count + 1 >= kids.size() || !isText(row + count + 1);
  };
  return cells.size() > 2 && std::ranges::any_of(cells, isBelow) &&
         (hasNotes(end) || (first > count + 1 && hasNotes(first - count - 2)));
}

// Whether texts between two rows, from one place of their stack to another, are said of the upper one: they stand
// closer to that.
bool areNotes(const VNKNode& stack, std::size_t first, std::size_t end) {
  constexpr std::size_t kMost = 4;
  constexpr double kCloser = 1.5;
  const auto& kids = stack.kids;
  const bool texts =
      std::all_of(kids.begin() + static_cast<std::ptrdiff_t>(first), kids.begin() + static_cast<std::ptrdiff_t>(end),
                  [](const auto& kid) { return kid->kind == VNKNodeKind::Text; });
  if (!texts || end - first > kMost) return false;
  const double above = std::max(kids[first - 1]->box.bottom - kids[first]->box.top, 0.0);
  return kids[end - 1]->box.bottom - kids[end]->box.top > kCloser * above + 1 || areNotesOfEach(stack, first, end);
}

// The next one like it in its stack, with nothing between them but a rule and what is said of the upper one.
const VNKNode* findNext(const VNKNode& row, bool below) {
  const auto& kids = row.up->kids;
  const std::size_t place = row.PlaceInUp();
  std::optional<std::size_t> text;  // the nearest one between them
  for (std::size_t i = place; below ? ++i < kids.size() : i-- > 0;) {
    if (!kids[i]->HasText() && !vnkIsLevelRule(*kids[i])) return nullptr;
    if (!kids[i]->HasText()) continue;
    if (areTaggedRows(row, *kids[i])) return kids[i].get();
    if (vnkNodeIsLike(row, *kids[i])) {
      if (!text) return kids[i].get();
      const std::size_t above = std::min(place, i);
      return areNotes(*row.up, above + 1, std::max(place, i)) ? kids[i].get() : nullptr;
    }
    if (row.kind != VNKNodeKind::Row || kids[i]->kind != VNKNodeKind::Text) return nullptr;
    text = i;
  }
  return nullptr;
}

double whiteBetween(const VNKNode& a, const VNKNode& b) {
  return std::max({a.box.bottom - b.box.top, b.box.bottom - a.box.top, 0.0});
}

// Whether a row with a single text has a sign, or a ground that goes on with the next row, or is a card like that one.
// Boxes that stand farther apart than they are high are texts of their own.
bool isDrawnFor(const VNKNode& row, bool signs) {
  constexpr double kMost = 2.5, kTouch = 2;  // ems; points
  if (row.kind == VNKNodeKind::Card) {
    const auto isNear = [&row](const VNKNode* next) {
      return next && whiteBetween(row, *next) < (next->kind == row.kind ? row.box.height() : kTouch);
    };
    return vnkRowHasOneLine(row) && (isNear(findNext(row, false)) || isNear(findNext(row, true)));
  }
  const double most = kMost * vnkNodeGetTexts(row).front()->size;
  bool drawn = signs && !vnkTextGetSigns(*vnkNodeGetTexts(row).front()).empty();
  vnkNodeForEach(row, [&](const VNKNode& node) {
    const bool isSign =
        node.kind == VNKNodeKind::Drawn || (signs && node.kind == VNKNodeKind::Text && !vnkTextSays(node));
    drawn |= isSign && std::max(node.box.width(), node.box.height()) < most;
  });
  return drawn;
}

// Whether lines part it from others like it. Paragraphs of several lines are no rows.
bool isParted(const VNKNode& row) {
  const auto& kids = row.up->kids;
  const auto place = static_cast<std::ptrdiff_t>(row.PlaceInUp());
  const auto isLike = [&](std::ptrdiff_t at) {
    return at >= 0 && at < std::ssize(kids) && vnkNodeIsLike(row, *kids[static_cast<std::size_t>(at)]);
  };
  const auto isBehindRule = [&](std::ptrdiff_t step) {
    return isLike(place + 2 * step) && vnkIsLevelRule(*kids[static_cast<std::size_t>(place + step)]);
  };
  return !isLike(place - 1) && !isLike(place + 1) && (isBehindRule(-1) || isBehindRule(1));
}

// Whether the texts of a row stand in the columns of a heading, though no other row does: the only article of a bill.
bool isBelowNames(const VNKNode& row) {
  constexpr std::ptrdiff_t kLeast = 3;
  const std::vector<VNKTreeCell> cells = readCells(row);
  if (std::ssize(cells) < kLeast || !vnkRowHasOneLine(row)) return false;
  for (std::size_t i = row.PlaceInUp(); i-- > 0;) {
    const VNKNode& above = *row.up->kids[i];
    if (above.kind != VNKNodeKind::Row || !above.HasText()) continue;
    const std::vector<VNKTreeCell> names = readCells(above);
    const auto isNamed = [&names](const VNKTreeCell& cell) {
      return std::ranges::count_if(names, [&cell](const VNKTreeCell& name) {
               return name.box.left < cell.box.right && cell.box.left < name.box.right;
             }) == 1;
    };
    if (std::ranges::count_if(cells, isNamed) >= kLeast) return true;
  }
  return false;
}

// One like it in another group of its stack, with the same columns.
const VNKNode* findKin(const VNKNode& row) {
  constexpr double kNear = 3;  // points
  const std::vector<VNKTreeCell> cells = readCells(row);
  const auto isNear = [](const VNKTreeCell& a, const VNKTreeCell& b) {
    return std::fabs(a.box.left - b.box.left) < kNear || std::fabs(a.box.right - b.box.right) < kNear;
  };
  for (const auto& kid : row.up->kids)
    if (kid.get() != &row && vnkNodeIsLike(row, *kid) && std::ranges::equal(cells, readCells(*kid), isNear) &&
        (findNext(*kid, true) || findNext(*kid, false)))
      return kid.get();
  return nullptr;
}

// Whether a text of one row stands above or below several ones of another: these are rows of two tables.
bool haveOtherColumns(const VNKNode& row, const VNKNode& other) {
  const std::vector<VNKTreeCell> cells = readCells(row), its = readCells(other);
  const auto isOverSeveral = [](const std::vector<VNKTreeCell>& one, const std::vector<VNKTreeCell>& others) {
    return std::ranges::any_of(one, [&others](const VNKTreeCell& cell) {
      const auto isBelow = [&cell](const VNKTreeCell& each) { return rectOverlapX(cell.box, each.box); };
      return std::ranges::count_if(others, isBelow) > 1;
    });
  };
  return cells.size() > 1 && its.size() > 1 && (isOverSeveral(cells, its) || isOverSeveral(its, cells));
}

// Those above or below a row, up to another group of rows, which clearly more white parts from these.
void addRows(const VNKNode& row, bool below, std::vector<const VNKNode*>& rows) {
  constexpr double kMore = 1.5, kLeast = 0.6;  // times; ems
  const double size = vnkNodeGetTexts(row).front()->size;
  for (const VNKNode *last = &row, *next = findNext(row, below); next; last = next, next = findNext(*next, below)) {
    const bool told = areTaggedRows(*last, *next);
    if (!told && haveOtherColumns(*last, *next)) return;
    if (!told && rows.size() > 1 &&
        whiteBetween(*last, *next) > kMore * whiteBetween(*rows[0], *rows[1]) + kLeast * size)
      return;
    rows.push_back(next);
  }
}

void addTo(std::vector<VNKTreeColumn>& columns, const VNKTreeCell& cell) {
  const auto isHere = [&cell](const VNKTreeColumn& column) {
    return column.left < cell.box.right && cell.box.left < column.right;
  };
  const auto first = std::ranges::find_if(columns, isHere);
  if (first == columns.end()) {
    const auto next = std::ranges::find_if(columns, [&](const auto& each) { return each.left > cell.box.left; });
    columns.insert(next, {cell.box.left, cell.box.right, {cell}});
  } else if (std::find_if(first + 1, columns.end(), isHere) == columns.end()) {  // else it runs over several
    first->left = std::min(first->left, cell.box.left);
    first->right = std::max(first->right, cell.box.right);
    first->cells.push_back(cell);
  }
}

}  // namespace

// Brackets and quotes touch the words behind them, and are no signs.
std::vector<DKVisual*> vnkTextGetSigns(const VNKNode& text) {
  constexpr double kApart = 0.1;  // ems
  double begin = HUGE_VAL, end = -HUGE_VAL;
  for (const DKVisual* each : text.visuals)
    if (vnkVisualSays(each)) begin = std::min(begin, each->bbox.left);
  std::vector<DKVisual*> signs;
  for (DKVisual* each : text.visuals)
    if (each->kind == DKVisualKind::Text && rectCentre(each->bbox).x < begin && begin < HUGE_VAL)
      signs.push_back(each), end = std::max(end, each->bbox.right);
  return begin - end > kApart * text.size ? signs : std::vector<DKVisual*>();
}

bool vnkIsWithinSentence(const VNKNode& card) {
  constexpr double kBlank = 0.6;  // ems
  if (card.kind != VNKNodeKind::Card || !card.HasText() || !card.up || card.up->kind != VNKNodeKind::Row) return false;
  const double most = kBlank * vnkNodeGetTexts(card).front()->size;
  const auto isBeside = [&](VNKNodeKind kind) {
    return std::ranges::any_of(card.up->kids, [&](const auto& kid) {
      return kid.get() != &card && kid->kind == kind &&
             std::max(kid->box.left - card.box.right, card.box.left - kid->box.right) < most;
    });
  };
  return isBeside(VNKNodeKind::Text) && !isBeside(VNKNodeKind::Card);
}

bool vnkIsLevelRule(const VNKNode& node) {
  return !node.HasText() && node.box.height() < 6 && node.box.width() > 12;
}

// The middle of what is drawn at the height of a text and wider than a bullet: a line or a mark of a legend.
static std::optional<double> findSample(const VNKNode& part, const VNKNode& text) {
  constexpr double kLeast = 0.9, kFarthest = 3;  // ems
  std::optional<double> sample;
  vnkNodeForEach(part, [&](const VNKNode& each) {
    const double left = text.box.left - each.box.right;
    if (each.kind == VNKNodeKind::Drawn && each.box.width() > kLeast * text.size && left > 0 &&
        left < kFarthest * text.size && rectCentre(each.box).y < text.box.top &&
        rectCentre(each.box).y > text.box.bottom)
      sample = rectCentre(each.box).x;
  });
  return sample;
}

bool vnkTextsAreParted(const VNKNode& text, const VNKNode& below) {
  constexpr double kSame = 2;  // points
  const auto holds = [](const VNKNode& node, const VNKNode* inner) {
    while (inner && inner != &node) inner = inner->up;
    return inner != nullptr;
  };
  const VNKNode *first = &text, *last = &below;
  while (first->up && !holds(*first->up, &below)) first = first->up;
  if (!first->up || first->up->kind != VNKNodeKind::Stack) return false;
  while (last->up != first->up) last = last->up;
  if (first == &text || last == &below) return false;
  for (std::size_t i = first->PlaceInUp() + 1; i < last->PlaceInUp(); ++i)
    if (first->up->kids[i]->HasText()) return true;
  const std::optional<double> sample = findSample(*first, text), next = findSample(*last, below);
  return sample && next && std::fabs(*sample - *next) < kSame;
}

const VNKNode* vnkNodeFindRow(const VNKNode& text, bool signs) {
  for (const VNKNode* node = &text; node->up; node = node->up) {
    if (node->up->kind != VNKNodeKind::Stack) continue;
    const std::ptrdiff_t words = countWords(*node);
    if (words > 1 && vnkRowFindItems(*node)) return node;
    for (const bool below : {true, false})
      if (const VNKNode* next = findNext(*node, below);
          next && areTaggedRows(*node, *next) && std::max(words, countWords(*next)) > 1)
        return node;
    if (words == 0 || (words == 1 && !isDrawnFor(*node, signs) && !isParted(*node))) continue;
    if (words == 2 && std::ranges::none_of(readCells(*node), hasOneLine))
      return nullptr;  // perhaps texts beside each other
    for (const bool below : {true, false})
      if (const VNKNode* like = findNext(*node, below)) {
        const std::ptrdiff_t others = countWords(*like);
        if (others == words || (words > 3 && std::abs(others - words) == 1)) return node;  // a badge more
      }
    if (words > 1) return isBelowNames(*node) || findKin(*node) ? node : nullptr;
  }
  return nullptr;
}

const VNKNode* vnkNodeFindLoneRow(const VNKNode& text) {
  // Texts of several lines beside each other are columns, but cells where as many others have one line.
  constexpr std::ptrdiff_t kCells = 4;
  const auto areCells = [](const VNKNode& row, std::ptrdiff_t words) {
    return row.kind == VNKNodeKind::Row && words >= kCells &&
           2 * std::ranges::count_if(readCells(row), hasOneLine) >= words;
  };
  for (const VNKNode* node = &text; node->up; node = node->up)
    if (const std::ptrdiff_t words = countWords(*node); node->up->kind != VNKNodeKind::Row && words > 1)
      return vnkRowHasOneLine(*node) || areCells(*node, words) ? node : nullptr;
  return nullptr;
}

const VNKNode* vnkNodeFindTable(const VNKNode& node) {
  const VNKNode* table = node.up;
  while (table && !table->table) table = table->up;
  return table;
}

// Whether all texts between two lines are rows below each other.
static bool holdsRows(const VNKNode& band) {
  const VNKNode* node = &band;
  const auto hasText = [](const auto& kid) { return kid->HasText(); };
  while (node->kind != VNKNodeKind::Stack && std::ranges::count_if(node->kids, hasText) == 1)
    node = std::ranges::find_if(node->kids, hasText)->get();
  return node->kind == VNKNodeKind::Stack && std::ranges::count_if(node->kids, [](const auto& kid) {
                                               return kid->kind == VNKNodeKind::Row && countWords(*kid) > 1;
                                             }) > 1;
}

const VNKNode* vnkNodeFindRuledRow(const VNKNode& text) {
  constexpr double kSame = 1.5;  // points
  const VNKNode* table = vnkNodeFindTable(text);
  if (!table) return nullptr;
  const Rect cell = table->table->FindCell(text.box);
  const auto isLevel = [&](const VNKNode* other) {
    const Rect its = table->table->FindCell(other->box);
    return std::fabs(its.top - cell.top) < kSame && std::fabs(its.bottom - cell.bottom) < kSame;
  };
  const auto all = std::ranges::count_if(vnkNodeGetTexts(*table), isLevel);
  for (const VNKNode* node = &text; node != table; node = node->up) {
    const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*node);
    if (!std::ranges::all_of(texts, isLevel)) return nullptr;
    if (std::ssize(texts) == all && node->up->kind == VNKNodeKind::Stack) return holdsRows(*node) ? nullptr : node;
  }
  return nullptr;
}

const VNKNode* vnkRowFindItems(const VNKNode& row) {
  const auto& kids = row.up->kids;
  const auto findBelow = [&kids](std::size_t i) -> const VNKNode* {
    while (++i < kids.size() && vnkIsLevelRule(*kids[i])) {
    }
    return i < kids.size() && kids[i]->HasText() ? kids[i].get() : nullptr;
  };
  const auto isBold = [](const VNKNode& node) { return vnkTextIsBold(*vnkNodeGetTexts(node).front()); };
  const auto isSame = [&isBold](const VNKNode& a, const VNKNode& b) {
    return vnkNodeIsLike(a, b) && isBold(a) == isBold(b);
  };
  const std::ptrdiff_t names = countWords(row);
  if (row.up->kind != VNKNodeKind::Stack || names < 2 || findNext(row, false)) return nullptr;
  const VNKNode* first = findBelow(row.PlaceInUp());
  if (!first || isSame(row, *first)) return nullptr;
  const VNKNode* next = findBelow(first->PlaceInUp());
  // A single row has as many texts as bold names stand above it.
  if (!next || !isSame(*first, *next))
    return names > 2 && countWords(*first) == names && isBold(row) && !isBold(*first) ? first : nullptr;
  // Grounds behind some words of a sentence part it.
  const std::ptrdiff_t words = std::min(countWords(*first), countWords(*next));
  return words > 1 && std::abs(words - names) < 2 ? first : nullptr;
}

const VNKNode& vnkRowGetEnd(const VNKNode& row) {
  constexpr double kSame = 2;  // points
  const auto& kids = row.up->kids;
  const std::size_t place = row.PlaceInUp();
  std::size_t notes = 0;
  if (const VNKNode* next = findNext(row, true)) {
    for (std::size_t i = place + 1; i < next->PlaceInUp(); ++i) notes += kids[i]->HasText();
  } else if (const VNKNode* above = findNext(row, false)) {  // the last one has as many at most
    const auto whiteBelow = [&kids](std::size_t i) { return kids[i]->box.bottom - kids[i + 1]->box.top; };
    const std::size_t first = above->PlaceInUp();
    const auto isNote = [&](std::size_t i) {
      return i < kids.size() && first + i < 2 * place && kids[i]->kind == VNKNodeKind::Text &&
             kids[first + i - place]->kind == VNKNodeKind::Text &&
             std::fabs(whiteBelow(i - 1) - whiteBelow(first + i - 1 - place)) < kSame;
    };
    while (isNote(place + notes + 1)) ++notes;
  }
  return *kids[place + notes];
}

// Whether no other row has its columns.
static bool isLone(const VNKNode& row) {
  return countWords(row) > 1 && !vnkNodeFindTable(row) && !vnkNodeFindRow(*vnkNodeGetTexts(row).front(), true);
}

VNKTreeList vnkRowGetList(const VNKNode& row) {
  VNKTreeList list{{&row}, {}};
  const bool lone = isLone(row);
  const VNKNode* kin = findNext(row, true) || findNext(row, false) ? nullptr : findKin(row);
  if (kin) list.rows.push_back(kin);
  for (const bool below : {true, false}) addRows(kin ? *kin : row, below, list.rows);
  const auto away = [&row](const VNKNode* each) { return std::fabs(each->box.top - row.box.top); };
  std::ranges::stable_sort(list.rows, {}, away);
  std::vector<std::vector<VNKTreeCell>> cells;
  for (const VNKNode* each : list.rows) cells.push_back(readCells(*each));
  // The fullest row tells most.
  const auto fullest = lone ? cells.begin() : std::ranges::max_element(cells, {}, &std::vector<VNKTreeCell>::size);
  for (const VNKTreeCell& cell : *fullest) list.columns.push_back({cell.box.left, cell.box.right, {}});
  const auto top = std::ranges::max_element(list.rows, {}, [](const VNKNode* each) { return each->box.top; });
  const auto standsAside = [&list](const VNKTreeCell& cell) {
    return std::ranges::none_of(list.columns, [&cell](const VNKTreeColumn& column) {
      return column.left < cell.box.right && cell.box.left < column.right;
    });
  };
  for (std::size_t i = 0; i < cells.size(); ++i) {
    // Names may stand in the middle of columns whose texts are shorter, or begin these where figures end them.
    const bool isFirst = i > 0 && list.rows.size() > 2 && list.rows[i] == *top;
    const bool names = cells[i].size() == list.columns.size() &&
                       (vnkTextIsBold(*cells[i].front().text) != vnkTextIsBold(*cells.front().front().text) ||
                        (isFirst && std::ranges::any_of(cells[i], standsAside)));
    for (std::size_t j = 0; j < cells[i].size(); ++j)
      if (names)
        list.columns[j].cells.push_back(cells[i][j]);
      else if (!lone || !standsAside(cells[i][j]))
        addTo(list.columns, cells[i][j]);
  }
  std::erase_if(list.columns, [](const VNKTreeColumn& column) {
    return std::ranges::none_of(column.cells, [](const VNKTreeCell& cell) { return vnkTextSays(*cell.text); });
  });
  // Dashes say that there is nothing, but before all words of a list they are its signs.
  const auto isDash = [](const VNKTreeCell& cell) {
    const istr letters = vnkTextGetLetters(*cell.text);
    return letters == u"-" || letters == u"\u2013";
  };
  if (list.columns.size() > 1 && std::ranges::all_of(list.columns.front().cells, isDash))
    list.columns.erase(list.columns.begin());
  return list;
}

double vnkRowGetPitch(const VNKNode& row, double leading) {
  constexpr double kMost = 2.5;  // ems
  std::optional<double> pitch;
  const auto add = [&pitch](const VNKNode& above, const VNKNode& below) {
    const double down = vnkNodeGetBase(above, false) - vnkNodeGetBase(below, true);
    if (down > 0 && (!pitch || down < *pitch)) pitch = down;
  };
  const VNKNode *last = findNext(row, false), *next = findNext(row, true);
  if (next) add(vnkRowGetEnd(row), *next);
  if (last) add(vnkRowGetEnd(*last), row);
  if (pitch) return *pitch;
  if (const VNKNode* kin = findKin(row)) return vnkRowGetPitch(*kin, leading);
  // The only one of its kind stands as far apart as from what is next to it.
  const std::size_t place = row.PlaceInUp();
  const auto& kids = row.up->kids;
  if (place > 0 && kids[place - 1]->HasText()) add(*kids[place - 1], row);
  if (place + 1 < kids.size() && kids[place + 1]->HasText()) add(row, *kids[place + 1]);
  const VNKNode& text = *vnkNodeGetTexts(row).front();
  if (pitch && *pitch < kMost * text.size) return *pitch;
  // Between two lines the next one stands as far below the lower one as this one does below the upper one.
  if (place > 0 && place + 1 < kids.size() && vnkIsLevelRule(*kids[place - 1]) && vnkIsLevelRule(*kids[place + 1]))
    return kids[place - 1]->box.bottom - vnkNodeGetBase(row, true) + vnkNodeGetBase(row, false) -
           kids[place + 1]->box.bottom;
  // A picture stands on its line, which has room for letters below that.
  const auto isPicture = [&text](const auto& kid) { return !kid->HasText() && kid->box.height() > text.box.height(); };
  const double below = std::ranges::any_of(row.kids, isPicture) ? kVNKLettersDown * text.size : 0;
  return std::max(leading, row.box.height() + below);
}

bool vnkRowHasOneLine(const VNKNode& row) {
  return std::ranges::all_of(readCells(row), hasOneLine);
}
