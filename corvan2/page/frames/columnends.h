// Columns that go on below the end of the one beside them: nothing stands there that would keep their text back.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct VNKGalley;
struct VNKLine;
struct VNKPage;

class VNKColumnEnds {
 public:
  /// The page has its lines.
  explicit VNKColumnEnds(const VNKPage& page);

  /// `right`, unless a frame would reach into the next column there: then the end of its own.
  double Keep(const VNKGalley& galley, double right) const;

 private:
  struct Column {
    std::uint16_t turn;
    double left, right;
    double top, bottom;  ///< where it goes on alone
    double next;         ///< where the one beside it begins
  };
  double findBetween(const VNKGalley& galley) const;
  double findDrawnLater(const VNKGalley& galley) const;
  std::span<const VNKLine* const> findLines(double above, double below) const;

  const VNKPage& page_;
  std::vector<const VNKLine*> rising_;  ///< by their baselines
  std::vector<Column> columns_;
};
