// Parts of the object table's reading that its repair shares.
#pragma once

#include "dkd/object/dkobj.h"

/// Reads "n g obj VALUE" at an absolute offset of the file. False when there is no such thing.
bool dkReadIndirect(DKDoc* doc, std::uint64_t offset, bool decrypt, DKObj& value, DKRef& ref);

/// The first "endstream" that stands at `offset` of the file or behind it, else the first "endobj"; the file's size
/// when there is neither.
std::uint64_t dkFindStreamEnd(DKDoc* doc, std::uint64_t offset);
