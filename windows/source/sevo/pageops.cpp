/*
 * Page operations on a document. Ascending page lists are cut into runs for the engine calls that
 * take a range, or go page by page through changePages. An operation stops at the first error and
 * returns it, and the editing ones mark the document as modified only when all went well.
 */
#include "sevo/pageops.h"

#include <cmath>

#include "dkd/document/dkdocpages.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSameSize = 0.0005;  // factors this near to 1 change nothing

struct Run {
  int first, last;
};

// Ascending pages as runs of neighbours, which the engine takes at once.
std::vector<Run> runsOf(const std::vector<int>& pages) {
  // {2, 3, 4, 7} becomes 2-4 and 7-7. The pages must ascend without repeats, or neighbours are not
  // joined.
  std::vector<Run> runs;
  for (const int page : pages) {
    if (!runs.empty() && runs.back().last + 1 == page)
      runs.back().last = page;
    else
      runs.push_back({page, page});
  }
  return runs;
}

template <class Change>
int changePages(DKDoc* doc, const std::vector<int>& pages, Change change) {
  // `change` returns 0 or an error code. The message counts pages from 1.
  for (const int index : pages) {
    DKPage* page = dkDocGetPage(doc, index);
    if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
    if (const int error = change(page)) return error;
  }
  dkDocSetModified(doc);
  return 0;
}

}  // namespace

int InsertNewPages(DKDoc* doc, int index, int count, QSizeF size, int model) {
  // With index 5, a model at 2 stays there, but one at 7 stands at 8 after the first insertion,
  // hence model + i.
  for (int i = 0; i < count; ++i) {
    // The pages before the model's place move it.
    const DKPage* like = size.isEmpty() ? dkDocGetPage(doc, model < index ? model : model + i) : nullptr;
    if (!(like ? dkDocInsertPageLike(doc, index, like) : dkDocInsertBlankPage(doc, index, size.width(), size.height())))
      return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  }
  dkDocSetModified(doc);
  return 0;
}

int InsertPagesFromFile(DKDoc* doc, int index, DKDoc* source, const std::vector<int>& pages, VNKProgress* progress) {
  for (const Run& run : runsOf(pages)) {
    if (const int error = dkDocInsertPages(doc, index, source, run.first, run.last, progress)) return error;
    // The next run goes behind the one just inserted, which keeps the order.
    index += run.last - run.first + 1;
  }
  dkDocSetModified(doc);
  return 0;
}

int DeletePages(DKDoc* doc, const std::vector<int>& pages) {
  const std::vector<Run> runs = runsOf(pages);
  // From the back, so that the numbers of the runs still to be deleted stay valid.
  for (auto run = runs.rbegin(); run != runs.rend(); ++run) {
    if (const int error = dkDocDeletePages(doc, run->first, run->last)) return error;
  }
  dkDocSetModified(doc);
  return 0;
}

// One after the other: those from before the target leave a gap, which moves the ones behind them.
int MovePages(DKDoc* doc, const std::vector<int>& pages, int target) {
  // Pages {1, 2, 6} with target 4: page 1 moves before 4, page 2 now stands at 1 and follows it,
  // then 6 moves before 4 and the target becomes 5. The order is then 0, 3, 1, 2, 6, 4, 5.
  const int begin = target;
  int gap = 0;
  for (const int page : pages) {
    const bool down = page < begin;
    const int from = down ? page - gap : page;
    // A page at the target or right before it is in place already.
    if (from != target && from + 1 != target) {
      if (const int error = dkDocMovePages(doc, from, from, target)) return error;
    }
    down ? ++gap : ++target;
  }
  dkDocSetModified(doc);
  return 0;
}

int RotatePages(DKDoc* doc, const std::vector<int>& pages, int quadrants) {
  return changePages(doc, pages, [=](DKPage* page) {
    // The mask keeps the result in 0 to 3: 3 + 2 gives 1, and 0 - 1 gives 3.
    dkPageSetRotation(page, (page->rotation + quadrants) & 3);
    return 0;
  });
}

int ResizePages(DKDoc* doc, const std::vector<int>& pages, QSizeF size) {
  return changePages(doc, pages, [=](DKPage* page) {
    double x = size.width() / dkPageGetShownWidth(page), y = size.height() / dkPageGetShownHeight(page);
    if (std::abs(x - 1) < kSameSize && std::abs(y - 1) < kSameSize) return 0;
    // The factors are for the page as shown. After an odd number of quarter turns its width is the
    // stored height, so they change places.
    if (page->rotation & 1) std::swap(x, y);
    return dkPageResize(page, x, y, DKResize::Centred);
  });
}

int RemoveCrop(DKDoc* doc, const std::vector<int>& pages) {
  return changePages(doc, pages, [](DKPage* page) {
    dkPageSetCropBox(page, page->mediaBox);
    return 0;
  });
}

int ExtractPages(DKDoc* doc, const std::string& path, const std::vector<int>& pages, VNKProgress* progress) {
  const std::vector<Run> runs = runsOf(pages);
  // Pages that form one run are extracted as a range; otherwise they are collected one by one and
  // written together.
  if (runs.size() == 1) return dkDocExtractPages(doc, path, runs[0].first, runs[0].last, progress);
  std::vector<DKPage*> records;
  for (const int index : pages) records.push_back(dkDocGetPage(doc, index));
  return dkPagesWriteFile(records, path, progress);
}
