// What is drawn gets a stream of its own, before or behind those of the page:
//
//     [behind ... open OLD ... close front ...]
//
// "open" and "close" save the page's state and bring it back; they close too what the page leaves open, and are there
// only while something stands in front. The streams carry a key, by which they are found again, and are shared: two
// thousand pages of one size need one that draws.
#include "dkd/content/dkpageplace.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>
#include <unordered_set>

#include "dkd/content/dkformcreate.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/content/dkresources.h"
#include "dkd/document/dkcopy.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisplaces.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkprogress.h"

namespace {

// A number follows it in the names of resources. Prepare looks for names that begin like this, and
// formOf finds the name in a stream's operators by it.
constexpr std::string_view kFormName = "VelnoForm";
// These serve twice: as the value of kPlaced on a stream and as a key in the dictionary of the
// form it draws. So nameOf is enough to look for either.
const DKName kWatermark = dkNameCreate("VelnoWatermark"), kHeader = dkNameCreate("VelnoHeader");
const DKName kHeaderMain = dkNameCreate("HeaderMain");
// On the streams: kWatermark, kHeader, kOpen or kClose.
const DKName kPlaced = dkNameCreate("VelnoPlaced"), kOpen = dkNameCreate("Open"), kClose = dkNameCreate("Close");
// In resources: their XObject dictionary was there before, with nothing in it.
const DKName kWasEmpty = dkNameCreate("VelnoEmpty");
// On a page: its Contents as they were, where their elements alone don't tell.
const DKName kOldContents = dkNameCreate("VelnoContents");

DKName nameOf(DKPlaced kind) {
  return kind == DKPlaced::Watermark ? kWatermark : kHeader;
}

// Null for a stream without the key, which is how the page's own streams are told from the placed
// ones.
DKName placedBy(DKDoc* doc, const DKObj& stream) {
  return dkDictGetName(dkDocResolve(doc, stream).asDict(), kPlaced);
}
// "Open" and "close" don't count, so a search for the first element that is no drawing stops at
// them.
bool isDrawing(DKDoc* doc, const DKObj& stream) {
  const DKName name = placedBy(doc, stream);
  return name == kWatermark || name == kHeader;
}

// Gives the elements unresolved, as references, so that they can be written back. A single stream
// gives one element, and missing or null contents give none.
std::vector<DKObj> contentsOf(const DKPage* page) {
  const DKObj* contents = dkDictFind(page->dict, DKN.Contents);
  if (!contents) return {};
  const DKObj value = dkDocResolve(page->doc, *contents);
  if (const DKArray* array = value.asArray()) return {array->begin(), array->end()};
  return value.isNull() ? std::vector<DKObj>() : std::vector{*contents};
}

// A reference to the only stream is what most pages have; of what is otherwise the page remembers it.
void noteOldContents(DKPage* page) {
  const DKObj* contents = dkDictFind(page->dict, DKN.Contents);
  if (!contents) return;
  const DKArray* array = dkDocResolve(page->doc, *contents).asArray();
  // A direct array of two or more is rebuilt alike from its elements. An array behind a reference
  // would lose that reference, and a direct [7 0 R] would come back as a bare 7 0 R, so these are
  // kept.
  if (array && (contents->type == DKType::Ref || array->count < 2)) dkDictPut(page->dict, kOldContents, *contents);
}

bool sameElements(const std::vector<DKObj>& a, const DKArray* b) {
  return b && std::equal(a.begin(), a.end(), b->begin(), b->end(), dkObjEqual);
}

// "whole" says that nothing placed is left among the elements, and the page gets back the shape it
// had. Otherwise the result is an array even for one element, and kOldContents stays for later.
void setContents(DKPage* page, const std::vector<DKObj>& elements, bool whole) {
  DKDoc* doc = page->doc;
  const DKObj* old = whole ? dkDictFind(page->dict, kOldContents) : nullptr;
  // The old value is used only if its elements are still the same, for somebody may have changed
  // them meanwhile. Asked before the test for no elements, so that an empty array comes back as
  // one.
  if (old && sameElements(elements, dkDocResolve(doc, *old).asArray())) {
    dkDictPut(page->dict, DKN.Contents, DKObj(*old));
  } else if (elements.empty()) {
    dkDictRemove(page->dict, DKN.Contents);
  } else if (whole && elements.size() == 1) {
    dkDictPut(page->dict, DKN.Contents, elements[0]);
  } else {
    DKArray* array = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(elements.size()));
    for (const DKObj& element : elements) dkArrayAppend(array, element);
    dkDictPut(page->dict, DKN.Contents, DKObj(array));
  }
  if (whole) dkDictRemove(page->dict, kOldContents);
}

