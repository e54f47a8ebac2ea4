/*
 * Writes chosen pages as a new file that holds what a printer needs and little else. The pages are
 * copied into a document of their own, and all further changes are made there. On each copy,
 * hidden objects are taken out, comments and fields become part of the content, the page is fitted
 * to the paper if one is given, and its dictionary is reduced. Only then are several pages laid on
 * one sheet, because by that time all that should be printed is in their content. The catalog is
 * reduced last, before the copy is saved.
 */
#include "dkd/save/dkprint.h"

#include <algorithm>
#include <array>

#include "dkd/content/dkpageplace.h"
#include "dkd/content/dkpagesheet.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkannotmerge.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisplaces.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr double kSameSize = 0.5;  // points by which paper and page may differ

// What the user has hidden on the screen isn't printed either.
int removeHidden(DKPage* page) {
  // Gathered first and removed afterwards, so that the tree doesn't change under the walk.
  std::vector<DKVisual*> hidden;
  dkPageGetContent(page);
  dkPageForEachPlace(page, [&](DKVisual* visual, const DKVisPlace&) {
    if (visual->hidden) hidden.push_back(visual);
  });
  for (DKVisual* visual : hidden) dkVisRemove(visual);
  page->changed = true;
  return dkPageStreamModify(page);
}

// Hidden objects are noted by page number, which is another one in the copy. The reference links
// both: if the page is third in `pages`, its entry gets number 2, and a page given twice gets two
// entries. All pages must be of one document, and there must be at least one.
void passHidden(const std::vector<DKPage*>& pages, DKDoc* copy) {
  std::vector<DKHiddenObjects> hidden;
  for (const DKHiddenObjects& each : dkDocGetHiddenObjects(pages[0]->doc)) {
    const DKRef ref = pages[0]->doc->pages[static_cast<std::size_t>(each.page)].ref;
    for (std::size_t i = 0; i < pages.size(); ++i) {
      if (pages[i]->ref == ref) hidden.push_back({static_cast<int>(i), each.places});
    }
  }
  dkDocSetHiddenObjects(copy, hidden);
  for (const DKHiddenObjects& each : hidden) dkPageRestoreHidden(dkDocGetPage(copy, each.page));
}

void setPaper(DKPage* page, const Rect& paper) {
  dkPageSetRotation(page, 0);
  dkPageSetMediaBox(page, paper);
  dkPageSetCropBox(page, paper);
  // Without UserUnit one unit is one point again, so the paper has the size that was asked for.
  dkDictRemove(page->dict, dkNameCreate("UserUnit"));
}

int layOnPaper(DKPage* page, double width, double height) {
  const double shownWidth = dkPageGetShownWidth(page), shownHeight = dkPageGetShownHeight(page);
  // The paper is turned to lie as the page does: a page of 842 by 595 on paper of 595 by 842 then
  // fits exactly and is left as it is.
  if ((shownWidth > shownHeight) != (width > height)) std::swap(width, height);
  if (std::abs(shownWidth - width) < kSameSize && std::abs(shownHeight - height) < kSameSize) return 0;
  DKRef form = 0;
  if (const int error = dkPageGetAsForm(page, form)) return error;
  const Rect paper{height, 0, 0, width};
  // Worked out before setPaper, which changes the rotation and boxes of the page.
  const DKMatrix matrix =
      dkMatrixConcat(dkPageGetMatrix(page), dkPlaceFitMatrix({shownHeight, 0, 0, shownWidth}, paper, DKPlaceFit::Fit));
  setPaper(page, paper);
  dkPageSetForms(page, {{form, matrix}});
  return 0;
}

// Several pages on the first one's paper, in rows; turned where they become larger then.
int layTogether(const std::vector<DKPage*>& pages, int perSheet, double width, double height) {
  constexpr double kGap = 6;  // points around each page
  const double pageWidth = dkPageGetShownWidth(pages[0]), pageHeight = dkPageGetShownHeight(pages[0]);
  double best = 0, sheetWidth = width, sheetHeight = height;
  int columns = 1;
  // Tries both directions of the paper with each number of columns, and keeps what makes the pages
  // largest. For two A4 pages on A4, upright paper gives a scale of 0.5 and turned paper with two
  // columns about 0.71, so the latter wins. The 0.001 lets the earlier choice stand where two are
  // equal but for rounding.
  for (const auto& [w, h] : {std::pair(width, height), std::pair(height, width)})
    for (int count = 1; count <= perSheet; ++count) {
      const int rows = (perSheet + count - 1) / count;
      const double scale = std::min(w / count / pageWidth, h / rows / pageHeight);
      if (scale > best + 0.001) best = scale, sheetWidth = w, sheetHeight = h, columns = count;
    }
  // Cells are counted from perSheet, not from the pages there are, so a last sheet that isn't full
  // has room left over instead of larger cells.
  const double cellWidth = sheetWidth / columns, cellHeight = sheetHeight / ((perSheet + columns - 1) / columns);
  std::vector<DKPlacedForm> forms;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    DKRef form = 0;
    if (const int error = dkPageGetAsForm(pages[i], form)) return error;
    // Filled row by row from the top left: with two columns, page 3 (counted from 0) is in the
    // second column of the second row.
    const double left = static_cast<double>(i % static_cast<std::size_t>(columns)) * cellWidth;
    const double top = sheetHeight - static_cast<double>(i / static_cast<std::size_t>(columns)) * cellHeight;
    const Rect cell{top - kGap, left + kGap, top - cellHeight + kGap, left + cellWidth - kGap};
    const Rect shown{dkPageGetShownHeight(pages[i]), 0, 0, dkPageGetShownWidth(pages[i])};
    forms.push_back({form, dkMatrixConcat(dkPageGetMatrix(pages[i]), dkPlaceFitMatrix(shown, cell, DKPlaceFit::Fit))});
  }
  // Only after the loop, as the sheet is made of the first page, whose old content and size were
  // still needed there.
  setPaper(pages[0], {sheetHeight, 0, 0, sheetWidth});
  dkPageSetForms(pages[0], forms);
  return 0;
}

