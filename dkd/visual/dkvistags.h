// Which part of a document's structure an object of a page belongs to.
#pragma once

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// By which the tree of tags knows the marks of the form around an object, or of the page; -1 without any.
int dkVisGetTagNumber(const DKPage* page, const DKVisual* visual);
/// The element of the marked content around an object, or within the clips that it consists of; nullptr without any.
const DKDict* dkVisFindTag(const DKPage* page, const DKVisual* visual);
/// Marks an object as a further part of an element, which may have others on this page or on other ones. Programs that
/// read a page to somebody say it there.
void dkVisSetTag(DKPage* page, DKVisual* visual, const DKDict* element);
