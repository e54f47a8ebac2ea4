/*
 * Parts the cells of a grid further where no line is drawn but the figures in them show columns or
 * rows. The words of each cell are read into lines, and these into pieces parted by white. From
 * the pieces come first new edges between columns, then single rows for names that span several,
 * then new edges between rows. Each step that changes the grid finishes it and reads the cells
 * again, because the lines are matched to the grid's cells by index and the next step relies on
 * them.
 */
#include "corvan2/page/figurecells.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/linefacts.h"
#include "corvan2/page/tables.h"
#include "corvan2/page/textbands.h"
#include "corvan2/page/vnkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kOver = 1;               // points that a text may reach over an edge
constexpr std::size_t kLeastFigures = 3;  // beside others, in as many lines

// Words that blanks keep together.
struct Piece {
  double left, right;
  bool figure;  ///< digits and signs alone, or a sign that stands for one
  bool digits;
  bool lower;  ///< it begins with a small letter, or in brackets
};
struct Line {
  double base, top, bottom;
  std::vector<Piece> pieces;  ///< from left to right

  // With an edge at 100, a piece from 99.5 to 130 only touches it, while one from 98 to 130
  // crosses it.
  bool Crosses(double x) const {
    return std::ranges::any_of(pieces,
                               [x](const Piece& each) { return each.left < x - kOver && each.right > x + kOver; });
  }
  // The tolerance comes from the height of this line, not the other's, so swapping the two can
  // change the answer. At a height of 10, bases less than 3 points apart are beside each other.
  bool IsBeside(const Line& other) const {
    constexpr double kSame = 0.3;  // of its height
    return std::fabs(base - other.base) < kSame * (top - bottom);
  }
  bool IsFigure() const { return pieces.size() == 1 && pieces.front().figure; }
};
using Lines = std::vector<Line>;  // from top to bottom

class FigureParter {
 public:
  FigureParter(const VNKPage& page, VNKGrid& grid) : page_(page), grid_(grid) { readCells(); }

  // The order matters: partRows looks only at cells of a single row, and partNames makes such
  // cells out of names that span several.
  bool Run() {
    bool any = partColumns();
    any |= partNames();
    // partRows stands before `any`, as it would be skipped otherwise once an earlier step had
    // changed something.
    return partRows() || any;
  }

 private:
  // ---- What stands in the cells

