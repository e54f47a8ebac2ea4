// How the bulleted lists of a document look, level by level, so that a new one looks like those that are there.
//
// Lists that people make are noted in the catalogue (NamedStyles, Bullet). Before there are any, those count that were
// last seen on a page.
#pragma once

#include "dkd/layout/dktlstory.h"

struct DKListStyle {
  istr sign;
  DKFont* font = nullptr;
  DKObj fontObject;
  double size = 1;              ///< times that of the text behind it
  double start = 0, first = 0;  ///< see DKTLParaProps
  /// Where it isn't that of the text.
  const DKColourSpace* space = nullptr;
  std::vector<double> colour = {};
};

/// nullptr where the document has no such level.
const DKListStyle* dkDocGetListStyle(DKDoc* doc, int level);
/// Notes the lists of a story that was just made.
void dkDocSeeLists(const DKTLStory& story);
/// Notes an item whose list was made or changed, for the file too.
void dkDocStoreListStyle(const DKTLStory& story, std::uint32_t para);
