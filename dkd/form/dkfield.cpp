/*
 * Finds the widgets of a form, tells what their fields are and hold, and fills them in. Reading
 * starts at a widget and climbs its parents until an entry turns up; writing gathers the widgets
 * that share a name and a kind, puts the value into the field above them and clears it from the
 * widgets. Names are looked up in an index cached with the document, which is rebuilt once the
 * document's change count has moved on. Texts and choices store the value first and then draw the
 * looks, while boxes need their looks first, because a state is picked from among them.
 */
#include "dkd/form/dkfield.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

constexpr int kDeepest = 32;  // of the tree of fields; damaged ones are rings
const DKName kOff = dkNameCreate("Off"), kYes = dkNameCreate("Yes");

// ---- Widgets by the names of their fields

void addWidgets(DKDict* field, int depth, std::unordered_set<const DKDict*>& seen, std::vector<DKDict*>& widgets) {
  // The set stops rings and fields that are listed twice; the depth keeps a long chain of kids
  // from exhausting the stack.
  if (!field || depth > kDeepest || !seen.insert(field).second) return;
  const DKArray* kids = dkDictGetArray(field, DKN.Kids);
  // A field without kids is its own widget, both in one dictionary.
  if (!dkArrayGetCount(kids)) widgets.push_back(field);
  for (std::uint32_t i = 0; i < dkArrayGetCount(kids); ++i)
    addWidgets(dkArrayGet(kids, i).asDict(), depth + 1, seen, widgets);
}

struct FieldIndex {
  // The first lookup finds a count that differs from the document's and so builds the index.
  std::uint64_t changes = ~std::uint64_t{0};  ///< of the document that it was made from
  std::unordered_map<istr, std::vector<DKDict*>> widgets;
};

// Gives the cached index itself, not a copy. The next call after a change clears and refills it,
// so neither the reference nor iterators into it may be kept across one.
const FieldIndex& indexOf(DKDoc* doc) {
  auto& index = dkDocCache<FieldIndex>(doc);
  if (index.changes == doc->changes) return index;
  index.widgets.clear();
  std::unordered_set<const DKDict*> seen;
  std::vector<DKDict*> widgets;
  const DKArray* fields = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  for (std::uint32_t i = 0; i < dkArrayGetCount(fields); ++i)
    addWidgets(dkArrayGet(fields, i).asDict(), 0, seen, widgets);
  // LaTeX lists only the first button of a choice among the fields; the pages have the others.
  for (const DKPageSlot& slot : doc->pages) {
    // Without a list of fields the index stays empty, and the page objects aren't even fetched.
    const DKArray* annots = fields ? dkDictGetArray(dkDocGetObj(doc, slot.ref).asDict(), DKN.Annots) : nullptr;
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      DKDict* annot = dkArrayGet(annots, i).asDict();
      // The set is the one that the walk through the tree has filled, so a widget that both the
      // tree and a page list is taken once.
      if (dkDictGet(annot, DKN.Subtype).isName(DKN.Widget) && seen.insert(annot).second) widgets.push_back(annot);
    }
  }
  // Widgets without a name gather under the empty one, which dkFieldGetWidgets passes over.
  for (DKDict* widget : widgets) index.widgets[dkFieldGetName(widget)].push_back(widget);
  index.changes = doc->changes;
  return index;
}

/// New values leave the tree of fields as it is, and the index with it.
class ValueEdit {
 public:
  // Make one after dkFieldGetWidgets, which brings the index up to date, and before the first
  // change. An index that was already stale then stays stale.
  explicit ValueEdit(DKDoc* doc) : doc_(doc), known_(dkDocCache<FieldIndex>(doc).changes == doc->changes) {}
  ~ValueEdit() {
    // This comes first, so that the index takes over the count as it is after the change. In a
    // setter that returns storeLooks(), the looks are stored by then as well, since locals are
    // destroyed after the returned value is worked out.
    dkDocSetModified(doc_);
    if (known_) dkDocCache<FieldIndex>(doc_).changes = doc_->changes;
  }
  ValueEdit(const ValueEdit&) = delete;
  ValueEdit& operator=(const ValueEdit&) = delete;