// The dictionary that the file has. The page's record may hold another one, with what its content takes from above.
DKDict* resourcesInFile(const DKPage* page) {
  return dkPageGetInherited(page, DKN.Resources).asDict();
}

std::string repeated(std::string_view text, std::size_t count) {
  std::string result;
  for (std::size_t i = 0; i < count; ++i) result += text;
  return result;
}

// The objects of a page are read anew when somebody asks for them. What was hidden there stays hidden, one by one.
class HiddenKeeper {
 public:
  // Has to be made before the page is changed, since it counts the places of the old content. If
  // no such content is held, nothing is noted, and Restore only drops what was read.
  explicit HiddenKeeper(DKPage* page) : page_(page) {
    if (!page->content || !page->content->kept) return;
    dkPageForEachPlace(page, [&](const DKVisual* visual, const DKVisPlace& place) {
      if (visual->hidden) hidden_.push_back(place.first);
      // Ends as the number behind the last place, to be compared with the same number after the
      // change.
      count_ = place.first + place.count;
    });
  }
  /// With `atStart` the page has got or lost something before all others.
  void Restore(bool atStart) {
    page_->content.reset();
    page_->resources = resourcesInFile(page_);
    if (!page_->resources) page_->resources = dkDictCreate(page_->doc, page_->doc->pool);
    // With nothing hidden the page isn't read here, but when somebody asks for its content.
    if (hidden_.empty()) return;
    std::uint32_t count = 0;
    dkPageGetContent(page_);
    dkPageForEachPlace(page_, [&](const DKVisual*, const DKVisPlace& place) { count = place.first + place.count; });
    // With 10 places before and 12 now, a hidden place 3 becomes 5. With 12 before and 10 now, the
    // difference wraps around, and adding it to 5 gives 3.
    const std::uint32_t moved = atStart ? count - count_ : 0;  // unsigned: going back is going on
    for (std::uint32_t& place : hidden_) place += moved;
    dkDocSetHiddenObjects(page_->doc, {{dkDocFindPage(page_->doc, page_->ref), hidden_}});
    dkPageRestoreHidden(page_);
  }

 private:
  DKPage* page_;
  std::vector<std::uint32_t> hidden_;
  std::uint32_t count_ = 0;
};

// Forms of one kind, or some of them.
struct Wanted {
  // The function is held by reference and must live as long as this is used. An empty one accepts
  // all forms of the kind. A null form is never wanted.
  DKName kind;
  const std::function<bool(const DKStream* form)>& meant;
  bool Has(const DKStream* form) const { return form && dkDictFind(form->dict, kind) && (!meant || meant(form)); }
};

// The form that a placed stream draws on a page: others may have another one by that name.
const DKStream* formOf(DKDoc* doc, const DKObj& stream, const DKDict* resources) {
  DKStreamData data;
  if (dkStreamDecode(dkDocResolve(doc, stream).asStream(), data)) return nullptr;
  const std::string_view operators = data.bytes;
  // Takes the last occurrence, up to the next blank: "/VelnoForm3 Do" gives VelnoForm3. Without
  // one the position is cut to the length, which makes the name empty, where substr would throw
  // beyond the end.
  const std::size_t name = std::min(operators.rfind(kFormName), operators.size());
  const DKObj* form = dkDictFind(dkDictGetDict(resources, DKN.XObject),
                                 dkNameCreate(operators.substr(name, operators.find(' ', name) - name)));
  return form ? dkDocResolve(doc, *form).asStream() : nullptr;
}

