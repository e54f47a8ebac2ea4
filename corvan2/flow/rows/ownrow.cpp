#include "corvan2/flow/rows/ownrow.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

namespace {

using Pieces = std::vector<VNKPiece>;

struct Line {
  double base = 0;
  Pieces pieces;  // from left to right
};

const VNKGrid* findGrid(const VNKPage& page, std::uint16_t turn, Point at) {
  const auto found = std::ranges::find_if(
      page.grids, [&](const VNKGrid& grid) { return grid.turn == turn && rectHasPoint(grid.box, at); });
  return found == page.grids.end() ? nullptr : &*found;
}

// Figures set right may end hardly a blank before the text of the next column, as the cells of their table tell.
void partCells(const VNKPage& page, std::uint16_t turn, Pieces& pieces) {
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const VNKPiece piece = pieces[i];
    const VNKGrid* grid = findGrid(page, turn, {(piece.left + piece.right) / 2, piece.base});
    const auto isWithin = [&piece](double edge) { return edge > piece.left + 1 && edge < piece.right - 1; };
    if (!grid || std::ranges::none_of(grid->columns, isWithin)) continue;
    std::vector<const VNKWord*> words =
        vnkPageFindWordsIn(page, turn, {piece.top, piece.left - 1, piece.bottom, piece.right + 1});
    std::ranges::sort(words, {}, &VNKWord::left);
    const auto cellOf = [grid](const VNKWord* word) { return vnkGridFindCell(*grid, vnkWordGetMiddle(*word)); };
    const auto isEnd = [&](const VNKWord* figure, const VNKWord* next) {
      return vnkIsNumber(vnkWordText(page, *figure)) && cellOf(figure) != cellOf(next);
    };
    const auto figure = std::ranges::adjacent_find(words, isEnd);
    if (figure == words.end()) continue;
    pieces[i].right = (*figure)->right;
    pieces[i].words = static_cast<int>(figure - words.begin()) + 1;
    VNKPiece next = piece;
    next.left = figure[1]->left;
    next.firstWord = figure[1]->right - next.left;
    next.words = piece.words - pieces[i].words;
    pieces.insert(pieces.begin() + static_cast<std::ptrdiff_t>(i) + 1, next);
  }
}

// All of a page, from top to bottom.
std::vector<Line> findLines(const VNKPage& page, std::uint16_t turn) {
  constexpr double kBlank = 0.55;  // ems
  std::vector<const VNKWord*> words;
  for (const VNKWord& word : page.words)
    if (word.turn == turn && !word.blank && word.size > 0 && !word.countsLines) words.push_back(&word);
  Pieces pieces;
  for (const VNKBand& band : vnkFindBands(page, words, kBlank))
    std::ranges::copy_if(band.pieces, std::back_inserter(pieces), [](const VNKPiece& piece) { return !piece.rule; });
  partCells(page, turn, pieces);
  std::ranges::stable_sort(pieces, std::ranges::greater(), &VNKPiece::base);
  std::vector<Line> lines;
  for (const VNKPiece& piece : pieces) {
    if (lines.empty() || !vnkIsInRow(lines.back().base, piece.base, piece.size)) lines.push_back({piece.base, {}});
    lines.back().pieces.push_back(piece);
  }
  for (Line& line : lines) std::ranges::sort(line.pieces, {}, &VNKPiece::left);
  return lines;
}

// A currency may be a word of its own before its amount.
void findAmounts(const VNKPage& page, std::uint16_t turn, Line& line) {
  for (VNKPiece& piece : line.pieces) {
    if (piece.number) continue;
    istr text;
    for (const VNKWord& word : page.words)
      if (word.turn == turn && vnkIsNear(word.base, piece.base) && word.left > piece.left - 1 &&
          word.right < piece.right + 1)
        text += vnkWordText(page, word);
    piece.number = vnkIsNumber(text) || dkTLIsMoney(text);
  }
}

