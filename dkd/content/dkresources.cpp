/*
 * Finds out which resources content needs and brings them to where it looks for them. Content is
 * run through the interpreter, which records as borrowed the names that its own resources lack;
 * these are then looked up in older, surrounding or inherited resources. An entry brought over may
 * be a form, pattern, font or soft mask that lacks names itself, so the search goes on from there
 * until nothing new turns up. Started from empty resources, it serves to leave unused entries out.
 */
#include "dkd/content/dkresources.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dkd/content/dkinterpreter.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkkept.h"
#include "global/vnkerror.h"

namespace {

// A Type that is misspelled does no harm, but one that names something else does.
bool belongsElsewhere(const DKObj& value, DKName category) {
  const DKName type = value.type == DKType::Dict ? dkDictGetName(value.dict, DKN.Type) : nullptr;
  const DKName others[] = {DKN.Font, DKN.FontDescriptor, DKN.ExtGState, DKN.XObject, DKN.Page, DKN.Annot};
  return type && type != category && std::find(std::begin(others), std::end(others), type) != std::end(others);
}

// What an entry of resources draws that may have resources itself: a form, a tiling pattern, the glyphs of a font or
// the form of a soft mask.
struct Drawing {
  DKDict* owner = nullptr;  ///< has the resources
  std::vector<const DKStream*> contents;
};

Drawing drawingOf(DKDoc* doc, DKName category, const DKObj& entry) {
  Drawing drawing;
  DKObj value = dkDocResolve(doc, entry);
  if (category == DKN.Font) {
    const DKDict* glyphs = dkDictGetDict(value.asDict(), DKN.CharProcs);
    for (std::uint32_t i = 0; glyphs && i < glyphs->count; ++i) {
      if (const DKStream* glyph = dkDocResolve(doc, glyphs->entries[i].value).asStream())
        drawing.contents.push_back(glyph);
    }
  } else {
    // A graphics state is replaced by the form of its soft mask, so that form becomes the owner.
    // Without a mask no content is found and the owner stays null.
    if (category == DKN.ExtGState) value = dkDictGet(dkDictGetDict(value.asDict(), DKN.SMask), DKN.G);
    const DKStream* content = value.asStream();
    if (content && (category == DKN.Pattern || dkDictGet(content->dict, DKN.Subtype).isName(DKN.Form)))
      drawing.contents.push_back(content);
  }
  if (!drawing.contents.empty()) drawing.owner = value.asDict();
  return drawing;
}

using Names = DKResourceNames;

// What content does not find in its own resources.
Names namesLackingIn(DKDoc* doc, const DKStream* stream, const DKDict* own) {
  DKPageContent content;
  DKStreamData data;
  const VNKErrorGuard guard;
  if (dkStreamDecode(stream, data) != 0) return {};
  DKInterpreter interpreter(doc, content);
  interpreter.Run(data.bytes, own);
  interpreter.Finish();
  return std::move(content.borrowed);
}

// Patterns, glyphs and masks serve many pages and are read once.
struct KnownContent {
  std::unordered_map<const DKStream*, Names> lacking;
};

const Names& knownNamesLackingIn(DKDoc* doc, const DKStream* stream, const DKDict* own) {
  // The stream alone is the key. `own` counts at the first call, and later calls get that answer
  // whatever they pass, so a stream must come with the same resources each time.
  const auto [place, fresh] = dkDocCache<KnownContent>(doc).lacking.try_emplace(stream);
  if (fresh) place->second = namesLackingIn(doc, stream, own);
  return place->second;
}

// What the appearances of the page's annotations look for in its resources.
void addNamesOfAnnots(const DKPage* page, Names& names) {
  // An appearance is either a stream or a dictionary of states. Both may be passed here, as a
  // dictionary is no stream and adds nothing itself.
  const auto add = [&](const DKObj& value) {
    const DKStream* drawing = value.asStream();
    if (drawing) names.merge(namesLackingIn(page->doc, drawing, dkDictGetDict(drawing->dict, DKN.Resources)));
  };
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
    const DKDict* drawings = dkDictGetDict(dkArrayGet(annots, i).asDict(), DKN.AP);
    for (std::uint32_t k = 0; drawings && k < drawings->count; ++k) {
      const DKObj value = dkDocResolve(page->doc, drawings->entries[k].value);
      add(value);
      const DKDict* states = value.type == DKType::Dict ? value.dict : nullptr;
      for (std::uint32_t j = 0; states && j < states->count; ++j)
        add(dkDocResolve(page->doc, states->entries[j].value));
    }
  }
}