// Takes placed streams out, and the pairs of "open" and "close" with nothing behind them.
bool takeOut(DKDoc* doc, const Wanted& wanted, const DKDict* resources, std::vector<DKObj>& elements) {
  const auto removed = std::erase_if(elements, [&](const DKObj& each) {
    // Without a condition the stream's key decides, and no stream has to be decoded. With one, a
    // stream whose form can't be found stays.
    return placedBy(doc, each) == wanted.kind && (!wanted.meant || wanted.Has(formOf(doc, each, resources)));
  });
  // Goes from the end, so that outer pairs fall first and the inner ones then stand last
  // themselves. From [open 5 close] remains [5].
  for (std::size_t close = elements.size(); removed && close-- > 0;) {
    if (placedBy(doc, elements[close]) != kClose) continue;
    // Something still stands in front of this pair, which therefore has to stay.
    if (close + 1 < elements.size() && placedBy(doc, elements[close + 1]) != kClose) continue;
    int depth = 1;
    std::size_t open = close;
    while (depth > 0 && open-- > 0) {
      const DKName name = placedBy(doc, elements[open]);
      depth += name == kClose ? 1 : name == kOpen ? -1 : 0;
    }
    if (depth > 0) continue;  // somebody else has taken the other half away
    elements.erase(elements.begin() + static_cast<std::ptrdiff_t>(close));
    elements.erase(elements.begin() + static_cast<std::ptrdiff_t>(open));
    // Two elements are gone, both at or before this place. One step here and one in the loop's
    // condition lead to the element that stood before the "close".
    --close;
  }
  return removed > 0;
}

// Tells whether the neighbours are the artifact mark with properties that Place writes, and its
// end. Either may be null where the form is the first or last of its group.
bool isMarkAround(const DKVisual* begin, const DKVisual* end) {
  if (!begin || !end || begin->kind != DKVisualKind::Mark || end->kind != DKVisualKind::Mark) return false;
  return static_cast<const DKMark*>(begin)->tag == DKN.Artifact &&
         static_cast<const DKMark*>(begin)->type == DKMark::BeginWithProperties &&
         static_cast<const DKMark*>(end)->type == DKMark::End;
}

bool isFormOf(const DKVisual* visual, const Wanted& wanted) {
  return visual->kind == DKVisualKind::Group && wanted.Has(static_cast<const DKGroup*>(visual)->form);
}

// On pages that were written anew since, the form is one of their objects.
bool takeOutObjects(DKPage* page, const Wanted& wanted) {
  const DKGroup* root = dkPageGetContent(page)->root;
  // Collected first and removed afterwards, because the walk goes on from the object it stands at.
  std::vector<DKVisual*> found;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (isFormOf(each, wanted)) found.push_back(each);
  }
  for (DKVisual* each : found) {
    if (isMarkAround(each->prev, each->next)) {
      dkVisRemove(each->prev);
      dkVisRemove(each->next);
    }
    dkVisRemove(each);
  }
  if (!found.empty()) dkPageSetChanged(page);
  return !found.empty();
}

// The names under which resources hold such forms.
std::vector<DKName> namesOf(const DKDict* resources, const Wanted& wanted) {
  std::vector<DKName> names;
  const DKDict* objects = dkDictGetDict(resources, DKN.XObject);
  for (std::uint32_t i = 0; objects && i < objects->count; ++i) {
    const DKStream* form = dkDocResolve(objects->doc, objects->entries[i].value).asStream();
    if (wanted.Has(form)) names.push_back(objects->entries[i].key);
  }
  return names;
}

