/*
 * Turns marked-content points in a page's content into the layout of its texts and writes them
 * back, and does the same for paragraph properties and their dictionaries. dkTextPointRead gathers
 * points into a DKTextLayout until dkTextPointsTake hands it to the text that follows;
 * dkTextPointsWrite is the way back and writes frame and paragraph only where they change.
 * dkPageNoteFrames has to run on a page that was read before the others are of use: it leaves one
 * DKTextFrame for each number and notes where the texts stand. dkPageCheckFrames compares with
 * those places after changes, and dkPageStoreFrames lists the frame numbers in the page's
 * dictionary.
 */
#include "dkd/layout/dkgalleyio.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "dkd/document/dkframenumbers.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/layout/dkemptyframes.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dkstylestore.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dkvismove.h"

namespace {

// Rise, letter gap and the lengths of paragraphs are held to kLargest too; what exceeds it counts
// as 0 there and is not cut to the limit.
constexpr double kLargest = 14400, kFarthest = 1e6;  // units that a frame may measure and be away
// Serves both questions of dkPageCheckFrames: whether the texts of a frame moved alike, and
// whether they moved at all.
constexpr double kSamePlace = 0.002;                 // points
constexpr int kMostLevels = 30;                      // of lists
constexpr double kLastAlign = static_cast<double>(DKTLAlign::Justify);

const DKName kObject = dkNameCreate("VelnoObject"), kGalley = dkNameCreate("Galley"), kPara = dkNameCreate("Para"),
             kQuad = dkNameCreate("Quad"), kNextID = dkNameCreate("NextID"), kPrevID = dkNameCreate("PrevID"),
             kNextPg = dkNameCreate("NextPg"), kPrevPg = dkNameCreate("PrevPg"), kLastLine = dkNameCreate("LastLine"),
             kPrevLine = dkNameCreate("PrevLine"), kEmptyBehind = dkNameCreate("EmptyParas"),
             kSpace = dkNameCreate("Space"), kTab = dkNameCreate("Tab"), kOverset = dkNameCreate("Overset"),
             kGIDArray = dkNameCreate("GIDArray"), kReading = dkNameCreate("Reading"), kRise = dkNameCreate("Rise"),
             kGaps = dkNameCreate("Gaps"), kOrder = dkNameCreate("Order"), kBlanks = dkNameCreate("Blanks"),
             kNumber = dkNameCreate("Number"), kLtr = dkNameCreate("LTR"), kRtl = dkNameCreate("RTL"),
             kBefore = dkNameCreate("Before"), kTyped = dkNameCreate("Typed"), kLineEnds = dkNameCreate("Ends"),
             kUneven = dkNameCreate("Uneven"), kLetterGap = dkNameCreate("LetterGap");
constexpr char16_t kLtrMark = u'\u200E', kRtlMark = u'\u200F';

struct EndName {
  DKName name;
  DKTLLineEnd end;
};
// The order has to follow the values of DKTLLineEnd, because nameOfEnd uses the value as an index.
// Those values also rise from the weakest end to the strongest, on which the comparisons in
// dkTextPointRead depend.
const EndName kEnds[] = {{dkNameCreate("LineWrap"), DKTLLineEnd::Wrap},
                         {dkNameCreate("LineHyphen"), DKTLLineEnd::Hyphen},
                         {dkNameCreate("LineBreak"), DKTLLineEnd::Break},
                         {dkNameCreate("ParaBreak"), DKTLLineEnd::Para}};

std::optional<DKTLLineEnd> endFromName(DKName name) {
  const auto found = std::find_if(std::begin(kEnds), std::end(kEnds), [&](const EndName& e) { return e.name == name; });
  return found == std::end(kEnds) ? std::nullopt : std::optional(found->end);
}
// No end gives a null name, so that writeFrame can pass an absent end on without asking first.
DKName nameOfEnd(std::optional<DKTLLineEnd> end) {
  return end ? kEnds[static_cast<int>(*end)].name : nullptr;
}

// To thousandths: 1.23456 becomes 1.235.
double rounded(double value) {
  return std::round(value * 1000) / 1000;
}

// ---- Frames as dictionaries

std::int64_t readID(const DKDict* dict, DKName key) {
  // 0 stands for no frame in all links, so a number that is negative or does not fit 32 bits
  // becomes a missing link instead of a wrong one.
  const std::int64_t id = dkDictGetInt(dict, key);
  return id > 0 && id <= std::numeric_limits<std::int32_t>::max() ? id : 0;
}

bool readQuad(const DKArray* array, Quad& quad) {
  double values[8], width, height;
  // The comparison is false for a NaN as well, so such values are refused together with those too
  // far away.
  if (dkArrayGetReals(array, values, 8) != 8 ||
      !std::all_of(values, values + 8, [](double v) { return std::fabs(v) < kFarthest; }))
    return false;
  for (int i = 0; i < 4; ++i) quad.p[i] = {values[2 * i], values[2 * i + 1]};
  // The size is taken from the corners, so a turned frame is measured along its own edges. When
  // this fails `quad` has already been overwritten; readFrame then drops the whole frame.
  quadGetSize(quad, width, height);
  return width > 0 && width <= kLargest && height > 0 && height <= kLargest;
}

// Frames of no or absurd size are none.
DKTextFrame* readFrame(const DKDict* dict) {
  DKTextFrame frame;
  frame.id = readID(dict, DKN.ID);
  if (!frame.id || !readQuad(dkDictGetArray(dict, kQuad), frame.quad)) return nullptr;
  // The file names pages by index, memory by reference, since an index changes when pages are
  // inserted or removed. An index outside the document gives 0, the value for no other page.
  const auto page = [dict](DKName key) {
    const DKObj index = dkDictGet(dict, key);
    const bool has = index.type == DKType::Int && index.integer >= 0 && index.integer < dkDocGetPageCount(dict->doc);
    return has ? dict->doc->pages[static_cast<std::size_t>(index.integer)].ref : 0;
  };
  frame.next = readID(dict, kNextID);
  frame.previous = readID(dict, kPrevID);
  frame.nextPage = page(kNextPg);
  frame.previousPage = page(kPrevPg);
  frame.lineBefore = endFromName(dkDictGetName(dict, kPrevLine));
  frame.lastLine = endFromName(dkDictGetName(dict, kLastLine));
  // Cut to 0..255 before the cast, which would otherwise wrap: 256 would turn into 0 if only its
  // low byte were kept.
  frame.emptyBehind = static_cast<std::uint16_t>(std::clamp<std::int64_t>(dkDictGetInt(dict, kEmptyBehind), 0, 255));
  frame.overset = dkDictGet(dict, kOverset).asBool();
  // Keeps the dictionary itself, so that writeFrame can carry along keys that are not known here.
  // The frame is made in the pool of that dictionary, so neither outlives the other.
  frame.others = dict;
  return dict->pool->New<DKTextFrame>(frame);
}

// Without a frame it writes a Galley with ID 0. readFrame refuses that number, so on reading the
// frame before it ends there and the texts that follow belong to none.
void writeFrame(std::string& out, DKDoc* doc, const DKTextFrame* frame) {
  VNKChain scratch;
  DKDict* dict = dkDictCopy(doc, scratch, frame ? frame->others : nullptr);
  // A null value removes the key. The dictionary is a copy of the one read, and a link or flag
  // that no longer holds would otherwise be written again from there.
  const auto put = [dict](DKName key, const DKObj& value) {
    value.isNull() ? void(dkDictRemove(dict, key)) : dkDictPut(dict, key, value);
  };
  const auto number = [](std::int64_t value) { return value ? DKObj(value) : DKObj(); };
  const auto pageNumber = [doc](DKRef page) {
    // Back from reference to index as the pages stand now; for a page that has left the document
    // the key is dropped.
    const int index = page ? dkDocFindPage(doc, page) : -1;
    return index < 0 ? DKObj() : DKObj(index);
  };
  put(DKN.Type, DKObj(kGalley));
  put(DKN.ID, DKObj(frame ? frame->id : 0));
  if (frame) {
    DKArray* quad = dkArrayCreate(doc, scratch, 8);
    for (const Point& p : frame->quad.p) {
      dkArrayAppend(quad, DKObj(rounded(p.x)));
      dkArrayAppend(quad, DKObj(rounded(p.y)));
    }
    put(kQuad, DKObj(quad));
    put(kNextID, number(frame->next));
    put(kPrevID, number(frame->previous));
    put(kNextPg, pageNumber(frame->nextPage));
    put(kPrevPg, pageNumber(frame->previousPage));
    put(kPrevLine, DKObj(nameOfEnd(frame->lineBefore)));
    put(kLastLine, DKObj(nameOfEnd(frame->lastLine)));
    put(kEmptyBehind, number(frame->emptyBehind));
    put(kOverset, frame->overset ? DKObj(true) : DKObj());
  }
  // The result is a point with properties: tag, dictionary, then the operator DP.
  dkAppendName(out, kObject);
  DKValueWriter().AppendDict(out, dict);
  out += "DP\n";
}

// ---- How texts are read

std::span<std::int32_t> readNumbers(const DKArray* array) {
  constexpr std::int32_t kMost = 10'000;  // characters of a line
  const std::uint32_t count = array ? std::min<std::uint32_t>(array->count, kMost) : 0;
  auto* numbers = count ? array->pool->NewArray<std::int32_t>(count) : nullptr;
  // Entries past the limit are dropped and values are cut to 16 bits: 40000 is read as 32767.
  for (std::uint32_t i = 0; i < count; ++i)
    numbers[i] =
        static_cast<std::int32_t>(std::clamp<std::int64_t>(dkArrayGet(array, i).asInt(), INT16_MIN, INT16_MAX));
  return {numbers, count};
}

// Any number may stand in a file, so each value is bounded before it is used. The result and its
// lists lie in the pool of `dict`, which has to live as long as the text does.
const DKTextReading* readReading(const DKDict* dict) {
  DKTextReading reading;
  reading.rise = dkDictGetReal(dict, kRise);
  // Written as a negation so that a NaN, for which the comparison is false, becomes 0 too.
  if (!(std::fabs(reading.rise) < kLargest)) reading.rise = 0;
  if (const DKArray* gaps = dkDictGetArray(dict, kGaps)) {
    const std::span<std::int32_t> codes = readNumbers(gaps);
    // writeReading looks for the first code of a text by binary search, which needs ascending
    // order.
    std::sort(codes.begin(), codes.end());
    // Set even when the list is empty: a text known to have no gaps differs from one of which
    // nothing was said, and writeReading keeps that difference.
    reading.gaps = codes;
  }
  reading.order = readNumbers(dkDictGetArray(dict, kOrder));
  reading.number = static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, kNumber), 0, 10'000));
  reading.blanksBehind = static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, kBlanks), 0, 100));
  double before[3] = {};
  // Taken only when all three numbers are there. The last is cut to the range of DKTLAlign before
  // the cast, so that it always names an alignment.
  if (dkArrayGetReals(dkDictGetArray(dict, kBefore), before, 3) == 3)
    reading.before = {before[0], before[1], static_cast<DKTLAlign>(std::clamp(before[2], 0.0, kLastAlign))};
  reading.letterGap = dkDictGetReal(dict, kLetterGap);
  if (!(std::fabs(reading.letterGap) < kLargest)) reading.letterGap = 0;
  reading.typed = readNumbers(dkDictGetArray(dict, kTyped));
  reading.ends = readNumbers(dkDictGetArray(dict, kLineEnds));
  reading.uneven = readNumbers(dkDictGetArray(dict, kUneven));
  return dict->pool->New<DKTextReading>(reading);
}

