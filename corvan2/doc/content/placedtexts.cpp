#include "corvan2/doc/content/placedtexts.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/frames/galleyinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"

namespace {

constexpr double kApart = 1;             // em of white between columns
constexpr double kMostWhite = 2.2;       // ems between rows that belong together
constexpr double kMostInForms = 4;       // where there is room to write
constexpr double kMostBetweenItems = 5;  // that say the same in each line
constexpr double kClose = 0.6;           // ems between lines of one text
constexpr std::uint32_t kProse = 3;      // lines of running text, at least
constexpr double kLong = 15;             // ems of such lines

struct Piece {
  double left, right, top, bottom, base, size;
  int para = -1;       ///< its number on the page; -1 for a field
  bool first = true;   ///< line of its paragraph
  bool prose = false;  ///< of running text
  bool bold = false;
  bool colon = false;                    ///< ends with one
  bool drawn = false;                    ///< within a drawing
  bool label = false;                    ///< only counts what stands beside it
  bool figure = false;                   ///< a word with a figure in it, as all lines of its paragraph are
  bool digits = false, counted = false;  ///< has some; says little else, as a number or a date does
  const VNKGalley* galley = nullptr;
};

struct Column {
  double left, right;
};

/// What stands beside each other, with white above and below that runs over all of it.
struct Band {
  std::vector<Piece> pieces;
  double top = 0, bottom = 0, size = 0;
  std::vector<Column> columns;
};

class PlacedFinder {
 public:
  PlacedFinder(const VNKPage& page, std::vector<VNKTableArea>& tables)
      : page_(page), tables_(tables), lists_(page, page.mainTurn) {
    shown_ = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  }

  void Run() {
    if (std::fabs(shown_.b) > 0.001 || shown_.a <= 0) return;  // columns of turned text stand beside each other, too
    const std::size_t known = tables_.size();
    for (std::size_t i = 0; i < page_.columns.size(); ++i) {
      const std::vector<Band> bands = bandsOf(piecesOf(static_cast<std::int32_t>(i)));
      for (std::size_t first = 0, end; first < bands.size(); first = end) {
        end = first + 1;
        if (const std::size_t last = findTwoTexts(bands, first); last > first) {
          end = last;
          const std::vector<Band> two = cut(bands, first, end);
          add(page_.columns[i], two, columnsOf(two), {two.front().top}, bands, false);
          continue;
        }
        if (!isPlaced(bands[first])) continue;
        std::vector<Column> columns = bands[first].columns;
        const auto addPlaced = [&] {
          while (end < bands.size() && (isPlaced(bands[end]) || isAgain(bands[end - 1], bands[end])) &&
                 goesOn(bands[end - 1], bands[end], columns))
            ++end;
        };
        addPlaced();
        // What stands beside a name goes on below it: a company below a job, or program text. Behind it the next label
        // begins a row.
        for (std::size_t last = 0; last != end;) {
          last = end;
          while (end < bands.size() && isLastLine(bands[end - 1], bands[end], columns)) ++end;
          if (end > last && end < bands.size() &&
              ((isLabelled(bands[first]) && isLabelled(bands[end])) ||
               haveOneText(bands[end - 1], bands[end], columns)))
            addPlaced();
        }
        if (first > 0 && beginsAbove(bands[first - 1], bands[first])) {
          const Piece& line = bands[--first].pieces.front();
          Column& own = columns[columnOf(columns, line)];
          own = {std::min(own.left, line.left), std::max(own.right, line.right)};
        }
        const std::vector<Band> placed = cut(bands, first, end);
        add(page_.columns[i], placed, columns, rowsOf(placed, columns), bands, true);
      }
    }
    std::inplace_merge(tables_.begin(), tables_.begin() + static_cast<std::ptrdiff_t>(known), tables_.end(),
                       [](const VNKTableArea& a, const VNKTableArea& b) { return a.box.top > b.box.top; });
  }

