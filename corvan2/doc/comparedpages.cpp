/*
 * Keeps what was read from a document's pages for comparing, so that later runs read only pages
 * that are new or were forgotten. Three lists run in parallel by page index: the reference, the
 * content and whether that content still holds. Forgetting clears only the flag, and the next read
 * replaces the content.
 */
#include "corvan2/doc/comparedpages.h"

#include <algorithm>
#include <unordered_map>

#include "corvan2/flow/beginedit.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkprogress.h"

// Known pages advance the progress, too, but only unknown ones count against `most`: with 2, the
// third unknown page ends the loop. That still returns 0, so IsComplete has to tell whether pages
// are left.
int VNKComparedPages::Read(DKDoc* doc, VNKProgress* progress, double share, int most) {
  if (refs_.size() != doc->pages.size()) Follow(doc);
  const double step = progress && !pages_.empty() ? share * progress->total() / static_cast<double>(pages_.size()) : 0;
  const VNKPagesRead read(doc);
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    const int index = static_cast<int>(i);
    if (progress) {
      progress->Status(0, "Comparing page %d", index + 1);
      if (progress->Add(step)) return VNK_CANCEL;
    }
    if (known_[i]) continue;
    if (--most < 0) break;
    DKPage* page = dkDocGetPage(doc, index);
    // Whoever stops here must not keep a page that was read by half.
    if (!page || !dkPageGetContent(page, progress)) return VNK_CANCEL;
    pages_[i] = vnkPageReadCompared(page);
    known_[i] = true;
    read.Leave(index);
  }
  return 0;
}

void VNKComparedPages::Forget(int first, int last) {
  for (int i = std::max(first, 0); i <= std::min(last, static_cast<int>(known_.size()) - 1); ++i)
    known_[static_cast<std::size_t>(i)] = false;
}

void VNKComparedPages::Rename(const DKDoc* doc) {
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
    // The content is moved out, so its entry has to go: a second page with the same reference
    // starts unknown.
    pages[i] = std::move(pages_[found->second]);
    known[i] = known_[found->second];
    before.erase(found);
  }
  pages_ = std::move(pages);
  known_ = std::move(known);
}

bool VNKComparedPages::IsComplete() const {
  return std::ranges::all_of(known_, [](bool known) { return known; });
}
