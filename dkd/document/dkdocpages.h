// Pages of a document as a whole: inserted, deleted, moved, taken over from other documents and into new files.
#pragma once

#include <string>
#include <vector>

#include "dkd/document/dkpage.h"

class VNKProgress;

/// Inserts a blank page before `index`. Returns its record.
DKPage* dkDocInsertBlankPage(DKDoc* doc, int index, double width, double height);
/// The same with the boxes and the rotation of another page.
DKPage* dkDocInsertPageLike(DKDoc* doc, int index, const DKPage* model);

/// Deletes pages with the form fields that lie on them.
int dkDocDeletePages(DKDoc* doc, int first, int last);

/// Takes a blank page out of the document, or puts it back before `index`. Its record stays with the document: whoever
/// names it still may.
void dkDocSetPageApart(DKPage* page);
void dkDocPutPageBack(DKPage* page, int index);

/// Moves the pages `first` to `last` before the page that now is `target`.
int dkDocMovePages(DKDoc* doc, int first, int last, int target);

/// Inserts pages of another document before `index`, and that document's bookmarks that lead to them behind the own
/// ones. Returns 0 or an error code; then the document is as it was.
int dkDocInsertPages(DKDoc* doc, int index, DKDoc* source, int first, int last, VNKProgress* progress = nullptr);
/// The same for any pages of one document; links between them stay.
int dkDocInsertPages(DKDoc* doc, int index, const std::vector<DKPage*>& pages, VNKProgress* progress = nullptr);

/// Writes pages of one document into a new file, which is protected like that; also such that its page tree does not
/// have.
int dkPagesWriteFile(const std::vector<DKPage*>& pages, const std::string& path, VNKProgress* progress = nullptr);
