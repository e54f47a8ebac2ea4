#include "editor/pages/pageops.h"

#include <algorithm>
#include <numeric>

#include "corvan2/page/sheet/scanmargins.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkguides.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dkobj.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "utils/filedialogs.h"

namespace {

template <class Action>
int forPages(DKDoc* doc, const std::vector<int>& pages, Action action) {
  for (const int index : pages) {
    DKPage* page = dkDocGetPage(doc, index);
    if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
    if (const int error = action(page)) return error;
  }
  return 0;
}

int recordsOf(DKDoc* doc, const std::vector<int>& pages, std::vector<DKPage*>& records) {
  return forPages(doc, pages, [&](DKPage* page) {
    records.push_back(page);
    return 0;
  });
}

}  // namespace

int InsertNewPages(DKDoc* doc, int index, int count, QSizeF size, int model) {
  for (int i = 0; i < count; ++i) {
    // The pages before the model's place move it.
    const DKPage* like = size.isEmpty() ? dkDocGetPage(doc, model < index ? model : model + i) : nullptr;
    DKPage* page =
        like ? dkDocInsertPageLike(doc, index, like) : dkDocInsertBlankPage(doc, index, size.width(), size.height());
    if (!page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
    if (const DKPage* neighbour = dkDocGetPage(doc, index > 0 ? index - 1 : i + 1)) dkPageCopyGuides(page, neighbour);
  }
  return 0;
}

// With pages of others it is no longer the document that a translation service knows.
int InsertPagesFromFile(DKDoc* doc, int index, DKDoc* source, const std::vector<int>& pages, VNKProgress* progress) {
  std::vector<DKPage*> records;
  int error = recordsOf(source, pages, records);
  if (!error) error = dkDocInsertPages(doc, index, records, progress);
  if (!error) dkDictRemove(dkDocGetPrivateDict(doc, false), dkNameCreate("DocUid"));
  return error;
}

// The old page goes only when the new one is there. It goes for its mistakes: its chapter stays where it was.
int ReplacePage(DKDoc* doc, int index, DKDoc* source, int page) {
  if (const int error = InsertPagesFromFile(doc, index + 1, source, {page}, nullptr)) return error;
  dkDocRedirectDests(doc, dkDocGetPage(doc, index)->ref, dkDocGetPage(doc, index + 1)->ref);
  return dkDocDeletePages(doc, index, index);
}

// Neighbours go at once, and the last ones first, so that the others keep their numbers.
int DeletePages(DKDoc* doc, const std::vector<int>& pages) {
  for (std::size_t end = pages.size(); end > 0;) {
    std::size_t begin = end - 1;
    while (begin > 0 && pages[begin - 1] + 1 == pages[begin]) --begin;
    if (const int error = dkDocDeletePages(doc, pages[begin], pages[end - 1])) return error;
    end = begin;
  }
  return 0;
}

// One after the other: those from before the target leave a gap, which moves the ones behind them.
int MovePages(DKDoc* doc, const std::vector<int>& pages, int target) {
  const int begin = target;
  int gap = 0;
  for (const int page : pages) {
    const bool down = page < begin;
    const int from = down ? page - gap : page;
    if (from != target && from + 1 != target) {
      if (const int error = dkDocMovePages(doc, from, from, target)) return error;
    }
    down ? ++gap : ++target;
  }
  return 0;
}

int RotatePages(DKDoc* doc, const std::vector<int>& pages, int quadrants) {
  return forPages(doc, pages, [=](DKPage* page) {
    dkPageSetRotation(page, page->rotation + quadrants);
    return 0;
  });
}

int ResizePages(DKDoc* doc, const std::vector<int>& pages, QSizeF size, DKNewSize kind, bool contents,
                VNKProgress* progress) {
  return dkDocResizePages(doc, pages, size.width(), size.height(), contents ? DKResize::Contents : DKResize::Centred,
                          progress, kind);
}

namespace {

// The sides of a page as they lie in its own space, from the sides as they are shown, and back.
QMarginsF turned(const QMarginsF& m, int quadrants) {
  switch (quadrants & 3) {
    case 1:
      return {m.bottom(), m.left(), m.top(), m.right()};
    case 2:
      return {m.right(), m.bottom(), m.left(), m.top()};
    case 3:
      return {m.top(), m.right(), m.bottom(), m.left()};
    default:
      return m;
  }
}

// From the sides of one box to those of a box inside it, as the page is shown.
QMarginsF insets(const DKPage* page, const Rect& outer, const Rect& inner) {
  return turned(
      QMarginsF(inner.left - outer.left, outer.top - inner.top, outer.right - inner.right, inner.bottom - outer.bottom),
      page->rotation);
}

// False when next to nothing would be left of the box.
bool inset(const DKPage* page, const QMarginsF& shown, Rect& box) {
  const QMarginsF own = turned(shown, 4 - page->rotation);
  box = {box.top - own.top(), box.left + own.left(), box.bottom + own.bottom(), box.right - own.right()};
  return box.right - box.left >= 1 && box.top - box.bottom >= 1;
}

// Gives pages a box within another one. Where that is impossible for one page, all stay as they are.
int setInside(DKDoc* doc, const std::vector<int>& pages, const QMarginsF& sides, Rect DKPage::*outer,
              void (*set)(DKPage* page, const Rect& box)) {
  int error = 0;
  for (const bool checked : {false, true}) {
    if (error) break;
    error = forPages(doc, pages, [&](DKPage* page) {
      Rect box = page->*outer;
      if (!inset(page, sides, box)) return vnkErrorSet(VNK_OUT_OF_RANGE, "Nothing would be left of the page");
      if (checked) set(page, box);
      return 0;
    });
  }
  return error;
}

}  // namespace

QMarginsF GetCropInsets(const DKPage* page) {
  return insets(page, page->mediaBox, page->cropBox);
}

int CropPages(DKDoc* doc, const std::vector<int>& pages, const QMarginsF& cut) {
  return setInside(doc, pages, cut, &DKPage::mediaBox, dkPageSetCropBox);
}

QMarginsF GetMargins(const DKPage* page) {
  return insets(page, page->cropBox, dkPageGetMarginRect(page));
}

int SetMargins(DKDoc* doc, const std::vector<int>& pages, const QMarginsF& margins) {
  return setInside(doc, pages, margins, &DKPage::cropBox, dkPageSetMarginRect);
}

int AutoCrop(DKDoc* doc, const std::vector<int>& pages, bool mediaBox, int& cropped, VNKProgress* progress) {
  return dkDocForEachPage(doc, pages, progress, [&](DKPage* page, int) {
    Rect box = dkPageVisibleBounds(page);
    if (rectInsideTol(page->cropBox, box, 0.5)) {  // as scans fill their pages
      if (const int error = vnkScanFindContent(page, progress, box)) return error;
    }
    const bool crops = box.width() >= 1 && box.height() >= 1 && !rectInsideTol(page->cropBox, box, 0.5);
    if (crops) dkPageSetCropBox(page, box);
    const bool cuts = mediaBox && !rectInsideTol(page->mediaBox, page->cropBox, 0.01);
    if (cuts) {
      const Rect crop = page->cropBox;
      dkPageSetMediaBox(page, crop);
      dkPageSetCropBox(page, crop);
    }
    cropped += crops || cuts;
    return 0;
  });
}

int RemoveCrop(DKDoc* doc, const std::vector<int>& pages) {
  return forPages(doc, pages, [](DKPage* page) {
    dkPageSetCropBox(page, page->mediaBox);
    return 0;
  });
}

int ExtractPages(DKDoc* doc, const std::string& path, const std::vector<int>& pages, VNKProgress* progress) {
  std::vector<DKPage*> records;
  const int error = recordsOf(doc, pages, records);
  return error ? error : dkPagesWriteFile(records, path, progress);
}

std::vector<PagesFile> GetSinglePages(const std::vector<int>& pages, const std::string& stem) {
  std::vector<PagesFile> files;
  for (const int page : pages) files.push_back({stem + GetPageNumberSuffix(page) + ".pdf", {page}});
  return files;
}

std::vector<PagesFile> GetSplitPages(int count, int size, const std::string& stem) {
  std::vector<PagesFile> files;
  size = std::clamp(size, 1, std::max(count, 1));
  for (int first = 0; first < count; first += size) {
    std::vector<int> pages(static_cast<std::size_t>(std::min(size, count - first)));
    std::iota(pages.begin(), pages.end(), first);
    files.push_back({stem + GetPageNumberSuffix(first) + GetPageNumberSuffix(pages.back()) + ".pdf", pages});
  }
  return files;
}

int WritePagesFiles(DKDoc* doc, const std::string& folder, const std::vector<PagesFile>& files, VNKProgress* progress) {
  VNKProgress each;  // a single file may be stopped, but does not tell how far all of them are
  each.SetCallbacks({{}, {}, [progress] { return progress && progress->CheckCancel(); }});
  for (const PagesFile& file : files) {
    if (const int error = ExtractPages(doc, vnkPathJoin(folder, file.name), file.pages, &each)) return error;
    if (progress && progress->Add(100.0 / static_cast<double>(files.size()))) return VNK_CANCEL;
  }
  return 0;
}