int layTogether(DKDoc* copy, const DKPrintOptions& options) {
  const int count = dkDocGetPageCount(copy);
  // From the last sheet to the first, so that deleting pages doesn't move those still to come. 7
  // pages at 4 per sheet start with first = 6 / 4 * 4 = 4, which joins pages 4 to 6, and end with
  // 0 to 3. perSheet must be above 0.
  for (int first = (count - 1) / options.perSheet * options.perSheet; first >= 0; first -= options.perSheet) {
    const int last = std::min(first + options.perSheet, dkDocGetPageCount(copy)) - 1;
    std::vector<DKPage*> pages;
    for (int i = first; i <= last; ++i) pages.push_back(dkDocGetPage(copy, i));
    if (const int error = layTogether(pages, options.perSheet, options.paperWidth, options.paperHeight)) return error;
    if (const int error = last > first ? dkDocDeletePages(copy, first + 1, last) : 0) return error;
  }
  return 0;
}

// What a printer needs of a page's dictionary. All else could lead to scripts, notes or data of other programs.
void keepForPrint(DKPage* page) {
  // Annots isn't among them, so comments must have been merged into the content before.
  static const std::array kNeeded = {DKN.Type,     DKN.Parent,  DKN.MediaBox, DKN.CropBox,
                                     DKN.Rotate,   DKN.Group,   DKN.Contents, DKN.Resources,
                                     DKN.BleedBox, DKN.TrimBox, DKN.ArtBox,   dkNameCreate("UserUnit")};
  std::vector<DKName> others;
  for (const DKDictEntry& entry : *page->dict) {
    if (std::ranges::find(kNeeded, entry.key) == kNeeded.end()) others.push_back(entry.key);
  }
  for (const DKName key : others) dkDictRemove(page->dict, key);
}

}  // namespace

int dkPagesPrint(const std::vector<DKPage*>& pages, const std::string& path, const DKPrintOptions& options,
                 VNKProgress* progress) {
  if (pages.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "No pages to write");
  const DKModifyLock lock(pages[0]->doc);
  // The new document starts with a page of its own. The copies go in front of it, which makes it
  // the last one, and it is deleted once they are there.
  const std::unique_ptr<DKDoc> copy = dkDocCreate(1, 1);
  if (const int error = dkDocInsertPages(copy.get(), 0, pages, progress)) return error;
  if (const int error =
          dkDocDeletePages(copy.get(), dkDocGetPageCount(copy.get()) - 1, dkDocGetPageCount(copy.get()) - 1))
    return error;
  passHidden(pages, copy.get());

  DKAnnotView view;
  view.print = true;
  view.comments = options.comments;
  const auto prepare = [&](DKPage* page, int) {
    if (page->content && page->content->kept) {
      if (const int error = removeHidden(page)) return error;
    }
    // Before the page is laid on paper, so that the comments are scaled along with the content.
    if (const int error = dkPageMergeAnnots(page, view)) return error;
    if (options.paperWidth > 0 && options.perSheet == 1) {
      if (const int error = layOnPaper(page, options.paperWidth, options.paperHeight)) return error;
    }
    keepForPrint(page);
    return 0;
  };
  if (const int error = dkDocForEachPage(copy.get(), dkDocGetAllPages(copy.get()), progress, prepare)) return error;

  if (options.perSheet > 1)
    if (const int error = layTogether(copy.get(), options)) return error;
  // Fields, bookmarks and names would point to things that the reduced pages no longer have.
  for (const char* key : {"AcroForm", "Outlines", "Names", "PageLabels", "PageMode"})
    dkDictRemove(copy->catalog, dkNameCreate(key));
  dkDocSetInfo(copy.get(), "Title", options.title);
  DKSaveOptions saving;
  saving.finalSave = true;
  saving.form = DKSaveOptions::Form::Stream;
  return dkDocSave(copy.get(), path, progress, saving);
}