 private:
  DKDoc* doc_;
  bool known_;
};

// Null removes the entry. What stands in a widget would hide what the field has.
void putInField(const std::vector<DKDict*>& widgets, DKName key, const DKObj& value) {
  // Spares writing again for widgets in a row that share a field: with three buttons below one
  // field, the key goes from each button and is put into the field once. Separate fields of the
  // same name each get the value.
  const DKDict* last = nullptr;
  for (DKDict* widget : widgets) {
    DKDict* field = dkFieldGetDict(widget);
    if (field != widget) dkDictRemove(widget, key);
    if (field == last) continue;
    last = field;
    if (value.isNull())
      dkDictRemove(field, key);
    else
      dkDictPut(field, key, value);
  }
}

// ---- Values

// Long texts can be streams.
istr textOf(const DKObj& value) {
  // A stream that can't be decoded counts as an empty text; callers aren't told.
  if (!value.asStream()) return dkString2ichar(value.asString());
  DKStreamData data;
  const VNKErrorGuard guard;
  return dkStreamDecode(value.stream, data) ? istr() : dkString2ichar(data.bytes);
}

bool isChoice(DKFieldKind kind) {
  return kind == DKFieldKind::Combo || kind == DKFieldKind::List;
}

// An item is a text, or a pair: what is stored and what is shown.
DKObj partOf(const DKObj& option, std::size_t part) {
  // Part 0 is what is stored and part 1 what is shown: of ["DE" "Germany"] part 1 is "Germany". A
  // plain text serves as both, and so does the first entry of an array that is too short.
  const DKArray* pair = option.asArray();
  return !pair ? option : dkArrayGet(pair, dkArrayGetCount(pair) > part ? part : 0);
}

// Also the answer to several items for a list that takes one. Gives the error's code, so that
// callers can return it directly.
int wrongKind() {
  return vnkErrorSet(VNK_TYPE_CHECK, "The field can't take this value");
}

// The looks of a box by their names; nullptr when it has none.
const DKDict* statesOf(const DKDict* widget) {
  // N can also be a single stream, which has no states to choose from; hence the look at the type.
  const DKObj states = dkDictGet(dkDictGetDict(widget, DKN.AP), DKN.N);
  return states.type == DKType::Dict ? states.dict : nullptr;
}

const DKName kNeedAppearances = dkNameCreate("NeedAppearances");

bool leavesLooksToReaders(const DKDoc* doc) {
  return dkDictGet(dkDictGetDict(doc->catalog, DKN.AcroForm), kNeedAppearances).asBool();
}

// Callers have put the value into the field already, and an error here doesn't take it back.
int storeLooks(DKDoc* doc, const std::vector<DKDict*>& widgets) {
  for (DKDict* widget : widgets) {
    if (const int error = dkAcroFormUpdateAppearanceStream(doc, widget)) return error;
  }
  return dkFormStoreAllLooks(doc);
}

// Off says nothing about how a button is named when it is on, so it is skipped. nullptr without
// states or with Off alone.
DKName firstOn(const DKDict* states) {
  for (std::uint32_t i = 0; states && i < states->count; ++i) {
    if (states->entries[i].key != kOff) return states->entries[i].key;
  }
  return nullptr;
}

}  // namespace

// A form may leave it to readers to draw its texts. They do so with the fonts that it names, and leave out the letters
// that these lack: so from the first value on that is filled in here all have their looks. Who has signed the form
// vouches for what the other fields show, so there it stays with the readers.
int dkFormStoreAllLooks(DKDoc* doc) {
  if (!leavesLooksToReaders(doc) || dkDocIsSigned(doc)) return 0;
  // This walks the cached index itself, so nothing called in the loop may cause it to be rebuilt.
  for (const auto& [name, widgets] : indexOf(doc).widgets) {
    for (DKDict* widget : widgets) {
      if (!dkAnnotIsDrawnByReader(doc, widget)) continue;
      if (const int error = dkFieldStoreSeenLook(doc, widget)) return error;
      // Looked up only after the look is stored, so a state that was set along with it stays. Once
      // AS is there, dkAcroFormIsOn goes by it and no longer by the field's value.
      if (statesOf(widget) && !dkDictFind(widget, DKN.AS)) dkDictPut(widget, DKN.AS, DKObj(kOff));
    }
  }
  // Last, when every look is in place: after an error the entry is still there, readers go on
  // drawing, and the next call tries again.
  dkDictRemove(dkDictGetDict(doc->catalog, DKN.AcroForm), kNeedAppearances);
  return 0;
}

