/*
 * Writes page numbers into the text as fields that can be computed again later. Inserting puts the
 * number in as plain text, then lays a field over those characters whose dictionary holds style
 * and offset. Updating hands numberFor to the replacement of fields, which gets each new text from
 * that dictionary and the place of the page in the document.
 */
#include "corvan2/doc/replace/pagenumbers.h"

#include <algorithm>

#include "corvan2/doc/replace/textfields.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfields.h"
#include "dkd/edit/dktledit.h"
#include "dkd/object/dknames.h"
#include "global/roman.h"
#include "global/vnkerror.h"

namespace {

constexpr char kName[] = "PageNum";
// Inserting writes these keys and textOf reads them, so a changed name would cut off the fields
// that documents hold already.
const DKName kFormat = dkNameCreate("PageNumFormat"), kOffset = dkNameCreate("PageNumOffset"),
             kDescription = dkNameCreate("Description");

istr textOf(const DKPage* page, const DKDict* field) {
  // The values come from the document and may be anything. The limits keep the style within the
  // enum and the offset small enough for the sum with the page number.
  const std::int64_t style = std::clamp<std::int64_t>(dkDictGetInt(field, kFormat), 0, 2),
                     offset = std::clamp<std::int64_t>(dkDictGetInt(field, kOffset), -1'000'000, 1'000'000);
  return vnkPageNumberText(dkDocFindPage(page->doc, page->ref), static_cast<VNKNumberStyle>(style),
                           static_cast<int>(offset));
}

// Gives nothing for fields of another name, nor where the number has no numeral in the style.
std::optional<istr> numberFor(const DKDict* field, const DKPage* page) {
  if (dkFieldGetAttribs(field).name != kName) return {};
  istr text = textOf(page, field);
  return text.empty() ? std::nullopt : std::optional(std::move(text));
}

}  // namespace

istr vnkPageNumberText(int page, VNKNumberStyle style, int offset) {
  // Page 4 is the fifth one; with offset -2 its number is 3, or "iii" in lower Roman.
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
  if (text.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no such numeral");
  if (const int error = dkTLInsertText(caret, text)) return error;
  DKDict* field = dkTLFieldCreate(page->doc, kName);
  dkDictPut(field, kDescription, DKObj(dkStringCreate(page->doc->pool, "Page Number Field")));
  // The style is stored by its place in the enum, so the order there must stay.
  dkDictPut(field, kFormat, DKObj(static_cast<int>(style)));
  dkDictPut(field, kOffset, DKObj(offset));
  // Behind the insertion, caret.last is taken as the end of the new text, so the field covers just
  // the characters of the number.
  DKTLSelection number{caret.story, caret.last - static_cast<std::uint32_t>(text.size()), caret.last};
  return dkTLSelectSetField(number, static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID)));
}

int vnkPageUpdateNumbers(DKPage* page, int& count) {
  return vnkPageReplaceFields(page, numberFor, count);
}

int vnkDocUpdateNumbers(DKDoc* doc, int& count) {
  return vnkDocReplaceFields(doc, numberFor, count);
}
