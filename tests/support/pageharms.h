// The judge: what an edit has done to its pages that nobody wanted, by how they looked before it and behind it.
//
// What a page had before is no harm, wherever it stands now: letters that lie on others count when there are more of
// them than before.
#pragma once

#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "tests/support/pagelook.h"

enum class Harm : std::uint8_t {
  Lost,       ///< letters that nobody sees any more
  Lying,      ///< letters on others
  Crossed,    ///< letters with a line through them
  Covered,    ///< letters under fields, pictures and grounds
  Specks,     ///< letters of its story that have become too small to be read on paper
  Faint,      ///< letters that have left the ground they stood out from
  Pressed,    ///< letters that nearly touch those of the next line
  Outside,    ///< letters of the edited text that have left the box it stood in
  Shredded,   ///< its lines have hardly a word any more
  Resized,    ///< letters of other texts that got another size
  Aside,      ///< drawings that went to the left or right
  Torn,       ///< drawings that touched
  Left,       ///< pictures that stood on a ground
  Moved,      ///< what stands elsewhere though the text needs no more room, or has gone up for it
  Scattered,  ///< a new page for what had room
  Parted,     ///< words of other texts that stood beside each other
  Stretched,  ///< lines of another text beside the edited one, which stood right below each other
  Unmarked,   ///< words whose bullet, tick or ground stands elsewhere
  Wrapped,    ///< a line that takes several though it had white beside it
  Astray,     ///< letters of the edited text that go on where nobody looks for them
};
const char* nameOf(Harm harm);
/// Whether it leaves text that nobody can read; the others only look bad.
constexpr bool hidesText(Harm harm) {
  return harm <= Harm::Faint;
}

struct FoundHarm {
  Harm harm;
  int count;
  DKRef page;
  std::vector<Rect> places;
};

/// The paragraph that is edited, as it stands on its page.
struct SeenParagraph {
  std::unordered_set<const DKText*> texts;    ///< that show it
  std::unordered_set<const DKText*> story;    ///< and those that show all of its story
  std::unordered_set<const DKText*> apart;    ///< of the first ones: in a new frame, for there was no room
  std::unordered_set<const DKVisual*> marks;  ///< lines under words and colours behind them, which go with them
  std::vector<Rect> lines;                    ///< of page space
  DKMatrix upright;                           ///< from there to where its lines run from left to right
  int letters = 0;
  bool parted = false;   ///< some of it stands on other pages
  bool several = false;  ///< somebody has typed Return
};

/// Pages that an edit has changed.
struct SeenPages {
  DKRef edited = 0;
  std::vector<SeenPage> pages;
  SeenParagraph paragraph;
};
/// `typed`: how many letters there should be more.
std::vector<FoundHarm> findHarms(const SeenPages& before, const SeenPages& after, int typed);

/// "lost 12, crossed 3"
std::string describe(std::span<const FoundHarm> harms);