// Whether a page's content names each picture, form and pattern by itself. Then it need not be read for them.
bool namesAllDrawings(const DKDict* resources, std::string_view program) {
  for (const DKName category : {DKN.XObject, DKN.Pattern}) {
    const DKDict* entries = dkDictGetDict(resources, category);
    for (std::uint32_t i = 0; entries && i < entries->count; ++i) {
      std::string name;
      dkAppendName(name, entries->entries[i].key);
      std::size_t at = program.find(name);
      // A hit counts when white space or the end of the program follows: with Im1 sought, Im10 is
      // passed over. A name written in another way is missed, which costs a reading but loses no
      // entry.
      while (at != std::string_view::npos && at + name.size() < program.size() && !dkIsSpace(program[at + name.size()]))
        at = program.find(name, at + 1);
      if (at == std::string_view::npos) return false;
    }
  }
  return true;
}

// Whether there is anything left to bring over.
bool hasMore(const DKDict* old, const DKDict* resources) {
  return std::any_of(old->begin(), old->end(), [&](const DKDictEntry& category) {
    const DKDict *from = dkDictGetDict(old, category.key), *to = dkDictGetDict(resources, category.key);
    return from && from != to &&
           std::any_of(from->begin(), from->end(), [&](const auto& entry) { return !dkDictFind(to, entry.key); });
  });
}

// Looks for content that is drawn only because resources name it, and brings over what it lacks. That may be such
// content in turn.
class Completion {
 public:
  Completion(DKDoc* doc, DKDict* resources, const DKDict* old) : doc_(doc), resources_(resources), old_(old) {}

  // The names that the caller found come first. If the old resources then hold nothing more, no
  // content needs reading at all; otherwise the search starts from what the new resources have by
  // now.
  void Run(const Names& lacking) {
    Keep(lacking);
    if (!hasMore(old_, resources_)) return;
    Look(resources_);
    while (!open_.empty()) {
      const auto [category, value] = open_.back();
      open_.pop_back();
      Follow(category, value);
    }
  }

 private:
  void Look(const DKDict* resources) {
    if (!resources || !seen_.insert(resources).second) return;
    for (const DKName category : {DKN.XObject, DKN.Pattern, DKN.Shading, DKN.Font, DKN.ExtGState}) {
      const DKDict* entries = dkDictGetDict(resources, category);
      for (std::uint32_t i = 0; entries && i < entries->count; ++i)
        open_.emplace_back(category, entries->entries[i].value);
    }
  }

  void Follow(DKName category, const DKObj& entry) {
    const DKDict* dict = dkDocResolve(doc_, entry).asDict();
    // A shading pattern is followed as its shading, which may name a colour space of the
    // resources, say Cs1. A device space such as DeviceRGB is looked up likewise, and changes
    // nothing where the old resources don't list it.
    if (const DKObj* shading = category == DKN.Pattern ? dkDictFind(dict, DKN.Shading) : nullptr)
      return Follow(DKN.Shading, *shading);
    if (category == DKN.Shading) {
      if (const DKName space = dkDictGetName(dict, DKN.ColorSpace)) Keep({{DKN.ColorSpace, space}});
      return;
    }
    const Drawing drawing = drawingOf(doc_, category, entry);
    // Marking the owner before its content is read ends circles, such as a form whose resources
    // name itself.
    if (!drawing.owner || !seen_.insert(drawing.owner).second) return;
    const DKDict* own = dkDictGetDict(drawing.owner, DKN.Resources);
    // What forms lack was found when the page was read, unless only such content draws them.
    for (const DKStream* content : drawing.contents) {
      if (category != DKN.XObject || !own) Keep(knownNamesLackingIn(doc_, content, own));
    }
    Look(own);
  }

