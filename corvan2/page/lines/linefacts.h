// What the words of a line tell of it, once it is whole: its size and edges, blanks and tabs, and how its text begins
// and ends.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

class DKFont;
struct DKText;
struct VNKLine;
struct VNKPage;
struct VNKPicture;
struct VNKWord;

/// The boxes where words were redacted, in each upright space.
std::vector<std::vector<Rect>> vnkPageGetRedacted(const VNKPage& page);

/// White space of lines without what redacted words took of it.
class VNKRedactedWhite {
 public:
  explicit VNKRedactedWhite(const VNKPage& page) : redacted_(vnkPageGetRedacted(page)) {}
  double Between(std::uint16_t turn, double base, double left, double right) const;

 private:
  std::vector<std::vector<Rect>> redacted_;
};

/// Whether all letters of a font are as wide as each other, as those of program text.
bool vnkPageIsFixedFont(const VNKPage& page, const DKFont* font);
/// Whether a line is nothing but the label of an item.
bool vnkLineIsLabel(const VNKPage& page, const VNKLine& line);
/// Whether it is nothing but a small letter, with which the notes of tables are often counted.
bool vnkLineIsLetter(const VNKPage& page, const VNKLine& line);
/// Whether it begins with a number that is smaller than its text, as the lines of listed programs do. That has a font
/// of its own.
bool vnkLineIsCounted(const VNKPage& page, const VNKLine& line, double text);
/// Whether one of some shapes is the ground of a line, ends before what comes `next`, and has light letters where those
/// behind it are dark, or the other way round: titles stand so behind "Part I".
bool vnkLineHasOwnGround(const VNKPage& page, const VNKLine& line, const std::vector<VNKPicture>& shapes, double next,
                         const DKText* behind);
/// Between two words that follow each other.
double vnkLineGetWidestBlank(const VNKPage& page, const VNKLine& line);

/// By which words of a line are put in order: from the left, and of those in one place as they are drawn. The vowels and
/// tones of Thai stand over, under or even beside their letter, which they are read behind.
std::pair<double, std::uint32_t> vnkWordFindPlace(const VNKPage& page, std::uint32_t word);
/// Puts the line's words in order and fills in all that is known of it.
void vnkLineRead(VNKPage& page, const VNKRedactedWhite& white, VNKLine& line);
/// "64.00 ₪" has no letters: it is read as the page is. All lines are known.
void vnkPageTurnNumbers(VNKPage& page);

/// The large letter that begins a line and reaches down beside the next ones; nullptr without one.
const VNKWord* vnkLineGetInitial(const VNKPage& page, const VNKLine& line);
/// Whether one of a line's words is the raised mark of a footnote.
bool vnkLineHasNote(const VNKPage& page, const VNKLine& line, std::uint32_t word);
/// What is seen of the page, in an upright space.
Rect vnkPageGetSheet(const VNKPage& page, std::uint16_t turn);
/// Whether that is upright for those who see the page, which may be shown turned.
bool vnkPageShowsUpright(const VNKPage& page, std::uint16_t turn);
/// What is seen of the page, in the space that is; of a page without such text, its crop box.
Rect vnkPageGetShownSheet(const VNKPage& page);
/// Whether there is as much of the page at a line's left as at its right.
bool vnkLineIsInMiddle(const VNKPage& page, const VNKLine& line);
/// How much wider than its letters a slanted line may be for those who centre it; else 0.
double vnkLineGetSlant(const VNKLine& line);
