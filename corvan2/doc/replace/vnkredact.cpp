#include "corvan2/doc/replace/vnkredact.h"

#include <algorithm>

#include "corvan2/doc/replace/overlines.h"
#include "corvan2/doc/replace/pagebreaks.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktexttrails.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

// Whether a page shows more than its text tells: it is a picture, or most of its letters stand for none.
bool isUnreadable(DKPage* page, const DKPageText& text) {
  std::size_t letters = 0;
  bool picture = false;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    picture |= each->kind == DKVisualKind::Image;
    if (each->kind != DKVisualKind::Text) continue;
    const auto* shown = static_cast<const DKText*>(each);
    const std::size_t size = shown->font->kind() == DKFont::Kind::Composite ? 2 : 1;
    for (std::uint32_t i = 0; i < shown->pieceCount; ++i) letters += shown->pieces[i].length / size;
  }
  return text.text.empty() ? picture || letters > 0 : letters > 2 * text.text.size();
}

std::vector<Quad> quadsOf(const DKPageText& text, const std::vector<DKTextRange>& ranges) {
  std::vector<Quad> quads;
  for (const DKTextRange& range : ranges) {
    const std::vector<Quad> more = dkPageTextGetQuads(text, range);
    quads.insert(quads.end(), more.begin(), more.end());
  }
  return quads;
}

// The words of another reading of a page. Some were printed twice letter by letter, to look bold: read as they are
// drawn, they are none. `found` is where the others are.
std::vector<DKTextRange> findOthers(const DKPageText& page, const DKTextSearch& search,
                                    const std::vector<Quad>& found) {
  const auto isFound = [&](const Quad& place) {
    const Point middle = rectCentre(rectFromQuad(place));
    return std::ranges::any_of(found, [&](const Quad& each) { return rectHasPoint(rectFromQuad(each), middle); });
  };
  std::vector<DKTextRange> others = dkPageTextFind(page, search);
  std::erase_if(
      others, [&](const DKTextRange& range) { return std::ranges::all_of(dkPageTextGetQuads(page, range), isFound); });
  return others;
}

// Whether one of the strings of an object has a redacted word. What it refers to is looked at by itself.
bool hasRedacted(DKDoc* redacted, const DKObj& value) {
  if (value.type == DKType::String) {
    istr text = dkString2ichar(value.asString());
    return dkTextRedact(redacted, text) || dkBytesHaveRedacted(redacted, value.asString());
  }
  const auto has = [&](const DKObj& each) { return hasRedacted(redacted, each); };
  if (value.type == DKType::Array) return std::any_of(value.array->begin(), value.array->end(), has);
  const DKDict* dict = value.asDict();
  return dict && std::any_of(dict->begin(), dict->end(), [&](const DKDictEntry& each) { return has(each.value); });
}

// The pixels of a picture are no words.
bool streamHasRedacted(DKDoc* redacted, const DKStream* stream) {
  DKStreamData data;
  return !dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) && dkStreamDecode(stream, data) == 0 &&
         !data.imageFilter && dkBytesHaveRedacted(redacted, data.bytes);
}

}  // namespace

VNKRedactedLeft vnkFindRedacted(DKDoc* redacted, DKDoc* saved) {
  VNKRedactedLeft left;
  if (!dkDocHasRedactedWords(redacted)) return left;
  const VNKErrorGuard guard;
  dkDocForEachPage(saved, dkDocGetAllPages(saved), nullptr, [&](DKPage* page, int index) {
    istr text = vnkPageGetAllText(page).text, seen = vnkPageGetText(page).text;
    bool has = dkTextRedact(redacted, text) || dkTextRedact(redacted, seen);
    for (DKPageText& reading : dkTextsReadTrails(dkPageGetContent(page)->root))
      has = has || dkTextRedact(redacted, reading.text);
    if (has) left.pages.push_back(index);
    return 0;
  });
  const DKLookScope look(saved->xref);
  for (std::uint32_t number = 1; number < saved->xref.entries.size(); ++number) {
    const DKObj value = dkDocGetObj(saved, dkRefMake(number, saved->xref.entries[number].generation));
    const DKStream* stream = value.asStream();
    if (stream && dkDictGet(stream->dict, DKN.Type).isName(dkNameCreate("EmbeddedFile")))
      left.attached = left.attached || streamHasRedacted(redacted, stream);
    else if (!left.elsewhere)
      left.elsewhere = hasRedacted(redacted, value) || (stream && streamHasRedacted(redacted, stream));
  }
  return left;
}

VNKRedacted vnkDocRedactText(DKDoc* doc, const DKTextSearch& wanted, const DKRedactStyle& style,
                             VNKProgress* progress) {
  VNKRedacted result;
  DKTextSearch search = wanted;
  search.joinsPlaces = true;  // nothing that fits may stay
  const VNKErrorGuard guard;
  const int pages = dkDocGetPageCount(doc);
  DKPageText text = pages ? vnkPageGetAllText(dkDocGetPage(doc, 0)) : DKPageText();
  std::vector<DKTextRange> begins;
  const auto redact = [&](DKPage* page, int index) {
    DKPageText next = index + 1 < pages ? vnkPageGetAllText(dkDocGetPage(doc, index + 1)) : DKPageText();
    const std::vector<DKTextRange> found = dkPageTextFind(text, search);
    std::vector<DKTextRange> parts = std::move(begins);
    begins.clear();
    const VNKPageBreak pageBreak(text, search);
    const std::vector<VNKPartedMatch> columns = pageBreak.FindInColumns();
    for (const VNKPartedMatch& match : columns) parts.insert(parts.end(), {match.begin, match.rest});
    for (const std::vector<DKTextRange>& lines : vnkPageFindOverLines(text, search))
      parts.insert(parts.end(), lines.begin(), lines.end());
    for (const VNKPartedMatch& match : pageBreak.Find([&next]() -> const DKPageText& { return next; })) {
      parts.push_back(match.begin);
      begins.push_back(match.rest);
    }
    if (isUnreadable(page, text)) result.unreadable.push_back(index);
    std::vector<Quad> places = quadsOf(text, parts), known = quadsOf(text, found);
    known.insert(known.end(), places.begin(), places.end());
    std::vector<DKPageText> readings = dkTextsReadTrails(dkPageGetContent(page)->root);
    readings.insert(readings.begin(), vnkPageGetText(page));
    std::size_t others = 0;
    for (const DKPageText& reading : readings) {
      const std::vector<DKTextRange> more = findOthers(reading, search, known);
      others += more.size();
      for (const Quad& place : quadsOf(reading, more)) {
        places.push_back(place);
        known.push_back(place);
      }
    }
    if (!dkPageIsEditable(page) || dkPageRedactText(page, text, found, style, places) != 0) {
      result.damaged.push_back(index);
    } else if (!found.empty() || !places.empty()) {
      result.count += found.size() + columns.size() + begins.size() + others;
      result.last = index;
      if (result.first < 0) result.first = index;
    }
    text = std::move(next);
    // A word that goes on behind this page is not left half there.
    result.stopped = progress && progress->Add(100.0 / pages) && begins.empty() && index + 1 < pages;
    return result.stopped ? static_cast<int>(VNK_CANCEL) : 0;
  };
  dkDocForEachPage(doc, dkDocGetAllPages(doc), nullptr, redact);
  // The words can also stand where no page has them.
  if (!search.wildcards) dkDocAddRedaction(doc, search.text, {.wholeWords = true});
  if (dkDocRedactElsewhere(doc)) result.first = result.last = -1;
  return result;
}
