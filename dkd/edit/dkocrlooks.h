// What recognised words look like in print, so that letters can take their places.
#pragma once

#include <vector>

#include "dkd/content/dkcolour.h"
#include "global/vnkimagein.h"
#include "global/vnkocr.h"

/// From the top of a d to the foot of a p, in parts of the size of usual fonts.
constexpr double kDKLetterHeight = 0.93;

struct DKPrintedWord {
  DKRGB paper, ink;
  double stem = 0;      ///< how thick its strokes are, in pixels
  bool stands = false;  ///< on even paper, with nothing else in its place
};
/// `picture` has 8 bits a sample, in red, green and blue.
DKPrintedWord dkPrintReadWord(const VNKImage& picture, const Rect& box);

struct DKPrintedLine {
  const char* font;  ///< the nearest of the usual ones, as files name it
  double size = 0;   ///< of its letters, in pixels; lines that differ by chance have the same
  double scale = 1;  ///< how much wider its letters are than those of the font
};
/// `picture` is as for words. `mostly`: the font of most lines on the pages before, nullptr on the first one; then that
/// of this page.
std::vector<DKPrintedLine> dkPrintReadLines(const VNKImage& picture, const std::vector<VNKOCRLine>& lines,
                                            const char*& mostly);

/// A word of such a line, so wide in pixels: program code and addresses often stand in letters of one width among
/// others.
DKPrintedLine dkPrintFitWord(const DKPrintedLine& line, istrview text, double width);
