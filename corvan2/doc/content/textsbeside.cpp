#include "corvan2/doc/content/textsbeside.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kApart = 6;      // points of white between columns
constexpr double kTouch = 2;      // points that two may reach into each other's rows
constexpr double kHighest = 0.4;  // of the page; what is higher is a page in columns
constexpr double kLines = 1.6;    // that a text of several has, at least
constexpr double kBefore = 2;     // points from the edge of a cell to its text

struct Band {
  double top = 0, bottom = 0;
  std::vector<std::size_t> items = {};
};

struct Column {
  double left, right;
  std::vector<std::size_t> items = {};
  Rect box = {};
  bool text = false;
};

class BesideFinder {
 public:
  explicit BesideFinder(VNKPageItems& items) : items_(items) {}

  void Run() {
    std::vector<std::vector<Column>> found;
    const std::vector<Band> bands = findBands();
    for (std::size_t first = 0, end; first < bands.size(); first = end) {
      Band all = bands[first];
      for (end = first + 1; end < bands.size() && goesOn(all, bands[end]); ++end) join(all, bands[end]);
      if (std::vector<Column> columns = findColumns(all); columns.size() > 1 && isPlaced(all, columns))
        found.push_back(std::move(columns));
    }
    place(found);
  }

 private:
  // What stands between two gaps that run over all of the page.
  std::vector<Band> findBands() const {
    std::vector<std::size_t> order;
    for (std::size_t i = items_.before; i < items_.size(); ++i) order.push_back(i);
    std::ranges::stable_sort(order, std::greater(), [this](std::size_t i) { return items_[i].box.top; });
    std::vector<Band> bands;
    for (const std::size_t i : order) {
      const Rect& box = items_[i].box;
      if (bands.empty() || box.top < bands.back().bottom + kTouch) bands.push_back({box.top, box.bottom});
      bands.back().bottom = std::min(bands.back().bottom, box.bottom);
      bands.back().items.push_back(i);
    }
    return bands;
  }

  static void join(Band& above, const Band& below) {
    above.bottom = below.bottom;
    above.items.insert(above.items.end(), below.items.begin(), below.items.end());
  }

  // Near below the others, and in the same columns.
  bool goesOn(const Band& above, const Band& below) const {
    constexpr double kNear = 14;  // points
    if (above.bottom - below.top > kNear) return false;
    Band both = above;
    join(both, below);
    const std::size_t columns = findColumns(both).size();
    return columns > 1 && columns >= std::max(findColumns(above).size(), findColumns(below).size());
  }

  std::vector<Column> findColumns(const Band& band) const {
    std::vector<std::size_t> order = band.items;
    std::ranges::stable_sort(order, {}, [this](std::size_t i) { return items_[i].box.left; });
    std::vector<Column> columns;
    for (const std::size_t i : order) {
      const Rect& box = items_[i].box;
      if (columns.empty() || box.left > columns.back().right + kApart) columns.push_back({box.left, box.right});
      Column& column = columns.back();
      column.right = std::max(column.right, box.right);
      column.box = rectAddRect(column.box, box);
      column.text |= !std::holds_alternative<PictureInfo>(items_[i].what);
      column.items.push_back(i);
    }
    for (Column& column : columns) std::ranges::sort(column.items);  // as people read them
    return columns;
  }

  // Running text fills its lines, and is no address.
  bool isProse(const DItem& item) const {
    constexpr double kMany = 3.5, kWide = 20;  // lines; sizes of the letters
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && item.box.height() > kMany * para->props.leading && item.box.width() > kWide * items_.GetSize(*para);
  }

  // Whether two texts have a height in common: the date of a letter may stand at the right below who sends it, and
  // above what it is about.
  bool areBeside(const std::vector<Column>& columns) const {
    const auto isLevel = [this](std::size_t i, std::size_t other) {
      const Rect &a = items_[i].box, &b = items_[other].box;
      return std::min(a.top, b.top) - std::max(a.bottom, b.bottom) > kTouch;
    };
    for (const Column& column : columns)
      for (const Column& other : columns)
        for (const std::size_t i : column.items)
          if (&column != &other && std::ranges::any_of(other.items, [&](std::size_t each) { return isLevel(i, each); }))
            return true;
    return false;
  }

