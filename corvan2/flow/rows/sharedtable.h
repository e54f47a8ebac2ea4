// A table whose columns share its width as browsers do it (columnneeds.h), found by where its texts stand.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

#include "corvan2/flow/rows/columnneeds.h"
#include "corvan2/flow/rows/sidemoves.h"
#include "dkd/layout/dktlstory.h"

/// In points: so near to the edge of a column its lines stand.
constexpr double kVNKOnSharedEdge = 1.5;

struct VNKSharedCell {
  std::shared_ptr<DKTLStory> story;  ///< nullptr for the edited one
  DKPage* page = nullptr;
  int first = 0, end = 0;      ///< columns
  VNKColumnNeeds needs;        ///< of its text alone
  double left = 0, right = 0;  ///< of its lines, when the table was read
  bool isHead = false;         ///< it names its column or row
  VNKSide side = VNKSide::Left;
  double off = 0;                 ///< so far right of where the rule puts it
  double before = 0, behind = 0;  ///< white within a ground around its words, such as that of a keyboard's key

  VNKColumnNeeds GetNeeds() const { return {needs.least + before + behind, needs.most + before + behind}; }
};

struct VNKSharedTable {
  bool shared = true;  ///< as that rule has it; else it was made otherwise
  struct OnPage {
    DKPage* page;
    double top, bottom;
  };
  std::vector<OnPage> pages;                   ///< that of the edited text first
  Rect box;                                    ///< there, with its lines, when it was read
  std::unordered_set<const DKVisual*> drawn;   ///< lines and grounds, which may reach farther down since
  std::unordered_set<const DKVisual*> around;  ///< a card: only its left side moves
  double before = 0, behind = 0;               ///< white between the edges of a column and its texts
  std::vector<double> edges;                   ///< of its columns
  std::vector<char> whole;                     ///< columns whose texts are never broken
  std::vector<VNKSharedCell> cells;
  std::size_t own = 0;  ///< the cell of the edited text

  /// Nobody has said how wide it is, and its texts have room on their lines: then it gets as wide as they need.
  struct Free {
    double most;    ///< so wide at most
    VNKSide keeps;  ///< what of it stays where it is
  };
  std::optional<Free> free;

  std::size_t CountColumns() const { return whole.size(); }
  VNKSharedCell& GetOwn() { return cells[own]; }
  /// How wide its columns need to be, with the white in them.
  std::vector<VNKColumnNeeds> GetNeeds() const;
  /// Where the edges of the columns are to be for the texts that it has now.
  std::vector<double> ShareOut() const;
  /// Where the text of a cell may begin and has to end.
  std::pair<double, double> GetRoom(const VNKSharedCell& cell, const std::vector<double>& columns) const {
    return {columns[static_cast<std::size_t>(cell.first)] + before + cell.before,
            columns[static_cast<std::size_t>(cell.end)] - behind - cell.behind};
  }
};

/// What a text needs when nothing breaks its lines but their author.
VNKColumnNeeds vnkStoryGetNeeds(const DKTLStory& story);

/// The table around a text; nullptr when it stands in none. `last`: the one that was read before, if any was.
std::shared_ptr<VNKSharedTable> vnkStoryFindSharedTable(const DKTLStory& story, const VNKSharedTable* last);