  void readCells() {
    std::vector<std::vector<const VNKWord*>> words(grid_.cells.size());
    for (const VNKWord& word : page_.words) {
      if (word.turn != grid_.turn || word.blank || !(word.size > 0)) continue;
      // The middle of a word decides, so a word that reaches over an edge still belongs to one
      // cell only.
      const int cell = vnkGridFindCell(grid_, vnkWordGetMiddle(word));
      if (cell >= 0) words[static_cast<std::size_t>(cell)].push_back(&word);
    }
    cells_.clear();
    // Empty cells get an entry, too, so that cells_[i] keeps describing grid_.cells[i].
    for (std::vector<const VNKWord*>& each : words) cells_.push_back(readLines(each));
  }
  Lines readLines(std::vector<const VNKWord*>& words) const {
    constexpr double kRaised = 0.45;  // ems: exponents belong to their line
    std::ranges::stable_sort(words, std::greater(), &VNKWord::base);
    Lines lines;
    for (std::size_t first = 0, end; first < words.size(); first = end) {
      // Compared with the highest word of the line, not the one before, so that a line can't creep
      // downwards. An exponent at base 704 takes in a word of size 10 at 700, since 4 is less than
      // 4.5.
      for (end = first + 1; end < words.size() && words[first]->base - words[end]->base < kRaised * words[end]->size;)
        ++end;
      std::sort(words.begin() + static_cast<std::ptrdiff_t>(first), words.begin() + static_cast<std::ptrdiff_t>(end),
                [](const VNKWord* a, const VNKWord* b) { return a->left < b->left; });
      Line line{HUGE_VAL, -HUGE_VAL, HUGE_VAL, {}};
      for (std::size_t i = first; i < end; ++i) addWord(*words[i], line);
      lines.push_back(std::move(line));
    }
    return lines;
  }
  void addWord(const VNKWord& word, Line& line) const {
    constexpr double kApart = 0.4, kTyped = 0.9;  // ems of white, more than a blank has
    const istrview text = vnkWordText(page_, word);
    const bool figure = !vnkHasLetter(text), digits = vnkHasDigit(text) && !isNote(text);
    // The lowest base counts, so an exponent doesn't lift its line.
    line.base = std::min(line.base, word.base);
    line.top = std::max(line.top, word.base + static_cast<double>(word.ascent));
    line.bottom = std::min(line.bottom, word.base + static_cast<double>(word.descent));
    const double apart = word.follows && vnkPageIsFixedFont(page_, word.text->font) ? kTyped : kApart;
    Piece* last = line.pieces.empty() ? nullptr : &line.pieces.back();
    // Once edges are known, they part figures however narrow the white between them is. In the
    // first reading there are none, and white alone decides.
    const bool parted = last && last->figure && figure && std::ranges::any_of(edges_, [&](double edge) {
                          return edge > last->right - kOver && edge < word.left + kOver;
                        });
    // At size 10, white of less than 4 points keeps words in one piece, or less than 9 between
    // following words of a fixed font. A single word with letters makes the whole piece no figure,
    // while one with digits is enough for `digits`.
    if (last && !parted && word.left - last->right < apart * word.size) {
      last->right = std::max(last->right, word.right);
      last->figure &= figure;
      last->digits |= digits;
      return;
    }
    const char32_t first{text.front()};
    line.pieces.push_back({word.left, word.right, figure, digits, vnkIsLower(first) || first == U'('});
  }
  // "(2)" behind a figure.
  static bool isNote(istrview text) {
    // Standing alone, such a note has no digits and so can't prove a column. Behind "15" in the
    // same piece, the digits of 15 still count.
    constexpr std::size_t kLongest = 4;
    return text.size() <= kLongest && text.front() == u'(' && text.back() == u')';
  }

  // ---- Columns

  bool partColumns() {
    // The columns are held as edges, one more than there are columns. Cells over several columns
    // are left out here, since headings would hide the white between the figures.
    for (int column = 0; column + 1 < static_cast<int>(grid_.columns.size()); ++column) {
      Lines lines;
      for (std::size_t i = 0; i < grid_.cells.size(); ++i)
        if (grid_.cells[i].column == column && grid_.cells[i].columnSpan == 1)
          lines.insert(lines.end(), cells_[i].begin(), cells_[i].end());
      addEdges(lines, edges_);
    }
    // The same figures are read again with the new edges, which now part those that stood too
    // close in some lines.
    if (!edges_.empty()) readCells();
    std::vector<double> columns = grid_.columns;
    columns.insert(columns.end(), edges_.begin(), edges_.end());
    std::ranges::sort(columns);
    std::vector<VNKGridCell> cells;
    // This runs even if no edge was found: a cell over several columns may still be cut at edges
    // that the grid has already.
    for (std::size_t i = 0; i < grid_.cells.size(); ++i) cutCell(grid_.cells[i], cells_[i], columns, cells);
    // As many cells as before means that nothing was cut, so the grid stays without the new edges.
    if (cells.size() == grid_.cells.size()) return false;
    grid_.columns = std::move(columns);
    grid_.cells = std::move(cells);
    vnkGridFinish(grid_);
    readCells();
    return true;
  }

