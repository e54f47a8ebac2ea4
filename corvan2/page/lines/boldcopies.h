// Many programs print bold letters by printing the usual ones twice or more, each a little beside the last. For people
// who edit them they are one text. So are words and others below them that can't be seen.
//
// Others cut a page into strips to get rid of transparency, and draw a text once for each that it stands in. Letters of
// which a strip would show nothing, such as a point, may be missing there.
#pragma once

#include <span>

struct VNKCopy;
struct VNKPage;
struct VNKWord;

/// What is printed over a word.
std::span<const VNKCopy> vnkWordGetCopies(const VNKPage& page, const VNKWord& word);

void vnkPageDropCopies(VNKPage& page);  ///< for those who edit: other readers find them one by one
