#include "talvek3/writers/sheetothers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <deque>
#include <optional>
#include <tuple>
#include <utility>

#include "global/ichar.h"
#include "global/ichartype.h"
#include "talvek3/writers/sheetblocks.h"
#include "talvek3/writers/sheetplaced.h"

namespace {

struct Text {
  const DItem* item;
  double line;  ///< the middle of its first line
  SheetCell cell;
  std::size_t place = 0;  ///< among all, line by line
};

class OthersReader {
 public:
  /// `page`: all that it says, also in tables.
  OthersReader(const VNKContent& content, std::optional<int> page) : styles_(content.styles), page_(page) {
    addAll(content.items, page ? Tables::Open : Tables::Read);
    for (const std::vector<DItem>& note : content.notes) addAll(note, Tables::None);
  }

  SheetTable Run() {
    if (texts_.empty()) return {};
    findRows();
    SheetTable table{.rows = texts_.back().cell.row + 1};
    for (Text& text : texts_) table.cells.push_back(std::move(text.cell));
    const std::vector<double> edges = sheetFindColumns(table.cells);
    for (std::size_t i = 0; i + 1 < edges.size(); ++i) table.columns.push_back(edges[i + 1] - edges[i]);
    std::vector<SheetCell> cells(texts_.size());
    for (std::size_t i = 0; i < cells.size(); ++i) cells[texts_[i].place] = std::move(table.cells[i]);
    table.cells = std::move(cells);
    return table;
  }

 private:
  using Texts = std::vector<Text>::iterator;
  static constexpr double kLine = 10;  // points, in pictures
  enum class Tables : std::uint8_t {
    Read,  ///< they have sheets of their own
    Open,  ///< their cells are texts like others
    None,  ///< their texts are
  };

  // `tables`: what those among the items are. With `known` a sheet has the texts there, but not those that only stand
  // beside each other in its cells.
  void addAll(const std::vector<DItem>& items, Tables tables, bool known = false) {
    for (const DItem& item : items) {
      if (const auto* picture = std::get_if<PictureInfo>(&item.what)) {
        const std::size_t first = texts_.size();
        addAll(picture->captions, Tables::None);
        for (std::size_t i = first; i < texts_.size(); ++i) texts_[i].cell.place.drawn = true;
        if (!picture->words.empty() && isWanted(item))
          texts_.push_back({&item, item.box.top - kLine / 2, {.text = picture->words, .place = {.text = item.box}}});
      }
      if (const auto* table = std::get_if<VNKTable>(&item.what)) {
        const bool isRead = tables == Tables::Read && (!table->placed || sheetReadPlaced(*table));
        for (const auto& row : table->rows)
          for (const VNKTableCell& cell : row)
            if (tables != Tables::Open || table->placed || !addCell(cell.items)) addAll(cell.items, tables, isRead);
      }
      if (!known) addText(item);
    }
  }

  bool isWanted(const DItem& item) const { return !page_ || item.page == *page_; }

  // What stands in a cell of a table is one text. False where it is more than that.
  bool addCell(const std::vector<DItem>& items) {
    const auto isPara = [](const DItem& item) { return std::holds_alternative<ParaInfo>(item.what); };
    if (items.size() < 2 || !std::ranges::all_of(items, isPara)) return false;
    if (!isWanted(items.front())) return true;
    SheetCell cell = sheetReadCell(items, styles_);
    if (cell.text.empty()) return true;
    DItem& whole = parts_.emplace_back(items.front());
    whole.box = cell.place.text;
    texts_.push_back({&whole, whole.box.top - cell.place.line / 2, std::move(cell)});
    return true;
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
    const auto widthOf = [size](const istr& each) { return kDigit * size * static_cast<double>(each.size()); };
    parts.second.box.left = std::max(item.box.right - widthOf(text), item.box.left);
    // The white behind the name is where a column may begin.
    const double end = item.box.left + widthOf(sheetReadCell({parts.first}, styles_).text);
    parts.first.box.right = std::min(end, std::max(parts.second.box.left - 1, item.box.left));
    return parts;
  }