// Amounts may stand in the middle of their row, beside a name with a note below it: the names of the others.
void addBeside(const std::vector<Line>& lines, std::size_t own, Pieces& texts) {
  constexpr double kNear = 1.4, kMiddle = 0.35;  // ems
  constexpr double kSmaller = 0.95;              // of the name: addresses have even lines
  if (texts.empty()) return;
  const double base = texts.back().base, size = texts.back().size;
  const auto isFree = [&texts](const VNKPiece& piece) {
    return std::ranges::none_of(
        texts, [&](const VNKPiece& each) { return each.left < piece.right && each.right > piece.left; });
  };
  for (std::size_t above = own; above-- > 0 && lines[above].base < base + kNear * size;)
    for (std::size_t below = own + 1; below < lines.size() && lines[below].base > base - kNear * size; ++below)
      for (const VNKPiece& name : lines[above].pieces) {
        const auto isNote = [&](const VNKPiece& note) {
          return vnkIsNear(note.left, name.left) && note.size < kSmaller * name.size &&
                 std::fabs((note.base + name.base) / 2 - base) < kMiddle * size;
        };
        if (isFree(name) && std::ranges::any_of(lines[below].pieces, isNote)) texts.push_back(name);
      }
  std::ranges::sort(texts, {}, &VNKPiece::left);
}

// The part of a line that belongs to one list.
class OwnList {
 public:
  OwnList(const VNKPage& page, std::uint16_t turn, const std::vector<Line>& lines, std::size_t own, double x)
      : page_(page), turn_(turn), lists_(page, turn), rules_(vnkPageFindRules(page.page)), base_(lines[own].base) {
    std::ranges::sort(rules_, {}, &Rect::left);
    const Pieces& all = lines[own].pieces;
    findCards(page, turn, all.front().size);
    const auto next = std::ranges::find_if(all, [x](const VNKPiece& piece) { return piece.right > x - 1; });
    const auto at = next == all.end() ? std::prev(all.end()) : next;
    const VNKGrid* grid = findGrid(page, turn, {(at->left + at->right) / 2, at->base});
    for (const bool lists : {true, false}) {  // larger letters may seem to be titles of lists
      auto first = at, end = std::next(at);
      const auto isOutside = [&](auto piece) {  // amounts have a name somewhere before them
        return grid && piece->right < grid->box.left && !std::next(piece)->number;
      };
      while (first != all.begin() && !isOutside(std::prev(first)) && !isParted(all, std::prev(first), first, lists))
        --first;
      while (end != all.end() && !isParted(all, std::prev(end), end, lists)) ++end;
      left_ = first == all.begin() ? -HUGE_VAL : std::prev(first)->right;
      right_ = end == all.end() ? HUGE_VAL : end->left;
      if (grid) left_ = std::max(left_, std::min(grid->box.left, first->left) - 1);
      if (end - first > 1) break;
    }
  }

  bool IsRuled(const Pieces& own) const {
    return std::ranges::adjacent_find(own, [this](const VNKPiece& a, const VNKPiece& b) {
             return vnkRulesPart(rules_, base_, a.right, b.left);
           }) != own.end();
  }
  Pieces Keep(const std::vector<Line>& lines, std::size_t line) const {
    Pieces own = lines[line].pieces;
    const auto isOther = [this](const VNKPiece& piece) {
      const double middle = (piece.left + piece.right) / 2;
      return middle < left_ || middle > right_;
    };
    std::erase_if(own, isOther);
    addBeside(lines, line, own);
    std::erase_if(own, isOther);
    return own;
  }
  double left() const { return left_; }
  double right() const { return right_; }

 private:
  // Lists beside each other have labels and values each, and something parts them; else all columns of a table are.
  bool isParted(const Pieces& all, Pieces::const_iterator a, Pieces::const_iterator b, bool lists) const {
    if (isOnOtherCard(*a, *b) || areOfTwoTables(*a, *b)) return true;
    const int one = lists_.Find({a->left, base_}), other = lists_.Find({b->left, base_});
    if (one != other && lists_.IsDrawn(one) && lists_.IsDrawn(other)) return true;
    const bool amounts = std::all_of(b, all.end(), [](const VNKPiece& piece) { return piece.number; });
    if (amounts) return false;
    if (lists && one != other) return true;
    constexpr double kBlank = 1;  // em; as in "Apples 1.2 kg", where typewriters have wide ones
    if (b->number || !a->number || b->left - a->right < kBlank * a->size) return false;
    const auto before = b - all.begin(), behind = all.end() - b;
    if (before < 2 || behind < 2) return false;
    // A time and a number before what they belong to are no label with its value.
    const bool counts = std::all_of(all.begin(), b, [](const VNKPiece& piece) { return piece.number; });
    if (counts && !all.back().number) return false;
    return (before == 2 && behind == 2 && !isUnderlined(*a, *b)) || vnkRulesPart(rules_, base_, a->right, b->left);
  }

