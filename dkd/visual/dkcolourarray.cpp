/*
 * Lists the colours of a document as swatches, tells a colour as text, and exchanges one colour
 * for another on a page and in its patterns. The Catalogue is kept in the document's cache and
 * grows from call to call; a page already read is read again only when its changeCount differs. A
 * Replacement walks the tree of one page or pattern, compares colours as they are seen in RGB, and
 * gives matching objects copies of their graphics state, so that others sharing the old state keep
 * their look.
 */
#include "dkd/visual/dkcolourarray.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <unordered_map>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkborder.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

using Family = DKColourSpace::Family;

constexpr int kFirstPages = 100;
// A channel of 200 is thus met by 188 to 212.
constexpr int kNear = 12;  // of 255 in each channel

// ---- How colours are told

struct Told {
  std::vector<std::string> names;  ///< of the components
  // Turns a level into the number shown; 255 also tells dkColourGetText to write the RGB as seen.
  double most;
};

// Inks are named in the second element of the array that defines the space.
std::vector<std::string> inksOf(DKDoc* doc, const DKColourSpace& space) {
  const DKArray* array = dkDocResolve(doc, space.source).asArray();
  const DKObj inks = dkArrayGet(array, 1);
  std::vector<std::string> names;
  if (inks.asName()) names.emplace_back(inks.asName()->view());
  for (std::uint32_t i = 0; i < dkArrayGetCount(inks.asArray()); ++i) {
    const DKName name = dkArrayGet(inks.asArray(), i).asName();
    // An entry that is no name gets an empty one, so names stay in step with the components.
    names.emplace_back(name ? name->view() : std::string_view());
  }
  return names;
}

Told howToTell(DKDoc* doc, const DKColourSpace& space) {
  switch (space.family) {
    case Family::Gray:
      return {{dkGStrLookup("Gray")}, 100};
    case Family::CMYK:
      return {{"C", "M", "Y", "K"}, 100};
    case Family::Lab:
      return {{"L", "A", "B"}, 1};
    case Family::Separation:
    case Family::DeviceN:
      return {inksOf(doc, space), 100};
    case Family::ICC:
      if (space.components == 1) return {{dkGStrLookup("Gray")}, 100};
      if (space.components == 4) return {{"C", "M", "Y", "K"}, 100};
      [[fallthrough]];
    default:
      return {{"R", "G", "B"}, 255};
  }
}

int byteOf(float level) {
  return static_cast<int>(std::lround(std::clamp(level, 0.0F, 1.0F) * 255));
}

struct Bytes {
  int r, g, b;
};
Bytes bytesOf(const DKColour& colour) {
  const DKRGB rgb = colour.rgb();
  return {byteOf(rgb.r), byteOf(rgb.g), byteOf(rgb.b)};
}

bool isPlain(const DKColour& colour) {
  return colour.space && !colour.isPattern() && colour.values;
}

// ---- The list