// Draws a form with an opacity. The form is composed by itself first, or its strokes would show through each other.
DKStream* makeTransparent(DKDoc* doc, DKStream* form, DKRef ref, double opacity) {
  DKDict* group = dkDictCreate(doc, doc->pool);
  dkDictPut(group, DKN.S, DKObj(DKN.Transparency));
  dkDictPut(form->dict, DKN.Group, DKObj(group));

  DKDict* state = dkDictCreate(doc, doc->pool);
  dkDictPut(state, dkNameCreate("CA"), DKObj(opacity));
  dkDictPut(state, dkNameCreate("ca"), DKObj(opacity));
  DKDict* resources = dkDictCreate(doc, doc->pool);
  dkDictPut(dkDictMakeDict(resources, DKN.ExtGState), dkNameCreate("GS"), DKObj(state));
  dkDictPut(dkDictMakeDict(resources, DKN.XObject), dkNameCreate("Fm"), DKObj::Ref(ref));

  Rect box;
  dkArrayToRect(dkDictGetArray(form->dict, DKN.BBox), box);
  // The new form has no matrix of its own, so its box is that of the old one as its matrix shows
  // it: 200 by 100, turned by a right angle, gives 100 by 200.
  const Rect shown = dkRectTransform(box, dkDictGetMatrix(form->dict, DKN.Matrix));
  return dkFormCreate(doc, shown, {}, DKObj(resources), "/GS gs /Fm Do");
}

}  // namespace

// Centre goes to centre in all cases. From 100 by 50 at the origin to 200 by 200 the factors are 2
// and 4: Fit takes 2 for both, Cover 4, and without either they stay apart. With Fit the shift is
// 100 - 50 * 2 = 0 across and 100 - 25 * 2 = 50 up. An empty source keeps its size, as there is
// nothing to divide by.
DKMatrix dkPlaceFitMatrix(const Rect& source, const Rect& target, DKPlaceFit fit) {
  double x = 1, y = 1;
  if (fit != DKPlaceFit::None && !rectIsEmpty(source)) {
    x = target.width() / source.width();
    y = target.height() / source.height();
    if (fit == DKPlaceFit::Fit) x = y = std::min(x, y);
    if (fit == DKPlaceFit::Cover) x = y = std::max(x, y);
  }
  const Point from = rectCentre(source), to = rectCentre(target);
  return {x, 0, 0, y, to.x - from.x * x, to.y - from.y * y};
}

// The form is added to the document, so callers can refer to it by its dictionary's ref.
DKStream* dkPageMakeForm(DKPage* page, const Rect& box, const DKMatrix& matrix) {
  std::string program;
  dkPageGetProgram(page, program);
  DKStream* form = dkFormCreate(page->doc, box, matrix, DKObj(dkPageGetWholeResources(page)), program);
  dkDocAddObj(page->doc, DKObj(form));
  return form;
}

// Adds the name to the resources the page uses, even if they are inherited or shared. Only when
// the name stands for another form there does the page get resources of its own.
void dkPagePutForm(DKPage* page, DKName name, DKRef form) {
  DKDoc* doc = page->doc;
  DKDict* resources = resourcesInFile(page);
  if (!resources) resources = dkDictMakeDict(page->dict, DKN.Resources);
  DKDict* objects = dkDictGetDict(resources, DKN.XObject);
  // Noted before the first name goes in, so that forgetNames later leaves the empty dictionary in
  // place.
  if (objects && !objects->count) dkDictPut(resources, kWasEmpty, DKObj(true));
  if (!objects) objects = dkDictMakeDict(resources, DKN.XObject);
  const DKObj* there = dkDictFind(objects, name);
  if (there && dkObjEqual(*there, DKObj::Ref(form))) return;
  if (there) {  // may be another page's, with which this one shares its resources
    // Both levels are copied, since a new entry in the old XObject dictionary would change what
    // the other pages draw.
    resources = dkDictCopy(doc, doc->pool, resources);
    objects = dkDictCopy(doc, doc->pool, objects);
    dkDictPut(resources, DKN.XObject, DKObj(objects));
    dkDictPut(page->dict, DKN.Resources, DKObj(resources));
  }
  dkDictPut(objects, name, DKObj::Ref(form));
}

void dkPageReadAnew(DKPage* page) {
  HiddenKeeper(page).Restore(false);
}

void dkFormSetPlaced(DKStream* form, DKPlaced kind) {
  // Searches ask only whether the key is there. For headers its value differs from the key.
  dkDictPut(form->dict, nameOf(kind), DKObj(kind == DKPlaced::Watermark ? kWatermark : kHeaderMain));
}

