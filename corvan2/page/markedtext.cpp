#include "corvan2/page/markedtext.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "corvan2/page/readpage.h"
#include "dkd/font/dkfontnames.h"
#include "global/ichartype.h"

namespace {

// Letters of one paragraph that stand on one line.
struct Piece {
  std::size_t first, end, para;
  Rect box;
};

std::vector<Piece> findPieces(const DKPageText& text) {
  std::vector<Piece> pieces;
  auto para = text.paras.begin();
  for (std::size_t i = 0; i < text.text.size(); ++i) {
    while (para != text.paras.end() && *para <= i) ++para;
    if (!text.owners[i] || text.text[i] == u' ') continue;
    const auto of = static_cast<std::size_t>(para - text.paras.begin());
    if (pieces.empty() || pieces.back().para != of ||
        dkTextBoxesAreOnOtherLines(text.boxes[pieces.back().end - 1], text.boxes[i]))
      pieces.push_back({i, i, of, text.boxes[i]});
    pieces.back().end = i + 1;
    pieces.back().box = rectUnion(pieces.back().box, text.boxes[i]);
  }
  return pieces;
}

// Which of the pieces between two ends people mean when what stands beside them is read in between. `own` are those
// from the first to the last one.
class MeantPieces {
 public:
  MeantPieces(const VNKPage& page, const DKPageText& text, const std::vector<Piece>& all, std::span<const Piece> own)
      : page_(page), text_(text), all_(all), own_(own) {}

  std::vector<Piece> Find() const {
    if (own_.size() < 3) return {};
    std::vector<Piece> meant = findInColumn();
    if (meant.empty()) meant = findInRows();
    return meant.size() < own_.size() ? meant : std::vector<Piece>();
  }

 private:
  static bool areLevel(const Piece& a, const Piece& b) {
    constexpr double kMost = 0.5;  // of the lower one: bold names and their values differ a little
    return std::fabs(rectCentre(a.box).y - rectCentre(b.box).y) < kMost * std::min(a.box.height(), b.box.height());
  }
  std::vector<Piece> findAll(const std::function<bool(const Piece&)>& isMeant) const {
    std::vector<Piece> meant;
    std::ranges::copy_if(own_, std::back_inserter(meant), isMeant);
    return meant;
  }

  // Dishes with notes below them, in smaller letters, are entries: the prices beside their names belong to them. So do
  // dates and places beside the title of a job, with what was done there below it.
  template <class CellOf>
  bool havePrices(int column, const CellOf& cellOf) const {
    constexpr double kSmaller = 0.95;
    const Piece &name = own_.front(), &note = own_.back();
    const auto isIn = [&](const Piece& each) {
      const VNKGridCell* cell = cellOf(each);
      return cell && cell->column == column;
    };
    const auto styleOf = [this](const Piece& piece) { return dkFontGetStyleCode(text_.owners[piece.first]->font); };
    const bool isTitle = dkFontStyleIsBold(styleOf(name)) && !dkFontStyleIsBold(styleOf(note));
    return (isTitle || note.box.height() < kSmaller * name.box.height()) &&
           std::ranges::any_of(own_, [&](const Piece& each) { return isIn(each) && areLevel(each, name); }) &&
           std::ranges::all_of(own_, [&](const Piece& each) {
             return !isIn(each) || ((isTitle || isFigure(each)) && !areLevel(each, note));
           });
  }

  // From one cell of a table to another one below it: the other columns are no part of that.
  std::vector<Piece> findInColumn() const {
    for (const VNKGrid& grid : page_.grids) {
      if (!dkMatrixIsIdentity(page_.turns[grid.turn])) continue;
      const auto cellOf = [&grid](const Piece& piece) -> const VNKGridCell* {
        const int cell = vnkGridFindCell(grid, rectCentre(piece.box));
        return cell < 0 ? nullptr : &grid.cells[static_cast<std::size_t>(cell)];
      };
      const VNKGridCell *from = cellOf(own_.front()), *to = cellOf(own_.back());
      if (!from || !to || from == to || from->column != to->column) continue;
      int end = from->column + std::max(from->columnSpan, to->columnSpan);
      if (havePrices(end, cellOf)) ++end;
      return findAll([&](const Piece& each) {
        const VNKGridCell* cell = cellOf(each);
        return !cell || (cell->column >= from->column && cell->column < end);
      });
    }
    return {};
  }

  // Whether a sentence goes on from line to line there.
  bool isRunning(const Piece& piece) const {
    const auto goesOn = [this](const Piece& before, const Piece& next) {
      return before.para == next.para && !areLevel(before, next) && vnkIsLower(char32_t{text_.text[next.first]});
    };
    // Marks may begin within a line, which is in `all_` as a whole.
    const auto at = std::ranges::find_if(all_, [&piece](const Piece& each) { return each.end > piece.first; });
    if (at == all_.end()) return false;
    return (at != all_.begin() && goesOn(*(at - 1), *at)) || (at + 1 != all_.end() && goesOn(*at, *(at + 1)));
  }
  // A price, a date or an amount, with its unit.
  bool isFigure(const Piece& piece) const {
    const istrview letters = istrview(text_.text).substr(piece.first, piece.end - piece.first);
    const auto first = std::ranges::find_if(letters, [](ichar c) { return vnkIsAlnum(char32_t{c}); });
    return first != letters.end() && vnkIsDigit(char32_t{*first});
  }