  bool areOfTwoTables(const VNKPiece& a, const VNKPiece& b) const {
    const auto gridOf = [this](const VNKPiece& piece) {
      return findGrid(page_, turn_, {(piece.left + piece.right) / 2, piece.base});
    };
    const VNKGrid *one = gridOf(a), *other = gridOf(b);
    return one && other && one != other;
  }

  // Whether the line above or below a row runs on from one piece to the next, perhaps cell by cell. Lists have lines of
  // their own, with white between them.
  bool isUnderlined(const VNKPiece& a, const VNKPiece& b) const {
    constexpr double kNear = 2.5;  // ems
    const auto runsOn = [&](const Rect& first) {
      if (first.left > a.right || first.right < a.left || std::fabs(first.top - base_) > kNear * a.size) return false;
      double end = first.right;
      for (const Rect& rule : rules_)
        if (vnkIsExactly(rule.top, first.top) && rule.left < end + 1) end = std::max(end, rule.right);
      return end > b.left;
    };
    return std::ranges::any_of(rules_, runsOn);
  }

  // Columns of tables have grounds, too, but no ends above and below all others.
  void findCards(const VNKPage& page, std::uint16_t turn, double size) {
    constexpr double kHigh = 4;  // ems
    for (const VNKPicture& picture : vnkPageGetObstacles(page, turn).pictures)
      if (picture.top > base_ + size && picture.bottom < base_ && picture.height() > kHigh * size &&
          !findGrid(page, turn, {(picture.left + picture.right) / 2, base_}))
        cards_.push_back(picture);
  }
  bool isOnOtherCard(const VNKPiece& a, const VNKPiece& b) const {
    return std::ranges::any_of(cards_, [&a, &b](const Rect& card) {
      const auto isOn = [&card](const VNKPiece& piece) { return piece.left > card.left && piece.right < card.right; };
      return isOn(a) != isOn(b);
    });
  }

  const VNKPage& page_;
  const std::uint16_t turn_;
  const VNKListsBeside lists_;
  std::vector<Rect> rules_;  ///< from left to right
  std::vector<Rect> cards_;  // that stand at the height of the row
  double base_, left_ = -HUGE_VAL, right_ = HUGE_VAL;
};

