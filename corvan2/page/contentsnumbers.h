// The page numbers of contents: dots lead to most of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct VNKLine;
struct VNKPage;

class VNKContentsNumbers {
 public:
  /// So many dots lead to a number. In narrow columns there is room for fewer; elsewhere three of them are an ellipsis.
  static constexpr std::size_t kDots = 4;

  explicit VNKContentsNumbers(const VNKPage& page) : page_(page) {}

  /// Reads lines, or pieces of them, that stand beside each other.
  void ReadRow(std::span<const std::uint32_t> lines);
  /// When all rows are read: those of chapters have no dots, but stand near to the others, which the number at the head
  /// of the page doesn't. `lines`: all of them, from top to bottom.
  void FindChapters(std::span<const std::uint32_t> lines);
  /// Whether a line is such a number, or ends its row as one does.
  bool Has(const VNKLine& line) const;

 private:
  struct Number {
    std::uint16_t turn;
    double right, base;
  };
  bool isNear(const VNKLine& line, double near) const;

  const VNKPage& page_;
  std::vector<Number> numbers_;
  std::size_t mostDots_ = 0;
};