// ---- What a field is

bool dkFieldIsBoxWithoutLooks(const DKDict* widget) {
  // False for a box that has no dictionary of states at all. dkAcroFormSetState finds those by
  // firstOn, which gives nullptr for them.
  const DKDict* states = statesOf(widget);
  if (!states || !dkFieldIsBox(dkAcroFormGetKind(widget))) return false;
  // LaTeX gives the buttons of a choice no state, and a mark that no reader is meant to show.
  if (!dkDictFind(widget, DKN.AS) && leavesLooksToReaders(widget->doc)) return true;
  // An entry counts as a look only if it leads to a stream. An empty dictionary therefore has
  // none, and the answer is true.
  return std::none_of(states->begin(), states->end(), [widget](const DKDictEntry& each) {
    return dkDocResolve(widget->doc, each.value).asStream() != nullptr;
  });
}

// The nearest entry that isn't null wins, so a button gets the type that stands only in its
// parent. The limit ends the climb where parents form a ring; then, as when nothing is found, the
// result is null.
DKObj dkFieldGetInherited(const DKDict* widget, DKName key) {
  for (int depth = 0; widget && depth < kDeepest; ++depth, widget = dkDictGetDict(widget, DKN.Parent)) {
    const DKObj value = dkDictGet(widget, key);
    if (!value.isNull()) return value;
  }
  return {};
}

DKName dkFieldGetType(const DKDict* widget) {
  return dkFieldGetInherited(widget, DKN.FT).asName();
}

std::int64_t dkFieldGetFlags(const DKDict* widget) {
  return dkFieldGetInherited(widget, DKN.Ff).asInt();
}

DKFieldKind dkAcroFormGetKind(const DKDict* widget) {
  const DKName type = dkFieldGetType(widget);
  const std::int64_t flags = dkFieldGetFlags(widget);
  if (type == DKN.Tx) return DKFieldKind::Text;
  if (type == DKN.Sig) return DKFieldKind::Signature;
  if (type == DKN.Ch) return flags & DK_FIELD_COMBO ? DKFieldKind::Combo : DKFieldKind::List;
  if (type != DKN.Btn) return DKFieldKind::None;
  // The push button is asked for first, so it wins where both flags are set. A button with neither
  // is a check box.
  return flags & DK_FIELD_PUSH_BUTTON ? DKFieldKind::Button
         : flags & DK_FIELD_RADIO     ? DKFieldKind::Radio
                                      : DKFieldKind::CheckBox;
}

// Built from the widget upwards, with each parent's part put in front: a widget without T below
// "street" below "address" gives "address.street". Levels without a name add no dot.
istr dkFieldGetName(const DKDict* widget) {
  istr name;
  for (int depth = 0; widget && depth < kDeepest; ++depth, widget = dkDictGetDict(widget, DKN.Parent)) {
    const istr part = dkString2ichar(dkDictGet(widget, DKN.T).asString());
    if (!part.empty()) name = name.empty() ? part : part + u"." + name;
  }
  return name;
}

// The nearest one with a name, or the topmost.
DKDict* dkFieldGetDict(DKDict* widget) {
  // Where a field and its widget are one dictionary, this gives the widget itself, and putInField
  // relies on that to tell whether there is a separate field.
  for (int depth = 0; depth < kDeepest && !dkDictFind(widget, DKN.T); ++depth) {
    DKDict* parent = dkDictGetDict(widget, DKN.Parent);
    if (!parent) break;
    widget = parent;
  }
  return widget;
}

// Null removes the key, as in putInField. There is no ValueEdit here: the key may be one that the
// index is built from, such as T, so the index has to go stale.
void dkFieldPut(DKDoc* doc, DKDict* widget, DKName key, const DKObj& value) {
  putInField(dkFieldGetWidgets(doc, widget), key, value);
  dkDocSetModified(doc);
}

