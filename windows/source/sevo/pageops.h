// What the Pages menu does to a document. Page numbers count from 0; lists of pages are ascending.
//
// Each operation returns 0 or an error code. Showing the result is the caller's business.
#pragma once

#include <QMarginsF>
#include <QSizeF>
#include <string>
#include <vector>

struct DKDoc;
struct DKPage;
class VNKProgress;

/// Blank pages before `index`; with an empty size each is like the page `model`.
int InsertNewPages(DKDoc* doc, int index, int count, QSizeF size, int model);
int InsertPagesFromFile(DKDoc* doc, int index, DKDoc* source, const std::vector<int>& pages, VNKProgress* progress);
int DeletePages(DKDoc* doc, const std::vector<int>& pages);
/// Puts pages before the page that now is `target`; they keep their order.
int MovePages(DKDoc* doc, const std::vector<int>& pages, int target);
/// Turns pages clockwise by quarters.
int RotatePages(DKDoc* doc, const std::vector<int>& pages, int quadrants);
/// Gives pages a size, as they are shown, with their contents or around them.
int ResizePages(DKDoc* doc, const std::vector<int>& pages, QSizeF size, bool contents, VNKProgress* progress);
/// Cuts off the sides of pages, as they are shown. What would be left of a page is at least a point wide and high.
int CropPages(DKDoc* doc, const std::vector<int>& pages, const QMarginsF& cut);
/// What is cut off a page now.
QMarginsF GetCropInsets(const DKPage* page);
/// Crops pages to what is on them; empty ones stay.
int AutoCrop(DKDoc* doc, const std::vector<int>& pages, VNKProgress* progress);
int RemoveCrop(DKDoc* doc, const std::vector<int>& pages);
/// Writes files of `size` pages each, named by a stem and their pages, into a folder. `files` counts them.
int SplitDocument(DKDoc* doc, const std::string& folder, const std::string& stem, int size, int& files,
                  VNKProgress* progress);
/// Writes pages into one new file.
int ExtractPages(DKDoc* doc, const std::string& path, const std::vector<int>& pages, VNKProgress* progress);
