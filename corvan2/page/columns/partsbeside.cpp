/*
 * Cuts the items of a page again and again along white that runs from top to bottom, into parts
 * that can be read one after the other. Items are first joined to pieces that stay whole, and
 * pieces to bands with white between them. The longest run of bands that one strip of white parts
 * is split into a left and a right half, and each goes through the same steps. Bands that no cut
 * parts are gathered until the next cut. The parts come out in reading order, and each number
 * given is in just one of them.
 */
#include "corvan2/page/columns/partsbeside.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr std::size_t kMost = 1500;  // items; drawings have more
// Calls of part() within each other. At this depth no cut is looked for and no card is opened, so
// the rest is given out as it is.
constexpr int kDeepest = 12;
constexpr std::size_t kMostWork = 50'000'000;  // pairs of lines; people don't wait longer for a page
constexpr double kCard = 36;                   // points that a card is high and wide, at least

using Numbers = std::vector<std::size_t>;

/// What nothing may part: a line, a table, a card with all that is on it.
struct Piece {
  // A card keeps the box it is drawn with. All others get the union of their items at the end of
  // piecesOf(), so that the margins of a table can't close the white beside it.
  Rect box;
  Numbers items;
  bool card = false;
};

/// Pieces with white above and below that runs over all of them.
struct Band {
  double top, bottom;
  // They point into the vector that part() got from piecesOf(): it must neither grow nor go while
  // the bands are in use.
  std::vector<const Piece*> pieces;
};

using Bands = std::span<const Band>;

