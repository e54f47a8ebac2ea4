/*
 * Keeps what the pages of a document say, so that only unknown ones have to be read. Pages,
 * references and known marks are three lists with the same index, and must change together. Read
 * first tries to share the work among workers and otherwise goes page by page. Forget clears
 * marks, Follow sorts the lists anew by reference, and Rename takes over new references by
 * position.
 */
#include "corvan2/doc/compare/comparedpages.h"

#include <algorithm>
#include <climits>
#include <unordered_map>

#include "corvan2/doc/compare/pageworkers.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkprogress.h"

int VNKComparedPages::Read(DKDoc* doc, VNKProgress* progress, double share, int most) {
  if (refs_.size() != doc->pages.size()) Follow(doc);
  int error = 0;
  if (most == INT_MAX && readTogether(doc, progress, share, error)) return error;
  std::vector<int> unknown = dkDocGetAllPages(doc);
  std::erase_if(unknown, [this](int i) { return known_[static_cast<std::size_t>(i)]; });
  // The limit counts unknown pages, not all: with 25 unknown and a limit of 10, this call takes
  // the first 10 and the next one goes on behind them.
  unknown.resize(std::min(unknown.size(), static_cast<std::size_t>(most)));
  const auto read = [&](DKPage* page, int index) {
    if (progress) progress->Status(0, "Comparing page %d", index + 1);
    // Whoever stops here must not keep a page that was read by half.
    if (!dkPageGetContent(page, progress)) return static_cast<int>(VNK_CANCEL);
    pages_[static_cast<std::size_t>(index)] = vnkPageReadCompared(page);
    known_[static_cast<std::size_t>(index)] = true;
    return 0;
  };
  return dkDocForEachPage(doc, unknown, progress, read, share, kPagesOfStory);
}

// False when the pages have to be read one after the other.
bool VNKComparedPages::readTogether(DKDoc* doc, VNKProgress* progress, double share, int& error) {
  std::vector<std::size_t> unknown;
  for (std::size_t i = 0; i < known_.size(); ++i)
    if (!known_[i]) unknown.push_back(i);
  // One char for each page, not bits as in `known_`: workers that set neighbouring bits would
  // write to the same byte. The marks are therefore copied to `known_` after the work.
  std::vector<char> done(unknown.size());
  const auto read = [&](VNKPageWorker& worker, std::size_t i) {
    const int index = static_cast<int>(unknown[i]);
    DKPage* page = dkDocGetPage(worker.docs[0].get(), index);
    if (!page || !dkPageGetContent(page, &worker.progress)) return;
    pages_[unknown[i]] = vnkPageReadCompared(page);
    done[i] = true;
    worker.reads[0]->Leave(index);
  };
  if (progress) progress->Status(0, "Comparing page %d", 1);
  // Nothing is marked as known yet, so Read can still take all these pages one by one.
  if (!vnkWorkOnPages({&doc, 1}, unknown.size(), progress, share, read, error)) return false;
  for (std::size_t i = 0; i < unknown.size(); ++i) known_[unknown[i]] = done[i];
  // Pages that were left out without an error count as a cancel, so that the caller does not take
  // the result for complete.
  if (!error && std::ranges::count(done, 0)) error = VNK_CANCEL;
  return true;
}

void VNKComparedPages::Forget(int first, int last) {
  for (int i = std::max(first, 0); i <= std::min(last, static_cast<int>(known_.size()) - 1); ++i)
    known_[static_cast<std::size_t>(i)] = false;
}

void VNKComparedPages::Rename(const DKDoc* doc) {
  // References can be matched by position only while the number of pages is the same.
  if (refs_.size() != doc->pages.size()) return Follow(doc);
  for (std::size_t i = 0; i < refs_.size(); ++i) refs_[i] = doc->pages[i].ref;
}

void VNKComparedPages::Follow(const DKDoc* doc) {
  std::unordered_map<DKRef, std::size_t> before;
  for (std::size_t i = 0; i < refs_.size(); ++i) before.emplace(refs_[i], i);
  std::vector<VNKComparedPage> pages(doc->pages.size());
  std::vector<bool> known(pages.size());
  refs_.clear();
  for (std::size_t i = 0; i < pages.size(); ++i) {
    refs_.push_back(doc->pages[i].ref);
    const auto found = before.find(refs_.back());
    if (found == before.end()) continue;
    pages[i] = std::move(pages_[found->second]);
    known[i] = known_[found->second];
    // Its content has been moved away, so a second page with this reference must not find it; that
    // one is read anew.
    before.erase(found);
  }
  pages_ = std::move(pages);
  known_ = std::move(known);
}

// Also true when there are no pages, as before the first Read or Follow.
bool VNKComparedPages::IsComplete() const {
  return std::ranges::all_of(known_, [](bool known) { return known; });
}
