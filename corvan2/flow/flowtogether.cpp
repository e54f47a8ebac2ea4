#include "corvan2/flow/flowtogether.h"

#include <map>

#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkpage.h"

namespace {

struct ReadBefore {
  struct Page {
    std::shared_ptr<const VNKPage> reading;
    std::shared_ptr<const VNKSurroundings> around;
  };
  int blocks = 0;  ///< one within another
  std::map<const DKPage*, Page> pages;
};

}  // namespace

VNKFlowTogether::VNKFlowTogether(DKDoc* doc) : doc_(doc) {
  ++dkDocCache<ReadBefore>(doc_).blocks;
}

VNKFlowTogether::~VNKFlowTogether() {
  ReadBefore& known = dkDocCache<ReadBefore>(doc_);
  if (--known.blocks == 0) known.pages.clear();
}

std::shared_ptr<const VNKPage> vnkFlowReadPage(DKPage* page) {
  ReadBefore& known = dkDocCache<ReadBefore>(page->doc);
  if (known.blocks == 0) return vnkPageRead(page);
  std::shared_ptr<const VNKPage>& reading = known.pages[page].reading;
  if (!reading) reading = vnkPageRead(page);
  return reading;
}

std::shared_ptr<const VNKSurroundings> vnkFlowLookAround(DKPage* page) {
  const auto look = [page] {
    return std::make_shared<const VNKSurroundings>(vnkPageLookAround(*vnkFlowReadPage(page), kPagesAround));
  };
  ReadBefore& known = dkDocCache<ReadBefore>(page->doc);
  if (known.blocks == 0) return look();
  std::shared_ptr<const VNKSurroundings>& around = known.pages[page].around;
  if (!around) around = look();
  return around;
}