  // Between figures that stand beside each other in line after line, as often as there are such.
  static void addEdges(const Lines& lines, std::vector<double>& edges) {
    const std::optional<double> edge = findEdge(lines);
    if (!edge) return;
    edges.push_back(*edge);
    Lines before, behind;
    for (const Line& line : lines) {
      if (line.Crosses(*edge)) continue;
      Line parts[2] = {{line.base, line.top, line.bottom, {}}, {line.base, line.top, line.bottom, {}}};
      // A piece goes to the side on which its middle lies; index 1 is behind the edge.
      for (const Piece& piece : line.pieces) parts[piece.left + piece.right > 2 * *edge].pieces.push_back(piece);
      before.push_back(std::move(parts[0]));
      behind.push_back(std::move(parts[1]));
    }
    // Each side may hold further columns. At least one line has pieces on both sides, so each half
    // has fewer of them and the search comes to an end.
    addEdges(before, edges);
    addEdges(behind, edges);
  }
  static std::optional<double> findEdge(const Lines& lines) {
    constexpr double kBefore = 2;  // points; white belongs to the text before it, unless that is set right
    std::vector<std::pair<double, int>> steps;
    std::size_t figures = 0;
    for (const Line& line : lines) {
      figures += std::ranges::any_of(line.pieces, &Piece::digits);
      for (std::size_t i = 1; i < line.pieces.size(); ++i) {
        if (!line.pieces[i - 1].figure || !line.pieces[i].figure) continue;
        // White between two figures opens with +1 and closes with -1. The running sum then tells
        // how many lines have white at a place.
        steps.emplace_back(line.pieces[i - 1].right, 1);
        steps.emplace_back(line.pieces[i].left, -1);
      }
    }
    if (steps.size() < 2 * kLeastFigures) return {};
    // At the same place -1 sorts before +1, so white that ends where other white begins isn't
    // counted as overlapping.
    std::ranges::sort(steps);
    int count = 0, most = 0;
    double from = 0, to = 0;
    for (std::size_t i = 0; i + 1 < steps.size(); ++i) {
      count += steps[i].second;
      if (count > most) most = count, from = steps[i].first, to = steps[i + 1].first;
    }
    // White at 100 to 120, 102 to 125 and 104 to 118 is common from 104 to 118, and the edge is at
    // 106. Were it common only from 104 to 106, the edge would be in the middle, at 105.
    const double edge = std::min(from + kBefore, (from + to) / 2);
    // A sign of money may stand apart from its figure, but never has digits.
    std::size_t pairs = 0, others = 0;
    for (const Line& line : lines) {
      const auto hasDigits = [&](bool behind) {
        return std::ranges::any_of(line.pieces, [&](const Piece& piece) {
          return piece.figure && piece.digits && (piece.left + piece.right > 2 * edge) == behind;
        });
      };
      pairs += hasDigits(false) && hasDigits(true);
      others += line.Crosses(edge);
    }
    // At least three lines need digits on both sides, and fewer may have text across the edge. The
    // white must also be shared by more than half as many lines as have digits: of 8 such lines, 5
    // are enough, 4 aren't.
    const bool are = pairs >= kLeastFigures && 2 * static_cast<std::size_t>(most) > figures && others < pairs;
    return are ? std::optional(edge) : std::nullopt;
  }