// The lists may span a longer text of which this is a part, beginning at code `from`. They are cut
// to the codes of this text and counted from its own start, so that the file needs no `from`.
void writeReading(std::string& out, DKDoc* doc, const DKText* text) {
  const DKTextReading& reading = *text->layout->reading;
  VNKChain scratch;
  DKDict* dict = dkDictCreate(doc, scratch);
  const auto numbers = [&](std::span<const std::int32_t> values) {
    DKArray* array = dkArrayCreate(doc, scratch, static_cast<std::uint32_t>(values.size()));
    for (const std::int32_t value : values) dkArrayAppend(array, DKObj(value));
    return DKObj(array);
  };
  dkDictPut(dict, DKN.Type, DKObj(kReading));
  if (reading.rise != 0) dkDictPut(dict, kRise, DKObj(rounded(reading.rise)));
  if (reading.number) dkDictPut(dict, kNumber, DKObj(reading.number));
  const std::int32_t first = reading.from, end = first + static_cast<std::int32_t>(dkTextGetCodeCount(text));
  // With `from` 10 and a text of 5 codes, the list 3, 11, 14, 15 gives 1 and 4: 3 lies before the
  // text, and 15 is the first code behind it.
  const auto codes = [&](std::span<const std::int32_t> all) {
    std::vector<std::int32_t> own;
    for (auto code = std::ranges::lower_bound(all, first); code != all.end() && *code < end; ++code)
      own.push_back(*code - first);
    return own;
  };
  const auto putSome = [&](DKName key, const std::vector<std::int32_t>& own) {
    if (!own.empty()) dkDictPut(dict, key, numbers(own));
  };
  if (reading.gaps) dkDictPut(dict, kGaps, numbers(codes(*reading.gaps)));
  putSome(kLineEnds, codes(reading.ends));
  std::vector<std::int32_t> typed, uneven;
  // Pairs of a first code and the one behind the last. A range that reaches over an edge of the
  // text is cut: 8 to 12 in a text of codes 10 to 14 becomes 0 to 2. An odd number at the end is
  // ignored.
  for (std::size_t i = 0; i + 1 < reading.typed.size(); i += 2) {
    const std::int32_t from = std::max(reading.typed[i], first), to = std::min(reading.typed[i + 1], end);
    if (from < to) typed.insert(typed.end(), {from - first, to - first});
  }
  // Pairs too, but of a code and a value: only the code is counted anew, the value stays as it is.
  for (std::size_t i = 0; i + 1 < reading.uneven.size(); i += 2)
    if (const std::int32_t code = reading.uneven[i]; code >= first && code < end)
      uneven.insert(uneven.end(), {code - first, reading.uneven[i + 1]});
  putSome(kTyped, typed);
  putSome(kUneven, uneven);
  if (const DKTLParaBefore& before = reading.before; before.letters > 0) {
    DKArray* array = dkArrayCreate(doc, scratch, 3);
    // Tenths are enough here, and the alignment, a small whole number, passes through the rounding
    // unchanged.
    for (const double value : {before.letters, before.room, static_cast<double>(before.align)})
      dkArrayAppend(array, DKObj(std::round(value * 10) / 10));
    dkDictPut(dict, kBefore, DKObj(array));
    // Goes out only together with `before`, and with five decimals instead of one.
    if (reading.letterGap != 0) dkDictPut(dict, kLetterGap, DKObj(std::round(reading.letterGap * 1e5) / 1e5));
  }
  if (!reading.order.empty()) dkDictPut(dict, kOrder, numbers(reading.order));
  if (reading.blanksBehind) dkDictPut(dict, kBlanks, DKObj(reading.blanksBehind));
  dkAppendName(out, kObject);
  DKValueWriter().AppendDict(out, dict);
  out += "DP\n";
}

}  // namespace

