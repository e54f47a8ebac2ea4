// Bookmarks made of a document's headings.
#pragma once

#include <string>
#include <vector>

struct DKDoc;
class VNKProgress;

/// From a page on to the last one; bookmarks that led there are replaced, those to earlier pages stay. `fonts` limits
/// them to headings in these, as dkFontFaceKey gives their names; empty: in any. Where the progress object is cancelled
/// nothing is changed, and the result is 0, as when there are no headings. `count` is how many were made.
int vnkDocCreateBookmarks(DKDoc* doc, int first, const std::vector<std::string>& fonts, VNKProgress* progress,
                          int& count);
