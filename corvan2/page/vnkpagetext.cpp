#include "corvan2/page/vnkpagetext.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <utility>

#include "corvan2/page/basics/hyphens.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"
#include "dkd/font/dkfontface.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dkspoken.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisflags.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

class TextWriter {
 public:
  explicit TextWriter(const VNKPage& page)
      : page_(page), redacted_(vnkPageGetRedacted(page)), spoken_(dkPageGetSpoken(page.page)) {}

  DKPageText Run() {
    for (const VNKGalley& galley : page_.galleys) {
      auto para = galley.paras.begin();
      for (std::uint32_t i = 0; i < galley.lines.size(); ++i) {
        add(page_.lines[galley.lines[i]]);
        if (!endsInWord(galley, i)) append(u' ', {}, nullptr);
        for (; para != galley.paras.end() && para->end <= i + 1; ++para) text_.paras.push_back(text_.text.size());
      }
    }
    if (!text_.text.empty() && text_.text.back() == u' ') dropLast();
    for (std::size_t& end : text_.paras) end = std::min(end, text_.text.size());
    return std::move(text_);
  }

  DKPageText Take(const VNKLine& line) {
    add(line);
    return std::exchange(text_, {});
  }

 private:
  // A word that is wider than its cell may be parted without a hyphen.
  bool endsInWord(const VNKGalley& galley, std::uint32_t i) const {
    if (!galley.frame || i + 1 >= galley.lines.size() || page_.lines[galley.lines[i]].hyphen) return false;
    const DKTextLayout* next = page_.lines[galley.lines[i + 1]].stored;
    return next && next->lineBefore == DKTLLineEnd::Hyphen;
  }

  struct Cell {
    Rect box;
    istr letters;
  };
  // Many fonts don't say what their blank is.
  static bool isBlank(const DKFontGlyph& glyph) { return glyph.face && !glyph.face->HasInk(glyph.glyph); }

  const std::vector<Cell>& cellsOf(const DKText* text) {
    const auto [place, fresh] = cells_.try_emplace(text);
    if (fresh) {
      const auto spoken = spoken_.find(text);
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const bool said = spoken != spoken_.end();
        istr letters = said ? spoken->second[place->second.size()] : dkTextOfCode(text->font, c.code, c.length);
        if (!said && letters.empty() && isBlank(text->font->Glyph(c.code, c.length))) letters = u' ';
        place->second.push_back({rectFromQuad(dkTextCell(text, c)), letters});
      });
    }
    return place->second;
  }

  // Whether a box stands between two words of a line, in the place of others.
  bool isRedactedBetween(const VNKWord& before, const VNKWord& word) const {
    return std::ranges::any_of(redacted_[word.turn], [&](const Rect& box) {
      const double middle = (box.left + box.right) / 2;
      return box.bottom < word.base && box.top > word.base && middle > before.right && middle < word.left;
    });
  }

  void add(const VNKLine& line) {
    const std::size_t first = text_.text.size();
    const VNKWord* before = nullptr;
    for (const std::uint32_t i : line.words) {
      const VNKWord& word = page_.words[i];
      if (word.gap) append(u' ', {}, nullptr);
      if (!word.blank && !line.rightToLeft) {
        if (before && isRedactedBetween(*before, word)) text_.gaps.push_back(text_.text.size());
        before = &word;
      }
      const std::vector<Cell>& cells = cellsOf(word.text);
      for (std::uint32_t code = word.first; code < word.end && code < cells.size(); ++code)
        for (const ichar unit : cells[code].letters)
          append(vnkIsSpace(char32_t{unit}) ? u' ' : unit, cells[code].box, word.text);
    }
    if (text_.text.size() > first && text_.text.back() == u' ') dropLast();
    if (line.rightToLeft || line.fromRight) dkPageTextTurnToRead(text_, first, line.fromRight);
  }
  void append(ichar unit, const Rect& box, DKText* owner) {
    if (unit == u' ' && (text_.text.empty() || text_.text.back() == u' ')) return;
    text_.text += unit;
    text_.boxes.push_back(box);
    text_.owners.push_back(owner);
  }
  void dropLast() {
    text_.text.pop_back();
    text_.boxes.pop_back();
    text_.owners.pop_back();
  }

  const VNKPage& page_;
  std::vector<std::vector<Rect>> redacted_;  ///< boxes by the turn of words, upright like these
  const DKSpokenTexts spoken_;
  DKPageText text_;
  std::unordered_map<const DKText*, std::vector<Cell>> cells_;  ///< one for each code
};

}  // namespace

static void append(DKPageText& text, const DKPageText& more) {
  if (more.text.empty()) return;
  if (!text.text.empty()) {
    text.text += u' ';
    text.boxes.emplace_back();
    text.paras.push_back(text.text.size());
  }
  for (const std::size_t end : more.paras) text.paras.push_back(text.text.size() + end);
  for (const std::size_t gap : more.gaps) text.gaps.push_back(text.text.size() + gap);
  text.text += more.text;
  text.boxes.insert(text.boxes.end(), more.boxes.begin(), more.boxes.end());
  text.owners.resize(text.text.size());
}

