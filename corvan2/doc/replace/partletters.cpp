/*
 * Cuts the texts of a page into pieces so that marked letters become objects of their own, which
 * can then be removed singly. A letter counts as marked if the marked places have the box of its
 * cell.
 */
#include "corvan2/doc/replace/partletters.h"

#include "corvan2/doc/replace/markedplaces.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"

std::vector<DKVisual*> vnkPagePartLetters(DKPage* page, const VNKMarkedPlaces& marked) {
  const DKGroup* root = dkPageGetContent(page)->root;
  std::vector<DKText*> texts;
  std::vector<DKVisual*> parts;
  // The texts are gathered before the first cut, so the walk through the tree does not meet the
  // pieces that cutting adds.
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<DKText*>(each));
  for (DKText* each : texts) {
    std::vector<bool> goes;
    dkTextForEachChar(each,
                      [&](const DKPlacedChar& c) { goes.push_back(marked.Have(rectFromQuad(dkTextCell(each, c)))); });
    for (std::size_t end = goes.size(); end > 0;) {  // from the end on, where the numbers of the others stay
      std::size_t first = end - 1;
      while (first > 0 && goes[first - 1] == goes[end - 1]) --first;
      // With marks on letters 1 and 2 of four, the run has first 1 and end 3. The cut at 3 takes
      // off what follows, and the one at 1 gives the run itself. A run from letter 0 on is what
      // remains of the text.
      if (goes[end - 1]) {
        dkTextSplitAt(page, each, end);
        parts.push_back(first > 0 ? dkTextSplitAt(page, each, first) : each);
      }
      end = first;
    }
  }
  return parts;
}

int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  for (DKVisual* each : vnkPagePartLetters(page, VNKMarkedPlaces(text, range)))
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}
