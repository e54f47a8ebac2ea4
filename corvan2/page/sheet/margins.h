// The room that a page has for text: where lines begin and end, whatever happens to be written there now.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

struct VNKLine;
struct VNKPage;

/// How much wider than its letters a line may be for those who set it: the last slanted one leans into white of its
/// own, and printed files have rounded widths.
double vnkLineGetSlack(const VNKLine& line);

struct VNKMargins {
  /// The page has its lines and obstacles.
  VNKMargins(const VNKPage& page, std::uint16_t turn);

  /// Whether a line has its middle where titles have it: in that of the sheet, or between the margins.
  bool HasInMiddle(const VNKLine& line) const;
  /// Whether it ends where dates and senders of letters do.
  bool HasAtEnd(const VNKLine& line) const;

  double left = 0, right = 0;

 private:
  std::optional<double> findShown(const VNKPage& page, std::uint16_t turn) const;
  void findMiddles(const VNKPage& page, std::uint16_t turn);

  double middle_ = 0, mirrored_ = 0;  ///< of the sheet; a right margin as wide as the left one
  std::optional<double> shown_;       ///< a right one that lines or drawings end at
  std::vector<double> middles_;       ///< that several lines have, and the sheet nearly
};
