#include "corvan2/page/basics/pagestate.h"

#include <functional>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"

// Which texts a page has, and in which stored frames: neither counts as a change while stories are made.
static std::size_t textsOf(DKPage* page) {
  std::size_t hash = 0;
  const auto add = [&hash](const void* each) { hash = hash * 1'000'003 + std::hash<const void*>()(each); };
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    const DKTextLayout* layout = static_cast<const DKText*>(each)->layout;
    add(each);
    add(layout ? layout->frame : nullptr);
  }
  return hash;
}

VNKPageState::VNKPageState(DKPage* page)
    : life_(dkPageGetContent(page)->life), changeCount_(page->changeCount), texts_(textsOf(page)) {}

bool VNKPageState::Holds(DKPage* page) const {
  return changeCount_ == page->changeCount && life_.lock() == dkPageGetContent(page)->life && texts_ == textsOf(page);
}

void VNKPageState::TakeTexts(DKPage* page) {
  texts_ = textsOf(page);
}
