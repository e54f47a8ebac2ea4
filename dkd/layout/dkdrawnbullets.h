// Bullets that are no letters: browsers draw a disc, a ring or a square before the first line of an item, and some
// fonts have a picture of one that says nothing of what it is.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

/// What is drawn on a page that looks like a bullet, in the upright space of a text.
struct DKTLBulletPath {
  DKVisual* drawn;  ///< a path, or a text
  istrview sign;    ///< the letter that looks so
  Rect box;

  double Middle() const { return (box.top + box.bottom) / 2; }
};

class DKTLBulletPaths {
 public:
  /// `turn`: from the upright space to that of the page.
  DKTLBulletPaths(DKPage* page, const DKMatrix& turn);
  /// The one before a line that begins there; nullptr without one. A single one on its page may mark anything, unless
  /// the document says that it is the label of an item.
  const DKTLBulletPath* FindBefore(Point begin, double size) const;

 private:
  bool hasOthersBelow(const DKTLBulletPath& bullet) const;

  DKPage* page_;
  std::vector<DKTLBulletPath> paths_;  ///< by their middle, upwards
};

struct DKTLDrawnBullet {
  std::uint32_t para = 0;
  DKVisual* drawn = nullptr;
  istrview sign;           ///< the letter that looks so
  double first = 0;        ///< where it begins, from the edge of its frame
  double text = 0;         ///< where the item's text does
  double start = 0;        ///< and its other lines: there, or below the bullet
  std::uint8_t level = 1;  ///< of the list
};
/// In the order of their paragraphs. `onlyHanging`: not those of items whose other lines begin elsewhere than their
/// first words, such as below the bullet.
std::vector<DKTLDrawnBullet> dkTLFindDrawnBullets(const DKTLStory& story, bool onlyHanging = true);
/// Its paragraph is an item then.
void dkTLTakeDrawnBullet(const DKTLDrawnBullet& bullet, DKTLParaProps& props);
/// What its letter is painted with, and how it goes when that comes.
const DKColour& dkTLDrawnBulletGetColour(const DKVisual* drawn);
void dkTLDrawnBulletHide(DKPage* page, DKVisual* drawn);
