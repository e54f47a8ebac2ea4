#include "talvek3/writers/docxfit.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "global/ichartype.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/exportletters.h"
#include "talvek3/writers/exportsections.h"
#include "talvek3/writers/exportturned.h"

namespace {

constexpr istrview kEnds = u" \u2028\t";

// Those of East Asia have no blanks.
bool mayEndLine(ichar c) {
  return kEnds.find(c) != istrview::npos || vnkIsIdeograph(char32_t{c});
}

// As office programs break them. `fit`: how much wider all letters are.
int countLines(const VNKContent& content, const ParaInfo& para, const ExportLetterWidths& widths, double width,
               double fit) {
  const double room = width - para.props.end - std::max(para.props.start, 0.0);
  double line = para.props.first - para.props.start;
  int lines = 1;
  bool led = false;  // to the end of its line
  double word = 0;   // as far as it was read: it may have several looks
  for (const TextRun& run : para.runs) {
    const CharStyle& look = content.styles[static_cast<std::size_t>(run.style)];
    for (std::size_t at = 0, end; at < run.text.size(); at = end) {
      end = at;
      while (end + 1 < run.text.size() && !mayEndLine(run.text[end])) ++end;
      const ichar last = run.text[end++];
      const std::size_t white = kEnds.find(last) != istrview::npos;
      word += widths.GetOwn(run.style, istrview(run.text).substr(at, end - at - white)) * fit +
              look.apart * static_cast<double>(end - at);
      if (!mayEndLine(last)) continue;
      if (line > 0 && line + word > room && !led) ++lines, line = 0;
      line += std::exchange(word, 0) + (last == u' ' ? widths.GetOwn(run.style, u" ") * fit : 0);
      led |= last == u'\t';
      if (last == u'\u2028') ++lines, line = 0, led = false;
    }
  }
  return lines + (line > 0 && line + word > room && !led);
}

// Where a tab leads to that begins there, from the start of the paragraph; 0 where its white can give way.
double findStop(const ParaInfo& para, double from) {
  for (const DKTLTab& tab : para.props.tabs.value_or(std::vector<DKTLTab>()))
    if (tab.at - para.props.start > from) return tab.kind == DKTLTabKind::Start ? tab.at - para.props.start : 0;
  return from;
}

struct Height {
  double texts = 0, white = 0;
  double all() const { return texts + white; }
  void Add(const Height& other) { texts += other.texts, white += other.white; }
};

class Heights {
 public:
  Heights(const VNKContent& content, const ExportLetterWidths& widths) : content_(content), widths_(widths) {}

  Height Of(const DItem& item, double width) const {
    if (const auto* para = std::get_if<ParaInfo>(&item.what)) return {ofPara(*para, width) + ofNotes(*para, width)};
    if (const auto* table = std::get_if<VNKTable>(&item.what)) return ofTable(*table, width);
    constexpr double kAround = 12;  // points above and below a picture, together
    return {item.box.height() + kAround};
  }

 private:
  double ofPara(const ParaInfo& para, double width) const {
    constexpr double kNatural = 1.15;  // times the size of letters, in the fonts that all programs have
    double size = 0;
    for (const TextRun& run : para.runs)
      size = std::max(size, content_.styles[static_cast<std::size_t>(run.style)].size);
    const double fit = docxFitToLines(content_, para, widths_, width);
    return countLines(content_, para, widths_, width, fit) *
           (docxIsTight(para.props.leading, size) ? para.props.leading : std::max(para.props.leading, kNatural * size));
  }

  // They stand at the foot of the page or column that has their signs.
  double ofNotes(const ParaInfo& para, double width) const {
    double high = 0;
    for (const TextRun& run : para.runs)
      if (run.note >= 0 && static_cast<std::size_t>(run.note) < content_.notes.size())
        for (const DItem& item : content_.notes[static_cast<std::size_t>(run.note)]) high += Of(item, width).all();
    return high;
  }

  Height ofTable(const VNKTable& table, double width) const {
    constexpr double kBorder = 0.5, kBeside = 4;  // points
    const double all = std::accumulate(table.columns.begin(), table.columns.end(), 0.0);
    const double scale = all > width && width > 0 ? width / all : 1;
    Height sum;
    std::vector<int> above(table.columns.size());  // rows that cells from there still take
    for (std::size_t number = 0; number < table.rows.size(); ++number) {
      Height row;
      std::size_t column = 0;
      for (const VNKTableCell& cell : table.rows[number]) {
        while (column < above.size() && above[column] > 0) ++column;
        double wide = 0;
        for (int i = 0; i < cell.columnSpan && column < above.size(); ++i, ++column) {
          wide += table.columns[column] * scale;
          above[column] = cell.rowSpan;
        }
        const Height own = ofCell(cell, wide - kBeside);
        if (cell.rowSpan == 1 && own.all() > row.all()) row = own;
      }
      for (int& rows : above) rows = std::max(rows - 1, 0);
      if (number < table.heights.size()) row.white += std::max(table.heights[number] - row.all(), 0.0);
      if (table.ruled) row.texts += kBorder;
      sum.Add(row);
    }
    return sum;
  }

  Height ofCell(const VNKTableCell& cell, double width) const {
    Height high;
    for (const DItem& item : cell.items) {
      high.Add(Of(item, width));
      if (&item == &cell.items.back()) continue;
      if (const auto* para = std::get_if<ParaInfo>(&item.what)) high.white += std::max(para->props.spaceAfter, 0.0);
      if (const auto* table = std::get_if<VNKTable>(&item.what)) high.white += std::max(table->spaceAfter, 1.0);
    }
    return high;
  }

  const VNKContent& content_;
  const ExportLetterWidths& widths_;
};

}  // namespace