  // Adds the parts of a cell that the columns make of it. What has text over their edges stays whole.
  static void cutCell(const VNKGridCell& cell, const Lines& lines, const std::vector<double>& columns,
                      std::vector<VNKGridCell>& cells) {
    const auto find = [&columns](double edge) {
      return static_cast<int>(std::ranges::lower_bound(columns, edge) - columns.begin());
    };
    VNKGridCell part = cell;
    // Columns are counted anew from the box, since added edges shift the old indices. With edges
    // at 0, 50, 100 and 200, a box from 0 to 100 begins at column 0, and only the edge at 50 may
    // cut it.
    part.column = find(cell.box.left);
    part.columnSpan = 1;
    for (int i = part.column + 1; i < find(cell.box.right); ++i) {
      const double edge = columns[static_cast<std::size_t>(i)];
      // A cell of one column is cut unless text crosses the edge, even if it is empty. One that
      // spanned several was joined in the grid, so it needs a reason in its text, and stays whole
      // when empty.
      const bool cuts = cell.columnSpan == 1
                            ? std::ranges::none_of(lines, [edge](const Line& line) { return line.Crosses(edge); })
                            : partsNames(lines, columns, edge);
      if (!cuts) {
        ++part.columnSpan;
        continue;
      }
      cells.push_back(part);
      part.column = i;
      part.columnSpan = 1;
    }
    cells.push_back(part);
  }
  // Whether an edge within a cell over several columns parts names that each stand over some of these, or figures.
  static bool partsNames(const Lines& lines, const std::vector<double>& columns, double edge) {
    bool parts = false;
    for (const Line& line : lines) {
      if (line.Crosses(edge)) return false;
      for (std::size_t i = 1; i < line.pieces.size(); ++i) {
        const Piece &before = line.pieces[i - 1], &behind = line.pieces[i];
        if (before.right > edge + kOver || behind.left < edge - kOver) continue;
        // Beside digits, every edge in the white parts, so figures may leave empty columns between
        // them.
        if (before.digits || behind.digits) {
          parts = true;
          continue;
        }
        const double middle = (before.right + behind.left) / 2;
        const auto isNearer = [&](double other) {
          return other > before.right - kOver && other < behind.left + kOver &&
                 std::fabs(other - middle) < std::fabs(edge - middle);
        };
        // Between names only the edge nearest to the middle of the white parts. In white from 90
        // to 170 the middle is 130, so an edge at 150 parts and one at 100 doesn't.
        parts |= std::ranges::none_of(columns, isNearer);
      }
    }
    return parts;
  }

  // ---- Rows

  // No lines may part the names of rows, but their figures.
  bool partNames() {
    constexpr int kLeastRows = 3;
    std::vector<VNKGridCell> cells;
    for (std::size_t i = 0; i < grid_.cells.size(); ++i) {
      const VNKGridCell& cell = grid_.cells[i];
      if (cell.rowSpan < kLeastRows || !namesRows(cell, cells_[i])) {
        cells.push_back(cell);
        continue;
      }
      // The copies differ only in their row; the words are dealt out among them when the cells are
      // read again.
      for (int row = cell.row; row < cell.row + cell.rowSpan; ++row) {
        cells.push_back(cell);
        cells.back().row = row;
        cells.back().rowSpan = 1;
      }
    }
    if (cells.size() == grid_.cells.size()) return false;
    finish(std::move(cells));
    return true;
  }
  // Whether each of the rows of a cell has a line there, beside its figures.
  bool namesRows(const VNKGridCell& cell, const Lines& lines) const {
    for (int row = cell.row; row < cell.row + cell.rowSpan; ++row) {
      const double top = grid_.rows[static_cast<std::size_t>(row)],
                   bottom = grid_.rows[static_cast<std::size_t>(row) + 1];
      // Heights grow upwards, so the top of a row is the larger number. A base may lie up to a
      // point below the row.
      const auto isInRow = [&](const Line& line) { return line.base < top && line.base > bottom - kOver; };
      if (std::ranges::none_of(lines, isInRow)) return false;
      bool figures = false;
      for (std::size_t i = 0; i < cells_.size() && !figures; ++i)
        figures =
            grid_.cells[i].row == row && grid_.cells[i].rowSpan == 1 && std::ranges::any_of(cells_[i], &Line::IsFigure);
      if (!figures) return false;
    }
    return true;
  }