  bool isPlaced(const Band& band, const std::vector<Column>& columns) const {
    if (band.top - band.bottom > kHighest * dkPageGetShownHeight(items_.page)) return false;
    const bool flows = std::ranges::any_of(band.items, [this](std::size_t i) {
      const DItem& item = items_[i];
      return item.column.count > 1 || item.turn != 0 || isProse(item);
    });
    const auto hasLines = [this](const Column& column) {
      const ParaInfo* first = nullptr;
      for (const std::size_t i : column.items)
        if (!first) first = std::get_if<ParaInfo>(&items_[i].what);
      return column.text && (!first || column.box.height() > kLines * first->props.leading);
    };
    return !flows && areBeside(columns) && std::ranges::all_of(columns, &Column::text) &&
           std::ranges::count_if(columns, hasLines) > 1;
  }

  void place(const std::vector<std::vector<Column>>& found) {
    std::vector<DItem> tables;
    std::set<std::size_t> gone;
    std::map<std::size_t, std::size_t> places;  // of tables, by the first item that each has
    for (const std::vector<Column>& columns : found) {
      std::size_t first = items_.size();
      for (const Column& column : columns) first = std::min(first, column.items.front());
      places[first] = tables.size();
      tables.push_back(makeTable(columns));
      for (const Column& column : columns) gone.insert(column.items.begin(), column.items.end());
    }
    for (std::size_t i = items_.size(); i-- > items_.before;) {
      if (const auto table = places.find(i); table != places.end()) {
        items_[i] = std::move(tables[table->second]);
        items_.starts[i] = VNKPageItems::kNowhere;
      } else if (gone.contains(i)) {
        items_.Erase(i);
      }
    }
  }

  DItem makeTable(const std::vector<Column>& columns) const {
    DItem item{.page = items_.index};
    VNKTable table;
    table.placed = true;
    table.rows.resize(1);
    double lowest = HUGE_VAL;
    for (std::size_t at = 0; at < columns.size(); ++at) {
      const Column& column = columns[at];
      const double left = column.left - kBefore;
      const double right = at + 1 < columns.size() ? columns[at + 1].left - kBefore
                                                   : std::max(items_.text.right, column.right) + kBefore;
      table.columns.push_back(right - left);
      VNKTableCell& cell = table.rows[0].emplace_back();
      cell.box = {column.box.top, left, column.box.bottom, right};
      for (const std::size_t i : column.items) {
        lowest = std::min(lowest, items_[i].box.bottom);
        cell.items.push_back(items_[i]);
        countFrom(left, cell.items.back());
      }
      item.box = rectAddRect(item.box, column.box);
    }
    table.spaceAfter = whiteBelow(lowest);
    item.what = std::move(table);
    return item;
  }

  double whiteBelow(double bottom) const {
    double white = kVNKMostWhite;
    bool any = false;
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      if (items_[i].box.top > bottom + kTouch) continue;
      white = std::min(white, std::max(bottom - items_[i].box.top, 0.0));
      any = true;
    }
    return any ? white : 0;
  }

  // Indents counted from the column of the page.
  static void countFrom(double left, DItem& item) {
    auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para) return;
    DKTLParaProps& props = para->props;
    const double begin = std::min(props.start, props.first);
    const double own = std::max(item.box.left - left - kBefore, 0.0);
    props.end = 0;
    if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) {
      props.start = props.first = 0;
      return;
    }
    props.start += own - begin;
    props.first += own - begin;
    for (std::size_t i = 0; props.tabs && i < props.tabs->size(); ++i) (*props.tabs)[i].at += own - begin;
  }

  VNKPageItems& items_;
};

}  // namespace

void vnkItemsPlaceBeside(VNKPageItems& items) {
  BesideFinder(items).Run();
}