  // Names and what stands beside them, where all names are read first: whole rows from the upper end to the lower one.
  // Columns of running text are read one after the other by people, too.
  std::vector<Piece> findInRows() const {
    Piece left = own_.front(), right = own_.back();
    if (left.box.left > right.box.left) std::swap(left, right);
    if (left.box.right > right.box.left || isRunning(left) || isRunning(right)) return {};
    const bool oneRow = areLevel(left, right);
    const auto isIn = [](const Piece& column, const Piece& each) {
      return each.box.left < column.box.right && each.box.right > column.box.left;
    };
    const auto isBeside = [&](const Piece& column, const Piece& other) {
      return std::ranges::any_of(all_, [&](const Piece& each) { return isIn(column, each) && areLevel(each, other); });
    };
    const auto hasName = [&](const Piece& value) { return isBeside(left, value); };
    // On one line only that is meant, also where the next names are read before the first value.
    const auto isOtherRow = [&](const Piece& each) {
      return (isIn(right, each) && !areLevel(each, right) && hasName(each)) ||
             (oneRow && isIn(left, each) && !areLevel(each, left) && isBeside(right, each));
    };
    if (std::ranges::none_of(own_, isOtherRow)) return {};
    const double top = std::max(left.box.top, right.box.top), bottom = std::min(left.box.bottom, right.box.bottom);
    const auto isBetween = [&](const Piece& each) {
      const double y = rectCentre(each.box).y;
      return oneRow ? areLevel(each, left) || areLevel(each, right) : y < top && y > bottom;
    };
    const auto isValue = [&](const Piece& each) {
      return !isIn(right, each) || !isBetween(each) || (isFigure(each) && hasName(each));
    };
    if (!oneRow && !std::ranges::all_of(own_, isValue)) return {};
    std::vector<Piece> rows = findAll(isBetween);
    std::ranges::stable_sort(rows, [](const Piece& a, const Piece& b) {
      return areLevel(a, b) ? a.box.left < b.box.left : a.box.top > b.box.top;
    });
    return rows;
  }

  const VNKPage& page_;
  const DKPageText& text_;
  const std::vector<Piece>& all_;
  const std::span<const Piece> own_;
};

// Writes parts of a text in another order.
class PieceWriter {
 public:
  explicit PieceWriter(const DKPageText& from) : from_(from) {}

  void Add(std::size_t first, std::size_t end) {
    while (first < end && from_.text[first] == u' ') ++first;
    while (first < end && from_.text[end - 1] == u' ') --end;
    if (first == end) return;
    if (!text_.text.empty()) {
      text_.text += u' ';
      text_.boxes.emplace_back();
      text_.owners.push_back(nullptr);
      text_.paras.push_back(text_.text.size());
    }
    const std::size_t at = text_.text.size();
    const auto addPlaces = [&](const std::vector<std::size_t>& places, std::vector<std::size_t>& to) {
      for (const std::size_t each : places)
        if (each > first && each < end) to.push_back(at + each - first);
    };
    addPlaces(from_.paras, text_.paras);
    addPlaces(from_.gaps, text_.gaps);
    text_.text.append(from_.text, first, end - first);
    const auto addPart = [&](const auto& all, auto& to) {
      to.insert(to.end(), all.begin() + static_cast<std::ptrdiff_t>(first),
                all.begin() + static_cast<std::ptrdiff_t>(end));
    };
    addPart(from_.boxes, text_.boxes);
    addPart(from_.owners, text_.owners);
  }
  std::size_t size() const { return text_.text.size(); }
  DKPageText Take() {
    if (!text_.text.empty()) text_.paras.push_back(text_.text.size());
    return std::move(text_);
  }

 private:
  const DKPageText& from_;
  DKPageText text_;
};

}  // namespace

VNKMarkedText vnkPageMark(DKPage* page, DKPageText text, DKTextRange range) {
  range = vnkPageMarkCells(page, text, range);
  const std::vector<Piece> pieces = findPieces(text);
  const std::size_t end = range.first + range.length;
  std::vector<Piece> own;
  for (Piece each : pieces) {
    each.first = std::max(each.first, range.first);
    each.end = std::min(each.end, end);
    if (each.first < each.end) own.push_back(each);
  }
  if (own.size() == pieces.size()) return {std::move(text), range};  // all of the page
  const std::vector<Piece> meant = MeantPieces(*vnkPageRead(page), text, pieces, own).Find();
  if (meant.empty()) return {std::move(text), range};
  PieceWriter writer(text);
  writer.Add(0, range.first);
  const std::size_t first = writer.size() + (writer.size() > 0 ? 1 : 0);
  for (const Piece& each : meant) writer.Add(each.first, each.end);
  const std::size_t length = writer.size() - first;
  for (const Piece& each : own)
    if (std::ranges::find(meant, each.first, &Piece::first) == meant.end()) writer.Add(each.first, each.end);
  writer.Add(end, text.text.size());
  return {writer.Take(), {first, length}};
}
