// What a text can do where it stands when an edit would harm its page, see modestways.h for the order. Each way is
// looked at, kept when it does less harm, and taken back otherwise.
#pragma once

#include <climits>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/flow/net/formfit.h"
#include "corvan2/flow/net/pageguard.h"
#include "corvan2/flow/net/storyframe.h"
#include "corvan2/flow/net/whitebelow.h"

/// Stands around an edit, for which the text is as it was written.
class VNKWaysAtHome {
 protected:
  using Step = std::function<int(DKTLStory&)>;
  explicit VNKWaysAtHome(DKTLStory& story);

  VNKHarm look() const;
  /// What else is seen on its page.
  const VNKNeighbours& others() const;
  /// A single word that is longer than its blank.
  int fitWord();
  /// Its lines end before what stands beside them.
  int endBefore();
  /// Smaller letters where the frame itself has no room: on maps nobody looks around.
  int fitFrame();
  /// All other ways. `first`: the harm before any of them; `below`: the way of a new line that goes on below its row.
  int fitAtHome(const VNKHarm& first, const std::function<int()>& below);
  /// No white of the page holds it either: letters that one can make out are better than none.
  int shrinkToSpecks();
  int growNarrowRow();
  /// Between upright lines, in the head of a form.
  bool isInHead() const;
  bool isLabelOfForm() const;
  int shrinkLabel(double least);
  /// Its row was to grow, but that did harm.
  int takeRowsBack(VNKWhiteFor what);

  DKTLStory& story_;
  const VNKPageGuard guard_;
  const bool staysGrown_;      ///< until the edit shows that its row needs another height
  const bool grown_;           ///< its row was higher until now, see whitebelow.h
  const bool isMap_;           ///< where each way would take as long as people wait for a key
  const bool single_;          ///< each of its lines is a paragraph
  std::optional<Rect> white_;  ///< where its rest stood until now, see nearwhite.h
  VNKFormFit fit_;
  VNKHarm harm_;
  mutable std::optional<VNKNeighbours> others_;
  bool clean_ = false;  ///< a way is to leave no harm, not only less

 private:
  bool isBetter(const VNKHarm& now, const VNKHarm& before) const;
  int tryWay(const Step& way, const Step& back);
  Rect findWhite() const;
  double findGround() const;
  double getLeastSize() const;
  double getSpeckSize() const;
  int endAbove();
  DKTLPush findWider() const;
  int widen();
  double findWhiteBehind() const;
  int fitName(double least);
  int reachLower();
  int goUp();
  std::optional<double> findRowFloor() const;
  bool isShredded() const;
  int growRow(double least);
  int goOnBehind();
  int endAtWhite();
  int closeUp();
  int shrink(double least);
  int shrinkBeside(double least, const VNKHarm& before, std::vector<VNKLineStop> beside);

  double grownTo_ = -HUGE_VAL;       ///< how far down it would go in letters of its own size
  bool tooDeep_ = false;             ///< that is farther than rows grow
  mutable bool othersFree_ = false;  ///< story_.freeFoot when they were found
  static constexpr int kNotTried = INT_MAX;
  int left_ = kNotTried;  ///< harm that the last way would have left, which was taken back
};
