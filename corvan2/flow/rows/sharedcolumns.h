// Tables of web pages, whose columns share their width anew when a text in one of them gets longer or shorter.
//
// No file says that a browser has set it. But when all texts of a table stand where its rule puts them (columnneeds.h),
// this was so, and the next text is to have its room in the same way. Other tables keep their columns.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/state/knownstories.h"
#include "dkd/layout/dktlstory.h"

struct VNKSharedTable;

/// Stands around an edit of a story.
class VNKSharedColumns {
 public:
  explicit VNKSharedColumns(const DKTLStory& story);
  ~VNKSharedColumns();
  VNKSharedColumns(const VNKSharedColumns&) = delete;
  VNKSharedColumns& operator=(const VNKSharedColumns&) = delete;

  /// Whether they decide how wide the frame of the text is.
  bool GiveWidth() const { return given_; }
  /// Within the edit, behind it: columns get the width that they have with the new text, with all that stands in them.
  int Share(DKTLStory& story);
  /// The edit has failed: all goes back.
  void TakeBack(DKTLStory& story);
  /// When all is done: the frames of the other texts are as wide as their cells, and their lines end there.
  int FitOthers(DKTLStory& story, std::vector<DKTLDamage>& damage, VNKChangeStory change);

 private:
  bool fitOthers(std::vector<DKTLDamage>& damage, VNKChangeStory change, int& error);

  DKPage* page_ = nullptr;
  std::shared_ptr<VNKSharedTable> table_;
  std::vector<double> before_;  ///< the edges of its columns
  bool given_ = false;
};

/// Stands around the deletion of rows: one of them may have been the reason why a column is so wide.
class VNKRowsGo {
 public:
  VNKRowsGo(DKPage* page, const std::unordered_set<const DKVisual*>& texts);
  /// When they are gone.
  int Share(VNKChangeStory change) const;

 private:
  std::shared_ptr<VNKSharedTable> table_;
  DKPage* page_ = nullptr;
  const DKText* staying_ = nullptr;  ///< a text of the table there
};