  bool partRows() {
    bool any = false;
    // From the bottom up, as new edges shift only the rows below, which are done already.
    for (int row = static_cast<int>(grid_.rows.size()) - 2; row >= 0; --row) {
      const std::vector<double> edges = findRowEdges(row);
      if (edges.empty()) continue;
      const int more = static_cast<int>(edges.size());
      grid_.rows.insert(grid_.rows.begin() + row + 1, edges.begin(), edges.end());
      std::vector<VNKGridCell> cells;
      for (VNKGridCell cell : grid_.cells) {
        // With 2 new edges in row 2, a cell there becomes three, in rows 2, 3 and 4. One in row 5
        // moves to 7, and one that spans rows 1 to 3 now spans 1 to 5.
        if (cell.row == row && cell.rowSpan == 1) {
          for (int i = 0; i < more; ++i, ++cell.row) cells.push_back(cell);
        } else if (cell.row > row) {
          cell.row += more;
        } else if (cell.row + cell.rowSpan > row) {
          cell.rowSpan += more;
        }
        cells.push_back(cell);
      }
      finish(std::move(cells));
      any = true;
    }
    return any;
  }
  // Between lines that each have a name and figures, where all else stands in these lines, too.
  std::vector<double> findRowEdges(int row) const {
    const Lines* names = nullptr;
    const Lines* figures = nullptr;  // most of them
    std::vector<const Lines*> others;
    for (std::size_t i = 0; i < cells_.size(); ++i) {
      const VNKGridCell& cell = grid_.cells[i];
      if (cell.row != row || cell.rowSpan > 1 || cells_[i].empty()) continue;
      // The first cell with text gives the names, which relies on the cells being sorted by column
      // within a row.
      if (!names) {
        names = &cells_[i];
        continue;
      }
      others.push_back(&cells_[i]);
      if (std::ranges::all_of(cells_[i], &Line::IsFigure) && (!figures || cells_[i].size() > figures->size()))
        figures = &cells_[i];
    }
    if (!figures || figures->size() < 2 || names->size() < figures->size()) return {};
    const auto isAmong = [](const Line& line, const Lines& lines) {
      return std::ranges::any_of(lines, [&line](const Line& other) { return other.IsBeside(line); });
    };
    for (const Lines* each : others)
      if (!std::ranges::all_of(*each, [&](const Line& line) { return isAmong(line, *figures); })) return {};
    const auto areAsMany = [figures](const Lines* lines) { return lines->size() == figures->size(); };
    // If all cells have equally many lines, and there are at least two besides the names, the rows
    // are plain enough that a name may begin with a small letter or a figure. Otherwise such a
    // line may continue the name above.
    const bool whole = others.size() > 1 && areAsMany(names) && std::ranges::all_of(others, areAsMany);
    const auto beginsAnew = [&](const Line& figure) {
      return std::ranges::any_of(*names, [&](const Line& line) {
        return line.IsBeside(figure) && (whole || !(line.pieces.front().lower || line.pieces.front().figure));
      });
    };
    if (!std::ranges::all_of(*figures, beginsAnew)) return {};
    // Names of several lines have their figures beside the first of these, or the last one.
    const bool first = names->front().IsBeside(figures->front());
    std::vector<double> edges;
    // With four lines of names and figures beside the first and third, the edge goes above the
    // third. With figures beside the second and fourth, it goes below the second. Both put it
    // between lines two and three.
    for (std::size_t i = 1; i < names->size(); ++i) {
      const Line &above = (*names)[i - 1], &below = (*names)[i];
      if (isAmong(first ? below : above, *figures)) edges.push_back((above.bottom + below.top) / 2);
    }
    // Two figures need one edge, three need two. Any other count means that names and figures
    // don't pair up, and the row stays whole.
    return edges.size() + 1 == figures->size() ? edges : std::vector<double>();
  }

  void finish(std::vector<VNKGridCell> cells) {
    // findRowEdges takes the leftmost cell for the names, so the order by row and column must be
    // restored after cells were added.
    std::ranges::stable_sort(cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
    grid_.cells = std::move(cells);
    vnkGridFinish(grid_);
    readCells();
  }

  const VNKPage& page_;
  VNKGrid& grid_;
  std::vector<Lines> cells_;   ///< as VNKGrid::cells
  // They are kept for every later reading, so figures parted once don't join again when rows
  // change.
  std::vector<double> edges_;  ///< between columns that only figures tell
};

}  // namespace

// Changes the grid in place and returns whether any cell was parted.
bool vnkGridPartFigures(const VNKPage& page, VNKGrid& grid) {
  return FigureParter(page, grid).Run();
}
