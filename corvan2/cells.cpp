// Cells: in a table, lines below each other do not belong together, but those beside each other are a row.
//
// Columns of prose have long paragraphs, and their lines agree by chance only. Columns of a table have short ones that
// begin on the same baselines.
#include <algorithm>
#include <cmath>

#include "corvan2/vnkpage.h"

namespace {

constexpr double kShort = 0.6;      // of the paragraphs that have one line
constexpr double kAgreeing = 0.6;   // of those that begin beside one of the neighbour
constexpr double kSameRow = 0.15;   // ems
constexpr std::size_t kMost = 400;  // frames; a map has more

class CellFinder {
 public:
  explicit CellFinder(VNKPage& page) : page_(page) {}

  void Run() {
    std::vector<VNKGalley>& galleys = page_.galleys;
    if (galleys.size() > kMost) return;
    std::vector<char> columns(galleys.size());
    for (std::size_t i = 0; i < galleys.size(); ++i)
      columns[i] =
          hasShortParas(galleys[i]) && std::any_of(galleys.begin(), galleys.end(), [&](const VNKGalley& other) {
            return &other != &galleys[i] && isBeside(galleys[i], other);
          });
    std::vector<VNKGalley> result;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i])
        splitInto(result, galleys[i]);
      else
        result.push_back(std::move(galleys[i]));
    }
    galleys = std::move(result);
  }

 private:
  const VNKLine& head(const VNKGalley& galley, const VNKPara& para) const {
    return page_.lines[galley.lines[para.first]];
  }
  static bool hasShortParas(const VNKGalley& galley) {
    const auto isShort = [](const VNKPara& para) { return para.end - para.first == 1; };
    const auto count = std::count_if(galley.paras.begin(), galley.paras.end(), isShort);
    return galley.paras.size() > 1 && static_cast<double>(count) >= kShort * static_cast<double>(galley.paras.size());
  }
  bool isBeside(const VNKGalley& galley, const VNKGalley& other) const {
    if (other.turn != galley.turn || other.running) return false;
    if (other.box.left < galley.box.right && other.box.right > galley.box.left) return false;
    const auto agrees = [&](const VNKPara& para) {
      const VNKLine& line = head(galley, para);
      return std::any_of(other.paras.begin(), other.paras.end(), [&](const VNKPara& beside) {
        return std::abs(head(other, beside).base - line.base) < kSameRow * line.size;
      });
    };
    const auto count = std::count_if(galley.paras.begin(), galley.paras.end(), agrees);
    return count > 1 && static_cast<double>(count) >= kAgreeing * static_cast<double>(galley.paras.size());
  }

  // Each paragraph becomes a frame as wide as the column.
  void splitInto(std::vector<VNKGalley>& result, const VNKGalley& column) const {
    for (const VNKPara& para : column.paras) {
      VNKGalley cell = column;
      cell.cell = true;
      cell.lines.assign(column.lines.begin() + para.first, column.lines.begin() + para.end);
      cell.paras = {{0, para.end - para.first, para.props}};
      cell.paras[0].props.spaceAfter = 0;
      cell.box.top = head(column, para).top;
      cell.box.bottom = page_.lines[cell.lines.back()].bottom;
      cell.lowest = para.end < column.lines.size() ? std::min(page_.lines[column.lines[para.end]].top, cell.box.bottom)
                                                   : column.lowest;
      result.push_back(std::move(cell));
    }
  }

  VNKPage& page_;
};

}  // namespace

void vnkPageFindCells(VNKPage& page) {
  CellFinder(page).Run();
}
