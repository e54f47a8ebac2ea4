// Places in a story: where the caret can stand, where it is on the page, and what people read there.
#pragma once

#include <span>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKTLPlace {
  std::uint32_t at = 0;
  bool atLineEnd = false;   ///< behind the last character of a line, not before the first one of the next
  std::uint8_t within = 0;  ///< letters of the ligature behind it that it is past
  bool operator==(const DKTLPlace&) const = default;
};

// ---- From the page to a place and back

/// The story and the place nearest to a point of a page, in page space; no story where none is within `reach`. Right
/// and left of a short line, as far as its frame is wide, counts as on it. `hidden`: only in text without room or
/// cut off by clips, which may lie over other text.
DKTLStory* dkTLFindNearest(std::span<DKTLStory* const> stories, const DKPage* page, Point point, double reach,
                           DKTLPlace& place, bool hidden = false);
/// The story's start where it has no text on the page.
DKTLPlace dkTLCharNearest(const DKTLStory& story, const DKPage* page, Point point);

/// The caret as a line on its page, from the descent to the ascent; turned with the text. `page` is nullptr for a place
/// in text without room.
struct DKTLCaret {
  DKPage* page = nullptr;
  Point foot, head;  ///< in page space
};
DKTLCaret dkTLGetCaret(const DKTLStory& story, DKTLPlace place);

/// Between which places of its frame some characters of a line stand.
struct DKTLExtent {
  double left, right;
};
DKTLExtent dkTLLineGetExtent(const DKTLStory& story, const DKTLLine& line, std::uint32_t first, std::uint32_t end);

/// The part of a line from one of its characters up to another one, which isn't in it, with its corners on the page.
Quad dkTLLineGetQuad(const DKTLStory& story, const DKTLLine& line, std::uint32_t first, std::uint32_t end);

/// Whether a line shows nothing of one of its characters: a hyphen whose word stands whole there, or what made its
/// author's line longer when this one isn't that.
bool dkTLCharIsLeftOut(const DKTLStory& story, const DKTLLine& line, std::uint32_t at);
/// How far a character of a line moves the pen, in the frame's space.
double dkTLCharGetWidth(const DKTLStory& story, const DKTLLine& line, std::uint32_t at);
/// Whether somebody has typed all letters of a line between two places: what is drawn there was there before them.
bool dkTLLineIsTypedBetween(const DKTLStory& story, const DKTLLine& line, double left, double right);

// ---- Lines

/// Where the lines of a frame stand in their story, one behind the other.
struct DKTLLineRange {
  std::uint32_t first, end;
};
DKTLLineRange dkTLGalleyGetLineRange(const DKTLStory& story, std::uint32_t galley);
std::span<const DKTLLine> dkTLGalleyGetLines(const DKTLStory& story, std::uint32_t galley);
std::span<DKTLLine> dkTLGalleyGetLines(DKTLStory& story, std::uint32_t galley);

/// What its letters cover, in its frame's space.
Rect dkTLLineGetBox(const DKTLLine& line);

// ---- Steps

std::uint32_t dkTLLineOf(const DKTLStory& story, DKTLPlace place);
std::uint32_t dkTLParaOf(const DKTLStory& story, std::uint32_t at);
std::uint32_t dkTLParaStart(const DKTLStory& story, std::uint32_t para);

/// The last place of a story: before the sign that ends it.
std::uint32_t dkTLStoryEnd(const DKTLStory& story);

/// One step along the text. Soft hyphens, labels of lists and accents that stand over a letter are passed.
std::uint32_t dkTLStepLeft(const DKTLStory& story, std::uint32_t at);
std::uint32_t dkTLStepRight(const DKTLStory& story, std::uint32_t at);

/// The same for the caret, which also stands within ligatures.
DKTLPlace dkTLPlaceLeft(const DKTLStory& story, const DKTLPlace& place);
DKTLPlace dkTLPlaceRight(const DKTLStory& story, const DKTLPlace& place);

/// The start of a word, or the end of a paragraph where there is none left; to the right also the place before a tab.
std::uint32_t dkTLWordLeft(const DKTLStory& story, std::uint32_t at);
std::uint32_t dkTLWordRight(const DKTLStory& story, std::uint32_t at);
/// Whether a character belongs to a word: letters, digits, and an apostrophe or a soft hyphen between them.
bool dkTLCharIsInWord(const DKTLStory& story, std::uint32_t at);
/// Whether the character before this one is an accent that is drawn over it: fonts of old documents have these by
/// themselves.
bool dkTLCharIsUnderAccent(const DKTLStory& story, std::uint32_t at);
/// Whether a word ends before a character and the next one begins with it, with no blank between them: in Chinese,
/// Japanese or Thai.
bool dkTLWordsMeet(const DKTLStory& story, std::uint32_t at);

DKTLPlace dkTLLineStart(const DKTLStory& story, std::uint32_t line);
/// Before a blank that only separates the line from the next one: there people go on typing.
DKTLPlace dkTLLineEnd(const DKTLStory& story, std::uint32_t line);

/// How far a place is from the left edge of its frame, and the place of a line that is as far from it.
double dkTLGetColumn(const DKTLStory& story, DKTLPlace place);
DKTLPlace dkTLPlaceInColumn(const DKTLStory& story, std::uint32_t line, double column);

// ---- Reading

/// What people read in a range: soft hyphens are left out, gaps are blanks, paragraphs end with "\n".
istr dkTLGetStr(const DKTLStory& story, std::uint32_t first, std::uint32_t last);
/// What one character reads as.
istr dkTLCharGetStr(const DKTLStory& story, std::uint32_t at);
/// The letters of a ligature; empty for any other character.
istr dkTLCharGetLetters(const DKTLStory& story, std::uint32_t at);
