// Which fields (dkfields.h) have letters on which pages. A page lists their numbers in its dictionary, so that a field
// is found without reading every page.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dkd/object/dkobj.h"

struct DKPage;

/// The numbers of the fields on a page, each once.
std::vector<std::uint32_t> dkPageGetFieldIDs(DKDoc* doc, int page);
/// Notes them in the page's dictionary, when its content is written.
void dkPageStoreFieldIDs(DKPage* page);

/// Lists the fields in the document that the page's content tells of.
void dkPageTakeFields(DKPage* page);

/// Pages that were copied from another document bring their fields along. Where the document has other fields of these
/// numbers, the new ones get others.
void dkDocImportFields(DKDoc* target, std::span<DKPage* const> pages, std::span<const DKRef> copies);
