/*
 * Keeps form fields in step with page text that shows the same words in the same place. The object
 * must be made before the text changes, as it notes the text fields whose value the page repeats.
 * Follow is called after the change and sets a field only if the page now shows the new value
 * there.
 */
#include "corvan2/doc/replace/repeatedfields.h"

#include <algorithm>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"

// The first and the last letter of a match must both touch the box, so the same words elsewhere on
// the page don't count. The words must not be empty, which both callers see to.
static bool saysAt(const DKPageText& text, const istr& words, const Rect& box) {
  DKTextSearch search;
  search.text = words;
  search.matchCase = true;
  return std::ranges::any_of(dkPageTextFind(text, search), [&](const DKTextRange& range) {
    return rectOverlap(text.boxes[range.first], box) && rectOverlap(text.boxes[range.first + range.length - 1], box);
  });
}

VNKRepeatedFields::VNKRepeatedFields(DKPage* page, const DKPageText& text) : page_(page) {
  for (DKDict* widget : dkPageGetWidgets(page)) {
    Rect box;
    if (dkAcroFormGetKind(widget) != DKFieldKind::Text || !dkAnnotGetRect(widget, box)) continue;
    const istr value = dkAcroFormGetValue(widget);
    if (!value.empty() && saysAt(text, value, box)) fields_.push_back({widget, box, value});
  }
}

int VNKRepeatedFields::Follow(const std::function<istr(const istr&)>& changed) const {
  if (fields_.empty()) return 0;
  // The text is read anew, for the one given to the constructor is from before the change.
  const DKPageText text = vnkPageGetText(page_);
  for (const auto& [widget, box, value] : fields_) {
    const istr now = changed(value);
    if (now == value || now.empty() || !saysAt(text, now, box)) continue;
    if (const int error = dkAcroFormSetValue(page_->doc, widget, now)) return error;
  }
  return 0;
}
