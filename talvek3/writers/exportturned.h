// Pages whose text lies across them, as wide tables in a book do: people turn the sheet to read them.
#pragma once

#include <optional>

#include "corvan2/doc/items/ditem.h"

/// The content with these pages turned, so that their text is upright; none where no page needs it. Pictures would have
/// to be turned with their page, so those with some stay as they are.
std::optional<VNKContent> exportTurnPages(const VNKContent& content);

/// Whether a text stands on its side while others on its page are upright.
bool exportStandsTurned(const VNKContent& content, const DItem& item);
