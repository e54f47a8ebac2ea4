// What the words of a line tell of it, once it is whole: its size and edges, blanks and tabs, and how its text begins
// and ends.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

class DKFont;
struct VNKLine;
struct VNKPage;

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
/// Between two words that follow each other.
double vnkLineGetWidestBlank(const VNKPage& page, const VNKLine& line);

/// Puts the line's words in order and fills in all that is known of it.
void vnkLineRead(VNKPage& page, const VNKRedactedWhite& white, VNKLine& line);
/// "64.00 ₪" has no letters: it is read as the page is. All lines are known.
void vnkPageTurnNumbers(VNKPage& page);
