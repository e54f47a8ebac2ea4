/*
 * Removes redacted words from what lies outside the plain content of pages. Annotations below
 * redacted places are deleted or emptied by how much of them is covered and whether a letter of
 * theirs lies there. Across the document, the words are also looked for in annotations, field
 * values and bookmark titles, and in the looks that annotations are drawn with. Forms, patterns
 * and unlisted pages that show such words are emptied when no page draws them. A look is tested by
 * reading its texts as a whole, so a word that is split between several texts can still be found.
 */
#include "dkd/edit/dkannotredact.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

#include "dkd/document/dkdocwalk.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkkept.h"
#include "dkd/save/dkredact.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr ichar kGone[] = u"XXXX";

// ---- What lies below redacted places

// The share of a rectangle that the places cover.
double coveredShare(const Rect& rect, std::span<const Quad> places) {
  // Places are added up one by one, each by its rectangle, so the sum can pass 1 where they
  // overlap. On an annotation of 100 by 20, places covering 50 by 20 and 20 by 20 of it give 1400
  // / 2000 = 0.7.
  double area = 0;
  for (const Quad& place : places) {
    Rect common;
    if (rectIntersect(common, rect, rectFromQuad(place))) area += rectArea(common);
  }
  return rectIsEmpty(rect) ? 0 : area / rectArea(rect);
}

bool isDrawing(DKName subtype) {
  static const DKName kDrawings[] = {DKN.Ink, DKN.Stamp, DKN.Line, DKN.Polygon, DKN.PolyLine, DKN.Circle};
  return std::find(std::begin(kDrawings), std::end(kDrawings), subtype) != std::end(kDrawings);
}

bool hasLetterIn(DKPage* page, const DKDict* annot, std::span<const Quad> places) {
  const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, annot);
  const DKGroup* root = look ? look->root : nullptr;
  bool found = false;
  for (const DKVisual* each = root; each && !found; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      // The middle of its cell decides, so a letter that a place only touches at the edge does not
      // count.
      const Point middle = rectCentre(rectFromQuad(dkTextCell(text, c)));
      found |= std::any_of(places.begin(), places.end(), [&](const Quad& at) { return quadContainsPoint(at, middle); });
    });
  }
  return found;
}

// Each kind of field loses what it shows in its own way. The default value goes first for all
// kinds, as it could hold the same words as the value.
void emptyField(DKDoc* doc, DKDict* widget) {
  if (!dkFieldGetValues(widget, DKN.DV).empty()) dkFieldPut(doc, widget, DKN.DV, {});
  switch (dkAcroFormGetKind(widget)) {
    case DKFieldKind::Text:
      // Without a value it may still have a look, and a text with formats.
      dkAcroFormSetValue(doc, widget, dkAcroFormGetValue(widget).empty() ? istrview() : istrview(kGone));
      break;
    case DKFieldKind::List:  // shows all that can be chosen
      dkAcroFormSetOptions(doc, widget, {});
      [[fallthrough]];
    case DKFieldKind::Combo:
      dkAcroFormSetSelectedIndexes(doc, widget, {});
      break;
    case DKFieldKind::CheckBox:
    case DKFieldKind::Radio:
      dkAcroFormSetOn(doc, widget, false);
      break;
    case DKFieldKind::Button:
      for (const char* key : {"CA", "RC", "AC", "I", "RI", "IX"})  // captions and pictures
        dkDictRemove(dkDictGetDict(widget, DKN.MK), dkNameCreate(key));
      dkAcroFormUpdateAppearanceStream(doc, widget);
      break;
    default:
      dkDictRemove(widget, DKN.AP);  // of a signature
  }
}

void empty(DKPage* page, DKDict* annot) {
  const VNKErrorGuard guard;
  if (dkDictGetName(annot, DKN.Subtype) == DKN.Widget) return emptyField(page->doc, annot);
  // The placeholder is written only where there was a text, so an annotation without one does not
  // gain any. The rich texts have to go as well, since they can repeat the contents.
  if (!dkAnnotGetContents(annot).empty()) dkDictSetText(annot, DKN.Contents, kGone);
  for (const DKName key : {DKN.RC, DKN.RV}) dkDictRemove(annot, key);
  if (dkDictGetName(annot, DKN.Subtype) == DKN.FreeText) dkAnnotItemWriteAppearance(page, annot);
}

// ---- Redacted words

