// Whether a page still shows what it did when somebody signed it, on the screen and on paper.
//
// Objects can be made to look the same and show something else, so both revisions are drawn. Nothing here draws: the
// source is rip/ripsignlooks.cpp.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

struct DKPage;
class VNKProgress;

/// What may show something else than it did.
struct DKLaterLooks {
  std::set<DKRef> widgets;  ///< signatures, and fields that were filled in
  std::set<DKRef> closed;   ///< fields among them that nobody can fill in: what they showed has to stay legible
  std::set<DKRef> comments;  ///< 0 for those that are no objects of their own
  std::optional<Rect> anything;  ///< a place of the page in which somebody is about to draw
};

/// `where` names the page and what people read in such a place; it is empty when the page shows all that it did, and
/// nothing else besides what came later. For one and the same page the question is only whether that lies well on it.
/// Returns 0 or an error code.
int dkPageFindOtherLook(DKPage* before, DKPage* now, const DKLaterLooks& later, VNKProgress* progress,
                        std::string& where);

/// Some programs draw fields above all comments, others each in its turn. Whether both show the same.
bool dkPageHasOneOrder(DKPage* page, VNKProgress* progress);