 private:
  bool isInTable(const Rect& box) const {
    const Point middle = dkPointTransform(rectCentre(box), shown_);
    return std::ranges::any_of(tables_, [&](const VNKTableArea& area) { return rectHasPoint(area.box, middle); });
  }

  // Lines of drawings, formulas and program text stand where they like.
  std::vector<Piece> piecesOf(std::int32_t column) const {
    enum : char { kNone, kText, kDrawn };
    std::vector<char> wanted(page_.lines.size(), kNone);
    for (const std::uint32_t number : page_.columns[static_cast<std::size_t>(column)].blocks) {
      const VNKBlock& block = page_.blocks[number];
      if (block.kind == VNKBlockKind::Listing || block.kind == VNKBlockKind::Formula) continue;
      const bool drawn = block.kind == VNKBlockKind::Picture;
      for (const std::uint32_t line : block.lines) wanted[line] = drawn ? kDrawn : kText;
    }
    std::vector<Piece> pieces;
    int para = 0;
    for (const VNKGalley& galley : page_.galleys) {
      const bool entries = vnkGalleyHasEntries(page_, galley);
      for (const VNKPara& each : galley.paras) {
        ++para;
        if (galley.running || entries || galley.turn != page_.mainTurn) continue;
        const bool figures = isColumnOfFigures(galley, each);
        for (std::uint32_t i = each.first; i < each.end; ++i) {
          const VNKLine& line = page_.lines[galley.lines[i]];
          if (!wanted[galley.lines[i]] || line.countsLines || isInTable({line.top, line.left, line.bottom, line.right}))
            continue;
          const istr text = vnkLineText(page_, line);
          pieces.push_back({line.left, line.right, line.base + 0.7 * line.size, line.base - 0.2 * line.size, line.base,
                            line.size, para, i == each.first,
                            each.end - each.first >= kProse && line.right - line.left > kLong * line.size, line.bold,
                            text.ends_with(u':'), wanted[galley.lines[i]] == kDrawn, vnkIsLabelAlone(text), figures,
                            vnkHasDigit(text), isCounted(text), &galley});
        }
      }
    }
    addFields(page_.columns[static_cast<std::size_t>(column)].box, pieces);
    return pieces;
  }

  static bool isCounted(istrview text) {
    constexpr double kLeast = 0.4;        // of the letters, as in "15 September 2014"
    constexpr std::size_t kShortest = 4;  // else it may count lines
    if (text.size() < kShortest) return false;
    const auto digits = std::ranges::count_if(text, [](ichar c) { return vnkIsDigit(char32_t{c}); }),
               blanks = std::ranges::count_if(text, [](ichar c) { return vnkIsSpace(char32_t{c}); });
    return digits > 0 && vnkIsDigit(char32_t{text[0]}) &&
           static_cast<double>(digits) >= kLeast * static_cast<double>(std::ssize(text) - blanks);
  }

  // They are read as one paragraph, but each belongs to what stands beside it.
  bool isColumnOfFigures(const VNKGalley& galley, const VNKPara& para) const {
    return std::all_of(galley.lines.begin() + para.first, galley.lines.begin() + para.end, [this](std::uint32_t i) {
      const istr text = vnkLineText(page_, page_.lines[i]);
      return text.find(u' ') == istr::npos &&
             std::ranges::any_of(text, [](ichar c) { return vnkIsDigit(char32_t{c}); });
    });
  }

