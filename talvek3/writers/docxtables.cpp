#include "talvek3/writers/docxtables.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "talvek3/writers/docxcolumns.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/exportletters.h"
#include "talvek3/writers/exportsections.h"

namespace {

class TableWriter {
 public:
  TableWriter(const DItem& item, const DocxTablePlace& place, const DocxWriteCell& write)
      : item_(item), table_(std::get<VNKTable>(item.what)), place_(place), write_(write) {
    total_ = std::accumulate(columns_.begin(), columns_.end(), 0.0);
  }

  void Run(std::string& xml) {
    // Columns stand as they did: some programs turn them round where the texts in them begin at the right.
    xml += "<w:tbl><w:tblPr><w:bidiVisual w:val=\"0\"/><w:tblW w:w=\"0\" w:type=\"auto\"/>";
    addProperties(xml);
    xml += "</w:tblPr><w:tblGrid>";
    for (const double width : columns_) xml += "<w:gridCol w:w=\"" + std::to_string(twips(width)) + "\"/>";
    xml += "</w:tblGrid>";
    std::vector<Above> above(table_.columns.size());
    for (std::size_t row = 0; row < table_.rows.size(); ++row) addRow(xml, row, above);
    xml += "</w:tbl>";
  }

 private:
  // Cells from above go on, which the value leaves out and Word wants to be told.
  struct Above {
    int rows = 0, columns = 1;
    const VNKTableCell* cell = nullptr;
  };

  // Makes columns narrower where it has to, and returns how far the table begins before the text. Notes in the margin
  // stand beside their text in one; nothing may run off the page.
  double fit() {
    constexpr double kSlack = 2, kEdge = 18;  // points; the latter stay white at the edges of the sheet
    const ExportSection& page = place_.section;
    if (total_ <= place_.width + kSlack) return 0;
    const bool alone = place_.width >= page.width - page.left - page.right;  // else in a column or a cell
    const auto room = [alone](double wanted, double margin) {
      return alone ? std::clamp(wanted, 0.0, std::max(margin - kEdge, 0.0)) : 0;
    };
    const double before = room(page.left - item_.box.left, page.left),
                 behind = room(item_.box.right - page.width + page.right, page.right);
    const double scale = std::min((before + place_.width + behind) / total_, 1.0);
    for (double& column : columns_) column *= scale;
    return before;
  }

  double whiteBefore() const {
    return item_.box.left - (item_.column.count > 1 ? item_.column.left : place_.section.left);
  }
  // A narrow table in the middle of its column.
  bool standsInMiddle() const {
    constexpr double kLeast = 12, kSame = 0.1;  // points; of the column
    const double before = whiteBefore(), behind = place_.width - before - item_.box.width();
    return std::min(before, behind) > kLeast && std::fabs(before - behind) < kSame * place_.width;
  }
  // Texts beside each other begin where they did.
  double indent() const {
    const double most = std::max(place_.width - total_, 0.0);
    if (place_.inCell) return place_.edge ? std::clamp(item_.box.left - *place_.edge, 0.0, most) : 0;
    return std::clamp(whiteBefore(), 0.0, most);
  }

  void addProperties(std::string& xml) {
    constexpr double kTwips = 20;  // a point
    const int margin = table_.inside > 0 ? twips(table_.inside)
                       : table_.placed   ? 40  // texts without lines around them begin where others do
                                         : docxFindCellMargin(table_);
    const bool placed = table_.placed && table_.inside == 0;
    margin_ = margin;
    const int outside = twips(fit());
    // Pictures behind a table have the columns that it had.
    if (place_.widths && !table_.placed && !table_.onBackdrop)
      docxFitColumns(table_, *place_.widths, 2 * margin / kTwips, columns_);
    const bool middle = !table_.placed && standsInMiddle();
    if (middle) xml += "<w:jc w:val=\"center\"/>";
    const double start = table_.placed ? table_.start : middle ? 0 : indent();
    // What stands in the margin has its white before the text in its box.
    if (const int before = placed ? (outside > 0 ? outside : margin - twips(indent())) : outside - twips(start))
      xml += "<w:tblInd w:w=\"" + std::to_string(-before) + "\" w:type=\"dxa\"/>";
    xml += "<w:tblLayout w:type=\"fixed\"/><w:tblCellMar><w:left w:w=\"" + std::to_string(margin) +
           "\" w:type=\"dxa\"/><w:right w:w=\"" + std::to_string(placed ? 0 : margin) +
           "\" w:type=\"dxa\"/></w:tblCellMar>";
  }