// ---- Points

bool dkTextPointRead(DKTextLayout& said, DKMark::Type type, DKName tag, const DKObj& properties) {
  // Points without properties add up until dkTextPointsTake clears them, since several may stand
  // before one text. The counts stop at 255 however many the content holds.
  if (type == DKMark::Point) {
    static const DKName kTrailers = dkNameCreate("TabTrailers");
    constexpr int kMost = 255;  // lines or blanks
    const std::optional<DKTLLineEnd> end = endFromName(tag);
    if (tag == kSpace) said.blanksBefore += said.blanksBefore < kMost;
    // An empty optional is less than any value, so neither other tags nor wraps and hyphens are
    // counted here, only breaks of lines and paragraphs.
    if (end >= DKTLLineEnd::Break) said.ends += said.ends < kMost;
    // The strongest end wins, whatever the order: a LineBreak and a ParaBreak before the same text
    // leave Para, with `ends` at 2.
    said.lineBefore = std::max(said.lineBefore, end);
    if (tag == kTab) said.tabsBefore += said.tabsBefore < kMost;
    if (tag == kLtr || tag == kRtl) said.mark = tag == kLtr ? kLtrMark : kRtlMark;
    // The answer tells whether the point is one of these, not whether it changed anything:
    // TabTrailers is accepted and leaves no trace in `said`.
    return end || tag == kSpace || tag == kTab || tag == kLtr || tag == kRtl || tag == kTrailers;
  }
  const DKDict* dict = properties.asDict();
  if (type != DKMark::PointWithProperties || tag != kObject || !dict) return false;
  const DKName kind = dkDictGetName(dict, DKN.Type);
  // Replaces the frame before it even when the new one cannot be read; the texts that follow then
  // have none.
  if (kind == kGalley) said.frame = readFrame(dict);
  // Those that the resources lack stand in the content, which is released before the document.
  if (kind == kPara) said.para = dict->pool == &dict->doc->pool ? dict : nullptr;
  // Nobody writes these into the resources, where one long list could be read again for each text.
  if (kind == kReading && dict->pool != &dict->doc->pool) said.reading = readReading(dict);
  // True also for a dictionary whose content was refused above, since its kind is known all the
  // same.
  return kind == kGalley || kind == kPara || kind == kReading;
}

