// What the Pages menu does to a document. Page numbers count from 0; lists of pages are ascending.
//
// Each operation returns 0 or an error code. Showing the result is the caller's business.
#pragma once

#include <QMarginsF>
#include <QSizeF>
#include <string>
#include <vector>

#include "dkd/document/dkpageresize.h"

struct DKDoc;
struct DKPage;
class VNKProgress;

/// Blank pages before `index`; with an empty size each is like the page `model`.
int InsertNewPages(DKDoc* doc, int index, int count, QSizeF size, int model);
int InsertPagesFromFile(DKDoc* doc, int index, DKDoc* source, const std::vector<int>& pages, VNKProgress* progress);
/// Puts a page of another document in the place of one; bookmarks and links lead to the new one.
int ReplacePage(DKDoc* doc, int index, DKDoc* source, int page);
int DeletePages(DKDoc* doc, const std::vector<int>& pages);
/// Puts pages before the page that now is `target`; they keep their order.
int MovePages(DKDoc* doc, const std::vector<int>& pages, int target);
/// Turns pages clockwise by quarters.
int RotatePages(DKDoc* doc, const std::vector<int>& pages, int quadrants);
/// Gives pages a size, as they are shown, with their contents or around them.
int ResizePages(DKDoc* doc, const std::vector<int>& pages, QSizeF size, DKNewSize kind, bool contents,
                VNKProgress* progress);
/// Cuts off the sides of pages, as they are shown. What would be left of a page is at least a point wide and high.
int CropPages(DKDoc* doc, const std::vector<int>& pages, const QMarginsF& cut);
/// What is cut off a page now.
QMarginsF GetCropInsets(const DKPage* page);
/// Lines that show where the text of a page ends; nothing is cut off there.
int SetMargins(DKDoc* doc, const std::vector<int>& pages, const QMarginsF& margins);
QMarginsF GetMargins(const DKPage* page);
/// Crops pages to what is on them; empty ones stay. With their media box no program can bring back what was cut off.
int AutoCrop(DKDoc* doc, const std::vector<int>& pages, bool mediaBox, int& cropped, VNKProgress* progress);
int RemoveCrop(DKDoc* doc, const std::vector<int>& pages);

/// Writes pages into one new file.
int ExtractPages(DKDoc* doc, const std::string& path, const std::vector<int>& pages, VNKProgress* progress);

/// A file that some pages of a document go into.
struct PagesFile {
  std::string name;
  std::vector<int> pages;
};
/// Each page in a file of its own, named by a stem and its number.
std::vector<PagesFile> GetSinglePages(const std::vector<int>& pages, const std::string& stem);
/// A document of `count` pages in files of `size` pages each, named by a stem and the numbers of their first and last
/// pages.
std::vector<PagesFile> GetSplitPages(int count, int size, const std::string& stem);
/// Writes such files into a folder; after a cancel or an error those that are complete stay.
int WritePagesFiles(DKDoc* doc, const std::string& folder, const std::vector<PagesFile>& files, VNKProgress* progress);