void dkPageForgetOldContents(DKPage* page) {
  dkDictRemove(page->dict, kOldContents);
}

DKPagePlacer::DKPagePlacer(DKDoc* doc, std::vector<int> pages, DKPlaced kind)
    : doc_(doc), pages_(std::move(pages)), kind_(kind) {}

// Must run before Place, which needs firstName_ and, for drawings in front, what around_ holds for
// the page. Looking at all pages first gives names that are free on each of them.
int DKPagePlacer::Prepare(bool front, VNKProgress* progress) {
  std::unordered_set<const DKDict*> seen;
  for (const int index : pages_) {
    if (progress && progress->Add(progress->total() / static_cast<double>(pages_.size()))) return VNK_CANCEL;
    DKPage* page = dkDocGetPage(doc_, index);
    if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
    // Changes are written into the page's streams first, because Place arranges streams and then
    // drops the objects that were read.
    if (page->changed) {
      if (const int error = dkPageStreamModify(page)) return error;
    }
    if (front) {
      // Content that was read only for this is let go again, or a long document would stay in
      // memory as a whole.
      const bool read = !page->content;
      const DKLeftOpen open = dkPageGetContent(page)->open;
      if (read) page->content.reset();
      // An extra "q" for each of open.restores keeps the page from taking back the state saved
      // first. With one restore, two saves and an open text, "q" stands twice before the page, and
      // ET and three Q behind it.
      around_[index] = {"q\n" + repeated("q\n", open.restores),
                        (open.text ? "\nET" : "") + repeated("\nEMC", open.marks) + repeated("\nQ", open.saves + 1)};
    }
    const DKDict* objects = dkDictGetDict(resourcesInFile(page), DKN.XObject);
    // Pages often share a dictionary, which is then searched once.
    if (!objects || !seen.insert(objects).second) continue;
    for (const DKDictEntry& entry : *objects) {
      const std::string_view name = entry.key->view();
      int number = 0;
      if (!name.starts_with(kFormName)) continue;
      // Without digits, or with too many, the number stays 0. VelnoForm7 makes the first free
      // number 8.
      std::from_chars(name.data() + kFormName.size(), name.data() + name.size(), number);
      if (number < kHighestName) firstName_ = std::max(firstName_, number + 1);
    }
  }
  return 0;
}

DKRef DKPagePlacer::StreamOf(DKName kind, const std::string& operators) {
  // The operators alone are the key, so pages with the same matrix and name share a stream. The
  // kind is not compared: equal operators must mean the same kind.
  DKRef& ref = streams_[operators];
  if (!ref) {
    DKDict* dict = dkDictCreate(doc_, doc_->pool);
    dkDictPut(dict, kPlaced, DKObj(kind));
    ref = dkDocAddObj(doc_, DKObj(dkStreamCreate(doc_, doc_->pool, dict, operators)));
  }
  return ref;
}

DKName DKPagePlacer::NameIn(DKPage* page, DKRef form, int slot) {
  // A slot has the same name on all pages, without which their drawing streams would differ and
  // could not be shared. Forms with different slots don't collide.
  const DKName name = dkNameCreate(std::string(kFormName) + std::to_string(firstName_ + slot));
  dkPagePutForm(page, name, form);
  return name;
}

