// Resource dictionaries: what in them can be used, and what content without resources of its own takes from a page's.
#pragma once

#include "dkd/object/dkobj.h"

/// Takes entries out of a page's own resources that no reader can use: those that lead nowhere, have the wrong kind or
/// belong to another category.
void dkPageCheckResources(DKDict* page);

/// Forms, patterns and glyphs without resources of their own look into those of the page. Brings what the ones in
/// `resources` name over from `old`.
void dkResDictComplete(DKDoc* doc, DKDict* resources, const DKDict* old);

/// Gives each form, pattern and glyph below `resources` what it uses of the resources around it: these may then change.
void dkResDictDetach(DKDoc* doc, DKDict* resources);
