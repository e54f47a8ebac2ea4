// Whether a file is written as the format has it. Wherever this program forgives something, others may find another
// value, other data or another object.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>

struct DKDoc;
struct DKObj;
struct DKStream;

enum class DKFileReading : std::uint8_t {
  Alike,    ///< all programs read the same
  Twins,    ///< who looks for its objects by himself, as many programs do when they miss one, finds others
  Rebuilt,  ///< the same, and some programs do so at once
  Unclear,
};

/// Reads a whole file, and all that its catalogue leads to. Nobody has edited it since it was opened. `known`: how long
/// the revision is that was found sound before. Who takes a packed object from there still finds what it said.
DKFileReading dkDocGetReading(DKDoc* file, std::uint64_t known = 0);

/// Calls `visit` with the objects that a stream packs, in their order. False where other programs may find others in
/// it, or when `visit` is not content.
bool dkReadPacked(const DKStream* stream, const std::function<bool(std::uint32_t number, const DKObj& value)>& visit);

/// Where the next "12 0 obj" begins that ends behind a place, or npos.
std::size_t dkFindObject(std::string_view text, std::size_t from);
/// Whether the object that begins there stands behind the one that the table of the file names for its number. Who
/// rebuilds the table takes the last one.
bool dkIsNewerTwin(const DKDoc* doc, std::string_view text, std::size_t begin);
