#include "corvan2/page/tables/clauselists.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/layout/dklists.h"
#include "global/icharcase.h"
#include "global/ichartype.h"

namespace {

constexpr double kApart = 1;  // ems between words that are no part of one line

// Words side by side, without the number before them.
struct Piece {
  double left, right, base, size;
  const VNKWord* label = nullptr;
  bool letters = false;  // it has some
  int list = -1;
};

// A number in its parts, and what it is written like.
struct Number {
  istr kind;
  std::vector<int> parts;
};

Number readNumber(istrview label, istrview before) {
  if (std::vector<int> parts = istrReadClause(label); !parts.empty()) return {u"1", std::move(parts)};
  const DKTLLabel number = dkTLLabelParse(label, before);
  if (number.kind == DKTLLabel::None) return {};
  const bool plain = number.kind == DKTLLabel::Digits && number.before.empty() && number.after.empty();
  const ichar kind = number.kind == DKTLLabel::Digits ? u'1' : number.kind == DKTLLabel::Roman ? u'i' : u'a';
  return {plain ? istr(u"1") : number.before + kind + number.after, {number.value}};
}

// The texts that begin at one place behind their numbers.
struct List {
  double left;
  std::vector<const Piece*> items;  // from top to bottom
};

class ClauseFinder {
 public:
  ClauseFinder(const VNKPage& page, std::uint16_t turn) : page_(page), turn_(turn) {
    constexpr std::size_t kMost = 5000;  // a map has more
    std::vector<const VNKWord*> words;
    for (const VNKWord& word : page.words)
      if (word.turn == turn && !word.blank && !word.countsLines && word.size > 0) words.push_back(&word);
    if (words.size() <= kMost) findPieces(std::move(words));
  }

  std::vector<Rect> Find() {
    findLists();
    std::vector<Rect> clauses;
    for (std::size_t list = 0; list < lists_.size(); ++list)
      if (!isInRows(static_cast<int>(list)) && !isParted(lists_[list]) &&
          (!hasBullets(lists_[list]) || hasBeside(lists_[list])))
        for (const Piece* item : lists_[list].items) clauses.push_back(boxOf(*item));
    return clauses;
  }

 private:
  // Of all lines, from top to bottom. Bullets may stand a little higher than their text.
  void findPieces(std::vector<const VNKWord*> words) {
    std::ranges::sort(words, std::ranges::greater(), &VNKWord::base);
    for (std::size_t first = 0, end; first < words.size(); first = end) {
      end = first + 1;
      const auto isInRow = [&](const VNKWord& word) {
        return vnkIsInRow(word.base, words[first]->base, std::max(word.size, words[first]->size));
      };
      while (end < words.size() && isInRow(*words[end])) ++end;
      const std::span line = std::span(words).subspan(first, end - first);
      std::ranges::sort(line, {}, &VNKWord::left);
      addLine(line);
    }
  }
  void addLine(std::span<const VNKWord* const> line) {
    constexpr double kFarthest = 5;  // ems from a number to its text
    for (std::size_t i = 0; i < line.size(); ++i) {
      const VNKWord& word = *line[i];
      const double white = i == 0 ? HUGE_VAL : word.left - line[i - 1]->right;
      const bool begins = white > kApart * word.size || isToFillIn(word);
      if (begins && i + 1 < line.size() && isLabel(word) && line[i + 1]->left - word.right < kFarthest * word.size &&
          line[i + 1]->left > word.right) {
        pieces_.push_back({line[i + 1]->left, word.right, word.base, word.size, &word});
        continue;
      }
      const bool behind = i > 0 && !pieces_.empty() && pieces_.back().label == line[i - 1];
      if (begins && !behind) pieces_.push_back({word.left, word.right, word.base, word.size});
      pieces_.back().right = word.right;
      pieces_.back().size = std::max(pieces_.back().size, word.size);  // bullets may be smaller
      pieces_.back().letters |= vnkHasLetter(vnkWordText(page_, word));
    }
  }
  // Rows of a form have lines to write on, and dots that lead there.
  bool isToFillIn(const VNKWord& word) const {
    const istrview text = vnkWordText(page_, word);
    return text.find(u"___") != istrview::npos || text.find(u"....") != istrview::npos;
  }
  bool isLabel(const VNKWord& word) const {
    const istrview text = vnkWordText(page_, word);
    return dkTLIsLabel(text);
  }

