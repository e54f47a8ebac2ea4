// Headers, footers and Bates numbers: texts at the edges of pages, with page numbers, counts and dates in them.
//
// What reads the same on several pages is one form that they share. Forms know what they were made of, so that numbers
// can be brought up to date after pages were moved, and a new text takes the place of the earlier one.
#pragma once

#include <climits>
#include <cstdint>
#include <ctime>
#include <string>
#include <vector>

#include "dkd/document/dkpage.h"

class VNKProgress;

struct HeaderFooterItem {
  enum Position : std::uint8_t { TopLeft = 2, TopRight, TopCentre, BottomLeft, BottomRight, BottomCentre };
  istr text;  ///< with [PAGENUM], [PAGECOUNT], [BATES], [DATE], [DOCNUM] and [DOCCOUNT]
  Position position = TopLeft;
  double top = 36, left = 36, bottom = 36, right = 36;  ///< margins, from the edges of what is seen
  std::string font;                                     ///< its name; empty for the usual one
  double size = 10;
  std::string colour = "0 g";  ///< operands and operator; empty for letters that are not filled
  std::string stroke;          ///< the same for their outlines
  double strokeWidth = 0;      ///< points; 0: a thirtieth of the size
};

/// Texts, the pages that get them, and how numbers are written.
struct HeaderFooterRun {
  std::vector<HeaderFooterItem> items;
  int first = 0, last = INT_MAX;
  enum Pages : std::uint8_t { All, Even, Odd } pages = All;  ///< by the numbers that count from 1

  std::int64_t startNumber = 1;         ///< of the document's first page
  std::string pageFormat = "%d";        ///< the first "%d" becomes the page's number, the second the number of pages
  std::string dateFormat = "%Y-%m-%d";  ///< as strftime has it
  std::time_t date = 0;                 ///< 0: now

  int batesDigits = 6;           ///< at least
  std::int64_t batesNumber = 1;  ///< the next one; each page that gets texts takes one
  istr batesPrefix, batesSuffix;
  int docNumber = 1, docCount = 1;
};

/// The pieces of a text: macros with their brackets, and what stands between them.
std::vector<istr> dkHeaderSplitTextIntoMacros(istrview text);

istr vnkFieldMacroGenBatesNumber(const HeaderFooterRun& run);
istr vnkFieldMacroPageNumber(const HeaderFooterRun& run, std::int64_t number, int pageCount);

/// The place of a text on a page of this size. It is never wider or higher than the margins leave, which are smaller on
/// pages that have no room for them.
Rect dkHeaderFooterGetRect(const HeaderFooterItem& item, double width, double height);

/// Puts the texts on the document's pages, all or nothing, and counts the Bates number on. Earlier ones of the same
/// kind and place go, and so do the same page numbers elsewhere; Bates numbers stay. Returns 0 or an error code.
int dkDocAddHeaderFooter(DKDoc* doc, HeaderFooterRun& run, VNKProgress* progress);

/// The first page of the run on which such a text lies on another one, as on a number that the file has itself; -1 for
/// none. Of many pages it looks at the first ones.
int dkDocFindHeaderOnText(DKDoc* doc, const HeaderFooterRun& run);

/// The characters of the texts that no font here can show.
istr dkHeaderFooterGetMissing(DKDoc* doc, const HeaderFooterRun& run);

/// Writes page numbers and counts anew where they have changed. Bates numbers and dates stay: others cite them. `count`
/// is how many texts were changed. Returns 0 or an error code.
int vnkFieldMacrosUpdate(DKDoc* doc, int& count);
