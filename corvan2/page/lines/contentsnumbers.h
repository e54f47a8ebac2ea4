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
  /// Whether dots lead on from a text. Some programs write two at a time: `behind` are the pieces behind it, which may
  /// go on with those that it has already.
  bool AreLeaders(const VNKLine& text, std::span<const std::uint32_t> behind) const;

 private:
  std::size_t countDots(const VNKLine& line) const;
  struct Number {
    std::uint16_t turn;
    double right, base;
  };
  bool isNear(const VNKLine& line, double near) const;

  const VNKPage& page_;
  std::vector<Number> numbers_;
  std::size_t mostDots_ = 0;
};