// From left to right in rows that go down, or from top to bottom in columns. Boxes of one row needn't begin at the same
// height.
static void sortInRows(std::vector<DKDict*>& widgets, bool columns) {
  // Begin and end run the way rows follow each other, across the way boxes follow within one. Tops
  // and bottoms are negated because heights grow upwards on a page while reading goes down.
  struct Place {
    double begin, end, across;
    DKDict* widget;
  };
  std::vector<Place> places;
  for (DKDict* widget : widgets) {
    Rect rect;
    // One widget without a rectangle leaves the whole order as it was, since nothing has been
    // written back yet.
    if (!dkArrayToRect(dkDictGetArray(widget, DKN.Rect), rect)) return;
    places.push_back(columns ? Place{rect.left, rect.right, -rect.top, widget}
                             : Place{-rect.top, -rect.bottom, rect.left, widget});
  }
  std::ranges::stable_sort(places, {}, &Place::begin);
  for (auto row = places.begin(), next = row; row != places.end(); row = next) {
    // A row takes in boxes until the middle of one lies beyond the end of its first. With a first
    // box from 700 down to 680, one from 695 to 675 has its middle at 685 and joins; one from 685
    // to 665 has it at 675 and begins the next row. The first box fits its own row as long as its
    // begin isn't beyond its end, and this moves the loop on.
    next = std::find_if(row, places.end(), [row](const Place& each) { return (each.begin + each.end) / 2 > row->end; });
    std::stable_sort(row, next, [](const Place& one, const Place& other) { return one.across < other.across; });
  }
  std::ranges::transform(places, widgets.begin(), &Place::widget);
}

std::vector<DKDict*> dkPageGetWidgets(DKPage* page) {
  static const DKName kTabs = dkNameCreate("Tabs"), kRows = dkNameCreate("R"), kColumns = dkNameCreate("C");
  std::vector<DKDict*> widgets;
  std::unordered_set<const DKDict*> seen;
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
    DKDict* annot = dkArrayGet(annots, i).asDict();
    // Widgets whose field has no known type are left out, and one that is listed twice comes once.
    if (dkDictGet(annot, DKN.Subtype).isName(DKN.Widget) && dkAcroFormGetKind(annot) != DKFieldKind::None &&
        seen.insert(annot).second)
      widgets.push_back(annot);
  }
  // With other values of Tabs, or none, the order of Annots stands.
  const DKName order = dkDictGetName(page->dict, kTabs);
  if (order == kRows || order == kColumns) sortInRows(widgets, order == kColumns);
  return widgets;
}

// Takes the full name with its dots. "address" isn't found when only "address.street" has widgets.
bool dkFormHasName(DKDoc* doc, const istr& name) {
  return indexOf(doc).widgets.contains(name);
}

// The result contains the given widget in every case, which dkAcroFormGetOnState needs to find its
// place. Its order is that of the index, so places stay the same while the form does.
std::vector<DKDict*> dkFieldGetWidgets(DKDoc* doc, DKDict* widget) {
  const istr name = dkFieldGetName(widget);
  const auto& known = indexOf(doc).widgets;
  const auto same = known.find(name);
  std::vector<DKDict*> widgets;
  // Having no name in common doesn't make widgets one field. Those of the same name but another
  // kind are left out as well, for they couldn't take the same value.
  if (same != known.end() && !name.empty()) {
    const DKFieldKind kind = dkAcroFormGetKind(widget);
    std::ranges::copy_if(same->second, std::back_inserter(widgets),
                         [&](const DKDict* each) { return dkAcroFormGetKind(each) == kind; });
  }
  if (std::ranges::find(widgets, widget) != widgets.end()) return widgets;
  // The form doesn't know the field.
  std::unordered_set<const DKDict*> seen(widgets.begin(), widgets.end());
  // The set begins with those already found, so the walk adds only new ones.
  addWidgets(dkFieldGetDict(widget), 0, seen, widgets);
  // Its parent may not list it among the kids.
  if (std::ranges::find(widgets, widget) == widgets.end()) widgets.push_back(widget);
  return widgets;
}

