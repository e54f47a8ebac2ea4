// Resource dictionaries: what in them can be used, and what content takes from those around its own.
#pragma once

#include <vector>

#include "dkd/visual/dkpagecontent.h"

class DKKeptObjects;

/// Categories and names.
using DKResourceNames = std::set<std::pair<DKName, DKName>>;

/// Takes entries out of a page's own resources that no reader can use: those that lead nowhere, have the wrong kind or
/// belong to another category. `kept` has them as they were.
void dkPageCheckResources(DKDict* page, DKKeptObjects& kept);

/// Content that lacks something in its own resources looks into those of the page. Brings over from `old` what is
/// `lacking` in the page's content, and what patterns, glyphs and masks in `resources` lack.
void dkResDictComplete(DKDoc* doc, DKDict* resources, const DKDict* old, const DKResourceNames& lacking);

/// Gives each form, pattern and glyph below `resources` what it uses of the resources around it: these may then change.
void dkResDictDetach(DKDoc* doc, DKDict* resources);

/// The resources that a page finds above its own, the nearest last. They end at the first node that has none.
std::vector<const DKDict*> dkPageGetOuterResources(const DKPage* page);
/// Brings over from `outer` what the page's content, which was read with them, lacks in the page's own resources.
void dkPageTakeResources(DKPage* page, const std::vector<const DKDict*>& outer);
/// The page's resources with all that its content takes from those above it, for a page that gets another place.
DKDict* dkPageGetWholeResources(DKPage* page);
/// The page's resources without the pictures, forms, patterns, states, fonts and properties that neither its content
/// nor its annotations use: many pages may share one list. New dictionaries lie in `pool`; where nothing is to go, or
/// the page can't be read whole, these are the page's own. What was changed on the page has to be written first.
DKDict* dkPageGetUsedResources(const DKPage* page, VNKChain& pool);
