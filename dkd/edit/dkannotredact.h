// Redacted words beside the pages' own content: in the texts of comments, fields, links and bookmarks, in what these
// show, and in drawings that nobody uses.
#pragma once

#include <span>

#include "global/quad.h"

struct DKDoc;
struct DKPage;
class DKKeptObjects;
class VNKProgress;

/// For those that lie below redacted places, or show letters there: links and drawings go, the texts of others become
/// "XXXX".
void dkPageRedactAnnots(DKPage* page, std::span<const Quad> places);

/// Takes the redacted words (dkDocAddRedaction) out of what people see beside the pages' content: comments, fields and
/// bookmarks. A look with such a word is made anew, or goes where only the program that made it could do so. False when
/// there are none.
bool dkDocRedactElsewhere(DKDoc* doc);

/// Empties forms and patterns with redacted words that no page draws, as when only the resources above the pages still
/// name them. The pages have to be written. For one save: looks of comments are such forms, and people still see them.
/// Returns 0, or an error code when `progress` stopped it.
int dkDocEmptyUndrawnForms(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress);
