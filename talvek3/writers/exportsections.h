// Pages of exports as office programs count them: parts of a document with one size, one set of margins, and numbers
// that count on.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "corvan2/doc/items/ditem.h"

/// Pages that follow each other and are as large as each other. Lengths are in points.
struct ExportSection {
  double width = 612, height = 792, left = 72, right = 72, top = 72, bottom = 72;
  std::vector<int> pages = {};
  int number = 1;           ///< of its first page
  char numbers = 'D';       ///< how they are written, as DKPageLabel::style
  bool countsAnew = false;  ///< its numbers don't go on from those before
  bool placed = false;      ///< one page, whose texts are in VNKContent::placed
  const VNKHeads* heads = nullptr;
};

/// At least one, in the order of the pages. Margins are those that most of its pages keep free.
std::vector<ExportSection> exportFindSections(const VNKContent& content);

/// Points below what ends above wide white, on pages that have much of it: letters, titles, and exams with room to
/// write in. What stood there still has room on its page.
std::map<const DItem*, double> exportFindWhite(const VNKContent& content, const std::vector<ExportSection>& sections);

/// Whether the second of two items that follow each other begins another of the lists that stand beside each other.
bool exportBeginsList(const DItem& before, const DItem& item);

/// Whether the text ends in columns that were as long as each other, far above the end of their page: other programs
/// make them so where another section follows. On a full page there is no room for one.
bool exportLevelsColumns(const std::vector<DItem>& items, const ExportSection& section);

/// From the upper and the lower edge: they stand where they did, but leave the text its room.
double exportFindHeaderPlace(const ExportSection& section);
double exportFindFooterPlace(const ExportSection& section);