// Compares characters because the tag comes as plain text here and not as a DKName. These are the
// tags that dkTextPointsWrite puts out.
bool dkTextPointHasTag(std::string_view tag) {
  return tag == kObject->view() || tag == kSpace->view() || tag == kTab->view() || tag == kLtr->view() ||
         tag == kRtl->view() ||
         std::any_of(std::begin(kEnds), std::end(kEnds), [&](const EndName& each) { return tag == each.name->view(); });
}

// dkTextPointsWrite puts only the name of a paragraph's dictionary into the content; this gives it
// back so that the dictionary itself can be looked up. Null for any other point.
DKName dkTextPointGetParaName(DKName tag, const DKObj& properties) {
  const DKDict* dict = tag == kObject && properties.type == DKType::Dict ? properties.dict : nullptr;
  return dkDictGetName(dict, DKN.Type) == kPara ? dkDictGetName(dict, DKN.Name) : nullptr;
}

DKTextLayout* dkTextPointsTake(DKTextLayout& said, VNKChain& pool) {
  // Frame and paragraph hold until others are named, so they stay in `said`. The rest belongs to
  // one text and is reset, even where there is no frame and hence no layout to give.
  const DKTextLayout layout = std::exchange(said, {said.frame, said.para});
  return layout.frame ? pool.New<DKTextLayout>(layout) : nullptr;
}

// `said` is what the content written so far has established, and it is brought up to date here.
// The calls therefore have to come in the order in which the texts are written.
std::string dkTextPointsWrite(DKTextLayout& said, DKDoc* doc, const DKText* next,
                              const std::function<DKName(const DKDict*)>& nameOf) {
  std::string out;
  const DKTextLayout none, &layout = next->layout ? *next->layout : none;
  // Pointers suffice for the comparison because dkPageNoteFrames leaves one object for each
  // number. A text without layout after one with a frame comes here with null, which writes the
  // closing Galley.
  if (layout.frame != said.frame) writeFrame(out, doc, said.frame = layout.frame);
  if (layout.para && layout.para != said.para) {
    said.para = layout.para;
    // The content will name this dictionary only, so it has to be tied to the document before its
    // name is written.
    dkDocLinkParaDict(doc, layout.para);
    dkAppendName(out, kObject);
    out += "<</Type/Para/Name";
    dkAppendName(out, nameOf(layout.para));
    out += ">>DP\n";
  }
  const auto put = [&out](DKName tag, int times) {
    for (; times > 0; --times) {
      dkAppendName(out, tag);
      out += " MP\n";
    }
  };
  // Wraps and hyphens leave `ends` at 0 and still need their one point. A LineBreak and a
  // ParaBreak that were read together go out as two ParaBreak, which read again give the same end
  // and count.
  if (layout.lineBefore) put(nameOfEnd(layout.lineBefore), std::max<int>(layout.ends, 1));
  put(kSpace, layout.blanksBefore);
  put(kTab, layout.tabsBefore);
  if (layout.mark) put(layout.mark == kLtrMark ? kLtr : kRtl, 1);
  // Not compared with what was written before, since a reading holds for one text only.
  if (layout.reading) writeReading(out, doc, next);
  return out;
}

// ---- The texts of a page

namespace {

template <class Visit>
void forEachLaidOut(DKPage* page, const Visit& visit) {
  const DKGroup* root = dkPageGetContent(page)->root;
  // Goes through nested groups as well. A visitor may take away the layout of the text it is
  // given, as dkPageForgetFrames does, because the walk does not depend on it.
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text || each->excluded) continue;
    if (auto* text = static_cast<DKText*>(each); text->layout) visit(text);
  }
}

// Of a page that was copied; links to frames that did not come along lead nowhere.
void shiftNumbers(DKPage* page, DKTextFrame* frame, std::int64_t shift) {
  frame->id += shift;
  const auto relink = [&](std::int64_t& id, DKRef& place) {
    if (id == 0) return;
    id += shift;
    const int index = dkDocFindPageByGID(page->doc, id);
    // Neither on a page nor among the empty frames of this one: the target was not copied along,
    // and the link is cut.
    if (index < 0 && !dkPageHasEmptyFrame(page, id)) id = 0;
    const DKRef found = index < 0 ? 0 : page->doc->pages[static_cast<std::size_t>(index)].ref;
    // A link within the same page is kept with place 0; only other pages are named.
    place = found == page->ref ? 0 : found;
  };
  relink(frame->next, frame->nextPage);
  relink(frame->previous, frame->previousPage);
}

// Other programs copy pages with the numbers of their frames.
struct KnownFrames {
  // From a frame's number to the page that holds it, kept for the document so that pages read at
  // different times can be compared.
  std::unordered_map<std::int64_t, DKRef> pages;
};