bool docxHasLoneLines(const VNKContent& content) {
  if (std::ranges::any_of(content.items, [](const DItem& item) { return item.column.count > 1; })) return false;
  return std::ranges::any_of(content.items, [](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para || item.turn != 0 || para->props.leading <= 0) return false;
    const auto here = std::lround(item.box.height() / para->props.leading);  // on the page where it begins
    return here > 0 && here < para->lineCount && (here == 1 || here + 1 == para->lineCount);
  });
}

double docxFitToLines(const VNKContent& content, const ParaInfo& para, const ExportLetterWidths& widths,
                      double column) {
  constexpr double kSteps[] = {1, .99, 1.01, .98, 1.02, .97, .96, .95};  // more would be seen
  constexpr double kSpare = 0.997;                                       // for what programs round
  if (para.lineCount < 2 || para.props.keepLines) return 1;
  double best = 1;
  for (const double step : kSteps) {
    const int lines = countLines(content, para, widths, column * kSpare, step);
    if (lines == para.lineCount) return step;
    if (lines < para.lineCount && step < 1 && best == 1) best = step;
  }
  return best;
}

double docxFitToLine(const ParaInfo& para, const ExportLetterWidths& widths, double column) {
  constexpr double kLeast = 0.7, kSpare = 0.99;
  const double indent = para.props.align == DKTLAlign::Centre ? std::abs(para.props.start - para.props.end)
                                                              : para.props.start + para.props.end;
  double fit = 1, width = 0, begin = 0;  // of the letters since the last tab, which led to there
  for (const TextRun& run : para.runs)
    for (std::size_t at = 0, end; at < run.text.size(); at = end) {
      end = std::min(run.text.find_first_of(u"\u2028\t", at), run.text.size() - 1) + 1;
      width += widths.GetOwn(run.style, istrview(run.text).substr(at, end - at));
      const double room = (column - indent) * kSpare - begin;
      if (width > room && width * kLeast < room) fit = std::min(fit, room / width);
      if (run.text[end - 1] == u'\t') begin = findStop(para, begin + width), width = 0;
      if (run.text[end - 1] == u'\u2028') width = begin = 0;
    }
  return fit;
}

std::map<int, DocxFit> docxFitPages(const VNKContent& content, const ExportLetterWidths& widths,
                                    const std::function<double(std::size_t)>& white,
                                    const std::set<const DItem*>& begins, std::vector<ExportSection>& sections) {
  constexpr double kSpare = 0.03, kLeast = 0.25;  // of the page, for what nobody can foretell; of its white
  constexpr double kTightest = 0.93;              // more would be seen
  constexpr double kLine = 12, kSpared = 24;      // points
  constexpr double kEdge = 18, kAboveFoot = 3;    // points, that printers leave free
  double lowest = kEdge;
  for (const DItem& item : content.footer) lowest = std::max(lowest, item.box.top + kAboveFoot);
  const Heights heights(content, widths);
  std::map<int, DocxFit> kept;
  for (ExportSection& section : sections) {
    std::map<int, Height> needs;
    const double width = section.width - section.left - section.right;
    const double high = section.height * (1 - kSpare) - section.top;
    double over = 0;
    for (const int page : section.pages) {
      Height& need = needs[page];
      const auto items = std::ranges::equal_range(content.items, page, {}, &DItem::page);
      for (const DItem& item : items) {
        if (exportStandsTurned(content, item)) continue;
        const VNKTextColumn& column = item.column;
        Height own = heights.Of(item, (width - (column.count - 1) * column.gap) / column.count);
        if (&item == &items.back() && page != content.pages.back().page) {  // it goes on on the next one
          own.texts = std::min(own.texts, item.box.height());
          own.white = std::min(own.white, item.box.height() - own.texts);
        }
        need.texts += own.texts / column.count;
        need.white += (own.white + white(static_cast<std::size_t>(&item - content.items.data()))) / column.count;
      }
      // Columns end with whole lines, and titles go on with their texts.
      if (!items.empty() && items.back().column.count > 1) need.texts += kLine;
      over = std::max(over, need.all() - high + section.bottom);
    }
    // Where nothing goes on, nobody sees how low it may reach, but columns would end at other lines. Their white gives
    // way a little sooner: what is too much in each of them sums up to a page.
    const bool columns = std::ranges::any_of(content.items, [&section](const DItem& item) {
      return item.column.count > 1 && std::ranges::find(section.pages, item.page) != section.pages.end();
    });
    if (section.pages.size() == 1 && !columns) over = HUGE_VAL;
    section.bottom = std::min(section.bottom, std::max(section.bottom - over, lowest));
    // Lines that are too much go over to the next page, where no text has to begin that. Pictures would go as a whole.
    const auto goesOn = [&](int page) {
      const auto next = std::ranges::upper_bound(content.items, page, {}, &DItem::page);
      return next != content.items.end() && needs.contains(next->page) && !begins.contains(&*next) &&
             std::holds_alternative<ParaInfo>(std::prev(next)->what);
    };
    double above = 0;  // of the page before
    for (const auto& [page, need] : needs) {
      const double most = goesOn(page) ? kSpare * section.height : 0;
      const double spare = most == 0 && columns ? kSpared : 0;
      const double room = high - section.bottom - need.texts - spare - std::exchange(above, most) + most;
      if (need.white <= room) {
        above = std::clamp(need.white - room + most, 0.0, most);
        continue;
      }
      const double white = need.white > 0 ? std::clamp(room / need.white, kLeast, 1.0) : 1;
      const double leading = (room + need.texts - white * need.white) / std::max(need.texts, 1.0);
      kept[page] = {white, std::clamp(leading, kTightest, 1.0)};
    }
  }
  return kept;
}
