#include "corvan2/page/tables/alignedtables.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "corvan2/page/tables/boxcells.h"
#include "corvan2/page/tables/figurelines.h"
#include "corvan2/page/tables/gridtexts.h"
#include "corvan2/page/tables/joinedrows.h"
#include "corvan2/page/tables/prose.h"
#include "corvan2/page/tables/whitecolumns.h"
#include "corvan2/page/tables/wholerows.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

constexpr double kWide = kVNKWideWhite, kApart = kVNKSureWhite;
constexpr double kTypedWhite = 0.7;  // ems; more than a typewriter's blank

class AlignedFinder {
 public:
  AlignedFinder(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                std::vector<VNKGrid>& grids)
      : page_(page), turn_(turn), walls_(walls), taken_(taken), grids_(grids), lists_(page, turn), prose_(page, turn) {}

  // Lines as long as each other above, below and between rows.
  void FindBetweenLines() {
    constexpr double kLeast = 50, kSameEnd = 5;  // points; lines between rows end up to so far before the frame
    std::vector<char> used(walls_.across.size());
    for (std::size_t i = walls_.across.size(); i-- > 0;) {
      const VNKWall& top = walls_.across[i];
      if (used[i] || top.to - top.from < kLeast) continue;
      std::vector<double> lines{top.at};
      for (std::size_t j = i; j-- > 0;) {
        const VNKWall& next = walls_.across[j];
        if (std::fabs(next.from - top.from) > kSameEnd || std::fabs(next.to - top.to) > kSameEnd) continue;
        used[j] = 1;
        lines.push_back(next.at);
      }
      for (std::size_t first = 0, end; first + 1 < lines.size(); first = std::max(end, first + 1)) {
        end = first;          // behind the last strip that has rows
        bool titles = false;  // stand above the lines
        for (std::size_t next = first; next + 1 < lines.size(); ++next) {
          if (next == first) {
            const double below = findBelowText({lines[next], top.from, lines[next + 1], top.to});
            titles = std::exchange(lines[next], below) > below;
          }
          const Rect strip{lines[next], top.from, lines[next + 1], top.to};
          if (isTaken(strip) || hasGap(strip) || lists_.AreIn(strip)) break;
          if (next > first && beginsAnother({lines[first], top.from, lines[next], top.to}, strip)) break;
          if (isRows(strip) || (next > first && isExplained({lines[first], top.from, lines[next], top.to}, strip)))
            end = next + 1;
          else if (next == first || !goesOnBelow(std::span(lines).subspan(next - 1), strip))
            break;
        }
        if (end == first) continue;
        const Rect box{lines[first], top.from, lines[end], top.to};
        add(titles ? leaveNextTitle(box) : box, end == first + 1);
      }
    }
  }

  // Rows below each other with no lines at all.
  void FindAlone() {
    for (int list = 0; list <= lists_.count(); ++list) findAlone(list);
  }