  void addRow(std::string& xml, std::size_t number, std::vector<Above>& above) {
    const std::vector<VNKTableCell>& row = table_.rows[number];
    rowTop_ = 0;
    for (const VNKTableCell& cell : row) rowTop_ = std::max(rowTop_, topOf(cell));
    emptyLine_ = makeEmptyLine(row, number < table_.heights.size() ? table_.heights[number] : HUGE_VAL);
    std::string props;
    if (number < table_.heights.size())
      props += "<w:trHeight w:val=\"" + std::to_string(twips(table_.heights[number] * place_.white)) +
               "\" w:hRule=\"atLeast\"/>";
    if (number == 0 && table_.headed) props += "<w:tblHeader/>";
    xml += "<w:tr>";
    if (!props.empty()) xml += "<w:trPr>" + props + "</w:trPr>";
    std::size_t cell = 0;
    for (std::size_t column = 0; column < above.size();) {
      if (above[column].rows > 0) {
        --above[column].rows;
        addCell(xml, column, above[column].columns, "<w:vMerge/>", nullptr, *above[column].cell);
        column += static_cast<std::size_t>(above[column].columns);
        continue;
      }
      static const VNKTableCell kEmpty;
      const VNKTableCell& each = cell < row.size() ? row[cell++] : kEmpty;
      int span = 1;  // as far as there is room
      while (span < each.columnSpan && column + static_cast<std::size_t>(span) < above.size() &&
             above[column + static_cast<std::size_t>(span)].rows == 0)
        ++span;
      above[column] = {each.rowSpan - 1, span, &each};
      addCell(xml, column, span, each.rowSpan > 1 ? "<w:vMerge w:val=\"restart\"/>" : "", &each, each);
      column += static_cast<std::size_t>(span);
    }
    xml += "</w:tr>";
  }

  // `cell`: nullptr where `rules` goes on, whose lines it has.
  void addCell(std::string& xml, std::size_t column, int span, const char* merge, const VNKTableCell* cell,
               const VNKTableCell& rules) {
    const auto first = columns_.begin() + static_cast<std::ptrdiff_t>(column);
    const double width = std::accumulate(first, first + span, 0.0);
    xml += "<w:tc><w:tcPr><w:tcW w:w=\"" + std::to_string(twips(width)) + "\" w:type=\"dxa\"/>";
    if (span > 1) xml += "<w:gridSpan w:val=\"" + std::to_string(span) + "\"/>";
    xml += merge;
    addRules(xml, rules);
    if (cell && cell->ground && !table_.onBackdrop)
      xml += "<w:shd w:val=\"clear\" w:color=\"auto\" w:fill=\"" + docxGetColour(*cell->ground) + "\"/>";
    if (cell) addDistances(xml, *cell, width);
    if (cell && !table_.placed && docxIsTurned(*cell))
      xml += std::string("<w:textDirection w:val=\"") + (cell->items[0].turn > 0 ? "btLr" : "tbRl") + "\"/>";
    if (rules.texts != VNKTableCell::Top)
      xml += std::string("<w:vAlign w:val=\"") + (rules.texts == VNKTableCell::Middle ? "center" : "bottom") + "\"/>";
    xml += "</w:tcPr>";
    if (cell) addWhite(xml, *cell);
    write_(xml, cell, width, whiteIn(cell, width), std::exchange(begins_, false));
    if (!cell || cell->items.empty()) xml += emptyLine_;
    xml += "</w:tc>";
  }

  // What people write into empty cells is as large as the texts beside, and rows are no higher for it. Rows without any
  // text are often nothing but white between others.
  static std::string makeEmptyLine(const std::vector<VNKTableCell>& row, double height) {
    constexpr double kUsual = 1.2, kLine = 14;  // times the size of letters; points
    double leading = HUGE_VAL;
    for (const VNKTableCell& cell : row)
      for (const DItem& item : cell.items)
        if (const auto* para = std::get_if<ParaInfo>(&item.what); para && para->props.leading > 0)
          leading = std::min(leading, static_cast<double>(para->props.leading));
    if (leading == HUGE_VAL && height < kLine) leading = std::max(height, kUsual);
    if (leading == HUGE_VAL) return "<w:p><w:pPr><w:spacing w:after=\"0\"/></w:pPr></w:p>";
    const std::string size = std::to_string(std::lround(2 * leading / kUsual));
    return "<w:p><w:pPr><w:spacing w:after=\"0\" w:line=\"" + std::to_string(twips(leading)) +
           "\" w:lineRule=\"atLeast\"/><w:rPr><w:sz w:val=\"" + size + "\"/><w:szCs w:val=\"" + size +
           "\"/></w:rPr></w:pPr></w:p>";
  }

  // Where its first text stands on the page; 0 for none.
  static double topOf(const VNKTableCell& cell) {
    double top = 0;
    for (const DItem& item : cell.items) top = std::max(top, item.turn == 0 ? item.box.top : HUGE_VAL);
    return top;
  }
  // Texts that only stand beside each other keep their heights: figures beside the last labels of an address.
  void addWhite(std::string& xml, const VNKTableCell& cell) const {
    constexpr double kLeast = 6;  // points
    const double top = topOf(cell), white = rowTop_ - top;
    if (!table_.placed || table_.inside > 0 || cell.texts != VNKTableCell::Top || top <= 0 || rowTop_ == HUGE_VAL ||
        white < kLeast)
      return;
    xml += "<w:p><w:pPr><w:spacing w:before=\"0\" w:after=\"0\" w:line=\"" +
           std::to_string(twips(white * place_.white)) + "\" w:lineRule=\"exact\"/></w:pPr></w:p>";
  }