  void addFields(const Rect& column, std::vector<Piece>& pieces) const {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page_.turns[page_.mainTurn])) return;
    constexpr double kSize = 10;  // points
    for (const DKDict* widget : dkPageGetWidgets(page_.page)) {
      Rect box;
      const DKFieldKind kind = dkAcroFormGetKind(widget);
      if ((kind != DKFieldKind::Text && kind != DKFieldKind::Combo) || !dkAnnotGetRect(widget, box)) continue;
      if (dkDictGetInt(widget, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW)) continue;
      box = dkRectTransform(box, upright);
      if (!rectHasPoint(column, rectCentre(box)) || isInTable(box)) continue;
      const double size = std::min(kSize, box.height());
      const double middle = box.height() > 3 * size ? box.top - size : rectCentre(box).y;  // where its text begins
      // It never is one column with the label right beside it.
      const double inside = std::min(size, box.width() / 3);
      pieces.push_back(
          {box.left + inside, box.right - inside, middle + size / 2, middle - size / 2, middle - 0.3 * size, size});
    }
  }

  // Whether two texts have each line beside one of the other: a line between them needs less white.
  bool areLevel(const Band& band) const {
    const VNKGalley* one = band.pieces.front().galley;
    const auto next = std::ranges::find_if(band.pieces, [one](const Piece& piece) { return piece.galley != one; });
    if (!one || next == band.pieces.end() || !next->galley || one->lines.size() < 3) return false;
    return std::ranges::equal(one->lines, next->galley->lines, [this](std::uint32_t a, std::uint32_t b) {
      return vnkIsInRow(page_.lines[a].base, page_.lines[b].base, page_.lines[a].size);
    });
  }

  std::vector<Band> bandsOf(std::vector<Piece> pieces) const {
    std::ranges::sort(pieces, std::greater(), &Piece::top);
    std::vector<Band> bands;
    // A paragraph stays in one band, and so does what stands beside it.
    std::map<int, double> ends;
    for (const Piece& piece : pieces)
      if (piece.para >= 0 && !piece.figure)
        ends[piece.para] = std::min(ends.try_emplace(piece.para, piece.bottom).first->second, piece.bottom);
    for (const Piece& piece : pieces) {
      if (bands.empty() || piece.top <= bands.back().bottom) {
        bands.emplace_back();
        bands.back().top = piece.top;
        bands.back().bottom = piece.bottom;
      }
      Band& band = bands.back();
      band.bottom = std::min(band.bottom, piece.para >= 0 && !piece.figure ? ends[piece.para] : piece.bottom);
      band.size = std::max(band.size, piece.size);
      band.pieces.push_back(piece);
    }
    for (Band& band : bands) {
      for (const Piece& piece : band.pieces) band.columns.push_back({piece.left, piece.right});
      join(band.columns, (areLevel(band) ? kApart / 2 : kApart) * band.size);
    }
    return bands;
  }

  static void join(std::vector<Column>& columns, double apart) {
    std::ranges::sort(columns, {}, &Column::left);
    std::vector<Column> joined;
    for (const Column& each : columns) {
      if (joined.empty() || each.left > joined.back().right + apart)
        joined.push_back(each);
      else
        joined.back().right = std::max(joined.back().right, each.right);
    }
    columns = std::move(joined);
  }

  // Whether an address that stands beside others begins a line higher than these.
  static bool beginsAbove(const Band& above, const Band& below) {
    const Piece& line = above.pieces.front();
    return above.pieces.size() == 1 && line.galley && line.galley->paras.front().end == 1 &&
           line.base > line.galley->box.top - 2 * line.size && line.left > below.columns.front().right &&
           line.right - line.left < kLong * line.size && above.bottom - below.top < kClose * below.size &&
           std::ranges::find(below.pieces, line.galley, &Piece::galley) != below.pieces.end();
  }

  static std::size_t columnOf(const std::vector<Column>& columns, const Piece& piece) {
    std::size_t column = 0;
    while (column + 1 < columns.size() && piece.left > columns[column].right) ++column;
    return column;
  }

  // Running text stands beside a label at most. A paragraph of many lines is a column beside who wrote it.
  bool isPlaced(const Band& band) const {
    constexpr std::size_t kMany = 15;
    if (band.columns.size() < 2) return false;
    std::vector<char> prose(band.columns.size());
    std::vector<double> first(band.columns.size(), -HUGE_VAL);
    std::size_t texts = 0, drawn = 0;
    bool labels = band.columns.size() == 2;
    for (const Piece& piece : band.pieces) {
      const std::size_t column = columnOf(band.columns, piece);
      prose[column] |= piece.prose;
      first[column] = std::max(first[column], piece.base);
      texts += piece.para >= 0;
      drawn += piece.drawn;
      labels &= column > 0 || piece.label;
    }
    if (labels) return false;
    // The frames of fields are drawings, too; what others have are labels.
    if (drawn > 0 && texts == band.pieces.size()) return false;
    const auto running = std::ranges::count(prose, 1);
    if (running > 0 && band.pieces.size() > kMany + band.columns.size()) return false;
    const bool aligned =
        std::ranges::all_of(first, [&](double base) { return vnkIsInRow(base, first.front(), band.size); });
    return texts > 0 && (running == 0 || (running == 1 && !prose.front() && aligned));
  }

  // Whether the same stands there again: the next item of an order, which may have a picture of its own.
  static bool isAgain(const Band& above, const Band& below) {
    const auto isSame = [](const Piece& a, const Piece& b) {
      return a.para >= 0 && b.para >= 0 && vnkIsSameSize(a.size, b.size) && a.bold == b.bold &&
             (vnkIsNear(a.left, b.left) || vnkIsNear(a.right, b.right));
    };
    return above.columns.size() > 1 && above.columns.size() == below.columns.size() && above.pieces.size() > 2 &&
           std::ranges::any_of(below.pieces, &Piece::figure) && std::ranges::equal(above.pieces, below.pieces, isSame);
  }

  // With the columns of both; false when these don't fit together.
  static bool goesOn(const Band& above, const Band& below, std::vector<Column>& columns) {
    const auto isFilled = [](const Band& band) {
      return std::ranges::any_of(band.pieces, [](const Piece& piece) { return piece.para < 0; });
    };
    const double most = isAgain(above, below)                ? kMostBetweenItems
                        : isFilled(above) && isFilled(below) ? kMostInForms
                                                             : kMostWhite;
    if (above.bottom - below.top > most * std::max(above.size, below.size)) return false;
    std::vector<Column> all = columns;
    all.insert(all.end(), below.columns.begin(), below.columns.end());
    join(all, kApart * below.size / 2);
    if (all.size() < std::max(columns.size(), below.columns.size())) return false;
    columns = std::move(all);
    return true;
  }

  static bool isLabelled(const Band& band) { return std::ranges::min_element(band.pieces, {}, &Piece::left)->colon; }

  // Whether entries of one text, a line each, stand behind labels in both. Running text goes on without them.
  static bool haveOneText(const Band& above, const Band& below, const std::vector<Column>& columns) {
    const auto textOf = [&](const Band& band) {
      const VNKGalley* text = nullptr;
      for (const Piece& piece : band.pieces) {
        if (columnOf(columns, piece) == 0) continue;
        if (text || !piece.first) return static_cast<const VNKGalley*>(nullptr);
        text = piece.galley;
      }
      return text;
    };
    const VNKGalley* text = textOf(above);
    return text && text == textOf(below);
  }

  // Of a text that has more lines than those before it.
  static bool isLastLine(const Band& above, const Band& below, const std::vector<Column>& columns) {
    constexpr double kApart = 0.9;  // ems between its lines at most
    if (below.columns.size() > 1 || above.bottom - below.top > kApart * below.size) return false;
    const std::size_t column = columnOf(columns, below.pieces[0]);
    // The lines of a letterhead may end below each other.
    return column > 0 &&
           (vnkIsSameWall(below.columns[0].left, columns[column].left) ||
            vnkIsSameWall(below.columns[0].right, columns[column].right)) &&
           (below.columns[0].right - below.columns[0].left < kLong * below.size || haveOneText(above, below, columns));
  }

  // Where rows begin. Labels, each with its own text beside it, are rows; so is what goes on without a label up to the
  // next one. Else a column goes on as long as its lines stand close to each other.
  static std::vector<double> rowsOf(const std::vector<Band>& bands, const std::vector<Column>& columns) {
    std::vector<double> byLabels, parted;
    const bool figures =
        std::ranges::all_of(bands, [](const Band& band) { return std::ranges::all_of(band.pieces, &Piece::figure); });
    std::size_t labels = 0, said = 0;
    bool behind = false, between = false;  // lines without a label, and labels below them
    bool begins = true;                    // each text beside its label
    for (const Band& band : bands) {
      const bool labelled =
          std::ranges::any_of(band.pieces, [&](const Piece& piece) { return columnOf(columns, piece) == 0; });
      between |= labelled && behind;
      behind = !labelled;
      if (&band != bands.data() && (figures || (&band)[-1].bottom - band.top > kClose * band.size))
        parted.push_back(band.top);
      for (const Piece& piece : band.pieces) {
        if (columnOf(columns, piece) > 0) continue;
        const auto beside = std::ranges::find_if(band.pieces, [&](const Piece& other) {
          return columnOf(columns, other) == 1 && vnkIsInRow(other.base, piece.base, piece.size);
        });
        if (beside == band.pieces.end()) continue;
        ++labels;
        begins &= beside->first;
        // "Invoice date  7 May 2026"
        said += piece.colon || (piece.bold && !beside->bold) || beside->para < 0 || (!piece.digits && beside->counted);
        byLabels.push_back(std::max(piece.top, beside->top));
      }
    }
    std::vector<double> rows = labels > 1 && ((between && begins) || 2 * said > labels) ? byLabels : parted;
    std::ranges::sort(rows, std::greater());
    rows.insert(rows.begin(), bands.front().top);
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    return rows;
  }

  // Text of other columns would be torn apart.
  bool hasOthers(const VNKGrid& grid, const std::vector<Band>& bands) const {
    return std::ranges::any_of(page_.lines, [&](const VNKLine& line) {
      const Rect box{line.top, line.left, line.bottom, line.right};
      if (line.turn != grid.turn || line.countsLines || !rectHasPoint(grid.box, rectCentre(box))) return false;
      return std::ranges::none_of(bands, [&](const Band& band) {
        return std::ranges::any_of(band.pieces, [&](const Piece& piece) {
          return piece.base == line.base && piece.left == line.left && piece.para >= 0;
        });
      });
    });
  }

  // Whether others than these begin where a column of theirs does: they stay below each other.
  static bool isTab(double left, const std::vector<Band>& bands, const std::vector<Band>& all) {
    return std::ranges::any_of(all, [&](const Band& band) {
      return (band.top > bands.front().top || band.bottom < bands.back().bottom) && band.columns.size() > 1 &&
             vnkIsNear(band.columns.back().left, left);
    });
  }

  // Of lists beside each other: each belongs to what stands below it.
  bool areTitles(const Piece& one, const Piece& other) const {
    return lists_.AreApart({one.left, one.base}, {other.top, other.left, other.bottom, other.right});
  }

  static std::vector<Band> cut(const std::vector<Band>& bands, std::size_t first, std::size_t end) {
    return {bands.begin() + static_cast<std::ptrdiff_t>(first), bands.begin() + static_cast<std::ptrdiff_t>(end)};
  }

  static std::vector<Column> columnsOf(const std::vector<Band>& bands) {
    std::vector<Column> columns;
    for (const Band& band : bands) columns.insert(columns.end(), band.columns.begin(), band.columns.end());
    join(columns, kApart * bands.front().size / 2);
    return columns;
  }

  // The end of two texts beside each other whose lines stand in no rows, such as what a dish needs and how it is
  // cooked, or an address and a letterhead: each stays whole. `first` where there are none.
  static std::size_t findTwoTexts(const std::vector<Band>& bands, std::size_t first) {
    constexpr std::size_t kFewest = 3;  // lines of each
    constexpr double kNarrow = 5;       // ems: the numbers of steps, or "Yes" behind questions
    const auto isIn = [](const Band& band, const Column& column) {
      return band.columns.size() == 1 && band.columns[0].right < column.right + kApart;
    };
    if (bands[first].columns.size() != 2) return first;
    std::size_t end = first + 1;
    std::vector<Column> columns = bands[first].columns;
    for (; end < bands.size(); ++end) {
      if (bands[end - 1].bottom - bands[end].top > kMostWhite * std::max(bands[end - 1].size, bands[end].size)) break;
      std::vector<Column> all = columnsOf(cut(bands, first, end + 1));
      if (all.size() != 2) break;
      columns = std::move(all);
    }
    while (isIn(bands[end - 1], columns[0])) --end;  // what goes on below both
    for (const Column& column : columns)
      if (column.right - column.left < kNarrow * bands[first].size) return first;
    std::size_t lines[2] = {}, level = 0, nearly = 0;  // letters of another size may stand a little higher
    bool prose[2] = {};
    for (std::size_t i = first; i < end; ++i)
      for (const Piece& piece : bands[i].pieces) {
        if (piece.para < 0 || piece.drawn) return first;
        const std::size_t own = columnOf(columns, piece);
        ++lines[own];
        prose[own] |= piece.prose;
        double apart = HUGE_VAL;
        for (const Piece& other : bands[i].pieces)
          if (own == 0 && columnOf(columns, other) == 1) apart = std::min(apart, std::fabs(other.base - piece.base));
        level += apart < kVNKNear;
        nearly += vnkIsInRow(apart, 0, piece.size);
      }
    const std::size_t fewer = std::min(lines[0], lines[1]);
    const bool areRows = 2 * level >= fewer || 5 * nearly > 4 * fewer;
    return fewer >= kFewest && !areRows && !(prose[0] && prose[1]) ? end : first;
  }

  // `all`: of the column of the page. `widen`: so that lines which stand for themselves don't break in other fonts.
  void add(const VNKColumn& column, const std::vector<Band>& bands, const std::vector<Column>& columns,
           const std::vector<double>& rows, const std::vector<Band>& all, bool widen) {
    constexpr double kBefore = 2;  // points from the edge of a cell to its text
    // What is filled in stands behind its label in one text.
    const bool alone = bands.size() == 1 && columns.size() == 2 && bands[0].pieces.size() == 2;
    if (alone && std::ranges::any_of(bands[0].pieces, [](const Piece& piece) { return piece.para < 0; })) return;
    if (alone && areTitles(bands[0].pieces[0], bands[0].pieces[1])) return;
    VNKTableArea area;
    area.why = VNKTableArea::Placed;
    VNKGrid& grid = area.grid;
    grid.turn = page_.mainTurn;
    for (const Column& each : columns) grid.columns.push_back(each.left - kBefore);
    grid.columns.push_back(std::max(column.box.right, columns.back().right) + 1);
    for (const double row : rows) grid.rows.push_back(row + 1);
    grid.rows.push_back(bands.back().bottom - 1);
    for (int row = 0; row + 1 < static_cast<int>(grid.rows.size()); ++row)
      for (int i = 0; i < static_cast<int>(columns.size()); ++i) grid.cells.push_back({row, i, 1, 1, {}});
    constexpr double kWider = 0.2;
    const Column &last = columns.back(), &before = columns[columns.size() - 2];
    const double missing = last.right + kWider * (last.right - last.left) - grid.columns.back();
    const bool filled = std::ranges::any_of(bands, [&](const Band& band) {
      return std::ranges::any_of(band.pieces, [&](const Piece& piece) {
        return piece.para < 0 && columnOf(columns, piece) + 1 == columns.size();
      });
    });
    if (widen && missing > 0 && !filled && !isTab(last.left, bands, all))
      grid.columns[columns.size() - 1] -= std::min(missing, (last.left - before.right) / 2);
    grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
    vnkGridFinish(grid);
    if (hasOthers(grid, bands)) return;
    area.box = dkRectTransform(grid.box, shown_);
    tables_.push_back(std::move(area));
  }

  const VNKPage& page_;
  std::vector<VNKTableArea>& tables_;
  const VNKListsBeside lists_;
  DKMatrix shown_;
};

}  // namespace

void vnkPageFindPlaced(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  if (!page.turns.empty()) PlacedFinder(page, tables).Run();
}