// Makes numbers unique in the document. The page that was noted first keeps its number: if frame 7
// is known from one page and read again on another, the second gets a new number.
void giveNumber(DKPage* page, DKTextFrame* frame) {
  KnownFrames& known = dkDocCache<KnownFrames>(page->doc);
  dkDocReserveGID(page->doc, frame->id);
  const auto [place, fresh] = known.pages.try_emplace(frame->id, page->ref);
  if (fresh || place->second == page->ref) return;
  // The page that had the number is gone from the document, so this one takes it over and keeps
  // its links.
  if (dkDocFindPage(page->doc, place->second) < 0) {
    place->second = page->ref;
    return;
  }
  frame->id = dkDocNextGID(page->doc);
  // The links were copied with the number and lead to the neighbours of the other frame, so they
  // must not be followed from here.
  frame->next = frame->previous = 0;
  known.pages[frame->id] = page->ref;
}

}  // namespace

// Readies the frames of a page that has just been read. The steps depend on their order: equal
// frames are made one, the ends are completed, and only then do numbers change.
void dkPageNoteFrames(DKPage* page) {
  std::unordered_map<std::int64_t, DKTextFrame*> frames;
  forEachLaidOut(page, [&](DKText* text) {
    DKTextLayout& layout = *text->layout;
    // Content may describe the same frame more than once, each time as a new object. The first one
    // met is kept and the layouts are turned to it, so that equal pointers mean equal frames from
    // here on.
    const auto [place, fresh] = frames.try_emplace(layout.frame->id, layout.frame);
    layout.frame = place->second;
    if (fresh) layout.frame->texts = 0;
    ++layout.frame->texts;
    // The place from which dkPageCheckFrames measures later movement; `texts` is the count that it
    // expects to find again.
    layout.place = {text->matrix.e, text->matrix.f};
  });
  // The keys of `frames` are the numbers as they stand in the content, before shifting and
  // renumbering change those in the frames.
  if (dkPageHasValidStructure(page)) dkPageListEmptyFrames(page, [&](std::int64_t id) { return frames.contains(id); });
  // Where no frame says what ended the line before it, another program wrote them: then the frame before tells.
  if (std::ranges::none_of(frames, [](const auto& each) { return each.second->lineBefore.has_value(); })) {
    // One frame with such a mark is enough to leave the others as they are: there an absent mark
    // means something.
    for (const auto& [id, frame] : frames)
      if (frame->previous) frame->lineBefore = DKTLLineEnd::Wrap;
  }
  const std::int64_t shift = dkPageGetFrameShift(page->dict);
  for (const auto& [id, frame] : frames) {
    // The shift comes first: shifted numbers of a copied page can stay unique, and then giveNumber
    // leaves the links whole.
    if (shift > 0) shiftNumbers(page, frame, shift);
    giveNumber(page, frame);
  }
}

// Finds out what changes to single texts have done to their frames. A frame whose texts all moved
// alike moves with them; one that lost or gained texts, or whose texts moved apart, is given up.
void dkPageCheckFrames(DKPage* page) {
  struct Seen {
    std::uint32_t texts = 0;
    Point moved;
    bool together = true;
  };
  std::unordered_map<DKTextFrame*, Seen> frames;
  forEachLaidOut(page, [&](const DKText* text) {
    Seen& seen = frames[text->layout->frame];
    const Point moved{text->matrix.e - text->layout->place.x, text->matrix.f - text->layout->place.y};
    // The first text met sets the measure for the others. Two texts that both went 20 to the right
    // are together; if one of them stayed, they are not.
    if (seen.texts++ == 0) seen.moved = moved;
    seen.together &= pointsNear(moved, seen.moved, kSamePlace);
  });
  std::vector<const DKTextFrame*> gone;
  std::size_t moved = 0;
  for (auto& [frame, seen] : frames) {
    // A text that was cut in two does not end up here, because dkTextLayoutOfRest raises the count
    // of the frame.
    if (seen.texts != frame->texts || !seen.together) {
      gone.push_back(frame);
    } else if (!pointsNear(seen.moved, {}, kSamePlace)) {
      for (Point& p : frame->quad.p) p = {p.x + seen.moved.x, p.y + seen.moved.y};
      ++moved;
    }
  }
  // Unless the whole page was moved, they were put where they are.
  for (auto& [frame, seen] : frames) {
    // If one of three frames moved, it is marked as put there; if all three did, none is. A page
    // with a single frame counts as moved as a whole. Frames that are `pushed` are left out too.
    if (moved < frames.size() && seen.together && !pointsNear(seen.moved, {}, kSamePlace) && !frame->pushed)
      frame->others = dkTLFramePutOver(page->doc, frame->others);
  }
  // The present places become the new base, or the next check would move the quads a second time.
  if (moved) forEachLaidOut(page, [](DKText* text) { text->layout->place = {text->matrix.e, text->matrix.f}; });
  dkPageForgetFrames(page, gone);
}

// The texts stay on the page and lose only their layout, so they are no longer part of a frame.
void dkPageForgetFrames(DKPage* page, const std::vector<const DKTextFrame*>& frames) {
  if (frames.empty()) return;
  const std::unordered_set<const DKTextFrame*> gone(frames.begin(), frames.end());
  forEachLaidOut(page, [&](DKText* text) {
    if (gone.contains(text->layout->frame)) text->layout = nullptr;
  });
}

