// Texts as shapes that look the same and need no font.
//
// A text becomes one path, so that letters which overlap are painted once, and texts that clip become clips. What is
// never seen stays text, and so do letters that are little pages themselves.
#pragma once

#include <cstddef>
#include <memory>

struct DKDoc;
struct DKPage;
struct DKPathObject;
struct DKText;
class VNKProgress;

/// A path that looks like a text, and lies nowhere yet; nullptr when there is nothing to draw its letters with.
DKPathObject* dkTextDrawPath(DKPage* page, const DKText* text);

/// The texts of a page, with those in patterns and soft masks. `kept` grows by the texts that have nothing to draw
/// their letters with, and by those of content that could not be read to its end: they stay text. Returns 0 or an error
/// code.
int dkPageConvertTextObjects(DKPage* page, std::size_t& kept);
/// All pages, one after the other; `progress` may be nullptr. So that memory doesn't grow with the pages, another
/// record of the same document takes the place of `doc` now and then. Returns 0 or an error code.
int dkDocCreateTextOutlines(std::unique_ptr<DKDoc>& doc, VNKProgress* progress, std::size_t& kept);