  static void addRules(std::string& xml, const VNKTableCell& cell) {
    const std::string rules = docxWriteRule("top", cell.ruleAbove) + docxWriteRule("left", cell.ruleLeft) +
                              docxWriteRule("bottom", cell.ruleBelow) + docxWriteRule("right", cell.ruleRight);
    if (!rules.empty()) xml += "<w:tcBorders>" + rules + "</w:tcBorders>";
  }
  // Full cells leave little white to all of their table: those with room take more, so that figures don't touch the
  // next text. In twips.
  int findMargin(const VNKTableCell& cell, double width) const {
    constexpr int kUsual = 60;
    constexpr double kOneLine = 1.6, kSpare = 1;  // of its leading; points
    double widest = 0;
    for (const DItem& item : cell.items) {
      const auto* para = std::get_if<ParaInfo>(&item.what);
      if (table_.placed || !place_.widths || !para || item.turn != 0 ||
          item.box.height() > kOneLine * para->props.leading)
        return margin_;
      double line = std::max(para->props.start, 0.0) + std::max(para->props.end, 0.0);
      for (const TextRun& run : para->runs) line += place_.widths->GetOwn(run.style, run.text);
      widest = std::max(widest, line);
    }
    return cell.items.empty() ? margin_ : std::max(margin_, std::min(kUsual, twips((width - widest) / 2 - kSpare)));
  }
  // Beside its text, in points.
  double whiteIn(const VNKTableCell* cell, double width) const {
    const bool left = table_.placed && table_.inside == 0;  // only there
    return (cell ? findMargin(*cell, width) : margin_) * (left ? 1 : 2) / 20.0;
  }
  void addDistances(std::string& xml, const VNKTableCell& cell, double width) const {
    const auto side = [](const char* name, double white) {
      return white > 0 ? std::string("<w:") + name + " w:w=\"" + std::to_string(twips(white)) + "\" w:type=\"dxa\"/>"
                       : std::string();
    };
    const int margin = findMargin(cell, width);
    const double beside = margin > margin_ ? margin / 20.0 : 0;
    const std::string distances =
        side("top", cell.above * place_.white + (cell.ruleAbove ? cell.ruleAbove->distance : 0)) +
        side("left", beside) + side("bottom", cell.ruleBelow ? cell.ruleBelow->distance : 0) + side("right", beside);
    if (!distances.empty()) xml += "<w:tcMar>" + distances + "</w:tcMar>";
  }

  const DItem& item_;
  const VNKTable& table_;
  const DocxTablePlace& place_;
  const DocxWriteCell& write_;
  std::vector<double> columns_ = table_.columns;
  double total_ = 0;  ///< the width of the columns before they had to fit
  int margin_ = 0;    ///< beside the texts of its cells, in twips
  bool begins_ = true;
  std::string emptyLine_;  ///< of cells without text in the row that is written
  double rowTop_ = 0;      ///< where the highest text of the row stands on the page
};

}  // namespace

void docxWriteTable(std::string& xml, const DItem& item, const DocxTablePlace& place, const DocxWriteCell& write) {
  TableWriter(item, place, write).Run(xml);
}

bool docxIsTurned(const VNKTableCell& cell) {
  constexpr double kQuarter = 90, kSame = 1;  // degrees
  return !cell.items.empty() && std::ranges::all_of(cell.items, [&cell](const DItem& item) {
    return std::holds_alternative<ParaInfo>(item.what) && std::fabs(std::fabs(item.turn) - kQuarter) < kSame &&
           item.turn * cell.items[0].turn > 0 && item.box.height() > item.box.width();
  });
}

std::optional<double> docxFindTextEdge(const VNKTableCell& cell) {
  for (const DItem& item : cell.items) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    const bool left = para && (para->props.align == DKTLAlign::Left || para->props.align == DKTLAlign::Justify);
    if (left && item.turn == 0 && !para->fromRight && item.box.width() > 0)
      return item.box.left - std::min(para->props.first, para->props.start);
  }
  return {};
}

int docxFindCellMargin(const VNKTable& table) {
  constexpr int kUsual = 60, kLeast = 5;
  constexpr double kOneLine = 1.6;  // of its leading
  constexpr double kSide = 0.4;     // of the white that is left: other fonts may be wider
  int margin = kUsual;
  for (const auto& row : table.rows)
    for (const VNKTableCell& cell : row)
      for (const DItem& item : cell.items)
        if (const auto* para = std::get_if<ParaInfo>(&item.what);
            para && rectArea(cell.box) > 0 && item.box.height() < kOneLine * para->props.leading)
          margin = std::min(margin, twips(kSide * (cell.box.width() - item.box.width())));
  return std::max(margin, kLeast);
}
