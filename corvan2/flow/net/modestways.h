// Where an edit would harm its page, its text is brought there in more modest ways, from the one that is seen least on:
//
// - a single word that is longer than its blank keeps to the white around that;
// - its lines end before what stands beside them;
// - it gets the white beside, below and above it;
// - the lines of a list come closer;
// - letters come closer and get a little smaller, see formfit.h;
// - its row grows, where white further down makes room for that, see whitebelow.h;
// - letters get smaller, and at last so small that one can just read them;
// - it goes on in the nearest white, see nearwhite.h.
//
// Each way is looked at, kept when it does less harm, and taken back otherwise. The next edit begins with the text as
// it was written, so nothing of that stays when it is short again.
#pragma once

#include <climits>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/flow/net/formfit.h"
#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/net/pageguard.h"
#include "global/quad.h"

/// A place that a line is to leave free, as far from where it stands.
struct VNKLineStop {
  std::uint32_t first;  ///< character of the line, which may have another number when its text is brought back
  Point from;
  Rect place;
};

/// Stands around an edit, for which the text is as it was written.
class VNKModestWays {
 public:
  explicit VNKModestWays(DKTLStory& story);
  /// Edits it and brings it to its pages. `given`: the edit decides how wide its frame is. Returns 0 or an error code.
  using Step = std::function<int(DKTLStory&)>;
  int Bring(const Step& edit, bool given = false);

 private:
  bool stayGrown(const Step& edit, int& error);
  VNKHarm look() const;
  bool isBetter(const VNKHarm& now, const VNKHarm& before) const;
  int run();
  int tryWay(const Step& way, const Step& back);
  int stay();
  int fitIn(const VNKHarm& first);
  int fitAtHome(const VNKHarm& first);
  int endBefore();
  int fitWord();
  int endAbove();
  const VNKNeighbours& others() const;
  Rect findWhite() const;
  int widen();
  int reachLower();
  int goUp();
  int growRow();
  int endAtWhite();
  int closeUp();
  int shrink(double least);
  int shrinkBeside(double least, const VNKHarm& before, std::vector<VNKLineStop> beside);
  int goOnInWhite();
  int goOnThere();
  int leaveWhite();
  int partRows();
  int takeRowsBack();
  int keepToItsLines();
  int takeAllBack();

  DKTLStory& story_;
  const VNKPageGuard guard_;
  const bool staysGrown_;      ///< until the edit shows that it needs another height
  const bool grown_;           ///< its row was higher until now, see whitebelow.h
  const bool isMap_;           ///< where each way would take as long as people wait for a key
  const bool single_;          ///< each of its lines is a paragraph
  std::optional<Rect> white_;  ///< where its rest stood until now, see nearwhite.h
  VNKFormFit fit_;
  VNKHarm harm_;
  mutable std::optional<VNKNeighbours> others_;
  mutable std::pair<bool, double> othersMoved_;  ///< how far when they were found
  bool clean_ = false;                           ///< a way is to leave no harm, not only less
  static constexpr int kNotTried = INT_MAX;
  int left_ = kNotTried;  ///< harm that the last way would have left, which was taken back
};
