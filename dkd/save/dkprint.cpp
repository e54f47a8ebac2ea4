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
  std::vector<DKVisual*> hidden;
  dkPageGetContent(page);
  dkPageForEachPlace(page, [&](DKVisual* visual, const DKVisPlace&) {
    if (visual->hidden) hidden.push_back(visual);
  });
  for (DKVisual* visual : hidden) dkVisRemove(visual);
  page->changed = true;
  return dkPageStreamModify(page);
}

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

int layOnPaper(DKPage* page, double width, double height) {
  const double shownWidth = dkPageGetShownWidth(page), shownHeight = dkPageGetShownHeight(page);
  if ((shownWidth > shownHeight) != (width > height)) std::swap(width, height);
  if (std::abs(shownWidth - width) < kSameSize && std::abs(shownHeight - height) < kSameSize) return 0;
  DKRef form = 0;
  if (const int error = dkPageGetAsForm(page, form)) return error;
  const Rect paper{height, 0, 0, width};
  const DKMatrix matrix =
      dkMatrixConcat(dkPageGetMatrix(page), dkPlaceFitMatrix({shownHeight, 0, 0, shownWidth}, paper, DKPlaceFit::Fit));
  dkPageSetRotation(page, 0);
  dkPageSetMediaBox(page, paper);
  dkPageSetCropBox(page, paper);
  dkDictRemove(page->dict, dkNameCreate("UserUnit"));
  dkPageSetForms(page, {{form, matrix}});
  return 0;
}

// What a printer needs of a page's dictionary. All else could lead to scripts, notes or data of other programs.
void keepForPrint(DKPage* page) {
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
    if (const int error = dkPageMergeAnnots(page, view)) return error;
    if (options.paperWidth > 0) {
      if (const int error = layOnPaper(page, options.paperWidth, options.paperHeight)) return error;
    }
    keepForPrint(page);
    return 0;
  };
  if (const int error = dkDocForEachPage(copy.get(), dkDocGetAllPages(copy.get()), progress, prepare)) return error;

  for (const char* key : {"AcroForm", "Outlines", "Names", "PageLabels", "PageMode"})
    dkDictRemove(copy->catalog, dkNameCreate(key));
  dkDocSetInfo(copy.get(), "Title", options.title);
  DKSaveOptions saving;
  saving.finalSave = true;
  saving.form = DKSaveOptions::Form::Stream;
  return dkDocSave(copy.get(), path, progress, saving);
}