// A string, or the strings in an array; streams are changed by each save.
bool redactValue(DKDoc* doc, DKName key, DKObj& value, int depth = 0) {
  // Options are the deepest case: the list is at depth 0, a pair of value and text at depth 1, and
  // its strings at depth 2, where arrays are no longer entered.
  constexpr int kDeepest = 2;  // an option can have another text than its value
  if (value.type == DKType::Array && depth < kDeepest) {
    bool changed = false;
    for (std::uint32_t i = 0; i < value.array->count; ++i)
      changed |= redactValue(doc, key, value.array->items[i], depth + 1);
    return changed;
  }
  std::string bytes(value.asString());
  if (!dkStringRedact(doc, key, bytes)) return false;
  value = DKObj(dkStringCreate(doc->pool, bytes));
  return true;
}

bool redactEntry(DKDoc* doc, DKDict* dict, DKName key) {
  DKObj value = dkDictGet(dict, key);
  if (!redactValue(doc, key, value)) return false;
  // Strings inside an array were already replaced in the array itself, so only a single string has
  // to be put back.
  if (value.type == DKType::String) dkDictPut(dict, key, value);
  return true;
}

bool showsRedacted(DKDoc* doc, const DKPageContent& content) {
  std::vector<const DKText*> texts;
  for (const DKVisual* each = content.root; each; each = dkVisGetNextInTree(each, content.root)) {
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<const DKText*>(each));
  }
  // The text is a copy, and only the answer whether something was redacted in it is used. The
  // content stays as it is.
  istr text = dkTextsRead(texts).text;
  return dkTextRedact(doc, text);
}
bool showsRedacted(DKDoc* doc, DKStream* look) {
  const std::unique_ptr<DKPageContent> content = dkContentFromStream(doc, look, nullptr, {});
  dkContentTidyTexts(*content);
  return showsRedacted(doc, *content);
}

// Of all states and moments that an annotation has a look for.
bool anyShowsRedacted(DKDoc* doc, const DKDict* looks, int depth = 0) {
  // The entries of AP are at depth 0 and the states of a check box below them at depth 1. A
  // missing dictionary has no looks and gives false.
  constexpr int kDeepest = 2;
  for (std::uint32_t i = 0; looks && i < looks->count; ++i) {
    const DKObj look = dkDictGet(looks, looks->entries[i].key);
    if (look.type == DKType::Stream ? showsRedacted(doc, look.stream)
                                    : depth < kDeepest && anyShowsRedacted(doc, look.asDict(), depth + 1))
      return true;
  }
  return false;
}

bool redactAnnot(DKDoc* doc, int page, DKDict* annot) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  bool changed = redactEntry(doc, annot, DKN.Contents);
  changed |= redactEntry(doc, annot, DKN.RC);
  const bool field = subtype == DKN.Widget;
  if (field) {
    static const DKName kCaptions[] = {DKN.CA, DKN.RC, dkNameCreate("AC")};
    if (DKDict* looks = dkDictGetDict(annot, DKN.MK)) {
      for (const DKName key : kCaptions) changed |= redactEntry(doc, looks, key);
    }
    // Widgets can take their value from fields above them, so the whole chain is redacted. The
    // limit ends it where parents form a circle.
    constexpr int kHighest = 50;
    DKDict* each = annot;
    for (int height = 0; each && height < kHighest; each = dkDictGetDict(each, DKN.Parent), ++height) {
      for (const DKName key : {DKN.V, DKN.DV, DKN.RV, DKN.Opt}) changed |= redactEntry(doc, each, key);
    }
  }
  const DKDict* looks = dkDictGetDict(annot, DKN.AP);
  // An unchanged value does not settle it. When two widgets share a field, the first one redacts
  // the value above both, and the second finds nothing left to change, yet its look may still show
  // the old words.
  if (!looks || (!changed && !anyShowsRedacted(doc, looks))) return changed;
  const VNKErrorGuard guard;
  if (field) dkAcroFormUpdateAppearanceStream(doc, annot);
  // A typed text is shown as it was, be it in letters that nobody can read back.
  if (changed && subtype == DKN.FreeText)
    dkAnnotItemWriteAppearance(dkDocGetPage(doc, page), annot);
  else if (anyShowsRedacted(doc, dkDictGetDict(annot, DKN.AP)))
    dkDictRemove(annot, DKN.AP);
  return true;
}

}  // namespace

