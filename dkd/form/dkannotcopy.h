// Comments on the clipboard: a page of their own, as a file.
#pragma once

#include <string>
#include <vector>

#include "global/quad.h"

struct DKDict;
struct DKPage;

/// Writes a page that has nothing but one comment, in its place. Returns 0 or an error code.
int dkAnnotItemExport(const DKPage* page, const DKDict* annot, const std::string& path);

/// Copies a comment within its page, `move` away. Returns 0 or an error code.
int dkAnnotItemDuplicate(DKPage* page, const DKDict* annot, Point move, DKDict*& copy);

/// Where the comments of a page lie, all of them together; false when there are none.
bool dkPageGetCommentBounds(const DKPage* page, Rect& bounds);

/// Copies the comments of a page of another document to this one, in their places but for `move`. Those that would hide
/// their like go a step aside. Returns 0 or an error code.
int dkPagePasteComments(DKPage* page, DKPage* source, Point move, std::vector<DKDict*>& pasted);
