// Takes away for good what lies in some places of a page, and puts a box on each.
//
// Letters go when their middle lies in a place, whoever shows them: copies that make a text bold, the invisible text of
// a scan, layers that are off, locked objects, forms. The rest of the line stays where it is, so the only thing that a
// gap tells is its own width. Drawings are cut at the edge, pictures lose the samples below it; plain areas that are
// larger may stay. So it is with what patterns and soft masks show there: letters go wherever the page repeats them,
// drawings that it repeats are only not painted in the place. Links, comments and fields below a place go with it.
// Words that are to be gone from the whole file have to be told to dkDocAddRedaction, and then dkDocRedactElsewhere.
#pragma once

#include <span>

#include "dkd/content/dkcolour.h"
#include "dkd/visual/dkpagetext.h"
#include "global/ichar.h"
#include "global/quad.h"

struct DKVisual;

struct DKRedactStyle {
  DKRGB fill;
  istr label;  ///< stands on boxes that have room for it
};

/// Returns 0, or an error code for a page that cannot be written anew; then it is as it was.
int dkPageRedact(DKPage* page, std::span<const Quad> places, const DKRedactStyle& style);

/// The same for ranges of the page's text, or for an area. Their words are then to go from the whole file too: when all
/// pages are done, dkDocRedactElsewhere takes them out of what stands beside the pages, and each save out of the rest.
/// `parts` are further places, with less than a word.
int dkPageRedactText(DKPage* page, const DKPageText& text, std::span<const DKTextRange> ranges,
                     const DKRedactStyle& style, std::vector<Quad> parts = {});
int dkPageRedactArea(DKPage* page, const DKPageText& text, const Quad& area, const DKRedactStyle& style);

/// The boxes of all redactions on a page, with their labels, in drawing order.
std::vector<DKVisual*> dkPageGetRedactBoxes(DKPage* page);
/// Takes the boxes of all redactions off a page; below them is nothing. Gives their number.
int dkPageRemoveRedactBoxes(DKPage* page);
