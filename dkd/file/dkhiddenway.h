// What other programs may read in objects that are not written as the format has it: a key that stands there twice, for
// instance, leads some of them to its first value and others to its last.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

struct DKDoc;

/// Where the next "12 0 obj" begins that ends behind a place, or npos.
std::size_t dkFindObject(std::string_view text, std::size_t from);
/// Whether the object that begins there stands behind the one that the table of the file names for its number. Who
/// rebuilds the table takes the last one.
bool dkIsNewerTwin(const DKDoc* doc, std::string_view text, std::size_t begin);

/// Whether other programs may find a way in a file where this one has none: to objects that `isNew`, or that nothing
/// leads to.
bool dkDocHidesWay(DKDoc* doc, const std::function<bool(std::uint32_t)>& isNew);
