// How the bytes that were appended to a signed file bring their objects. Programs read damaged tables in different
// ways, and then find other objects than this one does.
#pragma once

#include <cstdint>

struct DKDoc;
class VNKSource;

/// Whether a revision of a file ends behind so many bytes: with the place of its table, and nothing else behind it.
bool dkIsRevision(VNKSource& source, std::uint64_t length);
/// Whether anything but white space stands there.
bool dkHasAddition(VNKSource& source, std::uint64_t length);

/// Whether all programs go by the same table: also those that look for it only near the end, or at the beginning.
bool dkDocHasOneTable(DKDoc* file);

/// Whether all behind the first `length` bytes of a file is written as the format has it, so that every program finds
/// the same objects there. `old` is the document of these bytes, `now` that of the file.
bool dkDocIsPlainAddition(DKDoc* old, DKDoc* now, std::uint64_t length);