class Catalogue {
 public:
  const std::vector<DKSwatch>& Update(DKDoc* doc, VNKProgress* progress) {
    const bool first = read_.empty();
    // Comes before the pages, as firstNumber_ has to be known when the first swatch is numbered.
    if (first) addStored(doc);
    std::vector<int> pages = dkDocGetAllPages(doc);
    std::erase_if(pages, [&](int i) {
      const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(i)];
      // Loaded pages are kept wherever they lie. Others are kept only in the first run and below
      // index 100, so with 300 pages a first run loads at most 100 and later runs load none.
      return !(slot.page && slot.page->content) && (!first || i >= kFirstPages);
    });
    const auto add = [&](DKPage* page, int i) {
      if (progress)
        progress->Percent(0, "Building swatches catalogue...", std::min(dkDocGetPageCount(doc), kFirstPages), i + 1);
      addPage(page);
      return 0;
    };
    if (dkDocForEachPage(doc, pages, progress, add, 0)) vnkErrorClear();  // stopped: those so far will do
    return swatches_;
  }

 private:
  // Colours are only added: one that has left the page keeps its swatch, and so the numbers of the
  // others hold.
  void addPage(DKPage* page) {
    const auto [known, fresh] = read_.try_emplace(page->ref, page->changeCount);
    if (!fresh && known->second == page->changeCount) return;
    known->second = page->changeCount;
    addObjects(page->doc, dkPageGetContent(page)->root);
  }

  // Who works on translated text can put its colours into the file, as a form that is painted with them.
  void addStored(DKDoc* doc) {
    static const DKName kForm = dkNameCreate("VKA_AP"), kFirst = dkNameCreate("VKA_OFFSET");
    constexpr std::int64_t kMost = 1 << 24;
    DKStream* form = dkDictGet(doc->catalog, kForm).asStream();
    if (!form || dkDictGetName(form->dict, DKN.Subtype) != DKN.Form) return;
    // The clamp leaves room in an int for the index added later. With 40 here, the third swatch
    // gets number 42.
    firstNumber_ = static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(form->dict, kFirst), 0, kMost));
    stored_ = dkContentFromForm(doc, form, nullptr, {}, {});
    addObjects(doc, stored_->root);
    dkDictRemove(doc->catalog, kForm);
  }

  void addObjects(DKDoc* doc, const DKGroup* root) {
    const DKGState* last = nullptr;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      const bool text = each->kind == DKVisualKind::Text;
      if ((!text && each->kind != DKVisualKind::Path) || (each->gstate == last && text == lastText_)) continue;
      if (dkPathIsBorder(each)) continue;
      const bool fills = dkVisIsFilled(each), strokes = dkVisIsStroked(each);
      if (fills) add(doc, each->gstate->fill, text);
      if (strokes) add(doc, each->gstate->stroke, text);
      // Remembered only when both colours were taken: after an object that is just filled, the
      // next with this state may still bring its stroke colour.
      last = fills && strokes ? each->gstate : nullptr;
      lastText_ = text;
    }
    // Gray black and RGB red are in the list even for an empty page; on later walks add finds them
    // known.
    static constexpr double kBlack[] = {0}, kRed[] = {1, 0, 0};
    add(doc, {dkColourDevice(Family::Gray), kBlack, {}}, true);
    add(doc, {dkColourDevice(Family::RGB), kRed, {}}, true);
  }

  void add(DKDoc* doc, const DKColour& colour, bool text) {
    if (!isPlain(colour)) return;
    const Bytes rgb = bytesOf(colour);
    // The text alone would join colours that read the same but look different. RGB red gets the
    // key R=255 G=0 B=0|16711680.
    const std::string key = dkColourGetText(doc, colour) + "|" + std::to_string((rgb.r << 16) | (rgb.g << 8) | rgb.b);
    const auto [known, fresh] = places_.try_emplace(key, swatches_.size());
    if (fresh) {
      // A copy of the numbers, as the swatch keeps a pointer to them after the walk. The vector
      // must not change its size afterwards.
      values_.emplace_back(colour.values, colour.values + colour.space->components);
      swatches_.push_back(
          {firstNumber_ + static_cast<int>(swatches_.size()), {colour.space, values_.back().data(), {}}, text});
    }
    // Once used by a text, a swatch stays marked so.
    swatches_[known->second].text |= text;
  }

  std::vector<DKSwatch> swatches_;
  std::deque<std::vector<double>> values_;
  std::unordered_map<std::string, std::size_t> places_;
  std::unordered_map<DKRef, std::uint32_t> read_;  ///< pages, by how often they had been changed
  std::unique_ptr<DKPageContent> stored_;          ///< holds the values of colours that came with the file
  int firstNumber_ = 0;
  bool lastText_ = false;
};

// ---- One colour for another

// The space of such patterns for inks of another one.
const DKColourSpace* patternSpaceFor(DKDoc* doc, const DKColourSpace& inks) {
  const bool grey = inks.family == Family::Gray, rgb = inks.family == Family::RGB;
  DKArray* array = dkArrayCreate(doc, doc->pool, 2);
  dkArrayAppend(array, DKObj(DKN.Pattern));
  // Device spaces go in by name, and one that is neither gray nor RGB counts as CMYK; others go in
  // by their source object.
  dkArrayAppend(array, inks.isDevice() ? DKObj(grey  ? DKN.DeviceGray
                                               : rgb ? DKN.DeviceRGB
                                                     : DKN.DeviceCMYK)
                                       : inks.source);
  return dkColourLoadSpace(doc, DKObj(array), nullptr);
}

class Replacement {
 public:
  // The request is kept by reference and has to outlive this object.
  Replacement(DKPage* page, const DKReplaceColours& request)
      : page_(page),
        request_(request),
        from_(bytesOf(request.from)),
        to_(dkPageCopyColour(page, request.to)),
        usual_(request.convert ? dkPageGetUsualColour(page) : DKColour()),
        fills_(page, [this](DKGState& state) { return state.fill = newFor(state.fill, state.stroke), true; }),
        lines_(page, [this](DKGState& state) { return state.stroke = newFor(state.stroke, state.fill), true; }),
        heads_(page, [](DKGState& state) { return state.fill = state.stroke, true; }) {}

  std::size_t count = 0;

