// Parts of the object table's reading that its repair shares.
#pragma once

#include "dkd/object/dkobj.h"

/// Reads "n g obj VALUE" at an absolute offset of the file. False when there is no such thing.
bool dkReadIndirect(DKDoc* doc, std::uint64_t offset, bool decrypt, DKObj& value, DKRef& ref);

/// The first "endstream" or "endobj" that stands at `offset` of the file or behind it; the file's size when there is
/// none.
std::uint64_t dkFindStreamEnd(DKDoc* doc, std::uint64_t offset);
