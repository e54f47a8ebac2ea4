// Copies values from one document into another, with everything that they refer to.
//
// An object that was copied once stands for itself in later copies from the same document, so pages that share a font
// or an image go on sharing it. Pages are never dragged along: a reference to a page that was not imported becomes
// null. The copy needs nothing of the source document; that may be closed.
#pragma once

#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;
struct DKPage;
class VNKProgress;

/// Layers that the value stands on come along, shown or hidden as they are.
DKObj dkObjCopyToDoc(DKDoc* target, DKDoc* source, const DKObj& value);

/// Copies pages of one document as objects of their own, which are in no page tree yet. Links between them keep their
/// targets; fields and layers are made known to the target. Returns 0 or an error code.
int dkDocImportPages(DKDoc* target, const std::vector<DKPage*>& pages, std::vector<DKRef>& copies,
                     VNKProgress* progress = nullptr);

/// The same for pages that stay outside the page tree. The catalogue learns nothing of their fields, layers and article
/// threads, so they go with the last reference to the pages. Returns 0 or an error code.
int dkDocImportPagesApart(DKDoc* target, const std::vector<DKPage*>& pages, std::vector<DKRef>& copies);
