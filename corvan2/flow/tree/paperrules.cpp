/*
 * Searches a document for link words that end with the link's own address in brackets and, where
 * one is found, marks what has to stay together on paper. The answer is kept for the document, so
 * later strips of it need no new search. Without such a link the strip stays as it was; otherwise
 * the tags around each thing decide about titles, lines that keep together and frames.
 */
#include "corvan2/flow/tree/paperrules.h"

#include <algorithm>
#include <array>
#include <unordered_map>

#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/ichar.h"
#include "global/vnkerror.h"

namespace {

// Whether the words of a link end with its address in brackets.
bool saysAddress(DKPage* page, const DKDict* link) {
  const std::string target = dkDictReadLink(page->doc, link).target;
  Rect box;
  if (target.empty() || !dkAnnotGetRect(link, box)) return false;
  istr letters;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && rectHasPoint(box, rectCentre(each->bbox)))
      letters += vnkVisualGetLetters(each);
  // With "Home (/a)" the bracket is at 5 and the size is 9, so "/a" is looked for in the target,
  // which may be longer. At least one letter must stand between the brackets.
  const std::size_t open = letters.rfind(u'(');
  if (open == istr::npos || letters.back() != u')' || letters.size() < open + 3) return false;
  return target.find(istrtoUTF8(letters.substr(open + 1, letters.size() - open - 2))) != std::string::npos;
}

bool hasAddresses(DKPage* page) {
  constexpr int kMost = 40;  // links
  for (int i = 0; i < std::min(dkPageGetAnnotCount(page), kMost); ++i)
    if (saysAddress(page, dkPageGetAnnot(page, i))) return true;
  return false;
}

bool hasRules(DKDoc* doc) {
  constexpr int kMost = 24;  // pages
  struct Known {
    bool asked = false, any = false;
  };
  Known& known = dkDocCache<Known>(doc);
  // The first page with an address ends the search, and an earlier answer, be it yes or no, skips
  // it. Pages that fail to load count as having none.
  for (int i = 0; i < std::min(dkDocGetPageCount(doc), kMost) && !known.asked && !known.any; ++i)
    if (DKPage* page = dkDocGetPage(doc, i))
      known.any = hasAddresses(page);
    else
      vnkErrorClear();
  known.asked = true;
  return known.any;
}

}  // namespace

void vnkStripFollowPaperRules(VNKReadStrip& strip) {
  static const std::array kTitles{dkNameCreate("H2"), dkNameCreate("H3")};
  static const std::array kWhole{dkNameCreate("TR"), dkNameCreate("BlockQuote"), dkNameCreate("Code")};
  static const DKName kParagraph = dkNameCreate("P");
  constexpr int kTogether = 3;  // lines
  DKDoc* doc = strip.pages.all.front().page->doc;
  if (!hasRules(doc)) return;
  // New frames are numbered behind the highest one in use, so that they don't merge with it: after
  // 0 to 2 comes 3.
  int frames = 0;
  for (const VNKStripThing& thing : strip.things) frames = std::max(frames, thing.frame + 1);
  std::unordered_map<const DKDict*, int> whole;
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    VNKStripThing& thing = strip.things[i];
    const VNKStripItem& item = strip.items[i];
    const DKDict* element = item.begins ? item.begins : item.drawnFor;
    const auto find = [&](DKName tag) { return dkTagFindAncestor(doc, element, tag); };
    const bool isParagraph = find(kParagraph) != nullptr;
    thing.title = thing.kind == VNKStripKind::Line && std::ranges::any_of(kTitles, find);
    if (isParagraph || thing.title) thing.together = kTogether;
    const auto tag = isParagraph ? kWhole.end() : std::ranges::find_if(kWhole, find);  // a row has program text, too
    // Things of one element share its number. A paragraph gets no new frame here, even within a
    // row or a quotation.
    if (tag != kWhole.end())
      thing.frame = whole.try_emplace(find(*tag), frames + static_cast<int>(whole.size())).first->second;
  }
}