class Parter {
 public:
  Parter(const VNKPage& page, std::span<const VNKBlockItem> items, double size)
      : page_(page), items_(items), size_(size), lists_(page, page.mainTurn) {
    DKMatrix upright;
    // The boxes of tables are brought through the inverse of the main turn and the page's matrix,
    // into the space where they are compared with items. Without an inverse there are no tables,
    // and nothing holds their rows together.
    if (!calcInverseMatrix(upright, dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page)))) return;
    for (const VNKTableArea& table : page.tables)
      tables_.push_back({dkRectTransform(table.box, upright), table.why == VNKTableArea::Aligned});
  }

  // For one call only: it adds to uprights_ and moves parts_ out.
  std::vector<Numbers> Run(const Numbers& numbers) {
    std::vector<Rect> drawn;
    for (const std::size_t i : numbers)
      if (!isText(i)) drawn.push_back(items_[i].box);
    for (const VNKUpright& each : vnkJoinUpright(drawn, kVNKRuleThin)) uprights_.push_back(each.box);
    part(numbers, 0);
    return std::move(parts_);
  }

 private:
  bool isText(std::size_t i) const { return items_[i].line >= 0; }
  const VNKLine& line(std::size_t i) const { return page_.lines[static_cast<std::size_t>(items_[i].line)]; }

  // Appends the parts of `numbers` to parts_ in reading order. They begin at `before`; what was
  // there already stays as it is.
  void part(const Numbers& numbers, int depth) {
    const std::vector<Piece> pieces = piecesOf(numbers);
    const std::vector<Band> bands = bandsOf(pieces);
    const std::size_t before = parts_.size();
    Numbers whole;
    const auto addWhole = [&] {
      if (!whole.empty()) parts_.push_back(std::exchange(whole, {}));
    };
    for (std::size_t i = 0; i < bands.size();) {
      // The longest run is tried first, from band i to the last one, and loses its last band with
      // each failure. With bands A, B and C, where C runs over both columns, A to C fails and A to
      // B is cut; C has its turn in the next round. If even band i alone can't be cut, it goes to
      // `whole`.
      std::size_t end = bands.size();
      std::optional<double> at;
      if (depth < kDeepest)
        for (; end > i && !(at = findCut(Bands(bands).subspan(i, end - i)));) --end;
      if (!at) {
        const Band& band = bands[i++];
        if (depth < kDeepest && band.pieces.size() == 1 && band.pieces.front()->card) {
          // A card alone in its band is parted by itself, with parts_ emptied meanwhile so that
          // its own parts can be counted. A single one is dropped, and the card joins its
          // neighbours in `whole` like other pieces. Inside, the ground of the card lies behind
          // all of the text there, so it isn't taken for a card again.
          std::vector<Numbers> outer = std::exchange(parts_, {});
          part(band.pieces.front()->items, depth + 1);
          std::vector<Numbers> inner = std::exchange(parts_, std::move(outer));
          if (inner.size() > 1) {
            addWhole();
            std::ranges::move(inner, std::back_inserter(parts_));
            continue;
          }
        }
        for (const Piece* piece : band.pieces) append(*piece, whole);
        continue;
      }
      // What was gathered above the cut is read before both halves.
      addWhole();
      Numbers left, right;
      // findCut() gives the left edge of the right half, so the comparison is strict: a piece that
      // begins right there goes to the right.
      for (; i < end; ++i)
        for (const Piece* piece : bands[i].pieces) append(*piece, piece->box.left < *at ? left : right);
      part(inOrder(left), depth + 1);
      part(inOrder(right), depth + 1);
    }
    addWhole();
    // Grounds and upright lines go with what is read first.
    if (parts_.size() == before) parts_.emplace_back();
    // parts_ doesn't grow from here on, so the reference holds. If there were no pieces at all,
    // the empty part that was just added takes everything.
    Numbers& first = parts_[before];
    for (const std::size_t i : numbers)
      if (std::none_of(parts_.begin() + static_cast<std::ptrdiff_t>(before), parts_.end(),
                       [i](const Numbers& each) { return std::ranges::find(each, i) != each.end(); }))
        first.push_back(i);
    for (auto each = parts_.begin() + static_cast<std::ptrdiff_t>(before); each != parts_.end(); ++each)
      *each = inOrder(std::move(*each));
  }

  static void append(const Piece& piece, Numbers& to) { to.insert(to.end(), piece.items.begin(), piece.items.end()); }
  Numbers inOrder(Numbers numbers) const {
    // Stable, so that items with the same top keep the order they came in.
    std::ranges::stable_sort(numbers, std::greater(), [this](std::size_t i) { return items_[i].box.top; });
    return numbers;
  }

  // Without what lies behind all of them, and upright lines: these part others.
  std::vector<Piece> piecesOf(const Numbers& numbers) {
    std::vector<Piece> pieces;
    // Where there is no text this holds for every box, so drawings alone make no pieces, unless a
    // table holds them.
    const auto isBehind = [&](const Rect& box) {
      return std::ranges::all_of(
          numbers, [&](std::size_t i) { return !isText(i) || rectHasPoint(box, rectCentre(items_[i].box)); });
    };
    for (const std::size_t i : numbers) {
      const Rect& box = items_[i].box;
      if (isText(i) || isBehind(box)) continue;
      const auto isOn = [&](std::size_t other) {
        return isText(other) && rectHasPoint(box, rectCentre(items_[other].box));
      };
      if (std::min(box.width(), box.height()) > kCard && std::ranges::any_of(numbers, isOn))
        pieces.push_back({box, {}, true});
    }
    // A copy, because tables are added to the same vector while areCards() reads the cards.
    const std::vector<Piece> cards = pieces;
    for (const Table& table : tables_)
      if (!table.aligned || !areCards(cards, table.box, numbers)) pieces.push_back({table.box, {}});
    // Largest first: an item goes to the first piece that holds its centre. So what is in a table
    // on a card goes to the card, and the table is found again when part() opens that.
    std::ranges::stable_sort(pieces, std::greater(), [](const Piece& piece) { return rectArea(piece.box); });
    // Only the pieces before this place can take in items; the loop below adds single ones behind
    // them. An index, since the vector may move as it grows.
    const std::size_t known = pieces.size();
    for (const std::size_t i : numbers) {
      const Rect& box = items_[i].box;
      const auto holds = [&](const Piece& piece) { return rectHasPoint(piece.box, rectCentre(box)); };
      const auto around = std::find_if(pieces.begin(), pieces.begin() + static_cast<std::ptrdiff_t>(known), holds);
      if (around != pieces.begin() + static_cast<std::ptrdiff_t>(known))
        around->items.push_back(i);
      else if (isText(i) || (box.width() >= kVNKRuleThin && !isBehind(box)))
        pieces.push_back({box, {i}});
    }
    // A table on a card has got nothing, as the card took its items. front() below needs at least
    // one.
    std::erase_if(pieces, [](const Piece& piece) { return piece.items.empty(); });
    for (Piece& piece : pieces)
      if (!piece.card) {
        piece.box = items_[piece.items.front()].box;
        for (const std::size_t i : piece.items) piece.box = rectUnion(piece.box, items_[i].box);
      }
    return pieces;
  }

  // Words on cards beside each other may look like a table. The columns of one have figures, for the most part.
  bool areCards(const std::vector<Piece>& cards, const Rect& table, const Numbers& numbers) const {
    const auto isCard = [&](const Piece& card) {
      Numbers own;
      std::ranges::copy_if(numbers, std::back_inserter(own), [&](std::size_t i) {
        return isText(i) && rectHasPoint(card.box, rectCentre(items_[i].box));
      });
      // More than one line, letters in most of them, and the table must not lie within the card:
      // then it is a table on a card.
      return own.size() > 1 && saysMore(own) && !rectInsideTol(table, card.box, kVNKSameWall);
    };
    std::vector<Rect> found;
    for (const Piece& card : cards)
      if (rectOverlap(card.box, table) && isCard(card)) found.push_back(card.box);
    // Two such cards at least, and no text of the table may stand off them. Then the table is left
    // out, and white between the cards can part them.
    return found.size() > 1 && std::ranges::all_of(numbers, [&](std::size_t i) {
             const Point middle = rectCentre(items_[i].box);
             return !isText(i) || !rectHasPoint(table, middle) ||
                    std::ranges::any_of(found, [middle](const Rect& card) { return rectHasPoint(card, middle); });
           });
  }

  // Than figures.
  bool saysMore(const Numbers& lines) const {
    // More than half: of four lines, two with letters are too few and three are enough.
    return 2 * std::ranges::count_if(lines,
                                     [this](std::size_t i) { return vnkHasLetter(vnkLineText(page_, line(i))); }) >
           std::ssize(lines);
  }

  static std::vector<Band> bandsOf(const std::vector<Piece>& pieces) {
    std::vector<const Piece*> order;
    for (const Piece& piece : pieces) order.push_back(&piece);
    std::ranges::stable_sort(order, std::greater(), [](const Piece* piece) { return piece->box.top; });
    std::vector<Band> bands;
    for (const Piece* piece : order) {
      // A piece that begins at or below the lowest bottom so far opens a new band. With heights of
      // 100 to 90, 95 to 80 and 80 to 70, the first two share the band from 100 to 80, and the
      // third starts the next one.
      if (bands.empty() || piece->box.top <= bands.back().bottom)
        bands.push_back({piece->box.top, piece->box.bottom, {}});
      bands.back().bottom = std::min(bands.back().bottom, piece->box.bottom);
      bands.back().pieces.push_back(piece);
    }
    return bands;
  }

  // The widest white that parts all bands into two texts.
  std::optional<double> findCut(Bands bands) {
    // Counted over all of the recursion: once it is used up, what is still to be parted stays
    // whole.
    if (work_ > kMostWork) return {};
    std::vector<std::pair<double, double>> ranges;
    for (const Band& band : bands)
      for (const Piece* piece : band.pieces) ranges.emplace_back(piece->box.left, piece->box.right);
    std::ranges::sort(ranges);
    work_ += ranges.size();
    std::optional<double> found;
    // `right` is the furthest that a piece has reached so far. With pieces from 50 to 250, 60 to
    // 240 and 300 to 500 the only white is that from 250 to 300, and 300 is returned. White that
    // is no wider than the best so far is skipped before areParts(), which is the costly step.
    double widest = 0, right = ranges.front().second;
    for (const auto& [from, to] : ranges) {
      if (from - right > widest && areParts(bands, {0, right, 0, from})) widest = from - right, found = from;
      right = std::max(right, to);
    }
    return found;
  }

  struct Side {
    std::vector<const Piece*> pieces;
    Numbers lines;
  };

  void add(const Piece& piece, Side& side) const {
    side.pieces.push_back(&piece);
    std::ranges::copy_if(piece.items, std::back_inserter(side.lines), [this](std::size_t i) { return isText(i); });
  }

  bool areParts(Bands bands, const Rect& white) {
    Side left, right;
    for (const Band& band : bands)
      for (const Piece* piece : band.pieces) add(*piece, piece->box.left < white.right ? left : right);
    work_ += left.lines.size() * right.lines.size();
    if (endsBelow(bands, white)) return false;
    const std::size_t least = std::min(countRows(left), countRows(right));
    constexpr std::size_t kFewest = 2, kFew = 4;
    // This must come before the tests below: isCard() also holds for a side that has no text, and
    // topOf() and bottomOf() need at least one line.
    if (least < kFewest) return false;
    const bool card = isCard(left), other = isCard(right);
    // Two cards, or two lists, may be as short as two rows. Other text needs four on each side,
    // unless one of them is a card.
    if ((card && other) || areLists(left, right)) return true;
    if (least < kFew && !card && !other) return false;
    // An upright line between the texts is enough, even if their lines stand at the same heights
    // as in a table.
    return isRuled(left, right, white) ||
           ((card || other || areWide(left, right, white)) && !areRows(bands, left, right, white));
  }

  // Lines at one height count once.
  std::size_t countRows(const Side& side) const {
    std::vector<double> bases;
    for (const std::size_t i : side.lines) bases.push_back(line(i).base);
    std::ranges::sort(bases);
    std::size_t count = !bases.empty();
    // Each base is compared with the one before it, hence the sorting. The first row is counted
    // above.
    for (std::size_t i = 1; i < bases.size(); ++i) count += !vnkIsInRow(bases[i - 1], bases[i], size_);
    return count;
  }

  // A text that begins below both, behind more white than there is in them, belongs to neither. Likewise one that
  // stands at the right above both.
  bool endsBelow(Bands bands, const Rect& white) const {
    constexpr double kMore = 1.3;
    const auto isOneSided = [&](const Band& band, bool left) {
      Side sides[2];
      // sides[1] gets the pieces of the side that is asked for, sides[0] the others. A band
      // without text is one-sided for neither.
      for (const Piece* piece : band.pieces) add(*piece, sides[(piece->box.left < white.right) == left]);
      return sides[0].lines.empty() && !sides[1].lines.empty();
    };
    // Shorter runs have the same first band, so with this white they fail too. If no other white
    // parts them, the band stays whole and the next run begins below it.
    if (isOneSided(bands.front(), false)) return true;
    // The last band that has more than text at the left; what follows is the tail. With a size of
    // 10 and at most 20 points of white between the bands before it, a tail behind more than 26
    // points is refused, and part() tries again without its last band.
    std::size_t last = bands.size() - 1;
    while (last > 0 && isOneSided(bands[last], true)) --last;
    double most = 0;
    for (std::size_t i = 1; i <= last; ++i) most = std::max(most, bands[i - 1].bottom - bands[i].top);
    for (std::size_t i = last + 1; i < bands.size(); ++i)
      if (bands[i - 1].bottom - bands[i].top > kMore * std::max(most, size_)) return true;
    return false;
  }

  bool isRuled(const Side& left, const Side& right, const Rect& white) const {
    constexpr double kMostOfIt = 0.6;
    if (!saysMore(left.lines) || !saysMore(right.lines)) return false;
    // Measured over the height of both texts: if they reach from 700 down to 100, the line must
    // run beside more than 360 of these 600 points.
    const double top = std::min(topOf(left), topOf(right)), bottom = std::max(bottomOf(left), bottomOf(right));
    return std::ranges::any_of(uprights_, [&](const Rect& upright) {
      return upright.left > white.left - 1 && upright.right < white.right + 1 &&
             std::min(upright.top, top) - std::max(upright.bottom, bottom) > kMostOfIt * (top - bottom);
    });
  }
  double topOf(const Side& side) const {
    return items_[std::ranges::max(side.lines, {}, [this](std::size_t i) { return items_[i].box.top; })].box.top;
  }
  double bottomOf(const Side& side) const {
    return items_[std::ranges::min(side.lines, {}, [this](std::size_t i) { return items_[i].box.bottom; })].box.bottom;
  }

  // All of its text stands on cards.
  bool isCard(const Side& side) const {
    return std::ranges::all_of(side.pieces, [this](const Piece* piece) {
      const auto lines = std::ranges::count_if(piece->items, [this](std::size_t i) { return isText(i); });
      return lines == 0 || (piece->card && lines > 1);
    });
  }

  bool areLists(const Side& left, const Side& right) const {
    const auto isList = [this](const Side& side) {
      return 2 * std::ranges::count_if(side.lines, [this](std::size_t i) { return line(i).label; }) >
             std::ssize(side.lines);
    };
    // Labels on more than half of the lines of both, or each side wholly within one list and the
    // two lists not the same.
    return (isList(left) && isList(right)) || (listOf(left) && listOf(right) && listOf(left) != listOf(right));
  }
  // As menus have them, with titles; 0 for none.
  int listOf(const Side& side) const {
    int list = -1;
    for (const std::size_t i : side.lines) {
      const int own = lists_.Find({line(i).left, line(i).base});
      if (list >= 0 && list != own) return 0;
      list = own;
    }
    return std::max(list, 0);
  }

  // Labels, and what stands close behind them, are no columns.
  bool areWide(const Side& left, const Side& right, const Rect& white) const {
    constexpr double kWhite = 1.2, kLeast = 12;  // ems
    const auto isWide = [&](const Side& side) {
      Rect box;
      for (const std::size_t i : side.lines) box = rectAddRect(box, items_[i].box);
      return box.width() > kLeast * size_;
    };
    // With a size of 10: more than 12 points of white, and more than 120 points of text on either
    // side.
    return white.right - white.left > kWhite * size_ && isWide(left) && isWide(right);
  }

  // Whether each line of one stands at the height of one of the other, or each row does that has several in a cell.
  bool areRows(Bands bands, const Side& left, const Side& right, const Rect& white) const {
    // The side with fewer lines is asked, since a longer one has lines with nothing beside them in
    // any case. If half of its lines are level with some line of the other, these are rows.
    const Side &less = left.lines.size() < right.lines.size() ? left : right, &more = &less == &left ? right : left;
    const auto isLevel = [&](std::size_t i) {
      return std::ranges::any_of(
          more.lines, [&](std::size_t other) { return vnkIsAligned(line(i).base, line(other).base, size_); });
    };
    if (2 * std::ranges::count_if(less.lines, isLevel) >= std::ssize(less.lines)) return true;
    // A row may have more lines in one of its cells.
    constexpr std::size_t kMostInRow = 3;
    // Each band weighs as many rows as the lower of its sides has, so one with text on a single
    // side counts for nothing. With weights of 2, 3 and 5, where the first two are rows, 2 * 5 is
    // not more than 10, and the sides may be parted.
    std::size_t both = 0, rows = 0;
    for (const Band& band : bands) {
      Side sides[2];
      Rect boxes[2];
      for (const Piece* piece : band.pieces) {
        const bool behind = piece->box.left >= white.right;
        add(*piece, sides[behind]);
        boxes[behind] = rectAddRect(boxes[behind], piece->box);
      }
      const std::size_t lines = std::min(countRows(sides[0]), countRows(sides[1]));
      const bool row = lines <= kMostInRow && (vnkIsInRow(boxes[0].top, boxes[1].top, size_) ||
                                               vnkIsInRow(rectCentre(boxes[0]).y, rectCentre(boxes[1]).y, size_));
      both += lines;
      if (row) rows += lines;
    }
    return 2 * rows > both;
  }

  const VNKPage& page_;
  const std::span<const VNKBlockItem> items_;
  const double size_;
  struct Table {
    Rect box;
    bool aligned;  ///< white alone shows it
  };
  const VNKListsBeside lists_;
  std::vector<Table> tables_;
  std::vector<Rect> uprights_;
  std::vector<Numbers> parts_;
  std::size_t work_ = 0;
};

}  // namespace

std::vector<Numbers> vnkPartBeside(const VNKPage& page, std::span<const VNKBlockItem> items, const Numbers& numbers,
                                   double size) {
  // These come back as one part in the order given. Without numbers that is one empty part, not an
  // empty list.
  if (page.mainTurn >= page.turns.size() || numbers.empty() || numbers.size() > kMost || !page.fields.empty())
    return {numbers};
  return Parter(page, items, size).Run(numbers);
}