bool dkPageStoreFrames(DKPage* page) {
  // dkPageNoteFrames has already added the shift to the numbers, and they are stored that way;
  // left in place, it would be added again at the next reading.
  dkPageForgetFrameShift(page->dict);
  std::unordered_set<std::int64_t> known;
  DKArray* numbers = dkArrayCreate(page->doc, page->doc->pool);
  bool overset = false;
  forEachLaidOut(page, [&](const DKText* text) {
    const DKTextFrame* frame = text->layout->frame;
    // Many texts share a frame; only the first one met adds its number and links.
    if (!known.insert(frame->id).second) return;
    dkArrayAppend(numbers, DKObj(frame->id));
    // Place 0 means this page, whose numbers are being gathered in the array, so only links to
    // other pages are noted.
    if (frame->nextPage) dkDocNoteGID(page->doc, frame->nextPage, frame->next);
    if (frame->previousPage) dkDocNoteGID(page->doc, frame->previousPage, frame->previous);
    overset |= frame->overset;
  });
  // The keys are taken out and not just left alone, since a list from an earlier time would name
  // frames that are no longer stored.
  if (known.empty() || !dkSettings().storeLayoutInfo) {
    dkDictRemove(page->dict, kGIDArray);
    dkDictRemove(page->dict, kOverset);
    return false;
  }
  dkDictPut(page->dict, kGIDArray, DKObj(numbers));
  dkDictPut(page->dict, kOverset, DKObj(overset));
  dkDocKeepGIDs(page->doc);
  return true;
}

// The text has kept its first codes. Long texts are cut into thousands: they share their lists.
static const DKTextReading* readingOfRest(VNKChain& pool, const DKText* text) {
  const DKTextReading* whole = text->layout->reading;
  if (!whole) return nullptr;
  auto* reading = pool.New<DKTextReading>(*whole);
  // Order and `before` stay with the first part: they were said of the text as it was, or of what
  // stands before it.
  reading->order = {};
  reading->before = {};
  // Only the offset moves on, while the lists are shared. If 40 codes stay in the first part,
  // `from` goes from 0 to 40, and after another cut behind 25 codes to 65.
  reading->from += static_cast<std::int32_t>(dkTextGetCodeCount(text));
  return reading;
}

// Gives the second part of a cut text its layout. To be called once `text` has kept only its first
// codes and `rest` stands at its own place, as both are measured here.
DKTextLayout* dkTextLayoutOfRest(VNKChain& pool, const DKText* text, const DKText* rest) {
  if (!text->layout) return nullptr;
  auto* layout = pool.New<DKTextLayout>(*text->layout);
  // Line ends, blanks, tabs and the mark stand before the first part. Copied, they would be
  // written a second time in the middle of the text.
  layout->lineBefore.reset();
  layout->ends = 0;
  layout->blanksBefore = 0;
  layout->tabsBefore = 0;
  layout->mark = 0;
  layout->reading = readingOfRest(pool, text);
  // Moves the noted place by the distance between the two parts. Both then show the same movement
  // since it was noted, and dkPageCheckFrames still finds them together.
  layout->place.x += rest->matrix.e - text->matrix.e;
  layout->place.y += rest->matrix.f - text->matrix.f;
  ++layout->frame->texts;
  return layout;
}

// Whether `next` continues in the same frame and paragraph without a line end, tab, mark or
// reading of its own. Two texts without any layout go on as well.
bool dkTextLayoutGoesOn(const DKText* text, const DKText* next) {
  const DKTextLayout *a = text->layout, *b = next->layout;
  return a == b || (a && b && a->frame == b->frame && a->para == b->para && !b->lineBefore && !b->ends &&
                    !b->tabsBefore && !b->mark && !b->reading);
}

// ---- The properties of paragraphs

namespace {

// One line for each key of the file. What `read` gets is null where the dictionary and its parents lack the key; what
// `write` gives is null where the property is as usual; arrays lie in the memory of `dict`, which they go into.
struct ParaKey {
  DKName key;
  void (*read)(DKTLParaProps& props, const DKObj& value);
  DKObj (*write)(const DKTLParaProps& props, DKDict* dict);
};

// Lengths out of range, and a NaN, become 0 and are not cut: 20000 gives 0, not 14400.
double lengthOf(const DKObj& value) {
  const double length = value.asReal();
  return std::fabs(length) <= kLargest ? length : 0;
}
std::int32_t numberOf(const DKObj& value) {
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value.asInt(), 0, INT32_MAX));
}
// Asks after rounding, so that 0.0004 counts as the usual 0 and leaves no key.
DKObj lengthToObj(double length) {
  return rounded(length) == 0 ? DKObj() : DKObj(rounded(length));
}

// In the order of DKTLAlign, as the position is cast to it and back; kLeadingModes below stands in
// the same relation to DKTLLeading.
const DKName kAligns[] = {dkNameCreate("Start"), dkNameCreate("Center"), dkNameCreate("End"), dkNameCreate("Justify")};
const DKName kJustifyAll = dkNameCreate("JustifyAll"), kJustifyRight = dkNameCreate("JustifyRight");
const DKName kLeadingModes[] = {dkNameCreate("Auto"), dkNameCreate("AtLeast"), dkNameCreate("Exactly")};
const DKName kLeadingMode = dkNameCreate("LeadingMode"), kLeading = dkNameCreate("Leading"),
             kFontSize = dkNameCreate("FontSize");

void readAlign(DKTLParaProps& props, const DKObj& value) {
  const auto found = std::find(std::begin(kAligns), std::end(kAligns), value.asName());
  if (found != std::end(kAligns)) props.align = static_cast<DKTLAlign>(found - std::begin(kAligns));
  // The two names that also tell how the last line is set are not in kAligns, so they are handled
  // apart. An unknown name leaves the properties as they were.
  if (!value.isName(kJustifyAll) && !value.isName(kJustifyRight)) return;
  props.align = DKTLAlign::Justify;
  props.lastLine = value.isName(kJustifyAll) ? DKTLLastLine::Fill : DKTLLastLine::Right;
}
DKObj writeAlign(const DKTLParaProps& props, DKDict*) {
  if (props.align == DKTLAlign::Left) return {};
  // Only justified text has a last line to tell of; for any other alignment `lastLine` is not
  // written.
  if (props.align != DKTLAlign::Justify || props.lastLine == DKTLLastLine::Left)
    return DKObj(kAligns[static_cast<int>(props.align)]);
  return DKObj(props.lastLine == DKTLLastLine::Fill ? kJustifyAll : kJustifyRight);
}

