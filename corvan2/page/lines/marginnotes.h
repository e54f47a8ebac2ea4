// Notes in the margin may come as near to running text as two words to each other. The edges of that text tell them
// apart.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "global/quad.h"

struct VNKGalley;
struct VNKLine;
struct VNKPage;
struct VNKWord;

class VNKMarginNotes {
 public:
  explicit VNKMarginNotes(const VNKPage& page) : page_(page) {}

  /// A word or piece of a line that stands behind another one.
  struct Next {
    double left, base, size;
    std::uint16_t turn;
  };
  bool IsBefore(const VNKLine& note, const Next& text) const;
  bool IsBehind(const VNKLine& text, const Next& note) const;
  /// Whether a frame holds names that are set right, as they stand in the margin. They belong to the text beside them.
  /// The page's lines are complete then.
  bool AreNames(const VNKGalley& galley) const;

 private:
  using Edges = std::map<std::uint16_t, std::vector<double>>;  ///< of all words in each direction, ascending
  bool isWord(std::uint16_t turn, const VNKWord& word) const;
  const std::vector<double>& find(Edges& edges, std::uint16_t turn, double VNKWord::*side) const;
  bool isEdge(std::uint16_t turn, double at) const;
  const std::vector<const VNKLine*>& findShort(std::uint16_t turn) const;
  bool isStacked(const Next& letter) const;
  std::vector<Point> findStacked() const;

  const VNKPage& page_;
  mutable Edges begins_, ends_;  ///< found when somebody asks
  /// Likewise, lines of a few words in each direction, by where they end.
  mutable std::map<std::uint16_t, std::vector<const VNKLine*>> short_;
  mutable double largest_ = 0;  ///< size of theirs
  /// Likewise, letters of words that run down beside the text, one below the other.
  mutable std::optional<std::vector<Point>> stacked_;
};
