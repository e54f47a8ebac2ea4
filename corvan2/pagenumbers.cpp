/*
 * Puts page numbers into text as fields and brings them up to date later. Inserting writes the
 * number as plain text, then lays a field over it that keeps style and offset, so an update can
 * work out the text again from the page's present position. Updates go from document to page to
 * story, and rewrite a number where its text differs. The caller's count grows by one per
 * rewritten number and is not reset here.
 */
#include "corvan2/pagenumbers.h"

#include <algorithm>

#include "corvan2/beginedit.h"
#include "corvan2/makeroom.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfields.h"
#include "dkd/edit/dktledit.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/roman.h"
#include "global/vnkerror.h"

namespace {

constexpr char kName[] = "PageNum";
const DKName kFormat = dkNameCreate("PageNumFormat"), kOffset = dkNameCreate("PageNumOffset"),
             kDescription = dkNameCreate("Description");

// True for a field of any name; updateStory picks out the page numbers by name.
bool hasNumbers(const DKPage* page) {
  const DKGroup* root = dkPageGetContent(const_cast<DKPage*>(page))->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->field) return true;
  }
  return false;
}

istr textOf(const DKPage* page, const DKDict* field) {
  // The clamps keep the cast within the three styles and the sum in vnkPageNumberText far from
  // overflow.
  const std::int64_t style = std::clamp<std::int64_t>(dkDictGetInt(field, kFormat), 0, 2),
                     offset = std::clamp<std::int64_t>(dkDictGetInt(field, kOffset), -1'000'000, 1'000'000);
  return vnkPageNumberText(dkDocFindPage(page->doc, page->ref), static_cast<VNKNumberStyle>(style),
                           static_cast<int>(offset));
}

std::uint32_t fieldAt(const DKTLStory& story, std::uint32_t at) {
  const DKTLChar& c = story.chars[at];
  return c.code == kNoCode || c.style >= story.styles.size() ? 0 : story.styles[c.style].field;
}

int updateStory(DKTLStory& story, const DKPage* page, int& count) {
  const int before = count;
  for (std::uint32_t at = 0; at < dkTLStoryEnd(story); ++at) {
    const std::uint32_t id = fieldAt(story, at);
    const DKDict* field = dkDocFindField(page->doc, id, kName);
    // A story can run over several pages, so the page is looked up through the line and galley of
    // each number.
    if (!field || story.galleys[story.lines[dkTLLineOf(story, {at})].galley].page != page) continue;
    DKTLSelection number{&story, at, at};
    while (number.last < dkTLStoryEnd(story) && fieldAt(story, number.last) == id) ++number.last;
    const istr text = textOf(page, field);
    at = number.last;
    // Without a numeral for this page the old text stays, and an equal text saves an edit.
    if (text.empty() || dkTLGetStr(story, number.first, number.last) == text) continue;
    const std::uint32_t first = number.first;
    if (const int error = dkTLInsertText(number, text)) return error;
    // The selection must span the whole new text before the field is set, so its start is put
    // back.
    number.first = first;
    if (const int error = dkTLSelectSetField(number, id)) return error;
    at = number.last;
    ++count;
  }
  // The count runs on over stories, so it is compared with its value on entry: an unchanged story
  // is not shown again.
  return count > before ? vnkShowStory(story) : 0;
}

}  // namespace

istr vnkPageNumberText(int page, VNKNumberStyle style, int offset) {
  // Pages count from 0: page 4 with offset -2 gives 3, or "iii" in lower Roman.
  const int number = page + 1 + offset;
  if (style == VNKNumberStyle::Simple) return utf8toistr(std::to_string(number));
  std::string roman = romanNumeral(number);
  if (style == VNKNumberStyle::UpperRoman)
    std::transform(roman.begin(), roman.end(), roman.begin(), [](char c) { return static_cast<char>(c & ~0x20); });
  return utf8toistr(roman);
}

int vnkInsertPageNumber(DKTLSelection& caret, VNKNumberStyle style, int offset) {
  const DKTLStory& story = *caret.story;
  const DKPage* page = story.galleys[story.lines[dkTLLineOf(story, caret.caret())].galley].page;
  const istr text = vnkPageNumberText(dkDocFindPage(page->doc, page->ref), style, offset);
  // Checked before the insertion, so a failure here leaves the story as it was.
  if (text.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no such numeral");
  if (const int error = dkTLInsertText(caret, text)) return error;
  DKDict* field = dkTLFieldCreate(page->doc, kName);
  dkDictPut(field, kDescription, DKObj(dkStringCreate(page->doc->pool, "Page Number Field")));
  dkDictPut(field, kFormat, DKObj(static_cast<int>(style)));
  dkDictPut(field, kOffset, DKObj(offset));
  // The caret now stands behind the text: at 15 after "12", the field covers 13 to 15.
  DKTLSelection number{caret.story, caret.last - static_cast<std::uint32_t>(text.size()), caret.last};
  return dkTLSelectSetField(number, static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID)));
}

int vnkPageUpdateNumbers(DKPage* page, int& count) {
  std::vector<DKTLStory*> stories;
  // Comes first so that pages without fields are not opened for editing.
  if (!hasNumbers(page)) return 0;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (DKTLStory* story : stories) {
    if (const int error = updateStory(*story, page, count)) return error;
  }
  return 0;
}

int vnkDocUpdateNumbers(DKDoc* doc, int& count) {
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    // Remembers which pages were loaded before, as those must stay loaded for their users.
    const bool inUse = doc->pages[static_cast<std::size_t>(i)].page != nullptr;
    if (const int error = vnkPageUpdateNumbers(dkDocGetPage(doc, i), count)) return error;
    if (!inUse) dkPageRelease(doc, i);
  }
  return 0;
}
