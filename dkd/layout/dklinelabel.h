// Words on a line through letters: what stands there in their place, or why they are gone. They are shapes, so that
// nobody takes them for text of the page.
#pragma once

#include "global/ichar.h"

struct DKPage;
struct DKPathObject;

/// Puts them behind a thick line in the tree, as often as it has room for them. Returns nullptr when it has none.
DKPathObject* dkLineAddLabel(DKPage* page, DKPathObject* line, istrview label);
/// Those of a line that is known by its name, or nullptr.
DKPathObject* dkLineFindLabel(const DKPathObject* line);