  void findLists() {
    for (Piece& piece : pieces_) {
      if (!piece.label || !piece.letters) continue;
      auto list = std::ranges::find_if(lists_, [&piece](const List& each) { return vnkIsNear(each.left, piece.left); });
      if (list == lists_.end()) list = lists_.insert(list, {piece.left, {}});
      list->items.push_back(&piece);
    }
    std::erase_if(lists_, [this](const List& list) { return !countsOn(list); });
    for (Piece& piece : pieces_)
      for (std::size_t i = 0; i < lists_.size() && piece.list < 0; ++i)
        if (vnkIsNear(lists_[i].left, piece.left)) piece.list = static_cast<int>(i);
  }
  // "4", "4.1", "4.2", "(a)", "(b)", "5": nearly all are the next one of their kind, or the first one below another.
  // Clauses that stand farther in, or on the page before, may be missing.
  bool countsOn(const List& list) const {
    constexpr std::size_t kLeast = 3;
    if (list.items.size() < kLeast) return false;
    std::map<istr, std::vector<int>> counted;
    istr before;
    std::size_t next = 0;
    for (const Piece* item : list.items) {
      const istr label(vnkWordText(page_, *item->label));
      if (dkTLLabelGetKind(label) == DKTLList::Bullets) {
        next += before.empty() || before == label;
        before = label;
        continue;
      }
      const Number number = readNumber(label, before);
      before = label;
      if (number.parts.empty()) continue;
      std::vector<int>& above = counted[number.kind];
      next += above.empty() || isNext(above, number.parts);
      above = number.parts;
    }
    return 4 * next >= 3 * list.items.size();
  }
  static bool isNext(const std::vector<int>& before, std::vector<int> number) {
    if (number.back() == 1 && number != before) return true;
    if (number.size() > before.size()) return false;
    --number.back();
    return std::ranges::equal(number, std::span(before).first(number.size()));
  }

  // Bullets by themselves are found elsewhere; beside each other such lists look like rows, and are none when each has
  // a title.
  bool hasBullets(const List& list) const {
    return dkTLLabelGetKind(vnkWordText(page_, *list.items.front()->label)) == DKTLList::Bullets;
  }
  bool hasTitle(const List& list) const {
    constexpr double kFarthest = 4;  // ems
    const Piece& first = *list.items.front();
    return std::ranges::any_of(pieces_, [&first](const Piece& piece) {
      return !piece.label && vnkIsNear(piece.left, first.label->left) && piece.base > first.base + first.size / 2 &&
             piece.base < first.base + kFarthest * first.size;
    });
  }
  bool hasBeside(const List& list) const {
    const auto isLeftOf = [](const List& one, const List& other) {
      return std::ranges::all_of(one.items, [&other](const Piece* item) { return item->right < other.left; });
    };
    return hasTitle(list) && std::ranges::any_of(lists_, [&](const List& other) {
             return hasTitle(other) && other.items.front()->base > list.items.back()->base - kVNKNear &&
                    other.items.back()->base < list.items.front()->base + kVNKNear &&
                    (isLeftOf(list, other) || isLeftOf(other, list));
           });
  }

  // Whether something stands beside most of the numbered lines, but not beside the others.
  bool isInRows(int list) const {
    constexpr double kMore = 1.5;
    double items = 0, besideItems = 0, lines = 0, besideLines = 0;
    const double top = lists_[static_cast<std::size_t>(list)].items.front()->base;
    const double bottom = lists_[static_cast<std::size_t>(list)].items.back()->base;
    for (const Piece& piece : pieces_) {
      if (piece.list != list || piece.base > top || piece.base < bottom) continue;
      const bool beside = hasBeside(piece);
      ++(piece.label ? items : lines);
      (piece.label ? besideItems : besideLines) += beside;
    }
    return 3 * besideItems > items && (lines == 0 || besideItems / items > kMore * besideLines / lines);
  }
  // Other lists are no cells.
  bool hasBeside(const Piece& piece) const {
    const auto isBeside = [&piece](const Piece& other) {
      return &other != &piece && other.list < 0 && vnkIsInRow(other.base, piece.base, piece.size);
    };
    return std::ranges::any_of(pieces_, isBeside);
  }
  // Whether drawn lines part most of the clauses, as they do rows.
  bool isParted(const List& list) {
    if (!walls_) walls_ = vnkPageFindWalls(page_, turn_);
    std::size_t parted = 0;
    for (std::size_t i = 1; i < list.items.size(); ++i) {
      const Piece &above = *list.items[i - 1], &item = *list.items[i];
      parted += std::ranges::any_of(walls_->across, [&](const VNKWall& wall) {
        return wall.at < above.base && wall.at > item.base && wall.from < item.left && wall.to > item.left;
      });
    }
    return 2 * parted >= list.items.size();
  }

  // With the lines below the first one.
  Rect boxOf(const Piece& item) const {
    constexpr double kLine = 2;  // ems
    Rect box{item.base + item.size, item.label->left, item.base, item.right};
    for (const Piece& piece : pieces_) {
      if (piece.base > item.base - kVNKNear || piece.list != item.list) continue;
      if (piece.label || box.bottom - piece.base > kLine * item.size) break;
      box.bottom = piece.base;
      box.right = std::max(box.right, piece.right);
    }
    return box;
  }

  const VNKPage& page_;
  const std::uint16_t turn_;
  std::optional<VNKWalls> walls_;  // most pages have no such lists
  std::vector<Piece> pieces_;
  std::vector<List> lists_;
};

}  // namespace

std::vector<Rect> vnkPageFindClauses(const VNKPage& page, std::uint16_t turn) {
  return ClauseFinder(page, turn).Find();
}
