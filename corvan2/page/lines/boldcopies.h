// Many programs print bold letters by printing the usual ones twice or more, each a little beside the last. For people
// who edit them they are one text. So are words and others below them that can't be seen, or are their shadow.
//
// Others cut a page into strips to get rid of transparency, and draw a text once for each that it stands in. Letters of
// which a strip would show nothing, such as a point, may be missing there.
#pragma once

#include <span>

struct DKText;
struct VNKCopy;
struct VNKPage;
struct VNKWord;

/// What is printed over a word.
std::span<const VNKCopy> vnkWordGetCopies(const VNKPage& page, const VNKWord& word);

/// Whether a text that says the same as another one lies a little beside and below it, in a colour of its own.
bool vnkTextIsShadow(const DKText* below, const DKText* above);

void vnkPageDropCopies(VNKPage& page);  ///< for those who edit: other readers find them one by one
