// What people have filled in, and the text boxes that they have put on pages, is text too.
#pragma once

#include <set>
#include <utility>

#include "corvan2/doc/items/readoptions.h"

struct DKPage;
struct VNKContent;

/// Puts what fields and text boxes of a page show into its text: behind the words to their left, boxes before those to
/// their right, and else in paragraphs of their own; an empty field is a line to write on, but in cells that have
/// lines. In layouts each has a frame in its place. `index` is the page's; `written` are those that stand in its text
/// already, see VNKTickBoxes.
void vnkPageReadFields(DKPage* page, int index, const VNKReadOptions& options,
                       const std::set<std::pair<int, int>>& written, VNKContent& content);

/// The fields and text boxes whose text it puts there.
std::set<const DKDict*> vnkPageFindFieldTexts(DKPage* page);
