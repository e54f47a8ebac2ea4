// The text of a page for those who mark it with the mouse: a value is read with what it belongs to, though searches
// find more where each text goes on to its end.
#pragma once

#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkpagetext.h"

DKPageText vnkPageGetMarkedText(DKPage* page);
/// What is marked of it: whole cells where it runs over several of a table that lines part.
DKTextRange vnkPageMarkCells(DKPage* page, const DKPageText& text, DKTextRange range);
/// Whether a point of such a table stands in another cell than `one`.
bool vnkPageAreInOtherCells(DKPage* page, Point one, Point other);
/// The cell whose text a point of any table belongs to: its own, or where that is empty, the nearest one of its row.
/// An empty box elsewhere.
Rect vnkPageFindMarkedCell(DKPage* page, const DKPageText& text, Point point);
/// A page's text, and what is marked of it.
struct VNKMarkedText {
  DKPageText text;
  DKTextRange range;
};
/// What people mean who mark a range: of names with their prices beside them only the rows from one end to the other,
/// and from a cell of a table to one below it only that column. The text is put into that order then.
VNKMarkedText vnkPageMark(DKPage* page, DKPageText text, DKTextRange range);
/// A range as people copy it: paragraphs without the ends of their lines, and tabs between the cells of a row.
struct VNKCopiedText {
  istr text;
  std::vector<DKTextRange> tables = {};  ///< of `text`: whole lines, each of them a row
};
VNKCopiedText vnkPageCopyMarked(DKPage* page, const DKPageText& text, DKTextRange range);
