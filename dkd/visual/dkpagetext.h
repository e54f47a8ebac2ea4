// The text of a page with the place of each character, as vnkPageGetText (corvan2) reads it: what people search, copy
// and replace.
#pragma once

#include <span>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dktextformat.h"

struct DKText;

struct DKPageText {
  istr text;                           ///< never two white spaces in a row
  std::vector<Rect> boxes;             ///< of each code unit, in page space; empty for white space that is only a gap
  std::vector<DKText*> owners;         ///< the object that shows each code unit; nullptr for such white space,
                                       ///< and for what patterns, soft masks and clips show
  std::vector<std::size_t> paras;      ///< where each paragraph ends, ascending
  std::vector<std::size_t> gaps = {};  ///< before which words were redacted, ascending: nothing reads on over them
};

/// Texts in the order in which they are drawn, with blanks where letters stand apart, and without owners: for clips and
/// looks of comments, where nobody needs paragraphs.
DKPageText dkTextsRead(std::span<const DKText* const> texts);
/// The end of a text is a line whose characters come from left to right. Hebrew and Arabic are read the other way.
void dkPageTextTurnToRead(DKPageText& text, std::size_t first, bool fromRight);

struct DKTextRange {
  std::size_t first, length;
};

/// A part of the text with its lines, as people copy it: a line feed stands where a blank only parts two lines.
istr dkPageTextGetLines(const DKPageText& page, const DKTextRange& range);
inline istr dkPageTextGetLines(const DKPageText& page) {
  return dkPageTextGetLines(page, {0, page.text.size()});
}

/// Of two characters' boxes: whether the characters stand on different lines.
bool dkTextBoxesAreOnOtherLines(const Rect& a, const Rect& b);
/// Boxes are as high as the font, which is more than any letter is wide: their longer side is across the line.
inline bool dkTextBoxIsUpright(const Rect& box) {
  return box.height() >= box.width();
}

/// Whether a blank parts no words for those who read: letters are spaced out, or a line ends within a word or address.
bool dkPageTextPartsNothing(const DKPageText& page, std::size_t at);

struct DKTextSearch {
  istr text;  ///< when it is empty, each run of letters with the format is a match
  bool matchCase = false, wholeWords = false;
  /// See icharfind.h. A star stays within its paragraph, and with whole words within one.
  bool wildcards = false;
  DKTextFormat format = {};  ///< that all of it has
  /// Where places of a pattern of ? overlap, all counts that is whole words. Else only the first place does, and of
  /// "Card 4111 1111 1111 1111" four groups of four leave the last one.
  bool joinsPlaces = false;
  bool IsEmpty() const { return text.empty() && format.IsAny(); }
  bool operator==(const DKTextSearch&) const = default;
};
/// All places of a text, in their order. White space matches any other, quotation marks match straight ones, and words
/// may be parted at the end of a line.
std::vector<DKTextRange> dkPageTextFind(const DKPageText& page, const DKTextSearch& search);

/// Puts another text in the place of a range. What stands behind it on the same line moves along.
/// Of several ranges the last one comes first: those before it stay valid. Returns VNK_NOT_IN_SCOPE for a range that
/// runs over several objects, or another error code; then the page is as it was.
int dkPageTextReplace(DKPage* page, const DKPageText& text, const DKTextRange& range, istrview replacement);

/// The boxes of a range, joined where they stand side by side.
std::vector<Rect> dkPageTextGetBoxes(const DKPageText& page, const DKTextRange& range);
/// The same turned like the letters, and only as high as these reach: other lines stay free.
std::vector<Quad> dkPageTextGetQuads(const DKPageText& page, const DKTextRange& range);
/// The letters whose middle lies in one of these places.
std::vector<DKTextRange> dkPageTextFindInside(const DKPageText& page, std::span<const Quad> places);