// With the letters through which something else is seen. Those that are also drawn are there already.
static DKPageText textOf(DKPage* page, bool copies, bool values) {
  const VNKPage analysed = vnkPageAnalyseInRows(page, copies, values);
  DKPageText text = TextWriter(analysed).Run();
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Group) continue;
    std::vector<const DKText*> letters;
    for (const DKVisual* clip = static_cast<const DKGroup*>(each)->clipTexts; clip; clip = clip->next)
      letters.push_back(static_cast<const DKText*>(clip));
    const DKPageText clip = dkTextsRead(letters);
    const bool drawn = !clip.boxes.empty() && std::any_of(text.boxes.begin(), text.boxes.end(), [&](const Rect& box) {
      return rectEqual(box, clip.boxes.front());
    });
    if (!drawn) append(text, clip);
  }
  return text;
}

std::vector<DKPageText> vnkPageGetLineTexts(const VNKPage& page) {
  TextWriter writer(page);
  std::vector<DKPageText> texts;
  for (const VNKLine& line : page.lines) texts.push_back(writer.Take(line));
  return texts;
}

static DKPageText withSheets(DKPage* page, bool copies, bool values) {
  DKPageText text = textOf(page, copies, values);
  const VNKErrorGuard guard;  // sheets that can't be read have no text
  dkPageForEachSheet(page, [&](DKSheet& sheet) {
    append(text, textOf(&sheet.page, copies, values));
    return 0;
  });
  return text;
}

DKPageText vnkPageGetText(DKPage* page, bool copies) {
  return withSheets(page, copies, false);
}

DKPageText vnkPageGetMarkedText(DKPage* page) {
  return withSheets(page, false, true);
}

DKTextRange vnkPageMarkCells(DKPage* page, const DKPageText& text, DKTextRange range) {
  std::size_t first = range.first, end = range.first + range.length;
  const auto isGap = [&text](std::size_t i) { return !text.owners[i]; };
  while (first < end && isGap(first)) ++first;
  while (first < end && isGap(end - 1)) --end;
  if (first == end) return range;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  for (const VNKGrid& grid : read->grids) {
    if (!grid.ruled || !dkMatrixIsIdentity(read->turns[grid.turn])) continue;
    const auto cellAt = [&](std::size_t i) { return vnkGridFindCell(grid, rectCentre(text.boxes[i])); };
    const int from = cellAt(first), to = cellAt(end - 1);
    if (from < 0 || to < 0 || from == to) continue;
    for (std::size_t i = first; i-- > 0 && (isGap(i) || cellAt(i) == from);)
      if (!isGap(i)) first = i;
    for (std::size_t i = end; i < text.text.size() && (isGap(i) || cellAt(i) == to); ++i)
      if (!isGap(i)) end = i + 1;
    return {first, end - first};
  }
  return range;
}

static const VNKGrid* findTable(const VNKPage& page, Point point, bool ruled) {
  const auto table = std::ranges::find_if(page.grids, [&](const VNKGrid& grid) {
    return grid.ruled >= ruled && dkMatrixIsIdentity(page.turns[grid.turn]) && vnkGridFindCell(grid, point) >= 0;
  });
  return table == page.grids.end() ? nullptr : &*table;
}

bool vnkPageAreInOtherCells(DKPage* page, Point one, Point other) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const VNKGrid* table = findTable(*read, other, true);
  return table && vnkGridFindCell(*table, one) != vnkGridFindCell(*table, other);
}

Rect vnkPageFindMarkedCell(DKPage* page, const DKPageText& text, Point point) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const VNKGrid* table = findTable(*read, point, false);
  Rect nearest;
  if (!table) return nearest;
  const int row = table->cells[static_cast<std::size_t>(vnkGridFindCell(*table, point))].row;
  double least = HUGE_VAL;
  for (const VNKGridCell& cell : table->cells) {
    const auto isIn = [&cell](const Rect& box) { return !rectIsEmpty(box) && rectHasPoint(cell.box, rectCentre(box)); };
    const double away = std::max({cell.box.left - point.x, point.x - cell.box.right, 0.0});
    if (cell.row <= row && row < cell.row + cell.rowSpan && away < least && std::ranges::any_of(text.boxes, isIn))
      nearest = cell.box, least = away;
  }
  return nearest;
}

namespace {

// What stands for the white between two words when they are copied.
class CopiedWhite {
 public:
  CopiedWhite(const VNKPage& page, const DKPageText& text, const DKTextRange& range) : page_(page), text_(text) {
    for (std::size_t i = range.first; i < range.first + range.length; ++i) {
      const VNKCellPlace place = text.text[i] == u' ' ? VNKCellPlace() : placeOf(i);
      if (place.grid < 0) continue;
      const int column = vnkPageGetCell(page, place).column;
      int& first = firstColumns_.try_emplace(place.grid, column).first->second;
      first = std::min(first, column);
    }
  }