// A blank or two may be as wide as the white between narrow columns: there other lines part as well.
void joinBlanks(const VNKPage& page, const std::vector<Line>& lines, Pieces& own) {
  constexpr double kWide = 1.2;  // ems
  for (std::size_t i = 1; i < own.size();) {
    const double begin = own[i].left, end = own[i - 1].right;
    const auto parts = [&](const Line& line) {
      const auto& all = line.pieces;
      return line.base != own[i].base && std::adjacent_find(all.begin(), all.end(), [&](const auto& a, const auto& b) {
                                           return vnkIsNear(b.left, begin) || vnkIsNear(a.right, end);
                                         }) != all.end();
    };
    const auto follows = [&](const VNKWord& word) {
      return word.follows && vnkIsExactly(word.left, begin) && vnkIsNear(word.base, own[i].base);
    };
    if (begin - end > kWide * own[i].size ||
        (std::ranges::none_of(page.words, follows) && std::ranges::any_of(lines, parts))) {
      ++i;
      continue;
    }
    own[i - 1].right = own[i].right;
    own[i - 1].number &= own[i].number;
    own.erase(own.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

// The bullet or the box to tick before the first text is no column: a new line of the list gets one by itself.
void joinBullet(const VNKPage& page, std::uint16_t turn, Pieces& own) {
  if (own.size() < 3) return;
  const auto isBullet = [&](const VNKWord& word) {
    const istrview text = vnkWordText(page, word);
    return word.turn == turn && vnkIsNear(word.base, own[0].base) && vnkIsExactly(word.left, own[0].left) &&
           vnkIsExactly(word.right, own[0].right) && text.size() == 1 && vnkIsBullet(char32_t{text[0]});
  };
  if (std::ranges::none_of(page.words, isBullet)) return;
  own[1].left = own[0].left;
  own.erase(own.begin());
}

// A line of an address or the like may stand nearly at the height of a row by chance. Other rows have none in its
// letters, but it has a line of its own above or below it.
void leaveBlockBeside(const std::vector<Line>& lines, std::size_t own, Pieces& texts) {
  constexpr double kNear = 2.5;    // ems
  constexpr double kChance = 0.3;  // points between baselines
  if (texts.size() < 3 || std::fabs(texts[0].base - texts[1].base) < kChance) return;
  const VNKPiece& first = texts.front();
  bool hasOther = false, isAlone = false;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const Pieces& all = lines[i].pieces;
    if (i == own || std::fabs(lines[i].base - first.base) > kNear * first.size) continue;
    const bool isRow = std::all_of(texts.begin() + 1, texts.end(), [&all](const VNKPiece& text) {
      return std::ranges::any_of(all, [&text](const VNKPiece& each) {
        return vnkIsNear(each.left, text.left) || vnkIsNear(each.right, text.right);
      });
    });
    const auto other =
        std::ranges::find_if(all, [&](const VNKPiece& each) { return vnkIsNear(each.left, first.left); });
    if (isRow && other != all.end() && vnkIsSameSize(other->size, first.size)) return;
    isAlone |= isRow;
    hasOther |= other != all.end();
  }
  if (hasOther && isAlone) texts.erase(texts.begin());
}

// Whether dots lead from a text to the next column: they end below each other, whatever that text says.
bool endsWithDots(const VNKPage& page, std::uint16_t turn, const VNKPiece& piece) {
  constexpr int kFewest = 3;
  constexpr double kNear = 2;  // ems from the end of the piece
  int dots = 0;
  for (const VNKWord& word : page.words) {
    if (word.turn != turn || !vnkIsNear(word.base, piece.base) || word.right > piece.right + 1 ||
        word.right < piece.right - kNear * piece.size)
      continue;
    const istrview text = vnkWordText(page, word);
    dots += static_cast<int>(text.size() - std::min(text.size(), text.find_last_not_of(u'.') + 1));
  }
  return dots >= kFewest;
}

// Wide blanks of a justified line look like white between columns, but lines part those of its table.
bool isLineInCell(const VNKPage& page, std::uint16_t turn, const Pieces& texts) {
  const VNKPiece &first = texts.front(), &last = texts.back();
  const VNKGrid* grid = findGrid(page, turn, {first.left + 1, first.base + 1});
  if (!grid || !grid->ruled ||
      vnkGridFindCell(*grid, {first.left + 1, first.base + 1}) !=
          vnkGridFindCell(*grid, {last.right - 1, last.base + 1}))
    return false;
  return std::ranges::any_of(page.lines, [&](const VNKLine& line) {
    return line.turn == turn && vnkIsNear(line.base, first.base) && line.left < first.left + 1 &&
           line.right > last.right - 1;
  });
}

// Texts of a row may go on below: those lines have fewer of them than another one of the same row.
bool isInRowOfOther(const VNKPage& page, std::uint16_t turn, const OwnList& list, const std::vector<Line>& lines,
                    std::size_t own) {
  constexpr std::size_t kNear = 12;  // lines
  struct Row {
    const VNKGrid* grid = nullptr;
    int number = -1;
    std::size_t texts = 0;
  };
  const auto findRow = [&](std::size_t line) {
    const Pieces texts = list.Keep(lines, line);
    if (texts.empty()) return Row();
    const auto pointOf = [](const VNKPiece& piece) {
      return Point{(piece.left + piece.right) / 2, piece.base + piece.size / 4};
    };
    const VNKGrid* grid = findGrid(page, turn, pointOf(texts.front()));
    const int first = grid ? vnkGridFindCell(*grid, pointOf(texts.front())) : -1;
    const int last = grid ? vnkGridFindCell(*grid, pointOf(texts.back())) : -1;
    if (first < 0 || last < 0 || (first == last && texts.size() > 1)) return Row();  // a list in a cell
    return Row{grid, grid->cells[static_cast<std::size_t>(last)].row, texts.size()};
  };
  const Row row = findRow(own);
  if (!row.grid) return false;
  for (std::size_t i = own - std::min(own, kNear); i < std::min(lines.size(), own + kNear); ++i)
    if (const Row other = findRow(i); other.grid == row.grid && other.number == row.number && other.texts > row.texts)
      return true;
  return false;
}

bool standsBelow(const VNKRowPlace& place, const VNKPiece& piece) {
  return vnkIsNear(place.left, piece.left) || vnkIsNear(place.right, piece.right) ||
         vnkIsNear(place.left + place.right, piece.left + piece.right);
}

// How texts below each other show where a new one is to stand.
class Column {
 public:
  explicit Column(const VNKRowPlace& own) : own_(own), left_(own.left), right_(own.right) {}

  /// `near`: it tells how far the texts reach, too. Those of the next group may be much longer.
  void Add(const VNKPiece& piece, bool near) {
    begins_ += vnkIsNear(piece.left, own_.left);
    ends_ += vnkIsNear(piece.right, own_.right);
    middles_ += vnkIsNear(piece.left + piece.right, own_.left + own_.right);
    if (!near) return;
    left_ = std::min(left_, piece.left);
    right_ = std::max(right_, piece.right);
  }
  DKTLAlign GetAlign(bool first) const {
    if (begins_ == ends_ && begins_ >= middles_) return own_.number && !first ? DKTLAlign::Right : DKTLAlign::Left;
    if (middles_ > std::max(begins_, ends_)) return DKTLAlign::Centre;
    return begins_ > ends_ ? DKTLAlign::Left : DKTLAlign::Right;
  }
  double left() const { return left_; }
  double right() const { return right_; }

 private:
  const VNKRowPlace& own_;
  double left_, right_;
  int begins_ = 0, ends_ = 0, middles_ = 0;
};

// Text that is read from the right is known by itself, upright, too: the nearest word tells.
std::optional<std::uint16_t> findUpright(const VNKPage& page, Point at) {
  std::optional<std::uint16_t> turn;
  double nearest = HUGE_VAL;
  for (const VNKWord& word : page.words) {
    if (word.blank || !dkMatrixIsIdentity(page.turns[word.turn])) continue;
    const double apart = std::hypot(std::max({word.left - at.x, at.x - word.right, 0.0}), word.base - at.y);
    if (apart < nearest) nearest = apart, turn = word.turn;
  }
  return turn;
}

}  // namespace

int VNKOwnRow::Find(double x) const {
  const auto found = std::ranges::find_if(places, [x](const VNKRowPlace& place) { return x < place.to; });
  return found == places.end() ? -1 : static_cast<int>(found - places.begin());
}

std::optional<VNKOwnRow> vnkPageFindOwnRow(const VNKPage& page, Point at) {
  constexpr double kFar = 5;           // ems of white that end a list
  constexpr double kBeside = 2;        // ems above and below it
  constexpr double kMargin = 24;       // points that words keep from the edge of the paper
  constexpr std::size_t kAround = 30;  // lines
  constexpr int kOthers = 3;           // lines of another kind that do
  constexpr double kNextGroup = 1.5;   // times the distance of rows
  constexpr double kLeastPitch = 1.8;  // ems
  const std::optional<std::uint16_t> turn = findUpright(page, at);
  if (!turn) return {};
  std::vector<Line> lines = findLines(page, *turn);
  const auto distanceOf = [at](const Line& line) {  // texts of other lists may stand a little higher or lower
    constexpr double kMiddle = 0.3;                 // ems above the baseline
    double least = HUGE_VAL;
    for (const VNKPiece& piece : line.pieces)
      least = std::min(least, std::max({std::fabs(piece.base + kMiddle * piece.size - at.y), piece.left - at.x,
                                        at.x - piece.right}));
    return least;
  };
  const auto nearest = std::ranges::min_element(lines, {}, distanceOf);
  if (nearest == lines.end()) return {};
  const auto own = static_cast<std::size_t>(nearest - lines.begin());
  for (std::size_t i = own - std::min(own, kAround); i < std::min(lines.size(), own + kAround); ++i)
    findAmounts(page, *turn, lines[i]);
  const OwnList list(page, *turn, lines, own, at.x);

  VNKOwnRow row;
  Pieces texts = list.Keep(lines, own);
  joinBlanks(page, lines, texts);
  joinBullet(page, *turn, texts);
  leaveBlockBeside(lines, own, texts);
  if (texts.size() < 2 || isLineInCell(page, *turn, texts)) return {};
  row.ruled = list.IsRuled(texts);
  for (const VNKPiece& piece : texts) {
    row.places.push_back({piece.left, piece.right, piece.base, 0, 0, {}, piece.number});
    row.size = std::max(row.size, piece.size);
  }
  row.base = texts.back().base;
  row.numbers = row.places.back().number;
  row.list = {row.base + row.size, row.places.front().left, row.base, row.places.back().right};

  std::vector<Column> columns(row.places.begin(), row.places.end());
  const auto look = [&](int step) {
    int others = 0;
    double last = row.base, pitch = 0;
    bool near = true;
    for (std::size_t i = own + static_cast<std::size_t>(step); i < lines.size(); i += static_cast<std::size_t>(step)) {
      const Pieces pieces = list.Keep(lines, i);
      const auto isBeside = [&row](const VNKPiece& piece) {  // such as a bar along the side of the page
        return piece.right < row.places.front().left - row.size || piece.left > row.places.back().right + row.size;
      };
      if (std::ranges::all_of(pieces, isBeside) || isInRowOfOther(page, *turn, list, lines, i)) continue;
      if (std::fabs(lines[i].base - last) > kFar * row.size || others == kOthers) break;
      const double way = std::fabs(lines[i].base - std::exchange(last, lines[i].base));
      if (pitch == 0) pitch = std::max(way, kLeastPitch * row.size);  // notes stand closer
      near = near && way < kNextGroup * pitch;
      std::vector<const VNKPiece*> below;
      for (const VNKRowPlace& place : row.places) {
        const auto piece = std::ranges::find_if(pieces, [&](const VNKPiece& each) { return standsBelow(place, each); });
        below.push_back(piece == pieces.end() ? nullptr : &*piece);
      }
      const auto missing = std::ranges::count(below, nullptr);
      if (!below.back() || std::ssize(below) - missing < 2) {
        const bool longer = below.front() && std::ssize(below) > 2 && missing == 1;  // its last text has two lines
        others += !longer;
        continue;
      }
      others = 0;
      for (std::size_t place = 0; place < below.size(); ++place)
        if (const VNKPiece* piece = below[place]) {
          columns[place].Add(*piece, near);
          row.list = rectUnion(row.list, {last + row.size, piece->left, last, piece->right});
        }
      const double away = std::fabs(row.base - below.back()->base);
      row.pitch = row.rows == 1 ? away : std::min(row.pitch, away);
      ++row.rows;
      row.numbers += below.back()->number;
    }
  };
  look(-1);
  look(1);
  // Beside the list: what stands there, else the edges of all texts.
  double left = list.left(), right = list.right(), first = HUGE_VAL;
  const double last = page.page->cropBox.right - kMargin;
  for (const Line& line : lines)
    for (const VNKPiece& piece : line.pieces) {
      first = std::min(first, piece.left);
      if (std::fabs(line.base - row.base) > kBeside * row.size) continue;
      if (piece.right < columns.front().left()) left = std::max(left, piece.right);
      if (piece.left > columns.back().right()) right = std::min(right, piece.left);
    }
  for (std::size_t i = 0; i < row.places.size(); ++i) {
    VNKRowPlace& place = row.places[i];
    place.align = endsWithDots(page, *turn, texts[i]) ? DKTLAlign::Left : columns[i].GetAlign(i == 0);
    place.from = i == 0 ? std::max(left, first) : columns[i - 1].right();
    place.to = i + 1 < row.places.size() ? columns[i + 1].left() : std::min(right, last);
    if (place.from > place.left) place.from = i == 0 ? place.left : row.places[i - 1].right;
    if (place.to < place.right) place.to = i + 1 < row.places.size() ? row.places[i + 1].left : place.right;
  }
  return row;
}