int DKPagePlacer::Place(int index, DKRef form, const DKMatrix& matrix, bool behind, int slot) {
  DKPage* page = dkDocGetPage(doc_, index);
  if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
  // Stands before NameIn and setContents, which change the page.
  HiddenKeeper hidden(page);

  std::string operators = "/VelnoLock BMC\n/Artifact <</Type /Pagination /Subtype ";
  operators += kind_ == DKPlaced::Watermark ? "/Watermark" : "/Header";
  operators += ">> BDC\nq\n";
  for (const double value : {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f}) {
    vnkAppendReal(operators, value);
    operators += ' ';
  }
  operators += "cm\n/" + std::string(NameIn(page, form, slot)->view()) + " Do\nQ\nEMC\nEMC\n";
  const DKObj drawing = DKObj::Ref(StreamOf(nameOf(kind_), operators));

  std::vector<DKObj> elements = contentsOf(page);
  const auto begin = std::ranges::find_if_not(elements, [&](const DKObj& each) { return isDrawing(doc_, each); });
  // If all elements are drawings, begin is the end, but then it differs from the beginning and is
  // not looked at. Otherwise the old contents are noted, once, before the first change.
  const bool placed = begin != elements.begin() || (!elements.empty() && placedBy(doc_, *begin) == kOpen);
  if (!placed && !dkDictFind(page->dict, kOldContents)) noteOldContents(page);
  if (behind) {
    // Goes behind the page but after the drawings already there, so a later one covers an earlier
    // one.
    elements.insert(begin, drawing);
  } else {
    // What other hands have put before or behind such a pair needs a pair around it.
    const auto end =
        std::find_if_not(elements.rbegin(), elements.rend(), [&](const DKObj& each) { return isDrawing(doc_, each); });
    // Some element is no drawing if begin isn't the end, so the search from behind has found one
    // too. [open 5 close 9] ends with 9 and gets another pair around it, while [open 5 close] is
    // used as it is.
    const bool open = begin != elements.end() && placedBy(doc_, *begin) == kOpen && placedBy(doc_, *end) == kClose;
    // A page with nothing of its own has no state to save, and gets the drawing alone.
    if (!open && begin != elements.end()) {
      const auto& [before, after] = around_[index];
      elements.insert(begin, DKObj::Ref(StreamOf(kOpen, before)));
      elements.push_back(DKObj::Ref(StreamOf(kClose, after)));
    }
    elements.push_back(drawing);
  }
  setContents(page, elements, false);
  // What stands behind moves the numbers of all other objects, and what stands in front leaves
  // them.
  hidden.Restore(behind);
  dkPageCountChange(page);
  return 0;
}

// All dictionaries that a page can have its resources from.
template <class Visit>
static void forEachResources(DKDoc* doc, DKRef page, std::unordered_set<const DKDict*>& seen, const Visit& visit) {
  // Nodes and resources share one set. The walk ends at a node seen before, whose ancestors were
  // visited then, and so also ends where Parent leads in a circle.
  for (DKDict* node = dkDocGetObj(doc, page).asDict(); node && seen.insert(node).second;
       node = dkDictGetDict(node, DKN.Parent)) {
    DKDict* resources = dkDictGetDict(node, DKN.Resources);
    if (resources && seen.insert(resources).second) visit(resources);
  }
}

// Takes the names out of all resources that pages have or inherit, also of those that no page looks into any more. What
// the pages that keep their forms use stays.
static void forgetNames(DKDoc* doc, const Wanted& wanted, const std::unordered_set<DKRef>& keep) {
  std::unordered_set<const DKDict*> seen;
  // Visits nothing, but marks these resources as seen, so the loop below passes them by.
  for (const DKRef page : keep) forEachResources(doc, page, seen, [](DKDict*) {});
  for (const DKPageSlot& slot : doc->pages) {
    forEachResources(doc, slot.ref, seen, [&](DKDict* resources) {
      const std::vector<DKName> names = namesOf(resources, wanted);
      DKDict* objects = names.empty() ? nullptr : dkDictGetDict(resources, DKN.XObject);
      for (const DKName name : names) dkDictRemove(objects, name);
      // The mark is taken off in any case. If it was there, the dictionary stays though empty.
      // Otherwise it goes once the last name has gone.
      if (objects && !dkDictRemove(resources, kWasEmpty) && !objects->count) dkDictRemove(resources, DKN.XObject);
    });
  }
}

bool dkVisIsPlaced(const DKVisual* visual, DKPlaced kind) {
  // The empty function accepts all forms of this kind. It lives until the call is over, which is
  // as long as it is needed.
  return isFormOf(visual, {nameOf(kind), {}});
}