  bool Apply(DKGroup* group) {
    if (group->damaged) return false;
    bool any = false;
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Group)
        any |= Apply(static_cast<DKGroup*>(each));
      else if (each->kind == DKVisualKind::Text ? request_.texts : each->kind == DKVisualKind::Path && request_.shapes)
        any |= replace(each);
    }
    // A form has a content stream of its own, so it is marked besides the page; any also passes
    // the change up to the forms around it.
    if (any && group->type == DKGroup::Type::Form) group->changed = true;
    return any;
  }

 private:
  struct Match {
    bool fill, line;
  };

  bool isNear(const DKColour& colour) const {
    const DKColour ink = dkColourGetInk(colour);
    // A pattern without a base space has no ink and does not match; one with a base is judged by
    // its ink.
    if (!isPlain(ink)) return false;
    const Bytes is = bytesOf(ink);
    return std::abs(is.r - from_.r) <= kNear && std::abs(is.g - from_.g) <= kNear && std::abs(is.b - from_.b) <= kNear;
  }

  DKColour newFor(const DKColour& old, const DKColour& other) const {
    const DKColour ink = dkColourGetInk(old);
    const DKColour fresh = request_.convert ? dkColourConvertLike(page_, ink, to_, other, usual_) : to_;
    if (!old.isPattern()) return fresh;
    // The pattern itself stays and only its ink changes. Its space names that of the ink, so
    // another ink space needs another pattern space.
    return {fresh.space == ink.space ? old.space : patternSpaceFor(page_->doc, *fresh.space), fresh.values,
            old.pattern};
  }

  bool replace(DKVisual* visual) {
    if (dkPathIsBorder(visual)) return false;
    // Keyed by the state before any exchange, so the tests run once for objects that share it.
    const auto [known, fresh] = matches_.try_emplace(visual->gstate);
    if (fresh)
      known->second = {request_.fills && isNear(visual->gstate->fill),
                       request_.lines && isNear(visual->gstate->stroke)};
    const Match match = known->second;
    const bool head = dkPathIsArrowHead(visual);  // it has the colour of its line, filled or not
    // Thus a head follows request.lines and not request.fills, and changes along with its line.
    const bool fill = match.fill && !head && dkVisIsFilled(visual);
    const bool line = match.line && (head || dkVisIsStroked(visual));
    if (!fill && !line) return false;
    // The calls chain: when both colours match, lines_ starts from the copy that fills_ gave.
    if (fill) visual->gstate = fills_.Get(visual->gstate);
    if (line) visual->gstate = lines_.Get(visual->gstate);
    // After lines_, whose new stroke colour is what heads_ copies into the fill.
    if (line && head) visual->gstate = heads_.Get(visual->gstate);
    // A line with two heads counts once.
    if (!head) ++count;
    return true;
  }

  DKPage* page_;
  const DKReplaceColours& request_;
  const Bytes from_;
  const DKColour to_, usual_;
  DKStateCopies fills_, lines_, heads_;
  std::unordered_map<const DKGState*, Match> matches_;
};

}  // namespace

DKColour dkColourGetInk(const DKColour& colour) {
  // Patterns without a base space come back as they are, and so still fail isPlain.
  const DKColourSpace* base = colour.isPattern() ? colour.space->base() : nullptr;
  return base ? DKColour{base, colour.values, {}} : colour;
}

std::string dkColourGetText(DKDoc* doc, const DKColour& colour) {
  if (!isPlain(colour)) return {};
  const Told told = howToTell(doc, *colour.space);
  const auto value = [&](double level) { return std::to_string(std::lround(level * told.most)); };
  std::string text;
  if (told.most == 255) {  // as it is shown: an index or a calibrated value would say little
    const Bytes rgb = bytesOf(colour);
    return "R=" + std::to_string(rgb.r) + " G=" + std::to_string(rgb.g) + " B=" + std::to_string(rgb.b);
  }
  for (std::size_t i = 0; i < colour.space->components; ++i) {
    if (i) text += ' ';
    // Components beyond the known names are written as bare numbers. CMYK levels of 0, 0.5, 1 and
    // 0 give C=0 M=50 Y=100 K=0.
    if (i < told.names.size()) text += told.names[i] + "=";
    text += value(colour.values[i]);
  }
  return text;
}

const std::vector<DKSwatch>& dkDocGetColourCatalogue(DKDoc* doc, VNKProgress* progress) {
  return dkDocCache<Catalogue>(doc).Update(doc, progress);
}

static void replaceOn(DKPage* page, const DKReplaceColours& request, std::size_t& count) {
  // One for each page or pattern, as the target colour and the copied states are made for that
  // page.
  Replacement replacement(page, request);
  if (replacement.Apply(dkPageGetContent(page)->root)) dkPageSetChanged(page);
  count += replacement.count;
}

int dkPageReplaceColours(DKPage* page, const DKReplaceColours& request, std::size_t& count) {
  if (!isPlain(request.from) || !isPlain(request.to))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "missing arguments for dkPageReplaceColours");
  DKPageContent* content = dkPageGetContent(page);
  if (!content->complete) return vnkErrorSet(VNK_PARSING, "The content of a page could not be read to its end");
  replaceOn(page, request, count);
  // Not in masks, where colours are only shades.
  const auto replaceInPattern = [&](DKSheet& sheet) {
    if (sheet.editable && dkSheetHasColours(sheet)) replaceOn(&sheet.page, request, count);
    return 0;
  };
  return dkPageForEachSheet(page, replaceInPattern, DKSheets::Patterns);
}