 private:
  using Range = std::pair<double, double>;
  void findAlone(int list) {
    const std::vector<const VNKWord*> words = findFree([&](std::size_t i) { return !prose_.Has(i) && isOf(i, list); });
    if (words.empty()) return;
    const double size = vnkGetUsualSize(words);
    const std::vector<VNKFigureLine> lines = joinFractions(vnkFindFigureLines(page_, words));
    for (const VNKRows& rows : vnkFindRows(lines)) addRows(lines, rows, size, list);
  }
  // Fractions, and short texts in the middle of high cells, stand between lines.
  static std::vector<VNKFigureLine> joinFractions(std::vector<VNKFigureLine> lines) {
    constexpr double kNear = 0.7;  // ems
    std::vector<VNKFigureLine> joined;
    double base = HUGE_VAL;
    for (VNKFigureLine& line : lines) {
      if (std::exchange(base, line.base) - line.base > kNear * line.size) {
        joined.push_back(std::move(line));
        continue;
      }
      VNKFigureLine& above = joined.back();
      above.bottom = line.bottom;
      above.texts.insert(above.texts.end(), line.texts.begin(), line.texts.end());
      std::ranges::sort(above.texts, {}, &VNKLineText::left);
    }
    return joined;
  }
  // Where all of them are none, their parts between the widest white may be tables.
  void addRows(std::span<const VNKFigureLine> lines, VNKRows rows, double size, int list) {
    constexpr std::size_t kLeast = 3;
    constexpr double kMore = 0.5;  // ems of white; a line by itself parts them, too
    const auto isAlone = [&](std::size_t line) { return lines[line].texts.size() < 2; };
    const auto whiteAbove = [&](std::size_t line) { return lines[line - 1].bottom - lines[line].top; };
    while (rows.first < rows.end && isAlone(rows.first)) rows.head = ++rows.first;
    while (rows.first < rows.end && isAlone(rows.end - 1)) --rows.end;
    if (rows.first + kLeast > rows.end) return;
    // Where many rows have notes, the last one may have some, too.
    const auto isNote = [&](std::size_t line) {
      constexpr std::size_t kOneIn = 4;
      std::size_t alike = 0;
      for (std::size_t i = rows.first + 1; i < rows.end; ++i)
        alike += isAlone(i) && vnkIsNear(lines[i].texts[0].left, lines[line].texts[0].left) &&
                 vnkIsNear(whiteAbove(i), whiteAbove(line));
      return isAlone(line) && kOneIn * alike >= rows.end - rows.first;
    };
    const std::size_t last = rows.end;
    while (rows.end < lines.size() && isNote(rows.end)) ++rows.end;
    const auto add = [&](std::size_t first) {
      return addAlone(vnkGetBoxOf(lines.subspan(first, rows.end - first)), size, list);
    };
    Found found = add(rows.head);
    if (found != Found::Table && rows.first > rows.head) found = add(rows.first);
    if (found == Found::Table) taken_.push_back(grids_.back().box);
    if (found != Found::None) return;
    std::size_t widest = rows.first;
    double most = -HUGE_VAL;
    std::vector<double> all;
    for (std::size_t i = rows.first + 1; i < last; ++i) {
      const double white = whiteAbove(i) + (isAlone(i) || isAlone(i - 1) ? kMore * size : 0);
      if (white > most + kVNKNear) most = white, widest = i;
      all.push_back(whiteAbove(i));
    }
    if (most + kVNKRounding < vnkGetMiddle(all) + kMore * size) return;
    addRows(lines.first(widest), {rows.first, rows.first, widest}, size, list);
    addRows(lines, {widest, widest, last}, size, list);
  }

