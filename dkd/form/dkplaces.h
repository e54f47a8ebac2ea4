// Places that a document names by their coordinates on a page: annotations, parts of articles, and where links and
// bookmarks lead. They have to follow when all that lies on a page is moved or scaled.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "dkd/document/dkpage.h"

/// Moves one annotation with all its points. Notes keep their size; the text of fields grows with them. Of one that is
/// turned the look is, and its rectangle goes around that.
void dkAnnotMove(DKDict* annot, const DKMatrix& matrix);

/// Moves the annotations of a page and the parts of articles on it, in the same way.
void dkPageMoveAnnots(DKPage* page, const DKMatrix& matrix);

/// Lets what leads to one page lead to another, by their references.
void dkDocRedirectDests(DKDoc* doc, DKRef from, DKRef to);

/// Moves the destinations on some pages, given by the object numbers of these, wherever the document holds them.
void dkDocMoveDests(DKDoc* doc, const std::unordered_map<std::uint32_t, DKMatrix>& pages);
