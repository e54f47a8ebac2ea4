// Fields that come from another document, among those that a form has.
//
// Fields of one name are one field, with one value. Two people's copies of a form must not become that when their pages
// meet in one document, and no button of one may empty or send what the other has filled in.
#pragma once

#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;

/// Gives fields whose name the form has already a free one: "Town" becomes "Town 2". All that are renamed get the same
/// number, so that one tells whose they are, and the actions and scripts on `pages`, which they came with, name them
/// anew. What was to reset or send "all fields" names those that it meant, on both sides. `fields` are no part of the
/// form yet, and `pages` none of the document.
void dkFormSetApart(DKDoc* doc, const std::vector<DKRef>& fields, const std::vector<DKRef>& pages);