  void Keep(const Names& names) {
    for (const auto& [category, name] : names) {
      // An entry already present wins over the old one of that name, and names unknown to the old
      // resources are passed over. What is added gets followed in turn; as the old resources are
      // finite, so is the search.
      const DKObj* found = dkDictFind(dkDictGetDict(old_, category), name);
      if (!found || dkDictFind(dkDictGetDict(resources_, category), name)) continue;
      dkDictPut(dkDictMakeDict(resources_, category), name, *found);
      open_.emplace_back(category, *found);
    }
  }

  DKDoc* doc_;
  DKDict* resources_;
  const DKDict* old_;
  std::vector<std::pair<DKName, DKObj>> open_;
  std::unordered_set<const DKDict*> seen_;
};

// Resources and those around them.
struct Scope {
  DKDict* resources;
  const Scope* outer;
};

}  // namespace

void dkPageCheckResources(DKDict* page, DKKeptObjects& kept) {
  DKDict* resources = dkDictGetDict(page, DKN.Resources);
  for (const DKName category : {DKN.ExtGState, DKN.Font, DKN.XObject, DKN.ColorSpace}) {
    DKDict* entries = dkDictGetDict(resources, category);
    // Damaged files name dictionaries of other kinds here: the catalogue, or those that the trailer names.
    if (!entries || dkDictGetName(entries, DKN.Type)) continue;
    const DKDict* trailer = entries->doc->xref.trailer;
    if (entries == dkDictGetDict(trailer, DKN.Encrypt) || entries == dkDictGetDict(trailer, DKN.Info)) continue;
    // Collected first, because removing an entry would disturb the loop over them.
    std::vector<DKName> useless;
    for (const DKDictEntry& entry : *entries) {
      const DKObj value = dkDictGet(entries, entry.key);
      const bool right = category == DKN.ColorSpace ? !value.isNull()
                         : category == DKN.XObject  ? value.type == DKType::Stream
                                                    : value.type == DKType::Dict;
      if (!right || belongsElsewhere(value, category)) useless.push_back(entry.key);
    }
    if (!useless.empty()) kept.Keep(entries);
    for (const DKName key : useless) dkDictRemove(entries, key);
  }
}

void dkResDictComplete(DKDoc* doc, DKDict* resources, const DKDict* old, const DKResourceNames& lacking) {
  Completion(doc, resources, old).Run(lacking);
}

// Goes through the resources level by level and gives the drawings in them the entries that they
// took from around them. A form without resources that uses F1 of the page gets a dictionary with
// F1. A drawing reachable in several places takes its entries from the first one met.
void dkResDictDetach(DKDoc* doc, DKDict* resources) {
  std::deque<Scope> scopes{{resources, nullptr}};  // whose elements stay in their places
  std::unordered_set<const DKDict*> seen;
  const auto detach = [&](const Drawing& drawing, const Scope* around) {
    if (!drawing.owner || !seen.insert(drawing.owner).second) return;
    DKDict* own = dkDictGetDict(drawing.owner, DKN.Resources);
    const bool fresh = !own;
    if (fresh) own = dkDictCreate(doc, doc->pool);
    for (const DKStream* content : drawing.contents) {
      // Read anew for every content, because `own` grows: what one glyph brought in is no longer
      // lacking for the next.
      for (const auto& [category, name] : namesLackingIn(doc, content, own)) {
        if (dkDictFind(dkDictGetDict(own, category), name)) continue;  // a form within this one lacks it
        const DKObj* found = nullptr;
        // The nearest surroundings win over those further out.
        for (const Scope* each = around; each && !found; each = each->outer)
          found = dkDictFind(dkDictGetDict(each->resources, category), name);
        if (found) dkDictPut(dkDictMakeDict(own, category), name, *found);
      }
    }
    // A new dictionary that stayed empty isn't attached, so such a drawing remains unchanged.
    if (fresh && own->count) dkDictPut(drawing.owner, DKN.Resources, DKObj(own));
    scopes.push_back({own, around});
  };
  for (std::size_t i = 0; i < scopes.size(); ++i) {
    const Scope* scope = &scopes[i];
    for (const DKDictEntry& category : *scope->resources) {
      const DKDict* entries = dkDictGetDict(scope->resources, category.key);
      for (std::uint32_t k = 0; entries && k < entries->count; ++k)
        detach(drawingOf(doc, category.key, entries->entries[k].value), scope);
    }
  }
}

