// Bullets that are no letters: browsers draw a disc, a ring or a square before the first line of an item.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKPathObject;

struct DKTLDrawnBullet {
  std::uint32_t para = 0;
  DKPathObject* path = nullptr;
  istrview sign;           ///< the letter that looks so
  double first = 0;        ///< where it begins, from the edge of its frame
  double text = 0;         ///< where the item's text does
  std::uint8_t level = 1;  ///< of the list
};
/// In the order of their paragraphs. A single one of its kind is none, for it may mark anything.
std::vector<DKTLDrawnBullet> dkTLFindDrawnBullets(const DKTLStory& story);
/// Its paragraph is an item then.
void dkTLTakeDrawnBullet(const DKTLDrawnBullet& bullet, DKTLParaProps& props);
