// Cuts a strip of text, pictures and grounds into pages, as browsers and word processors do.
//
// Lines and pictures that cross the foot of a page begin the next one, with all below them; grounds and borders are cut
// there. White at a cut goes. A box doesn't begin on a page that has nothing of its content.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

#include "corvan2/page/tree/pagenode.h"

enum class VNKStripKind : std::uint8_t {
  Line,    ///< of text
  Whole,   ///< a picture, a level rule, a sign
  Ground,  ///< a ground, a border, an upright line
  Note,    ///< at the foot of a page, which isn't cut
};

struct VNKStripThing {
  VNKStripKind kind;
  double left, right;
  double from, to;            ///< how far below the head of the strip it begins and ends; lines with their leading
  double size = 0;            ///< of letters
  int para = -1;              ///< the same number for the lines of one paragraph
  const void* row = nullptr;  ///< the same for what stands on one line, such as a formula with its fractions
  int frame = -1;             ///< the same for all of a table or a figure that stays whole
  double up = 0;              ///< of a line: so far its upper end is from its baseline
  int together = 2;           ///< so many lines of its paragraph stand together on a page of a browser
  bool title = false;         ///< stands above some of its text
  double needs = 0;           ///< so much room below its head; HUGE_VAL: it begins a page
  double keeps = 0;           ///< likewise, for what is below it
  double inset = 0;           ///< white above it where it begins a page
  double blank = 0;           ///< how far above it blank lines begin, which don't go at a cut
  int blanks = 0;             ///< how many they are
  double line = 0;            ///< how high one of them is
  double fits = HUGE_VAL;     ///< so much room is enough, though it is higher
  bool parts = false;         ///< what is below it may begin the next page, whatever keeps them together
  bool begins = false;        ///< its page, with nothing above it but its inset
  bool footless = false;      ///< the box that ends with it may do so on the next page, or this ground has no foot
  bool empty = false;         ///< a ground that begins on a page where nothing stands on it
  double spare = 0;           ///< so much white at its foot may lie beyond that of its page
  // Where it comes to.
  int page = -1;   ///< the first one, counted from the head of the strip
  int last = -1;   ///< of a ground
  double at = 0;   ///< how far below the head of that page it begins
  double end = 0;  ///< and ends on the last one
};

/// A level line, as between rows.
inline bool vnkStripIsRule(const VNKStripThing& thing) {
  return thing.kind == VNKStripKind::Whole && thing.to - thing.from < kVNKNodeThin;
}

struct VNKStripHabits {
  bool first = false, last = false;  ///< which line of a paragraph may stand by itself on its page
  bool feet = false;                 ///< the foot of a box may not: its last line goes along
  bool rules = false;                ///< nor may the line below a row
  bool pictures = false;             ///< may end a page, though text stands right below them
  bool whole = false;                ///< rows between two lines are never cut
  bool strict = false;               ///< nothing reaches a hair beyond the end of a page
  int level = 0;                     ///< so many pages, which are columns, end at one height where the strip ends
};

/// `heights`: of the pages; more of them are as high as the last one. Returns where they begin.
std::vector<double> vnkStripCut(std::vector<VNKStripThing>& things, const std::vector<double>& heights,
                                VNKStripHabits habits);