// ---- What it holds

istr dkAcroFormGetValue(const DKDict* widget) {
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  const DKObj value = dkFieldGetInherited(widget, DKN.V);
  if (dkFieldIsBox(kind)) {
    // The value of the field goes before the widget's own state here, the other way round than in
    // dkAcroFormIsOn: this asks about the field, not about one button.
    const DKName state = value.asName() ? value.name : dkDictGetName(widget, DKN.AS);
    return utf8toistr(state ? state->view() : kOff->view());
  }
  if (!isChoice(kind)) return textOf(value);
  const DKObj options = dkFieldGetInherited(widget, DKN.Opt);
  istr text;
  const std::vector<int> chosen = dkAcroFormGetSelectedIndexes(widget);
  for (const int& index : chosen) {
    // The address tells the first item from the rest, so the loop has to go by reference.
    if (&index != chosen.data()) text += u'\n';
    text += textOf(partOf(dkArrayGet(options.asArray(), static_cast<std::size_t>(index)), 1));
  }
  // Text typed into a combo box matches no item and is given as it is. An array without a match
  // gives an empty text.
  return chosen.empty() && !value.asArray() ? textOf(value) : text;
}

std::int64_t dkAcroFormGetMaxLen(const DKDict* widget) {
  if (dkAcroFormGetKind(widget) != DKFieldKind::Text) return 0;
  // A negative limit comes out as 0, which is also the answer for other kinds.
  return std::max<std::int64_t>(dkFieldGetInherited(widget, DKN.MaxLen).asInt(), 0);
}

// One entry for each item in the same order, so a position here is an index into Opt too.
// dkAcroFormSetValue counts on that.
std::vector<DKFieldOption> dkAcroFormGetOptions(const DKDict* widget) {
  const DKObj list = dkFieldGetInherited(widget, DKN.Opt);
  std::vector<DKFieldOption> options;
  for (std::uint32_t i = 0; i < dkArrayGetCount(list.asArray()); ++i) {
    const DKObj option = dkArrayGet(list.array, i);
    options.push_back({textOf(partOf(option, 1)), textOf(partOf(option, 0))});
  }
  return options;
}

std::vector<int> dkAcroFormGetSelectedIndexes(const DKDict* widget) {
  const DKObj value = dkFieldGetInherited(widget, DKN.V), list = dkFieldGetInherited(widget, DKN.Opt);
  const DKArray* places = dkFieldGetInherited(widget, DKN.I).asArray();
  const std::uint32_t count = dkArrayGetCount(list.asArray());
  std::vector<int> chosen;
  if (!value.isNull()) {
    std::unordered_set<istr> values;
    if (value.asArray()) {
      for (std::uint32_t i = 0; i < value.array->count; ++i) values.insert(textOf(dkArrayGet(value.array, i)));
    } else {
      values.insert(textOf(value));
    }
    // Items can have the same value: then their places tell which is meant.
    for (std::uint32_t i = 0; i < dkArrayGetCount(places); ++i) {
      const std::int64_t place = dkArrayGet(places, i).asInt(-1);
      if (place < 0 || place >= count) continue;
      // Each value is used up by its first match. Places whose item isn't in V are stale and
      // passed over.
      if (values.erase(textOf(partOf(dkArrayGet(list.array, static_cast<std::size_t>(place)), 0))))
        chosen.push_back(static_cast<int>(place));
    }
    for (std::uint32_t i = 0; i < count && !values.empty(); ++i) {
      if (values.erase(textOf(partOf(dkArrayGet(list.array, i), 0)))) chosen.push_back(static_cast<int>(i));
    }
  } else {
    // Without a value the places alone count.
    for (std::uint32_t i = 0; i < dkArrayGetCount(places); ++i) {
      const std::int64_t place = dkArrayGet(places, i).asInt(-1);
      if (place >= 0 && place < count) chosen.push_back(static_cast<int>(place));
    }
  }
  std::ranges::sort(chosen);
  chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
  return chosen;
}