  bool isOf(std::size_t word, int list) const {
    return lists_.Find({page_.words[word].left, page_.words[word].base}) == list;
  }
  // The words, of those that `isWanted` by their numbers, that are in no table yet. None where there are too many: a
  // map has them.
  template <typename Wanted>
  std::vector<const VNKWord*> findFree(const Wanted& isWanted) const {
    constexpr std::size_t kMost = 5000;
    std::vector<const VNKWord*> words;
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      const auto isIn = [&](const Rect& box) { return rectHasPoint(box, vnkWordGetMiddle(word)); };
      if (word.turn == turn_ && !word.blank && !word.countsLines && word.size > 0 && isWanted(i) &&
          std::ranges::none_of(taken_, isIn))
        words.push_back(&word);
    }
    if (words.size() > kMost) words.clear();
    return words;
  }
  // In one of the lists beside each other; a line may be too long for it.
  bool findCells(Rect box, int list, double blank, VNKGrid& grid) const {
    lists_.KeepOwn(list, box);
    if (!vnkBoxFindCells(page_, turn_, box, walls_, blank, grid)) return false;
    lists_.KeepOwn(list, grid.box);
    grid.columns.front() = grid.box.left, grid.columns.back() = grid.box.right;
    vnkGridFinish(grid);
    vnkGridJoinRows(page_, walls_, grid);
    return true;
  }
  enum class Found : std::uint8_t { None, List, Table };  // a list, or a drawing, has no parts that are tables
  // Makes a table of such rows, if they are one.
  Found addAlone(Rect box, double size, int list) {
    constexpr double kMostlyFilled = 0.75;
    constexpr std::size_t kFigures = 2;  // columns; drawings have some, too
    if (!prose_.Leave(box)) return Found::None;
    const bool drawing = vnkBoxIsDrawing(page_, turn_, box, size);
    keepRows(box);
    Found best = drawing ? Found::List : Found::None;
    // Where all stands in rows and columns, these may be nearer to each other.
    const bool typed = isTyped(box);
    for (const double blank : {kApart, kWide, typed ? kTypedWhite : kCellBlank}) {
      VNKGrid grid;
      if (!findCells(box, list, blank, grid)) break;
      const VNKGridTexts texts(page_, grid);
      const bool sure = texts.HasHeading() || texts.CountFigures() > kFigures;
      const bool alone =
          !drawing && (texts.StandsAlone() || (texts.StandsAloneWithLines() && (sure || texts.IsTable(kMostlyFilled))));
      if (!texts.IsTable() || (!alone && !texts.HasNamedColumns())) {
        if (best == Found::None && texts.IsList()) best = Found::List;
        if (blank == kApart && !typed) break;
        continue;
      }
      if (best == Found::Table) grids_.pop_back();
      grids_.push_back(std::move(grid));
      best = Found::Table;
    }
    return best;
  }
  // Whether letters are as wide as each other, and blanks as wide as they are.
  bool isTyped(const Rect& box) const {
    const std::vector<const VNKWord*> words = wordsIn(box);
    return 2 * std::ranges::count_if(
                   words, [this](const VNKWord* word) { return vnkPageIsFixedFont(page_, word->text->font); }) >
           std::ssize(words);
  }
  static std::vector<Range> whiteIn(const VNKBand& band) {
    std::vector<Range> covered, white;
    for (const VNKPiece& piece : band.pieces) covered.emplace_back(piece.left, piece.right);
    std::ranges::sort(covered);
    for (std::size_t i = 1; i < covered.size(); ++i) {
      if (covered[i].first > covered[i - 1].second) white.emplace_back(covered[i - 1].second, covered[i].first);
      covered[i].second = std::max(covered[i].second, covered[i - 1].second);
    }
    return white;
  }
  // What a band leaves of free ranges, where that is wide enough.
  static std::vector<Range> keepFree(std::vector<Range> free, const VNKBand& band, double least) {
    for (const VNKPiece& piece : band.pieces) {
      std::vector<Range> left;
      for (const Range& range : free) {
        if (piece.right <= range.first || piece.left >= range.second) {
          left.push_back(range);
          continue;
        }
        left.emplace_back(range.first, piece.left);
        left.emplace_back(piece.right, range.second);
      }
      std::erase_if(left, [least](const Range& range) { return range.second - range.first < least; });
      free = std::move(left);
    }
    return free;
  }
  // Whether the last of these bands is the head of another table: a line parts it from several rows that all have fewer
  // texts, such as addresses above the items of an invoice. Names of groups are two rows at most.
  bool beginsBelowLine(std::span<const VNKBand> bands) const {
    constexpr std::size_t kFewestAbove = 3, kMore = 2;  // rows; texts
    const VNKBand &head = bands.back(), &above = bands[bands.size() - 2];
    const std::size_t columns = whiteIn(head).size();
    const auto hasFewer = [columns](const VNKBand& band) { return whiteIn(band).size() + kMore <= columns; };
    if (bands.size() <= kFewestAbove || !std::ranges::all_of(bands.first(bands.size() - 1), hasFewer)) return false;
    const auto [first, last] = std::ranges::minmax(head.pieces, {}, &VNKPiece::left);
    return std::ranges::any_of(walls_.across, [&, left = first.left, right = last.right](const VNKWall& wall) {
      return wall.at < above.bottom + 1 && wall.at > head.top - 1 && wall.from < left + 1 && wall.to > right - 1;
    });
  }
  bool beginsAnother(const Rect& above, const Rect& strip) const {
    std::vector<VNKBand> bands = vnkFindBands(page_, wordsIn(above), kWide);
    const std::vector<VNKBand> below = vnkFindBands(page_, wordsIn(strip), kWide);
    if (below.empty()) return false;
    bands.push_back(below.front());
    return beginsBelowLine(bands);
  }
  // Leaves out what stands beside the rows.
  void keepRows(Rect& box) const {
    VNKGrid grid;
    if (!vnkBoxFindCells(page_, turn_, box, walls_, kWide, grid)) return;
    const auto [first, end] = VNKGridTexts(page_, grid).FindInRows();
    if (first > 0) box.left = grid.columns[first];
    if (end + 1 < grid.columns.size()) box.right = grid.columns[end];
  }

  bool isTaken(const Rect& box) const {
    return std::ranges::any_of(taken_, [&box](const Rect& known) { return rectOverlap(known, box); });
  }

  bool isRows(Rect strip) const {
    rectGrow(strip, kVNKSameWall, 0);
    const std::vector<const VNKWord*> words = wordsIn(strip);
    const auto isProse = [&](auto* word) { return prose_.Has(static_cast<std::size_t>(word - page_.words.data())); };
    if (words.empty() || std::ranges::any_of(words, isProse)) return false;
    // Above and below a table is more white than between its lines and its rows.
    constexpr double kMostWhite = 1.5;  // ems
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    const double white = kMostWhite * vnkGetUsualSize(words);
    const auto [bottom, top] = addPictures(strip, {bands.back().bottom, bands.front().top});
    return strip.top - top < white && bottom - strip.bottom < white &&
           std::ranges::any_of(bands, [](const VNKBand& band) { return band.pieces.size() > 1; });
  }

  // A row is as high as the small picture of its item, which has no text on it.
  Range addPictures(const Rect& strip, Range texts) const {
    for (const Rect& picture : vnkPageGetObstacles(page_, turn_).pictures)
      if (picture.top < strip.top && picture.bottom > strip.bottom && picture.left > strip.left - 1 &&
          picture.right < strip.right + 1 && picture.top > texts.second && picture.bottom < texts.first &&
          wordsIn(picture).empty())
        texts = {picture.bottom, picture.top};
    return texts;
  }

  // Below the paragraph that a strip begins with, as one below an underlined heading does: its first lines fill the
  // strip, and no white runs down past them.
  double findBelowText(const Rect& strip) const {
    constexpr std::size_t kLines = 3;
    constexpr double kFull = 0.8, kMore = 0.5;  // the second: ems of white
    constexpr int kWords = 10;
    const std::vector<const VNKWord*> words = wordsIn(strip);
    if (words.empty()) return strip.top;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    if (bands.size() <= kLines) return strip.top;
    std::vector<Range> free = whiteIn(bands.front());
    for (std::size_t i = 0; i < kLines; ++i) {
      double covered = 0;
      int count = 0;
      for (const VNKPiece& piece : bands[i].pieces) covered += piece.right - piece.left, count += piece.words;
      if (covered < kFull * strip.width() || count < kWords) return strip.top;
      free = keepFree(std::move(free), bands[i], 1);
    }
    if (!free.empty()) return strip.top;
    const double white = bands[0].bottom - bands[1].top + kMore * vnkGetUsualSize(words);
    std::size_t next = kLines;
    while (next < bands.size() && bands[next - 1].bottom - bands[next].top < white) ++next;
    return next < bands.size() ? bands[next].top + 1 : strip.top;
  }

  // The last line, if it is one text at the left.
  Rect leaveNextTitle(Rect box) const {
    const std::vector<const VNKWord*> words = wordsIn(box);
    if (words.empty()) return box;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    if (bands.size() > 2 && bands.back().pieces.size() == 1 && vnkIsSameWall(bands.back().pieces[0].left, box.left))
      box.bottom = bands[bands.size() - 2].bottom - 1;
    return box;
  }

  // Whether so much white is amid its texts that they are not the same table.
  bool hasGap(const Rect& strip) const {
    constexpr double kMostWhite = 6;  // ems
    const std::vector<const VNKWord*> words = wordsIn(strip);
    if (words.empty()) return false;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    const auto isFar = [white = kMostWhite * vnkGetUsualSize(words)](const VNKBand& above, const VNKBand& below) {
      return above.bottom - below.top > white;
    };
    return std::ranges::adjacent_find(bands, isFar) != bands.end();
  }
  // Whether one line stands below the first of these strips, a sum or the name of a group, and then a row with the same
  // columns as that strip's.
  bool goesOnBelow(std::span<const double> lines, Rect strip) const {
    constexpr std::size_t kMost = 4;  // strips
    std::vector<Range> white;
    for (std::size_t i = 0; i < std::min(kMost, lines.size() - 1); ++i) {
      strip.top = lines[i];
      strip.bottom = lines[i + 1];
      const std::vector<const VNKWord*> words = wordsIn(strip);
      if (words.empty()) return false;
      const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
      if (i == 0) {
        white = whiteIn(bands.front());
      } else if (isRows(strip)) {
        const std::size_t columns = whiteIn(bands.front()).size();
        return columns == white.size() && keepFree(std::move(white), bands.front(), kVNKSameWall).size() == columns;
      } else if (bands.size() > 1 || strip.height() > 3 * vnkGetUsualSize(words)) {
        return false;
      }
    }
    return false;
  }

  std::vector<const VNKWord*> wordsIn(const Rect& strip) const { return vnkPageFindWordsIn(page_, turn_, strip); }

  // Whether whole paragraphs stand behind names, in the columns that the head above them has.
  bool isExplained(const Rect& head, const Rect& strip) const {
    constexpr double kMostWhite = 3;  // ems, between the last text and its line
    const std::vector<const VNKWord*> names = wordsIn(head), words = wordsIn(strip);
    if (names.empty() || words.empty()) return false;
    const double size = vnkGetUsualSize(words);
    std::vector<Range> free;
    for (const VNKBand& band : vnkFindBands(page_, names, kWide))
      free = free.empty() ? whiteIn(band) : keepFree(std::move(free), band, kWide * size);
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    for (const VNKBand& band : bands) free = keepFree(std::move(free), band, kWide * size);
    if (free.empty()) return false;
    // Else the line below is another's, such as that above the foot of the page.
    if (bands.back().bottom - strip.bottom > kMostWhite * size) return false;
    std::size_t named = 0, prose = 0;
    for (const VNKWord* word : words)
      if (word->right < free.front().second)
        ++named, prose += prose_.Has(static_cast<std::size_t>(word - page_.words.data()));
    return 2 * prose < named;
  }

  bool isCaption(const Rect& strip) const {
    istr text;
    for (const VNKWord& word : page_.words)
      if (word.turn == turn_ && rectHasPoint(strip, vnkWordGetMiddle(word)))
        text.append(vnkWordText(page_, word)).append(u" ");
    return vnkGetCaptionLabel(text) > 0;
  }

  // The lines may stand under the figures only: what stands beside each row names it, but for another list.
  Rect widen(const Rect& box) const {
    constexpr double kMost = 350;  // points
    std::vector<const VNKWord*> inside, left;
    const auto isOfOther = [&](const VNKWord& word) {
      const auto isIn = [&word](const Rect& known) { return rectHasPoint(known, vnkWordGetMiddle(word)); };
      return std::ranges::any_of(taken_, isIn) ||
             lists_.Find({word.left, word.base}) != lists_.Find({box.left + kVNKSameWall, word.base});
    };
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      const Point middle = vnkWordGetMiddle(word);
      if (word.turn != turn_ || word.blank || prose_.Has(i) || middle.y > box.top || middle.y < box.bottom) continue;
      if (rectHasPoint(box, middle))
        inside.push_back(&word);
      else if (word.right < box.left + kVNKSameWall && word.left > box.left - kMost && !isOfOther(word))
        left.push_back(&word);
    }
    if (inside.empty() || left.empty()) return box;
    const std::vector<VNKBand> rows = vnkFindBands(page_, inside, kWide);
    std::size_t named = 0;
    double begin = box.left;
    for (const VNKBand& row : rows) {
      const auto isBeside = [&](const VNKWord* word) {
        return std::ranges::any_of(row.pieces,
                                   [&](const VNKPiece& piece) { return std::fabs(piece.base - word->base) < 1; });
      };
      bool any = false;
      for (const VNKWord* word : left) {
        if (!isBeside(word)) continue;
        any = true;
        begin = std::min(begin, word->left);
      }
      named += any;
    }
    if (3 * named < 2 * rows.size()) return box;
    return {box.top, begin - 1, box.bottom, box.right};
  }

  // Names of columns at the end, with more white above them than the row before has, belong to what follows.
  void leaveNextHead(Rect& box) const {
    constexpr std::size_t kLeastRows = 3, kLeastNames = 3;
    const std::vector<const VNKWord*> words = wordsIn(box);
    if (words.empty()) return;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    if (bands.size() < kLeastRows || bands.back().pieces.size() < kLeastNames) return;
    const VNKBand &head = bands.back(), &above = bands[bands.size() - 2], &before = bands[bands.size() - 3];
    const auto hasDigit = [&](const VNKBand& band) {
      return std::ranges::any_of(words, [&](const VNKWord* word) {
        const double middle = vnkWordGetMiddle(*word).y;
        return middle < band.top && middle > band.bottom && vnkHasDigit(vnkWordText(page_, *word));
      });
    };
    const double white = above.bottom - head.top, size = vnkGetUsualSize(words);
    if (white > std::max(size, before.bottom - above.top + size / 2) && hasDigit(above) && !hasDigit(head))
      box.bottom = above.bottom - 1;
  }

  // `one`: no line parts its rows, as on the ground of a few entries beside each other.
  void add(Rect box, bool one) {
    rectGrow(box, kVNKSameWall, 0);
    if (isTaken(box)) return;
    leaveNextHead(box);
    VNKGrid grid;
    if (!vnkBoxFindCells(page_, turn_, widen(box), walls_, kWide, grid)) return;
    const VNKGridTexts texts(page_, grid);
    // A short one may be a table only with the rows beyond its lines.
    if (texts.IsTable() ? one && texts.AreListsBeside()
                        : one || (!takeRowBeyond(box, false, grid) && !takeRowBeyond(box, true, grid)))
      return;
    for (const bool above : {true, false})
      while (takeRowBeyond(box, above, grid)) {
      }
    taken_.push_back(grid.box);
    grids_.push_back(std::move(grid));
  }

  // Whether a line by itself ends with a figure where the last column does.
  bool isSum(const VNKPiece& line, const VNKGrid& grid) const {
    const std::vector<const VNKWord*> words = wordsIn(grid.box),
                                      own = wordsIn({line.top, line.left, line.bottom, line.right});
    const auto rightOf = [](const std::vector<const VNKWord*>& all) {
      return std::ranges::max(all, {}, &VNKWord::right);
    };
    return !words.empty() && !own.empty() && std::fabs(rightOf(words)->right - line.right) < 1 &&
           vnkIsNumber(vnkWordText(page_, *rightOf(own)));
  }
  // Between the first two lines of a table, or the last two.
  double findRowWhite(const VNKGrid& grid, bool first) const {
    const std::vector<const VNKWord*> words = wordsIn(grid.box);
    if (words.empty()) return 0;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    if (bands.size() < 2) return 0;
    const std::size_t below = first ? 1 : bands.size() - 1;
    return bands[below - 1].bottom - bands[below].top;
  }

  // Between the first two lines of a row, such as a name and the note below it, in the first row or the last one.
  double findWhiteInRow(const VNKGrid& grid, bool first) const {
    const std::size_t row = first ? 0 : grid.rows.size() - 2;
    const std::vector<const VNKWord*> words =
        wordsIn({grid.rows[row], grid.box.left, grid.rows[row + 1], grid.box.right});
    if (words.empty()) return 0;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    return bands.size() < 2 ? 0 : bands[0].bottom - bands[1].top;
  }

  // Lines may stand below each row only, or every other row has a ground: then the head or the last row stands beyond
  // the lines, as near to them as others, and in the same columns.
  bool takeRowBeyond(Rect& box, bool above, VNKGrid& grid) const {
    constexpr double kNear = 1, kSameRow = 0.45;  // ems; the second: of white between lines of one row
    constexpr double kMoreWhite = 1.1;            // times as much as between the rows beside it
    constexpr double kFar = 50;                   // points
    constexpr std::ptrdiff_t kMostHead = 3;       // rows
    const double line = above ? box.top : box.bottom;
    const double left = std::min(box.left, grid.box.left);  // the lines may stand under the figures only
    const Rect strip = above ? Rect{line + kFar, left, line, box.right} : Rect{line, left, line - kFar, box.right};
    if (!above && beginsAnother(box, strip)) return false;
    const std::vector<const VNKWord*> words = findFree(
        [&](std::size_t i) { return !prose_.Has(i) && rectHasPoint(strip, vnkWordGetMiddle(page_.words[i])); });
    if (words.empty()) return false;
    const double size = vnkGetUsualSize(words);
    std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    if (above) std::ranges::reverse(bands);
    const double near = std::max(kNear * size, kMoreWhite * findRowWhite(grid, above));
    const double same = std::max(kSameRow * size, findWhiteInRow(grid, above) + kVNKRounding);
    double end = line;
    bool any = false, sum = false;
    const bool title = above && bands.size() > 1 && bands[0].pieces.size() == 1 && bands[1].pieces.size() > 1 &&
                       vnkIsSameWall(bands[0].pieces[0].left, grid.box.left);
    Rect high = strip;
    (above ? high.top : high.bottom) += above ? kFar : -kFar;
    for (const VNKBand& band : bands) {
      const bool row = end == line || (title && &band == &bands[1]);
      const auto [bottom, top] = row ? addPictures(high, {band.bottom, band.top}) : Range(band.bottom, band.top);
      if ((above ? bottom - end : end - top) > (row ? near : same)) break;
      end = above ? band.top : band.bottom;
      any |= band.pieces.size() > 1;
      sum |= band.pieces.size() == 1 && !above && isSum(band.pieces[0], grid);
    }
    if (!(any || sum) || isCaption(above ? Rect{end, box.left, line, box.right} : Rect{line, box.left, end, box.right}))
      return false;
    Rect more = box;
    (above ? more.top : more.bottom) = end;
    VNKGrid found;
    if (!vnkBoxFindCells(page_, turn_, widen(more), walls_, kWide, found)) return false;
    if (above) vnkGridJoinRows(page_, walls_, found);
    const auto isHead = [line](double edge) { return edge > line + kVNKSameWall; };
    // Names tell apart what stands near to each other below them.
    const bool names = above && found.columns.size() > grid.columns.size() &&
                       vnkFindBands(page_, words, kCellBlank).back().pieces.size() + 1 == found.columns.size();
    if ((found.columns.size() != grid.columns.size() && !names) ||
        (above ? std::ranges::count_if(found.rows, isHead) > kMostHead
               : found.rows.size() != grid.rows.size() + (title ? 2 : 1)) ||
        (any && !VNKGridTexts(page_, found).IsTable()))
      return false;
    const int last = static_cast<int>(found.rows.size()) - 2;
    const auto isOver = [last](const VNKGridCell& cell) { return cell.row == last && cell.columnSpan > 1; };
    if (!above && std::ranges::any_of(found.cells, isOver)) return false;
    box = more;
    grid = std::move(found);
    return true;
  }

  const VNKPage& page_;
  const std::uint16_t turn_;
  const VNKWalls& walls_;
  std::vector<Rect> taken_;
  std::vector<VNKGrid>& grids_;
  const VNKListsBeside lists_;
  const VNKProse prose_;
};

}  // namespace

void vnkPageFindAligned(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                        std::vector<VNKGrid>& grids) {
  AlignedFinder finder(page, turn, walls, taken, grids);
  finder.FindBetweenLines();
  finder.FindAlone();
}