const DKName kTabKinds[] = {dkNameCreate("Left"), dkNameCreate("Right"), dkNameCreate("Center"),
                            dkNameCreate("Decimal")};  // as DKTLTabKind
const DKName kPos = dkNameCreate("Pos"), kTabLeader = dkNameCreate("TabLeader"),
             kTabTrailers = dkNameCreate("TabTrailers"), kTabInField = dkNameCreate("TabInheritsFID"),
             kLeaderStep = dkNameCreate("LeaderStep"), kLeaderPhase = dkNameCreate("LeaderPhase"),
             kLeaderLast = dkNameCreate("LeaderLast");

void readTabs(DKTLParaProps& props, const DKObj& value) {
  constexpr std::uint32_t kMostTabs = 128;
  const DKArray* stops = value.asArray();
  if (!stops) return;
  // Set before a stop is read, so that an empty array means no tabs at all, while a missing one
  // leaves `tabs` unset.
  std::vector<DKTLTab>& tabs = props.tabs.emplace();
  for (std::uint32_t i = 0; i < std::min(stops->count, kMostTabs); ++i) {
    const DKDict* stop = dkArrayGet(stops, i).asDict();
    const double at = lengthOf(dkDictGet(stop, kPos));
    // A stop without a usable position is left out; an out-of-range one arrives here as 0.
    if (at <= 0) continue;
    DKTLTab& tab = tabs.emplace_back();
    tab.at = at;
    const auto kind = std::find(std::begin(kTabKinds), std::end(kTabKinds), dkDictGetName(stop, DKN.Type));
    if (kind != std::end(kTabKinds)) tab.kind = static_cast<DKTLTabKind>(kind - std::begin(kTabKinds));
    tab.leader = static_cast<char32_t>(std::clamp<std::int64_t>(dkDictGetInt(stop, kTabLeader), 0, 0x10FFFF));
    tab.step = std::max(lengthOf(dkDictGet(stop, kLeaderStep)), 0.0);
    tab.phase = lengthOf(dkDictGet(stop, kLeaderPhase));
    tab.last = std::max(lengthOf(dkDictGet(stop, kLeaderLast)), 0.0);
    tab.trailing = dkDictGetInt(stop, kTabTrailers) != 0;
    // True where the key is missing, which is why writeTabs writes it only to say no.
    tab.inField = !dkDictFind(stop, kTabInField) || dkDictGetInt(stop, kTabInField) != 0;
    if (const DKName name = dkDictGetName(stop, DKN.Name)) tab.name = name->view();
  }
  // Sorted by position; of stops at the same place the one that came first in the file stays
  // first.
  std::stable_sort(tabs.begin(), tabs.end(), [](const DKTLTab& a, const DKTLTab& b) { return a.at < b.at; });
}
DKObj writeTabs(const DKTLParaProps& props, DKDict* dict) {
  if (!props.tabs) return {};
  // Made in the memory of `dict`, since the array becomes part of it and must last as long.
  DKArray* stops = dkArrayCreate(dict->doc, *dict->pool);
  for (const DKTLTab& tab : *props.tabs) {
    DKDict* stop = dkDictCreate(dict->doc, *dict->pool);
    const auto put = [stop](DKName key, const DKObj& value) {
      if (!value.isNull()) dkDictPut(stop, key, value);
    };
    put(DKN.Type, DKObj(kTabKinds[static_cast<int>(tab.kind)]));
    put(kPos, lengthToObj(tab.at));
    if (tab.leader) put(kTabLeader, DKObj(static_cast<std::int64_t>(tab.leader)));
    put(kLeaderStep, lengthToObj(tab.step));
    put(kLeaderPhase, lengthToObj(tab.phase));
    put(kLeaderLast, lengthToObj(tab.last));
    if (tab.trailing) put(kTabTrailers, DKObj(1));
    if (!tab.inField) put(kTabInField, DKObj(0));
    if (!tab.name.empty()) put(DKN.Name, DKObj(dkNameCreate(tab.name)));
    dkArrayAppend(stops, DKObj(stop));
  }
  return DKObj(stops);
}

void readList(DKTLParaProps& props, const DKObj& value) {
  const std::int64_t list = value.asInt();
  // A number that names no kind of list is ignored and not cut to the nearest one.
  if (list >= 0 && list <= static_cast<int>(DKTLList::Bullets)) props.list = static_cast<DKTLList>(list);
}