void dkPageRedactAnnots(DKPage* page, std::span<const Quad> places) {
  constexpr double kMost = 0.6;
  // Goes from the last to the first, so that deleting one does not shift those still to come.
  for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
    DKDict* annot = dkPageGetAnnot(page, i);
    Rect rect;
    const double covered = annot && dkAnnotGetRect(annot, rect) ? coveredShare(rect, places) : 0;
    const DKName subtype = dkDictGetName(annot, DKN.Subtype);
    // A link covered to 0.7 is deleted, and a text field covered as much is emptied. At 0.1 the
    // field is emptied only if a letter lies in a place, while an ink drawing covered to 0.3 is
    // left alone.
    if (covered >= kMost && (subtype == DKN.Link || isDrawing(subtype)))
      dkPageDeleteAnnot(page, i);
    else if (covered >= kMost || (covered > 0 && !isDrawing(subtype) && hasLetterIn(page, annot, places)))
      empty(page, annot);
  }
}

bool dkDocRedactElsewhere(DKDoc* doc) {
  bool found = false;
  for (int page = 0; page < dkDocGetPageCount(doc); ++page) {
    const DKDict* dict = dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(page)].ref).asDict();
    const DKArray* annots = dkDictGetArray(dict, DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      if (DKDict* annot = dkArrayGet(annots, i).asDict()) found |= redactAnnot(doc, page, annot);
    }
  }
  for (DKBookmark& bookmark : dkDocGetBookmarks(doc)) {
    // The title is redacted in place, so it already has its new text when it is written back.
    if (!dkTextRedact(doc, bookmark.title)) continue;
    dkBookmarkSetTitle(doc, bookmark.item, bookmark.title);
    found = true;
  }
  return found;
}

// ---- Forms

// All that a page draws, its patterns and masks included.
static void takeOutDrawn(DKPage* page, std::unordered_set<const DKStream*>& forms) {
  const auto takeOut = [&](const DKGroup* root) {
    for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
      // What a page draws is no longer a candidate. Groups without a form change nothing here.
      if (each->kind == DKVisualKind::Group) forms.erase(static_cast<const DKGroup*>(each)->form);
    }
  };
  takeOut(dkPageGetContent(page)->root);
  const VNKErrorGuard guard;
  dkPageForEachSheet(page, [&](DKSheet& sheet) {
    takeOut(sheet.page.content->root);
    return 0;
  });
}

// Pages that a document holds for their fonts or as templates are in no page tree.
static bool isUnlistedPage(DKDoc* doc, const DKDict* dict) {
  return dict && dict->ref && dkDictGetName(dict, DKN.Type) == DKN.Page && dkDictFind(dict, DKN.Contents) &&
         dkDocFindPage(doc, dict->ref) < 0;
}

// Gives 0 when done or when there are no redacted words, else the error of the walk that stopped.
// Candidates are collected first, then those that pages draw are taken out, and only the rest is
// emptied. An error in the second walk therefore leaves all forms as they were, though unlisted
// pages may have lost their contents by then.
int dkDocEmptyUndrawnForms(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress) {
  if (!dkDocHasRedactedWords(doc)) return 0;
  std::unordered_set<const DKStream*> forms;
  const auto note = [&](const DKObj& container) {
    if (DKDict* dict = container.asDict(); isUnlistedPage(doc, dict)) {
      const std::unique_ptr<DKPage> page = dkPageLoad(doc, dict->ref, 0);
      if (!page || !showsRedacted(doc, *dkPageGetContent(page.get()))) return;
      // Passed on before the change, as with the streams below, so that kept gets the object while
      // it still has its contents.
      kept.Keep(dict);
      dkDictRemove(dict, DKN.Contents);
    }
    DKStream* stream = container.asStream();
    if (stream && (dkDictGetName(stream->dict, DKN.Subtype) == DKN.Form || dkDictFind(stream->dict, DKN.PatternType)) &&
        showsRedacted(doc, stream))
      forms.insert(stream);
  };
  if (const int error = dkDocForEachContainer(doc, note, progress)) return error;
  const auto takeOut = [&](DKPage* page, int) {
    // Once no candidate is left, the contents of further pages need not be gone through.
    if (!forms.empty()) takeOutDrawn(page, forms);
    return 0;
  };
  if (const int error = dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, takeOut, 0)) return error;
  for (const DKStream* form : forms) {
    auto* stream = const_cast<DKStream*>(form);
    kept.Keep(stream);
    dkStreamSetContent(stream, {});
  }
  return 0;
}
