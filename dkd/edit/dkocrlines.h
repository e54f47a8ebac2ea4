// Lines of recognised words, as they are on a page and in its print.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"
#include "global/vnkimagein.h"
#include "global/vnkocr.h"

struct DKPage;

/// A line of invisible words over their print, as it was found on a page.
struct DKHiddenLine {
  VNKOCRLine line;
  std::vector<DKText*> texts;  ///< that hold its words and nothing else
  bool wanted = false;         ///< else it only tells what the page looks like, and stays
};

/// From the pixels of a page that was drawn with this resolution, counted from its lower left corner, to page space.
DKMatrix dkPageGetPrintMatrix(DKPage* page, double dotsPerInch);

/// The invisible words of a page, with the places and sizes of their print. Programs write them line by line, but how
/// high they are and where exactly they stand says little.
std::vector<DKHiddenLine> dkPageReadHiddenLines(DKPage* page, double dotsPerInch, const VNKImage& print);

/// Measures a line by the ink of its letters: its size, its baseline, and with `boxes` the places of its words too.
void dkPrintMeasureLine(const VNKImage& print, VNKOCRLine& line, bool boxes);
