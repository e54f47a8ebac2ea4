// Where an edit would harm its page, its text is brought there in more modest ways. Each is tried as long as harm is
// left, and kept when it does less:
//
// - the lines end before what stands beside them;
// - a text of single lines gets the white beside it, and others a little more below them;
// - letters come closer and get smaller, see formfit.h.
#pragma once

#include <cstddef>
#include <functional>

#include "corvan2/flow/formfit.h"
#include "corvan2/flow/pageguard.h"

/// Stands around an edit, for which the text is as it was written.
class VNKModestWays {
 public:
  explicit VNKModestWays(DKTLStory& story);
  /// Edits it and brings it to its pages. Returns 0 or an error code.
  int Bring(const std::function<int(DKTLStory&)>& edit);

 private:
  int run();
  int tryWay(const std::function<int(DKTLStory&)>& way, const std::function<int(DKTLStory&)>& back);
  int endBefore();
  int widen();
  int reachLower();

  DKTLStory& story_;
  const VNKPageGuard guard_;
  const bool single_;   ///< each of its lines is a paragraph
  VNKFormFit fit_;
  VNKHarm harm_;
};
