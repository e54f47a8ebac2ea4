// What comments look like, whoever made them: colours, lines, opacity and size are changed in the look that the file
// has for them, so that clouds, captions and the stamps of a company stay what they are.
//
// Each function returns 0 or an error code, and counts as an edit of the comment.
#pragma once

#include <optional>
#include <span>

#include "dkd/content/dkcolour.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/visual/dkarrows.h"

/// The colour of the lines and of texts; of marked text and notes that of the whole.
std::optional<DKRGB> dkAnnotItemGetStrokeColour(const DKDict* annot);
int dkAnnotItemSetStrokeColour(DKPage* page, DKDict* annot, const DKRGB& colour);

/// The colour inside of shapes and behind the text of a box; nothing for none.
std::optional<DKRGB> dkAnnotItemGetFillColour(const DKDict* annot);
int dkAnnotItemSetFillColour(DKPage* page, DKDict* annot, const std::optional<DKRGB>& colour);

int dkAnnotItemSetLineWidth(DKPage* page, DKDict* annot, double width);

/// What stands at the ends of a line, as far as comments have the same; nothing for all other comments.
std::optional<DKArrowStyles> dkAnnotItemGetArrows(const DKDict* annot);
/// -1 leaves an end as it is.
int dkAnnotItemSetArrows(DKPage* page, DKDict* annot, int start, int end);

double dkAnnotItemGetOpacity(const DKDict* annot);
int dkAnnotItemSetOpacity(DKPage* page, DKDict* annot, double opacity);  ///< 0 to 1

/// Notes and text boxes are only moved.
bool dkAnnotItemIsResizable(const DKDict* annot);
/// Lets it fill another rectangle of the page. Lines keep their width, but for those of stamps.
int dkAnnotItemSetRect(DKPage* page, DKDict* annot, const Rect& rect);

/// Marked text whose lines go different ways: one for each of its quads, on the page.
int dkAnnotItemMoveLines(DKPage* page, DKDict* annot, std::span<const DKMatrix> ways);

/// What a text box shows, which some files have nowhere else than in its look.
istr dkAnnotItemGetShownText(const DKPage* page, DKDict* annot);
/// How that is set, and new text too. Files tell the same in their default appearance, but many programs write anything
/// there.
DKTextStyle dkAnnotItemGetTextStyle(const DKPage* page, DKDict* annot);