// Without "pages" all pages are meant. "count" is the number of pages that lost something, not of
// forms. The names go last, since takeOut finds the forms by them.
int dkDocRemovePlaced(DKDoc* doc, DKPlaced kind, int& count, const std::vector<int>* pages,
                      const std::function<bool(const DKStream* form)>& meant) {
  const Wanted wanted{nameOf(kind), meant};
  const std::unordered_set<int> among =
      pages ? std::unordered_set<int>(pages->begin(), pages->end()) : std::unordered_set<int>();
  std::unordered_set<DKRef> keep;
  std::unordered_map<const DKDict*, bool> known;  // resources that name such forms
  count = 0;
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    if (pages && !among.contains(i)) {
      keep.insert(doc->pages[static_cast<std::size_t>(i)].ref);
      continue;
    }
    DKPage* page = dkDocGetPage(doc, i);
    const DKDict* resources = resourcesInFile(page);
    const auto [has, fresh] = known.try_emplace(resources);
    if (fresh) has->second = !namesOf(resources, wanted).empty();
    // A changed page is looked at all the same, because its objects may draw a form that the
    // resources in the file don't name.
    if (!has->second && !page->changed) continue;
    std::vector<DKObj> elements = contentsOf(page);
    // takeOut changes only this copy of the list, so the page is untouched until setContents.
    // Where no stream qualifies, the form may still be among the objects.
    if (page->changed || !takeOut(doc, wanted, resources, elements)) {
      count += takeOutObjects(page, wanted);
      continue;
    }
    HiddenKeeper hidden(page);
    const bool whole =
        std::ranges::none_of(elements, [&](const DKObj& each) { return placedBy(doc, each) != nullptr; });
    setContents(page, elements, whole);
    hidden.Restore(true);
    dkPageCountChange(page);
    ++count;
  }
  forgetNames(doc, wanted, keep);
  return 0;
}

int dkPagesAddWatermark(DKDoc* doc, const std::vector<int>& pages, const DKWatermark& watermark,
                        VNKProgress* progress) {
  DKPagePlacer placer(doc, pages, DKPlaced::Watermark);
  if (const int error = placer.Prepare(!watermark.behind, progress)) return error;

  DKPage* source = watermark.source;
  const DKMatrix upright = dkPageGetMatrix(source);
  const DKObj made = DKObj::Ref(dkPageMakeForm(source, source->cropBox, upright)->dict->ref);
  // The form was made in the source's document and is copied only if that is another one.
  const DKObj copy = source->doc == doc ? made : dkObjCopyToDoc(doc, source->doc, made);
  DKStream* form = dkDocResolve(doc, copy).asStream();
  if (!form) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  DKRef ref = copy.ref;
  // An opacity of nearly 1 needs no second form. Otherwise the outer form takes the place of the
  // first, and is the one to be marked, as the pages' resources will name it.
  if (watermark.opacity < 1 - kGeometryTolerance) {
    form = makeTransparent(doc, form, ref, watermark.opacity);
    ref = dkDocAddObj(doc, DKObj(form));
  }
  dkFormSetPlaced(form, DKPlaced::Watermark);

  const bool drawing = watermark.size == DKMarkSize::Drawing;
  const Rect shown = dkRectTransform(drawing ? dkPageVisibleBounds(source) : source->cropBox, upright);
  const DKPlaceFit how = watermark.size == DKMarkSize::Own ? DKPlaceFit::None : DKPlaceFit::Fit;
  for (const int index : pages) {
    const DKPage* page = dkDocGetPage(doc, index);
    // The page as it is seen, with its lower left corner at the origin. The watermark is fitted
    // there and then brought back into the page's own coordinates by the inverse matrix, so it
    // stands upright on turned pages too.
    const Rect seen{dkPageGetShownHeight(page), 0, 0, dkPageGetShownWidth(page)};
    DKMatrix toPage;
    calcInverseMatrix(toPage, dkPageGetMatrix(page));
    const DKMatrix fit = dkPlaceFitMatrix(shown, seen, how);
    // An error ends the loop, and the pages before it keep their watermark.
    if (const int error = placer.Place(index, ref, dkMatrixConcat(fit, toPage), watermark.behind)) return error;
  }
  return 0;
}
