// Parts of the object table's reading that its repair shares.
#pragma once

#include <memory>

#include "dkd/file/dkxref.h"
#include "dkd/object/dkobj.h"
#include "global/ichar.h"

class DKScanner;
class VNKSource;

/// Opens a document whose table doesn't count: the last object of each number does. Returns 0 or an error code.
int dkDocOpenRebuilt(std::shared_ptr<VNKSource> source, istrview password, std::unique_ptr<DKDoc>& doc);

/// Reads "n g obj VALUE" at an absolute offset of the file. False when there is no such thing.
bool dkReadIndirect(DKDoc* doc, std::uint64_t offset, bool decrypt, DKObj& value, DKRef& ref);

/// Whether "n g obj" with that number stands at an absolute offset of the file, perhaps behind white space.
bool dkIsObjectAt(const DKDoc* doc, std::uint64_t offset, std::uint32_t number);

/// The object stream of that number, unpacked once.
DKXRef::Packed& dkXRefGetPacked(DKDoc* doc, std::uint32_t container);

/// Where the data of a stream begin, for a scanner that has just read "stream": behind the line's end. Some writers put
/// blanks before it, or leave it out.
std::size_t dkStreamDataPosition(const DKScanner& behindWord);

/// Whether a stream whose first byte stands at `data` ends behind so many bytes.
bool dkIsStreamEnd(DKDoc* doc, std::uint64_t data, std::int64_t length);

/// The first "endstream" or "endobj" that stands at `offset` of the file or behind it; the file's size when there is
/// none.
std::uint64_t dkFindStreamEnd(DKDoc* doc, std::uint64_t offset);