  // The numbers along an axis, which are as far from each other as their values. Empty where it says something else.
  static std::vector<DItem> partAxis(const DItem& item) {
    constexpr std::size_t kLeast = 3;
    constexpr double kSame = 0.01;  // of a step
    const auto& runs = std::get<ParaInfo>(item.what).runs;
    if (runs.size() != 1 || item.turn != 0) return {};
    const istr& text = runs.front().text;
    const double letter = item.box.width() / static_cast<double>(text.size());
    std::vector<DItem> numbers;
    double last = 0, step = 0;
    for (std::size_t at = 0, end = 0; at < text.size(); at = end + 1) {
      end = std::min(text.find(u' ', at), text.size());
      if (end == at) continue;
      const std::string figure = istrtoUTF8(text.substr(at, end - at));
      double value = 0;
      const auto [rest, error] = std::from_chars(figure.data(), figure.data() + figure.size(), value);
      if (error != std::errc() || rest != figure.data() + figure.size()) return {};
      if (numbers.size() == 1) step = value - last;
      if (numbers.size() > 1 && std::fabs(value - last - step) > kSame * std::fabs(step)) return {};
      last = value;
      DItem& number = numbers.emplace_back(item);
      std::get<ParaInfo>(number.what).runs.front().text = text.substr(at, end - at);
      number.box.left = item.box.left + letter * static_cast<double>(at);
      number.box.right = item.box.left + letter * static_cast<double>(end);
    }
    return numbers.size() < kLeast || step == 0 ? std::vector<DItem>() : numbers;
  }

  void addText(const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para || para->runs.empty() || !isWanted(item)) return;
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
    if (std::vector<DItem> numbers = partAxis(item); !numbers.empty()) {
      for (DItem& number : numbers) addText(parts_.emplace_back(std::move(number)));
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
      for (auto top = first, begin = first, next = begin; begin != end; begin = next) {
        ++row;
        const double half = begin->item->box.top - begin->line;
        next = std::find_if(begin, end, [&](const Text& text) { return begin->line - text.line > half; });
        std::stable_sort(begin, next, isBefore);
        for (auto text = begin; text != next; ++text) text->place = static_cast<std::size_t>(text - texts_.begin());
        if (begin > first && areAnswers(top, begin, next))
          --row;
        else
          top = begin;
        std::stable_sort(top, next, isBefore);
        for (auto text = top; text != next; ++text) text->cell.row = row;
      }
    }
  }

  // Whether a line says only what stands beside higher texts of the one above it, as the answer to a question of
  // several lines does.
  static bool areAnswers(Texts above, Texts line, Texts end) {
    constexpr double kLeast = 1.5, kMost = 8;  // lines; running text is higher
    return std::all_of(line, end, [above, line](const Text& text) {
      const Rect& box = text.item->box;
      const double high = 2 * (box.top - text.line);
      const auto isOver = [&box](const Text& other) { return rectOverlapX(other.item->box, box); };
      const auto isHigher = [&](const Text& other) {
        const Rect& question = other.item->box;
        return other.item->turn == 0 && question.bottom < text.line && question.height() > kLeast * high &&
               question.height() < kMost * high;
      };
      return text.item->turn == 0 && std::none_of(above, line, isOver) && std::any_of(above, line, isHigher);
    });
  }

  static bool isBefore(const Text& a, const Text& b) { return a.item->box.left < b.item->box.left; }

  const std::vector<CharStyle>& styles_;
  const std::optional<int> page_;  // the only one that is asked for
  std::deque<DItem> parts_;        // of paragraphs that are several cells
  std::vector<Text> texts_;
};

}  // namespace

SheetTable sheetReadOthers(const VNKContent& content, std::optional<int> page) {
  return OthersReader(content, page).Run();
}