// Of two keys that tell one property the one it needs comes first.
const ParaKey kParaKeys[] = {
    {dkNameCreate("TextAlign"), readAlign, writeAlign},
    {dkNameCreate("StartIndent"), [](DKTLParaProps& p, const DKObj& v) { p.start = lengthOf(v); },
     [](const DKTLParaProps& p, DKDict*) { return lengthToObj(p.start); }},
    {dkNameCreate("TextIndent"), [](DKTLParaProps& p, const DKObj& v) { p.first = p.start + lengthOf(v); },
     [](const DKTLParaProps& p, DKDict*) { return lengthToObj(p.first - p.start); }},
    {dkNameCreate("EndIndent"), [](DKTLParaProps& p, const DKObj& v) { p.end = lengthOf(v); },
     [](const DKTLParaProps& p, DKDict*) { return lengthToObj(p.end); }},
    {dkNameCreate("LineWidth"), [](DKTLParaProps& p, const DKObj& v) { p.width = std::max(lengthOf(v), 0.0); },
     [](const DKTLParaProps& p, DKDict*) { return p.width > 0 ? lengthToObj(p.width) : DKObj(); }},
    {dkNameCreate("SpaceAfter"), [](DKTLParaProps& p, const DKObj& v) { p.spaceAfter = lengthOf(v); },
     [](const DKTLParaProps& p, DKDict*) { return lengthToObj(p.spaceAfter); }},
    {dkNameCreate("NoHyphenate"), [](DKTLParaProps& p, const DKObj& v) { p.hyphenate = v.asInt() == 0; },
     [](const DKTLParaProps& p, DKDict*) { return p.hyphenate ? DKObj() : DKObj(1); }},
    {dkNameCreate("ListType"), readList,
     [](const DKTLParaProps& p, DKDict*) {
       return p.list == DKTLList::None ? DKObj() : DKObj(static_cast<int>(p.list));
     }},
    {dkNameCreate("ListLevel"),
     [](DKTLParaProps& p, const DKObj& v) {
       p.level = static_cast<std::uint8_t>(std::clamp<std::int64_t>(v.asInt(), 0, kMostLevels));
     },
     [](const DKTLParaProps& p, DKDict*) { return p.level ? DKObj(static_cast<int>(p.level)) : DKObj(); }},
    {dkNameCreate("DropCapRatio"),
     [](DKTLParaProps& p, const DKObj& v) { p.initial = std::max(rounded(v.asReal()), 1.0); },
     [](const DKTLParaProps& p, DKDict*) { return p.initial > 1 ? DKObj(rounded(p.initial)) : DKObj(); }},
    {dkNameCreate("Tabs"), readTabs, writeTabs},
    {dkNameCreate("KeepLines"), [](DKTLParaProps& p, const DKObj& v) { p.keepLines = v.asBool(); },
     [](const DKTLParaProps& p, DKDict*) { return p.keepLines ? DKObj(true) : DKObj(); }},
    {dkNameCreate("Translation"), [](DKTLParaProps& p, const DKObj& v) { p.translation = numberOf(v); },
     [](const DKTLParaProps& p, DKDict*) { return p.translation ? DKObj(p.translation) : DKObj(); }},
    {dkNameCreate("TranslatedLook"), [](DKTLParaProps& p, const DKObj& v) { p.translatedLook = numberOf(v); },
     [](const DKTLParaProps& p, DKDict*) { return p.translatedLook ? DKObj(p.translatedLook) : DKObj(); }},
};

}  // namespace

// A multiple counts in sizes of the letters. The usual one, which the style of each font has, says nothing: then the
// lines tell.
static void readLeading(DKTLParaProps& props, const DKDict* dict) {
  constexpr double kOfFonts = 1.2, kSame = 0.001;
  // The mode is looked for in the parents too. Without a known one nothing is set, not even the
  // leading.
  const DKName* mode =
      std::find(std::begin(kLeadingModes), std::end(kLeadingModes), dkStyleGetValue(dict, kLeadingMode).asName());
  if (mode == std::end(kLeadingModes)) return;
  const auto kind = static_cast<DKTLLeading>(mode - std::begin(kLeadingModes));
  const bool multiple = kind == DKTLLeading::Multiple, own = dkDictFind(dict, kLeadingMode);
  const double leading = std::max(lengthOf(dkStyleGetValue(dict, kLeading)), 0.0);
  // Asks for the key in the dictionary itself: 1.2 from a parent is passed over, but 1.2 with a
  // mode of its own was meant and is kept.
  if (!own && multiple && std::fabs(leading - kOfFonts) < kSame) return;
  props.leadingMode = kind;
  // Properties hold leading as a length: 1.5 at a size of 12 gives 18, while an exact 14 stays 14.
  const double unit = multiple ? std::max(lengthOf(dkStyleGetValue(dict, kFontSize)), 0.0) : 1;
  props.leading = rounded(leading * unit);
}

static void writeLeading(const DKTLParaProps& props, DKDict* dict) {
  const double size = dkDictGetReal(dict, kFontSize);
  // A multiple can be told only where the dictionary has a size to divide by; otherwise the length
  // goes out as AtLeast.
  const bool multiple = props.leadingMode == DKTLLeading::Multiple && size > 0;
  // Both keys go first, so that a leading of 0 leaves none behind.
  dkDictRemove(dict, kLeadingMode);
  dkDictRemove(dict, kLeading);
  if (rounded(props.leading) <= 0) return;
  const auto mode = multiple ? DKTLLeading::Multiple : std::max(props.leadingMode, DKTLLeading::AtLeast);
  dkDictPut(dict, kLeadingMode, DKObj(kLeadingModes[static_cast<int>(mode)]));
  // Six decimals bring the length back after reading: 17 at a size of 12 is written as 1.416667,
  // which times 12 is 17.000004 and is rounded to 17.
  constexpr double kFine = 1e6;  // parts of a size
  dkDictPut(dict, kLeading,
            DKObj(multiple ? std::round(rounded(props.leading) / size * kFine) / kFine : rounded(props.leading)));
}

DKTLParaProps dkParaPropsRead(const DKDict* dict) {
  DKTLParaProps props;
  // The order of the table counts: a StartIndent of 36 and a TextIndent of -18 give `first` 18,
  // and for this `start` must be known already. Written again, 18 less 36 is -18.
  for (const ParaKey& each : kParaKeys) each.read(props, dkStyleGetValue(dict, each.key));
  readLeading(props, dict);
  return props;
}

// Changes only the keys of the table and those of the leading; whatever else the dictionary holds
// stays.
void dkParaPropsWrite(const DKTLParaProps& props, DKDict* dict) {
  for (const ParaKey& each : kParaKeys) {
    const DKObj value = each.write(props, dict);
    value.isNull() ? void(dkDictRemove(dict, each.key)) : dkDictPut(dict, each.key, value);
  }
  writeLeading(props, dict);
}
