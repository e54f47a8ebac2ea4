// What the blanks of a paragraph's lines tell: who justifies text makes them wider, so that lines end at an edge. Where
// they are all as wide as each other, lines end at one place by chance.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct VNKLine;
struct VNKPage;

class VNKLineBlanks {
 public:
  /// `lines` of one paragraph, into VNKPage::lines. `edge`: whether much text around it ends at one place.
  VNKLineBlanks(const VNKPage& page, std::span<const std::uint32_t> lines, bool edge)
      : page_(page), lines_(lines), edge_(edge) {}

  /// Whether some were made as wide as an edge wants it.
  bool AreStretched() const;
  /// Whether the lines but the last one, which end between `shortest` and `right`, do so by chance.
  bool EndByChance(double right, double shortest) const;

 private:
  const VNKLine& line(std::size_t i) const;
  int countUnstretched(const VNKLine& full) const;
  bool areAlike(double right) const;
  bool isOnlyFullLine() const;
  bool areNearlyAlike(double apart) const;

  const VNKPage& page_;
  std::span<const std::uint32_t> lines_;
  bool edge_;
};

/// Whether a line was made as wide as an edge wants it, at which another one ends, too: its blanks are wider than those
/// of all lines in its letters that end elsewhere. Its paragraph goes on then, for nobody stretches a last line.
bool vnkLineIsStretched(const VNKPage& page, const VNKLine& line);
