#include "talvek3/writers/sheetothers.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>
#include <tuple>
#include <utility>

#include "global/ichartype.h"
#include "talvek3/writers/sheetblocks.h"
#include "talvek3/writers/sheetplaced.h"

namespace {

struct Text {
  const DItem* item;
  double line;  ///< the middle of its first line
  SheetCell cell;
};

class OthersReader {
 public:
  explicit OthersReader(const VNKContent& content) : styles_(content.styles) {
    addAll(content.items, true);
    for (const std::vector<DItem>& note : content.notes) addAll(note, false);
  }

  SheetTable Run() {
    if (texts_.empty()) return {};
    findRows();
    SheetTable table{.rows = texts_.back().cell.row + 1};
    for (Text& text : texts_) table.cells.push_back(std::move(text.cell));
    const std::vector<double> edges = sheetFindColumns(table.cells);
    for (std::size_t i = 0; i + 1 < edges.size(); ++i) table.columns.push_back(edges[i + 1] - edges[i]);
    return table;
  }

 private:
  static constexpr double kLine = 10;  // points, in pictures

  // `haveSheets`: tables among the items do. With `known` one has the texts there, but not those that only stand beside
  // each other in its cells.
  void addAll(const std::vector<DItem>& items, bool haveSheets, bool known = false) {
    for (const DItem& item : items) {
      if (const auto* picture = std::get_if<PictureInfo>(&item.what)) {
        const std::size_t first = texts_.size();
        addAll(picture->captions, false);
        for (std::size_t i = first; i < texts_.size(); ++i) texts_[i].cell.place.drawn = true;
        if (!picture->words.empty())
          texts_.push_back({&item, item.box.top - kLine / 2, {.text = picture->words, .place = {.text = item.box}}});
      }
      if (const auto* table = std::get_if<VNKTable>(&item.what)) {
        const bool isRead = haveSheets && (!table->placed || sheetReadPlaced(*table));
        for (const auto& row : table->rows)
          for (const VNKTableCell& cell : row) addAll(cell.items, haveSheets, isRead);
      }
      if (!known) addText(item);
    }
  }

  // Dots or white lead from a name to what stands at the end of its line: the two parts, or nothing.
  std::optional<std::pair<DItem, DItem>> partAtTab(const DItem& item) const {
    constexpr double kDigit = 0.56;  // ems
    const auto& runs = std::get<ParaInfo>(item.what).runs;
    const auto hasTab = [](const TextRun& run) { return run.text.find(u'\t') != istr::npos; };
    const auto last = std::find_if(runs.rbegin(), runs.rend(), hasTab);
    if (last == runs.rend()) return {};
    const std::size_t at = last->text.rfind(u'\t');
    std::pair<DItem, DItem> parts(item, item);
    auto &name = std::get<ParaInfo>(parts.first.what).runs, &figure = std::get<ParaInfo>(parts.second.what).runs;
    const auto behind = runs.rend() - last;
    name.resize(static_cast<std::size_t>(behind));
    name.back().text.resize(at);
    figure.erase(figure.begin(), figure.begin() + behind - 1);
    figure.front().text.erase(0, at + 1);
    std::get<ParaInfo>(parts.second.what).label.clear();
    const istr text = sheetReadCell({parts.second}, styles_).text;
    if (!vnkHasDigit(text) || vnkHasLetter(text)) return {};
    const double size = styles_[static_cast<std::size_t>(figure.front().style)].size;
    parts.second.box.left = std::max(item.box.right - kDigit * size * static_cast<double>(text.size()), item.box.left);
    parts.first.box.right = std::max(parts.second.box.left - 1, item.box.left);
    return parts;
  }

  void addText(const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para || para->runs.empty()) return;
    SheetCell cell = sheetReadCell({item}, styles_);
    if (cell.text.find_first_not_of(u" \n\u00A0") == istr::npos) return;
    if (auto parts = partAtTab(item)) {
      if (std::vector<DItem> lines = sheetPartLines(item); lines.size() > 1) {
        for (DItem& line : lines) addText(parts_.emplace_back(std::move(line)));
        return;
      }
      addText(parts_.emplace_back(std::move(parts->first)));
      addText(parts_.emplace_back(std::move(parts->second)));
      return;
    }
    const double size = styles_[static_cast<std::size_t>(para->runs.front().style)].size;
    texts_.push_back({&item, item.box.top - size / 2, std::move(cell)});
  }

  // Columns of running text are read one after the other, all else line by line.
  void findRows() {
    const auto placeOf = [](const Text& text) {
      return std::tuple(text.item->page, text.item->column.count, text.item->column.number);
    };
    int row = -1;
    for (auto first = texts_.begin(), end = first; first != texts_.end(); first = end) {
      end = std::find_if(first, texts_.end(), [&](const Text& text) { return placeOf(text) != placeOf(*first); });
      std::stable_sort(first, end, [](const Text& a, const Text& b) { return a.line > b.line; });
      for (auto begin = first, next = begin; begin != end; begin = next) {
        ++row;
        const double half = begin->item->box.top - begin->line;
        next = std::find_if(begin, end, [&](const Text& text) { return begin->line - text.line > half; });
        std::stable_sort(begin, next, [](const Text& a, const Text& b) { return leftOf(a) < leftOf(b); });
        for (auto text = begin; text != next; ++text) text->cell.row = row;
      }
    }
  }

  static double leftOf(const Text& text) { return text.item->box.left; }

  const std::vector<CharStyle>& styles_;
  std::deque<DItem> parts_;  // of paragraphs that are several cells
  std::vector<Text> texts_;
};

}  // namespace

SheetTable sheetReadOthers(const VNKContent& content) {
  return OthersReader(content).Run();
}
