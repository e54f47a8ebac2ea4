// Boxes to tick that stand among words: drawn ones, which printed forms have, and fields. What is in them is an answer,
// and where they stand between the words tells to which.
#pragma once

#include <cstdint>
#include <set>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"

struct DKPage;

struct VNKTickBox {
  Rect box;                                 ///< in page space
  istrview sign;                            ///< the letter that looks so
  std::vector<const DKVisual*> drawn = {};  ///< none for a field
  int field = -1;                           ///< into dkPageGetWidgets
  std::string_view kind = {};               ///< of the field, as TextRun::field
};

/// What a field shows, and its name in styles; the latter is empty for those that are no boxes.
istrview vnkFieldGetTick(DKPage* page, const DKDict* widget);
std::string_view vnkFieldGetTickKind(const DKDict* widget);

class VNKTickBoxes {
 public:
  /// Before anything of a page is read.
  void Begin(DKPage* page, int index, const std::vector<DKTLStory*>& stories);
  /// The ones right before a letter, or right behind it.
  std::vector<const VNKTickBox*> Find(const DKTLStory& story, std::uint32_t at, bool behind) const;
  /// Those that are drawn so are told in another way, as bullets of a list are.
  void Drop(const DKVisual* drawn);
  /// Whether bullets that are drawn so are ticked, which no list can tell.
  bool IsTicked(const DKVisual* drawn) const;

  void SetWritten(const VNKTickBox& box) {
    if (box.field >= 0) written_.emplace(page_, box.field);
  }
  /// Pages with the numbers of those of their fields that stand in texts already.
  const std::set<std::pair<int, int>>& written() const { return written_; }

 private:
  struct Place {
    std::uint32_t at;
    bool behind;
    std::size_t box;
    double x;  ///< in the order in which its line is read
  };

  void place(DKPage* page, std::size_t box, const std::vector<DKTLStory*>& stories);

  int page_ = 0;
  std::vector<VNKTickBox> boxes_;
  std::unordered_map<const DKTLStory*, std::vector<Place>> places_;
  std::set<std::pair<int, int>> written_;
};
