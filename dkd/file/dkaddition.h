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

enum class DKAddition : std::uint8_t {
  Plain,    ///< every program finds the same objects
  Odd,      ///< a program that stumbles over it may look for the objects by itself
  Unsound,  ///< it has no end or no table, leads to other old objects than before, says something twice or hides it
};

/// `old` is the document of the first `length` bytes of the file that `now` was opened from.
DKAddition dkDocReadAddition(DKDoc* old, DKDoc* now, std::uint64_t length);
