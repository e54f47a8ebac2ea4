#include "corvan2/page/paragraphs/cellfigures.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"

VNKCellFigures::VNKCellFigures(const VNKPage& page) : page_(page) {
  constexpr std::ptrdiff_t kEnough = 50;  // lines that are asked, of as many as there are
  for (const VNKLine& line : page.lines) {
    if (line.running) continue;
    if (line.place.grid < 0) {
      double& end = ends_.try_emplace(line.turn, line.right).first->second;
      end = std::max(end, line.right);
      continue;
    }
    Column& column = columns_[vnkPageGetCellColumn(page, line.place)];
    column.texts.push_back({line.left, line.right, vnkIsFigure(vnkLineText(page, line))});
    column.same = std::max(column.same, kVNKAligned * line.size);
  }
  for (const auto& [place, column] : columns_) {
    const auto end = column.texts.begin() + std::min(std::ssize(column.texts), kEnough);
    const auto isRight = [&](const Text& text) { return text.figure && sideOf(column, text) == Side::Right; };
    if (std::any_of(column.texts.begin(), end, isRight)) right_.insert(place.grid);
  }
}

// Most of the other figures tell it that are wider or narrower: a bold sum may happen to begin where one does. Heads do
// when they share an edge with the figure, and where all figures are as wide as each other, one in the middle of a cell
// shows at which side of it they stand.
VNKCellFigures::Side VNKCellFigures::sideOf(const Column& column, const Text& figure) {
  Side head = Side::Unknown;
  int right = 0, elsewhere = 0;
  std::size_t alike = 0;
  bool centred = false;  // below its head
  for (const Text& other : column.texts) {
    const bool begins = std::abs(other.left - figure.left) < column.same,
               ends = std::abs(other.right - figure.right) < column.same;
    alike += begins && ends && other.figure;
    const double off = (figure.left + figure.right - other.left - other.right) / 2;
    const bool middle = !begins && !ends && std::abs(off) < column.same;
    if (other.figure) {
      right += ends && !begins;
      elsewhere += middle || (begins && !ends);
    } else if (middle) {
      centred = true;
    } else if (begins != ends) {
      head = begins ? Side::Elsewhere : Side::Right;
    } else if (!begins && head == Side::Unknown) {
      head = off > 0 ? Side::Right : Side::Elsewhere;
    }
  }
  if (right + elsewhere > 0) return right > elsewhere ? Side::Right : Side::Elsewhere;
  if (centred) return Side::Elsewhere;
  return alike < 2 ? Side::Unknown : head;  // it is one of them
}

bool VNKCellFigures::EndsAtRight(const VNKLine& line) const {
  if (line.place.grid < 0) return false;
  const auto found = columns_.find(vnkPageGetCellColumn(page_, line.place));
  const Text figure{line.left, line.right, vnkIsFigure(vnkLineText(page_, line))};
  if (found == columns_.end() || !figure.figure) return false;
  if (const Side side = sideOf(found->second, figure); side != Side::Unknown) return side == Side::Right;
  // Where nothing in the column tells, the others of the table do, or the text around it that ends at the same edge.
  // The first one often counts the rows.
  const auto end = ends_.find(line.turn);
  return found->first.first > 0 && (right_.contains(line.place.grid) ||
                                    (end != ends_.end() && std::abs(end->second - line.right) < found->second.same));
}
