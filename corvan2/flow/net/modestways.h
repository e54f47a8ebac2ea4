// Where an edit would harm its page, its text is brought there in more modest ways, from the one that is seen least on:
//
// - a single word that is longer than its blank keeps to the white around that;
// - in a box of a diagram it keeps to the middle of that;
// - its lines end before what stands beside them;
// - it gets the white beside, below and above it;
// - the lines of a list come closer;
// - letters come closer and get a little smaller, see formfit.h;
// - its row grows, where white further down makes room for that, see whitebelow.h;
// - new lines go on right behind its last word;
// - letters get smaller, as far as people can read them on paper;
// - it goes on in the nearest white, see nearwhite.h; if that is far away, the row of a narrow cell grows with smaller
//   letters;
// - where there is none, letters get so small that one can just make them out.
//
// Each way is looked at, kept when it does less harm, and taken back otherwise. The next edit begins with the text as
// it was written, so nothing of that stays when it is short again.
#pragma once

#include "corvan2/flow/net/waysathome.h"

/// Stands around an edit, for which the text is as it was written.
class VNKModestWays : private VNKWaysAtHome {
 public:
  explicit VNKModestWays(DKTLStory& story) : VNKWaysAtHome(story) {}
  /// Edits it and brings it to its pages. `given`: the edit decides how wide its frame is. Returns 0 or an error code.
  int Bring(const std::function<int(DKTLStory&)>& edit, bool given = false);

 private:
  bool stayGrown(const Step& edit, int& error);
  int run();
  bool growsHead() const;
  int stay();
  int fitIn(const VNKHarm& first);
  int goOnInWhite();
  int goOnThere();
  int showThere(bool newLine = false);
  int leaveWhite();
  int partRows();
  int keepToItsLines();
  int takeAllBack();
};