// Asks the most reliable source first: the names of the looks, then a state that is set, then the
// place among the field's widgets. Three boxes without any of these are "0", "1" and "2", while a
// single one is "Yes".
DKName dkAcroFormGetOnState(DKDoc* doc, const DKDict* widget) {
  if (const DKName on = firstOn(statesOf(widget))) return on;
  const DKName state = dkDictGetName(widget, DKN.AS);
  if (state && state != kOff) return state;
  // Buttons without looks are told apart by their places.
  const std::vector<DKDict*> all = dkFieldGetWidgets(doc, const_cast<DKDict*>(widget));
  const auto place = std::ranges::find(all, widget) - all.begin();
  return all.size() > 1 ? dkNameCreate(std::to_string(place)) : kYes;
}

// The button's own state counts. Without one the field's value names the state of the button that is on.
bool dkAcroFormIsOn(DKDoc* doc, const DKDict* widget) {
  if (const DKName state = dkDictGetName(widget, DKN.AS)) return state != kOff;
  const DKName value = dkFieldGetInherited(widget, DKN.V).asName();
  if (!value || value == kOff) return false;
  const DKName on = dkAcroFormGetOnState(doc, widget);
  // For a single box without looks "Yes" is only assumed, so any value but Off means that it is
  // on.
  return value == on || (on == kYes && !statesOf(widget));
}

// ---- Filling in

int dkAcroFormSetValue(DKDoc* doc, DKDict* widget, istrview text) {
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  if (isChoice(kind)) {
    const std::vector<DKFieldOption> options = dkAcroFormGetOptions(widget);
    // What is shown goes before what is stored, as a user would type it. With the items ["1" "2"]
    // and ["2" "3"], the text "2" chooses the first; dkAcroFormApplyValue would choose the second.
    auto option = std::ranges::find(options, text, &DKFieldOption::text);
    if (option == options.end()) option = std::ranges::find(options, text, &DKFieldOption::value);
    if (option != options.end())
      return dkAcroFormSetSelectedIndexes(doc, widget, {static_cast<int>(option - options.begin())});
    // An empty text that is no item clears the choice, also in lists that take no free text.
    if (text.empty()) return dkAcroFormSetSelectedIndexes(doc, widget, {});
    if (kind != DKFieldKind::Combo || !(dkFieldGetFlags(widget) & DK_FIELD_FREE_TEXT)) return wrongKind();
  } else if (kind != DKFieldKind::Text) {
    return wrongKind();
  }
  const std::vector<DKDict*> widgets = dkFieldGetWidgets(doc, widget);
  const ValueEdit edit(doc);
  putInField(widgets, DKN.V, DKObj(dkStringCreateText(doc->pool, text)));
  putInField(widgets, DKN.RV, {});  // the old text with its formats
  // Free text is no item, so no place may be left pointing to one.
  if (kind == DKFieldKind::Combo) putInField(widgets, DKN.I, {});
  return storeLooks(doc, widgets);
}

// Takes places in Opt; none at all clears the choice. Everything is checked before the field is
// touched, so an error over the items leaves its value as it was.
int dkAcroFormSetSelectedIndexes(DKDoc* doc, DKDict* widget, const std::vector<int>& options) {
  if (!isChoice(dkAcroFormGetKind(widget))) return wrongKind();
  const DKObj list = dkFieldGetInherited(widget, DKN.Opt);
  const auto count = static_cast<int>(dkArrayGetCount(list.asArray()));
  if (options.size() > 1 && !(dkFieldGetFlags(widget) & DK_FIELD_SEVERAL)) return wrongKind();
  DKArray* places = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(options.size()));
  DKArray* values = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(options.size()));
  std::vector<int> sorted = options;
  std::ranges::sort(sorted);
  for (const int option : sorted) {
    if (option < 0 || option >= count) return vnkErrorSet(VNK_OUT_OF_RANGE, "The list has no such item");
    // V gets what is stored, not what is shown; dkAcroFormGetSelectedIndexes compares with the
    // same part.
    const istr value = textOf(partOf(dkArrayGet(list.array, static_cast<std::size_t>(option)), 0));
    dkArrayAppend(places, DKObj(option));
    dkArrayAppend(values, DKObj(dkStringCreateText(doc->pool, value)));
  }
  const std::vector<DKDict*> widgets = dkFieldGetWidgets(doc, widget);
  const ValueEdit edit(doc);
  // No item removes the entry, one is stored as a plain text, and several as an array.
  putInField(widgets, DKN.V, sorted.empty() ? DKObj() : sorted.size() == 1 ? values->items[0] : DKObj(values));
  putInField(widgets, DKN.I, sorted.empty() ? DKObj() : DKObj(places));
  return storeLooks(doc, widgets);
}

