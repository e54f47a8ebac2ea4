// Files without what only this editor reads of pages: how their texts were laid out, and what helped to do that.
#pragma once

#include <unordered_set>

#include "dkd/document/dkdoc.h"

class DKKeptObjects;

/// For one save: takes it out of pages, resources and fonts, while the document keeps it. Pages with text fields need
/// their layout, and stay as they are, as do guides and margins, unless `all` is to go. Gives the content streams of
/// these pages.
std::unordered_set<const DKStream*> dkDocHideLayout(DKDoc* doc, bool all, DKKeptObjects& kept);

/// Whether it would be much of the next file: more than 200 KB, and more than 30 % of it.
bool dkDocLayoutIsLarge(DKDoc* doc);
