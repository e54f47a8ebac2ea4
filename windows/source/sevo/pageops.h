// What the Pages menu does to a document. Page numbers count from 0; lists of pages are ascending.
//
// Each operation returns 0 or an error code. Showing the result is the caller's business.
#pragma once

#include <QSizeF>
#include <string>
#include <vector>

struct DKDoc;
class VNKProgress;

/// Blank pages before `index`; with an empty size each is like the page `model`.
int InsertNewPages(DKDoc* doc, int index, int count, QSizeF size, int model);
int InsertPagesFromFile(DKDoc* doc, int index, DKDoc* source, const std::vector<int>& pages, VNKProgress* progress);
int DeletePages(DKDoc* doc, const std::vector<int>& pages);
/// Puts pages before the page that now is `target`; they keep their order.
int MovePages(DKDoc* doc, const std::vector<int>& pages, int target);
/// Turns pages clockwise by quarters.
int RotatePages(DKDoc* doc, const std::vector<int>& pages, int quadrants);
/// Gives pages a size, as they are shown. Their contents stay as large as they are.
int ResizePages(DKDoc* doc, const std::vector<int>& pages, QSizeF size);
int RemoveCrop(DKDoc* doc, const std::vector<int>& pages);
/// Writes pages into one new file.
int ExtractPages(DKDoc* doc, const std::string& path, const std::vector<int>& pages, VNKProgress* progress);