int dkAcroFormSetState(DKDoc* doc, DKDict* widget, DKName state) {
  if (!dkFieldIsBox(dkAcroFormGetKind(widget))) return wrongKind();
  const std::vector<DKDict*> widgets = dkFieldGetWidgets(doc, widget);
  const ValueEdit edit(doc);
  // The looks come before the states: below, a button is given the state only if its looks have
  // that name, so one still without looks would be set to Off.
  for (DKDict* each : widgets) {
    // Marks and frames that others have drawn stay.
    if (firstOn(statesOf(each)) && !dkFieldIsBoxWithoutLooks(each)) continue;
    if (const int error = dkAcroFormUpdateAppearanceStream(doc, each)) return error;
  }
  putInField(widgets, DKN.V, DKObj(state));
  // Of three buttons with the states 0, 1 and 2, the state 1 turns the second on and the others
  // off. Buttons that share a name go on together.
  for (DKDict* each : widgets) dkDictPut(each, DKN.AS, DKObj(dkDictFind(statesOf(each), state) ? state : kOff));
  return 0;
}

int dkAcroFormSetOn(DKDoc* doc, DKDict* widget, bool on) {
  if (!dkFieldIsBox(dkAcroFormGetKind(widget))) return wrongKind();
  if (!on && !dkAcroFormIsOn(doc, widget)) return 0;  // another one of the field may be on
  return dkAcroFormSetState(doc, widget, on ? dkAcroFormGetOnState(doc, widget) : kOff);
}

// Sets values as dkFieldGetValues gives them. Push buttons and signatures are left alone without
// an error.
int dkAcroFormApplyValue(DKDoc* doc, DKDict* widget, const std::vector<istr>& values) {
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  if (dkFieldIsBox(kind)) {
    const DKName state = values.empty() ? kOff : dkNameCreate(istrtoUTF8(values[0]));
    const std::vector<DKDict*> widgets = dkFieldGetWidgets(doc, widget);
    // A state that no button of the field has turns them all off, and its name doesn't get into V.
    const bool known =
        std::ranges::any_of(widgets, [&](const DKDict* each) { return dkAcroFormGetOnState(doc, each) == state; });
    return dkAcroFormSetState(doc, widget, known ? state : kOff);
  }
  if (kind == DKFieldKind::Text) return dkAcroFormSetValue(doc, widget, values.empty() ? istr() : values[0]);
  if (!isChoice(kind)) return 0;
  const std::vector<DKFieldOption> options = dkAcroFormGetOptions(widget);
  std::vector<int> chosen;
  for (const istr& value : values) {
    // Stored values go before shown texts here, as these values come from data and not from
    // typing.
    auto option = std::ranges::find(options, value, &DKFieldOption::value);
    if (option == options.end()) option = std::ranges::find(options, value, &DKFieldOption::text);
    if (option != options.end())
      chosen.push_back(static_cast<int>(option - options.begin()));
    else if (values.size() == 1)
      return dkAcroFormSetValue(doc, widget, value);
    else
      return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Unable to locate matching value in form values array");
  }
  return dkAcroFormSetSelectedIndexes(doc, widget, chosen);
}

// An array gives one text for each entry; a name, a string or a stream gives a single one.
// Anything else gives none, which dkAcroFormApplyValue takes as clearing the field.
std::vector<istr> dkFieldGetValues(const DKDict* widget, DKName key) {
  const DKObj value = dkFieldGetInherited(widget, key);
  std::vector<istr> values;
  for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i)
    values.push_back(textOf(dkArrayGet(value.array, i)));
  if (value.asName()) values.push_back(utf8toistr(value.name->view()));
  if (value.type == DKType::String || value.asStream()) values.push_back(textOf(value));
  return values;
}