std::vector<const DKDict*> dkPageGetOuterResources(const DKPage* page) {
  constexpr int kHighest = 64;  // nodes above a page; more are a circle
  std::vector<const DKDict*> found;
  const DKDict* node = dkDocGetObj(page->doc, page->parent).asDict();
  for (int i = 0; i < kHighest && node; ++i, node = dkDictGetDict(node, DKN.Parent)) {
    const DKDict* resources = dkDictGetDict(node, DKN.Resources);
    if (!resources) break;
    if (resources != page->resources) found.push_back(resources);
  }
  // Afterwards the outermost node comes first and the nearest last, which dkPageTakeResources
  // relies on when it searches from the back.
  std::reverse(found.begin(), found.end());
  return found;
}

// Needs a page whose content has been read, as that tells what was borrowed. With F1, F2 and Im1
// to take, in this order, the resources are copied once, and so are the dictionaries of fonts and
// of XObjects.
void dkPageTakeResources(DKPage* page, const std::vector<const DKDict*>& outer) {
  DKDoc* doc = page->doc;
  DKDict *whole = nullptr, *entries = nullptr;
  DKName last = nullptr;
  for (const auto& [category, name] : page->content->borrowed) {
    const DKObj* found = nullptr;
    if (!dkDictFind(dkDictGetDict(page->resources, category), name)) {
      for (std::size_t i = outer.size(); !found && i > 0;)
        found = dkDictFind(dkDictGetDict(outer[--i], category), name);
    }
    if (!found) continue;
    // The file's own dictionaries stay as they are: reading is no change.
    if (!whole) whole = dkDictCopy(doc, doc->pool, page->resources);
    if (category != std::exchange(last, category)) {
      entries = dkDictCopy(doc, doc->pool, dkDictGetDict(whole, category));
      dkDictPut(whole, category, DKObj(entries));
    }
    dkDictPut(entries, name, *found);
  }
  // The page's dictionary isn't touched: it still names the resources of the file.
  if (whole) page->resources = whole;
}

DKDict* dkPageGetWholeResources(DKPage* page) {
  const std::vector<const DKDict*> outer = dkPageGetOuterResources(page);
  const auto more = [page](const DKDict* each) { return hasMore(each, page->resources); };
  // Reading the content is what adds the missing entries to the page's resources. It is skipped
  // when content is present already or the outer resources hold nothing more, and what was read is
  // dropped again unless marked as kept.
  if (!page->content && std::any_of(outer.begin(), outer.end(), more) && !dkPageGetContent(page)->kept)
    page->content.reset();  // there may be many such pages
  return page->resources;
}

// The result may be the page's own dictionary: when the program can't be had, names all drawings
// or isn't read to its end. Otherwise it is a new one, and the page keeps its resources whole.
DKDict* dkPageGetUsedResources(const DKPage* page, VNKChain& pool) {
  DKDoc* doc = page->doc;
  std::string program;
  const VNKErrorGuard guard;
  if (!dkPageGetProgram(page, program) || namesAllDrawings(page->resources, program)) return page->resources;
  DKPageContent content;
  DKInterpreter interpreter(doc, content);
  interpreter.SetOuterResources({page->resources});
  interpreter.Run(program, dkDictCreate(doc, pool));  // so it borrows all that it uses
  interpreter.Finish();
  // Names after the point where reading stopped are unknown, so nothing may be left out.
  if (!content.complete) return page->resources;
  // Appearances without resources of their own may look in the page's for entries that its program
  // never names.
  addNamesOfAnnots(page, content.borrowed);
  DKDict *used = dkDictCreate(doc, pool), *kept = dkDictCopy(doc, pool, page->resources);
  dkResDictComplete(doc, used, page->resources, content.borrowed);
  for (const DKName category : {DKN.XObject, DKN.Pattern, DKN.Shading, DKN.ExtGState, DKN.Font, DKN.Properties}) {
    // A category of which nothing is used vanishes altogether. If 100 pictures are listed and Im3
    // alone is drawn, XObject ends up with Im3 alone. Categories outside this list, such as
    // ColorSpace, stay whole.
    dkDictRemove(kept, category);
    if (const DKObj* entries = dkDictFind(used, category)) dkDictPut(kept, category, *entries);
  }
  return kept;
}