  /// Before the first of several rows: what stands there has its column, too.
  istr Before(std::size_t first, std::size_t last) const {
    const VNKCellPlace from = placeOf(first), to = placeOf(last);
    if (from.grid < 0 || from.grid != to.grid) return {};
    const VNKGridCell& cell = vnkPageGetCell(page_, from);
    return vnkPageGetCell(page_, to).row > cell.row ? tabsBefore(from) : istr();
  }
  istr At(std::size_t blank) const {
    const VNKCellPlace from = placeOf(blank - 1), to = placeOf(blank + 1);
    if (from.grid >= 0 && from == to) return u" ";  // another line of a cell would be another row
    if (from.grid >= 0 && from.grid == to.grid) {
      const VNKGridCell &left = vnkPageGetCell(page_, from), &right = vnkPageGetCell(page_, to);
      if (right.row < left.row + left.rowSpan && right.column > left.column)
        return istr(static_cast<std::size_t>(right.column - left.column), u'\t');
      return u'\n' + tabsBefore(to);
    }
    if (from == to && !std::ranges::binary_search(text_.paras, blank + 1)) return u" ";
    return dkTextBoxesAreOnOtherLines(text_.boxes[blank - 1], text_.boxes[blank + 1]) ? u"\n" : u"\t";
  }
  /// Whether both sides of a blank belong to one table.
  bool IsInTable(std::size_t blank) const {
    const int grid = placeOf(blank - 1).grid;
    return grid >= 0 && grid == placeOf(blank + 1).grid;
  }
  /// Writes the white within a paragraph: none behind a hyphen that ends a line, and that goes if it only parts a word.
  void Join(std::size_t blank, istr& copy) const {
    const istrview before = istrview(text_.text).substr(0, blank), behind = istrview(text_.text).substr(blank + 1);
    const bool hyphen = blank > 1 && vnkIsHyphen(char32_t{before.back()}) && vnkIsAlpha(char32_t{before[blank - 2]}) &&
                        dkTextBoxesAreOnOtherLines(text_.boxes[blank - 1], text_.boxes[blank + 1]);
    if (!hyphen || vnkHyphenHasBlank(page_.vocabulary, before, behind))
      copy += u' ';
    else if (vnkHyphenJoin(page_.vocabulary, before, behind))
      copy.pop_back();
  }

 private:
  // Columns of which nothing is copied have no place there.
  istr tabsBefore(VNKCellPlace place) const {
    return istr(static_cast<std::size_t>(vnkPageGetCell(page_, place).column - firstColumns_.at(place.grid)), u'\t');
  }
  VNKCellPlace placeOf(std::size_t at) const {
    const auto upright = std::ranges::find_if(page_.turns, dkMatrixIsIdentity);
    if (upright == page_.turns.end()) return {};  // all of its text is turned
    return vnkPageFindCell(page_, static_cast<std::uint16_t>(upright - page_.turns.begin()),
                           rectCentre(text_.boxes[at]));
  }

  const VNKPage& page_;
  const DKPageText& text_;
  std::map<int, int> firstColumns_;  ///< of what is copied, by table
};

}  // namespace

VNKCopiedText vnkPageCopyMarked(DKPage* page, const DKPageText& text, DKTextRange range) {
  if (range.length == 0) return {};
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const CopiedWhite white(*read, text, range);
  VNKCopiedText copy{white.Before(range.first, range.first + range.length - 1)};
  bool inTable = false;
  for (std::size_t i = range.first, end = range.first + range.length; i < end; ++i) {
    if (text.text[i] != u' ' || i == range.first || i + 1 == end) {
      copy.text += text.text[i];
      continue;
    }
    const bool wasInTable = std::exchange(inTable, white.IsInTable(i));
    if (inTable && !wasInTable) {
      const std::size_t line = copy.text.rfind(u'\n');
      copy.tables.push_back({line == istr::npos ? 0 : line + 1, 0});
    }
    if (wasInTable && !inTable) copy.tables.back().length = copy.text.size() - copy.tables.back().first;
    if (const istr sign = white.At(i); sign == u" ")
      white.Join(i, copy.text);
    else
      copy.text += sign;
  }
  if (inTable) copy.tables.back().length = copy.text.size() - copy.tables.back().first;
  std::erase_if(copy.tables, [&copy](const DKTextRange& table) {  // words of one cell are none
    return istrview(copy.text).substr(table.first, table.length).find(u'\t') == istrview::npos;
  });
  return copy;
}

static void findUnseen(const DKPage* page, const DKGroup* group, bool hidden, std::vector<const DKText*>& texts) {
  for (const DKVisual* each = group->first; each; each = each->next) {
    const bool unseen = hidden || dkVisIsHidden(page, each);
    if (each->kind == DKVisualKind::Group)
      findUnseen(page, static_cast<const DKGroup*>(each), unseen, texts);
    else if (each->kind == DKVisualKind::Text && (unseen || rectIsEmpty(each->bbox)))
      texts.push_back(static_cast<const DKText*>(each));
  }
}

DKPageText vnkPageGetAllText(DKPage* page) {
  DKPageText text = vnkPageGetText(page, true);
  std::vector<const DKText*> unseen;
  findUnseen(page, dkPageGetContent(page)->root, false, unseen);
  append(text, dkTextsRead(unseen));
  return text;
}
