// Names for fields that come from another document.
//
// Fields of one name are one field, with one value. Two people's copies of a form must not become that when their pages
// meet in one document.
#pragma once

#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;

/// Gives fields whose name the form has already a free one: "Town" becomes "Town 2". All that are renamed get the same
/// number, so that one tells whose they are, and the actions on `pages`, which they came with, name them anew.
/// `fields` are no part of the form yet.
void dkFormRenameNewcomers(DKDoc* doc, const std::vector<DKRef>& fields, const std::vector<DKRef>& pages);
