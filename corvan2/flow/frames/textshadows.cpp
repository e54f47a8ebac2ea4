#include "corvan2/flow/frames/textshadows.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

VNKTextShadows::VNKTextShadows(const DKTLStory& story) {
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  const auto isUnseen = [](const DKText* text) { return text->gstate && text->gstate->fillAlpha == 0; };
  if (std::ranges::none_of(own, isUnseen)) return;
  for (const DKTLPageSeen& seen : story.pages) {
    const DKGroup* root = dkPageGetContent(seen.page)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (const DKText* text = vnkGetTextOfShadow(each); text && own.contains(text))
        shadows_.push_back({seen.page, each, text, text->bbox, dkTextGetCodeCount(text)});
  }
}

void VNKTextShadows::Follow(DKTLStory& story) const {
  for (const Shadow& shadow : shadows_) {
    const DKGroup* root = dkPageGetContent(shadow.page)->root;
    bool known = false, whole = false;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      known |= each == shadow.visual;
      whole |= each == shadow.text;
    }
    if (!known) continue;
    const Rect& now = shadow.text->bbox;
    whole =
        whole && dkTextGetCodeCount(shadow.text) == shadow.letters && vnkIsExactly(now.width(), shadow.place.width());
    const Point by{now.left - shadow.place.left, now.top - shadow.place.top};
    if (whole && std::hypot(by.x, by.y) < kVNKExactly) continue;
    dkTLAddDamage(story, shadow.page, shadow.visual->bbox);
    const int error = whole ? dkVisualTransform(shadow.page, shadow.visual, dkMatrixTranslation(by.x, by.y))
                            : dkPageRemoveVisObject(shadow.page, shadow.visual);
    if (error) vnkErrorClear();  // it stays
    if (whole) dkTLAddDamage(story, shadow.page, shadow.visual->bbox);
  }
}
