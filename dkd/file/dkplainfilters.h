// Whether all programs undo the filters of a stream alike. This one, as others, reads also what is a little wrong.
#pragma once

#include <string_view>

struct DKDict;
struct DKFilterStep;

/// What the dictionary of a stream says of its filters.
bool dkFiltersArePlain(const DKDict* dict);
/// The data that go into one of them.
bool dkIsPlainFor(const DKFilterStep& step, std::string_view data);
