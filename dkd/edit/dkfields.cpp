/*
 * Keeps a document's list of fields and ties text to them. A field is a dictionary listed in the
 * document's private dictionary, and a letter belongs to it through the number in its style, where
 * 0 is none. Creating, taking and importing append to that list, and lookups go through a cached
 * index that follows it. Which stretches of text make up a field is not stored but worked out from
 * the styles on each call; selecting a field and typing into one build on that.
 */
#include "dkd/edit/dkfields.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"

namespace {

const DKName kNamedStyles = dkNameCreate("NamedStyles"), kField = dkNameCreate("Field"),
             kName = dkNameCreate("CalloutName"), kDescription = dkNameCreate("Description"),
             kReflow = dkNameCreate("ReflowMode"), kAlign = dkNameCreate("Align"), kCase = dkNameCreate("Case"),
             kControl = dkNameCreate("Control"), kEditType = dkNameCreate("EditType"),
             kLetterSpace = dkNameCreate("LetterSpace"), kRepeatable = dkNameCreate("Repeatable"),
             kColour = dkNameCreate("Colour");

// In the order of what they stand for; "Auto" is no alignment.
const DKName kReflows[] = {dkNameCreate("Text"), dkNameCreate("Line"), dkNameCreate("Para")};
// The position is the value of the enum, and "Auto" has to stay last: reading takes the last index
// for no alignment, and writing uses the last name for it.
const DKName kAligns[] = {dkNameCreate("Start"), dkNameCreate("Center"), dkNameCreate("End"), dkNameCreate("Justify"),
                          dkNameCreate("Auto")};
const DKName kCases[] = {dkNameCreate("None"), dkNameCreate("Upper"), dkNameCreate("Lower")};
// These names and the next are picked by a bool, so the one for false comes first.
const DKName kControls[] = {dkNameCreate("None"), dkNameCreate("DeletePara")};
const DKName kEditTypes[] = {dkNameCreate("Single"), dkNameCreate("Multiple")};

template <std::size_t N>
std::size_t choiceOf(const DKDict* field, DKName key, const DKName (&names)[N], std::size_t otherwise) {
  // A missing or unknown name gives `otherwise`, so the index can be cast to its enum without a
  // further check.
  const auto found = std::find(std::begin(names), std::end(names), dkDictGetName(field, key));
  return found == std::end(names) ? otherwise : static_cast<std::size_t>(found - std::begin(names));
}

const DKArray* fieldsOf(DKDoc* doc) {
  return dkDictGetArray(dkDictGetDict(dkDocGetPrivateDict(doc, false), kNamedStyles), kField);
}

// Where the fields stand in their list, by their numbers; the last one counts. Pages ask for each of their texts.
struct FieldPlaces {
  // Only compared, to notice that the document has another list now.
  const DKArray* list = nullptr;
  std::uint32_t count = 0;  ///< of the list, when it was last looked at
  std::unordered_map<std::int64_t, std::uint32_t> places = {};
};

std::int64_t nextNumber(DKDoc* doc) {
  std::int64_t greatest = 0;
  const DKArray* known = fieldsOf(doc);
  for (std::uint32_t i = 0; i < dkArrayGetCount(known); ++i)
    greatest = std::max(greatest, dkDictGetInt(dkArrayGet(known, i).asDict(), DKN.ID));
  // An empty list gives 1 and a greatest number of 9 gives 10. The clamp keeps the sum within
  // INT32_MAX, which dkDocTakeField also sets as the limit.
  return std::clamp<std::int64_t>(greatest, 0, INT32_MAX - 1) + 1;
}

bool isListed(DKDoc* doc, const DKDict* field) {
  // Goes by reference and not by content: two equal fields are still two.
  const DKArray* known = fieldsOf(doc);
  return known && std::any_of(known->begin(), known->end(), [field](const DKObj& each) {
           return each.type == DKType::Ref && each.ref == field->ref;
         });
}

void addField(DKDoc* doc, DKRef field) {
  // New fields go to the end, where dkDocFindField looks for what it has not indexed yet.
  DKArray* known = dkDictMakeArray(dkDictMakeDict(dkDocGetPrivateDict(doc, true), kNamedStyles), kField);
  dkArrayAppend(known, DKObj::Ref(field));
}

std::uint16_t styleWithField(DKTLStory& story, std::uint16_t number, std::uint32_t field) {
  if (story.styles[number].field == field) return number;
  // Other letters may share the style, so a changed copy is added and the old one stays as it is.
  DKTLStyle style = story.styles[number];
  style.field = field;
  return dkTLStyleAdd(story, style, number);
}

// Gaps and ends of lines belong to no field, and part none.
bool hasField(const DKTLChar& c) {
  return c.code != kNoCode && !(c.flags & DKTL_GAP);  // one at the end of a line may have a code
}
std::uint32_t fieldOf(const DKTLStory& story, const DKTLChar& c) {
  return c.style < story.styles.size() ? story.styles[c.style].field : 0;
}

// Some stops of a paragraph want their tabs for themselves.
bool leavesField(const DKTLStory& story, std::uint32_t at) {
  if (!(story.chars[at].flags & DKTL_TAB)) return false;
  // The stop of a tab is looked up last, and only when the paragraph has a stop that is not in the
  // field.
  const auto& tabs = story.paras[dkTLParaOf(story, at)].props.tabs;
  if (!tabs || std::ranges::all_of(*tabs, &DKTLTab::inField)) return false;
  const std::optional<DKTLTab> stop = dkTLTabOf(story, at);
  return stop && !stop->inField;
}

}  // namespace

DKDict* dkTLFieldCreate(DKDoc* doc, std::string_view name) {
  DKDict* field = dkDictCreate(doc, doc->pool);
  dkDictPut(field, DKN.Type, DKObj(kField));
  dkDictPut(field, DKN.ID, DKObj(nextNumber(doc)));
  dkDictPut(field, kName, DKObj(dkStringCreate(doc->pool, name)));
  addField(doc, dkDocAddObj(doc, DKObj(field)));
  return field;
}

void dkDocTakeField(DKDoc* doc, const DKDict* field) {
  const std::int64_t id = dkDictGetInt(field, DKN.ID);
  // A field that the document already lists under this number wins over what the page tells.
  if (id <= 0 || id > INT32_MAX || dkDocFindField(doc, static_cast<std::uint32_t>(id))) return;
  const DKModifyLock reading(doc);  // whoever looks at a page changes nothing
  // The page's content may be released before the document.
  std::string text;
  // Writing the dictionary out and reading it back gives a copy that shares nothing with the page.
  DKValueWriter().AppendDict(text, field);
  addField(doc, dkDocAddObj(doc, dkDocReadValue(doc, text)));
}

std::uint32_t dkDocImportField(DKDoc* target, DKDoc* source, std::uint32_t id) {
  DKDict* field = dkDocFindField(source, id);
  // Copying goes by reference, so a field without one cannot be brought along. With 0 the caller
  // takes its letters out of the field.
  if (!field || !field->ref) return 0;
  // What was copied from this document comes back to its field.
  DKDict* same = dkDocFindField(target, id);
  if (same && DKObjMatcher(target).IsSame(DKObj(field), DKObj(same))) return id;
  const DKObj copy = dkObjCopyToDoc(target, source, DKObj::Ref(field->ref));
  DKDict* own = dkDocResolve(target, copy).asDict();
  if (!own) return 0;
  // The copy may turn out to be an object that is listed already; then the number it has there is
  // returned. Only one that is new to the list may need another number, and it gets it before it
  // is listed.
  if (!isListed(target, own)) {
    if (same) dkDictPut(own, DKN.ID, DKObj(nextNumber(target)));
    addField(target, copy.ref);
  }
  return static_cast<std::uint32_t>(dkDictGetInt(own, DKN.ID));
}

DKDict* dkDocFindField(DKDoc* doc, std::uint32_t id) {
  const DKArray* list = fieldsOf(doc);
  const std::uint32_t count = dkArrayGetCount(list);
  FieldPlaces& known = dkDocCache<FieldPlaces>(doc);
  // Another list, or one that became shorter, is indexed from the start; otherwise only the
  // entries added since are read. Entries are not looked at twice, so the number of a field must
  // be final when it is listed.
  if (known.list != list || known.count > count) known = {list};
  for (; known.count < count; ++known.count)
    known.places[dkDictGetInt(dkArrayGet(list, known.count).asDict(), DKN.ID)] = known.count;
  // 0 stands for no field and is not looked up, even if an entry should be indexed under it.
  const auto place = id ? known.places.find(id) : known.places.end();
  return place == known.places.end() ? nullptr : dkArrayGet(list, place->second).asDict();
}

DKRGB dkFieldGetColour(DKDoc* doc, std::uint32_t id) {
  double values[3];
  if (dkArrayGetReals(dkDictGetArray(dkDocFindField(doc, id), kColour), values, 3) < 3) {
    // Neighbouring numbers lie far apart on the colour circle.
    constexpr double kTurn = 0.618034, kLightest = 0.8, kRange = 0.2;
    // Each part lies between 0.6 and 1, which keeps the colours pale, and the three are a third of
    // a turn apart. Number 1 gives about 0.65, 0.99 and 0.76. All three are set, so a stored
    // colour with fewer than three numbers leaves no trace.
    for (int i = 0; i < 3; ++i) values[i] = kLightest + kRange * std::cos(2 * M_PI * (id * kTurn + i / 3.0));
  }
  const auto part = [](double value) { return static_cast<float>(std::clamp(value, 0.0, 1.0)); };
  return {part(values[0]), part(values[1]), part(values[2])};
}

DKFieldAttribs dkFieldGetAttribs(const DKDict* field) {
  DKFieldAttribs attribs;
  attribs.name = dkDictGet(field, kName).asString();
  attribs.description = dkDictGet(field, kDescription).asString();
  // Without the key the default of the struct stays; a name that is not known counts as "Para".
  if (dkDictFind(field, kReflow)) attribs.reflow = static_cast<DKReflowMode>(choiceOf(field, kReflow, kReflows, 2));
  constexpr std::size_t kAuto = std::size(kAligns) - 1;
  // A missing key means "Start", but "Auto" or an unknown name leaves the alignment unset.
  const std::size_t align = dkDictFind(field, kAlign) ? choiceOf(field, kAlign, kAligns, kAuto) : 0;
  if (align != kAuto) attribs.align = static_cast<DKTLAlign>(align);
  attribs.textCase = static_cast<DKFieldCase>(choiceOf(field, kCase, kCases, 0));
  attribs.deletePara = choiceOf(field, kControl, kControls, 0) == 1;
  attribs.multiLine = choiceOf(field, kEditType, kEditTypes, 1) == 1;
  constexpr std::int64_t kMostSpace = 10'000;
  if (dkDictFind(field, kLetterSpace))
    attribs.letterSpace = static_cast<int>(std::clamp(dkDictGetInt(field, kLetterSpace), -kMostSpace, kMostSpace));
  attribs.repeatable = dkDictGetInt(field, kRepeatable) != 0;
  return attribs;
}

void dkFieldSetAttribs(DKDict* field, const DKFieldAttribs& attribs) {
  const auto putText = [field](DKName key, const std::string& text) {
    dkDictPut(field, key, DKObj(dkStringCreate(*field->pool, text)));
  };
  putText(kName, attribs.name);
  putText(kDescription, attribs.description);
  // An unset mode is written as "Para", so it is no longer unset when read back.
  dkDictPut(field, kReflow, DKObj(kReflows[static_cast<int>(attribs.reflow.value_or(DKReflowMode::Para))]));
  // No alignment has to be written as "Auto": if the key were left out, it would be read as
  // "Start".
  dkDictPut(field, kAlign, DKObj(attribs.align ? kAligns[static_cast<int>(*attribs.align)] : *std::rbegin(kAligns)));
  dkDictPut(field, kCase, DKObj(kCases[static_cast<int>(attribs.textCase)]));
  dkDictPut(field, kControl, DKObj(kControls[attribs.deletePara]));
  dkDictPut(field, kEditType, DKObj(kEditTypes[attribs.multiLine]));
  // Here the key is removed instead, which keeps an unset space apart from a space of 0.
  attribs.letterSpace ? dkDictPut(field, kLetterSpace, DKObj(*attribs.letterSpace))
                      : void(dkDictRemove(field, kLetterSpace));
  dkDictPut(field, kRepeatable, DKObj(attribs.repeatable ? 1 : 0));
  dkDocSetModified(field->doc);
}

std::uint32_t dkTLSelectGetField(const DKTLSelection& range) {
  const DKTLStory& story = *range.story;
  // A mere caret asks for the run around it or next to it. The recursion goes one step deep, since
  // it is entered with a run that is not empty.
  if (range.empty()) {
    DKTLSelection run = range;
    dkTLSelectFieldRun(run);
    return run.empty() ? 0 : dkTLSelectGetField(run);
  }
  std::optional<std::uint32_t> common;
  for (std::uint32_t i = range.begin(); i < range.end(); ++i) {
    if (!hasField(story.chars[i])) continue;
    // Letters without a field count as 0, so a selection of field 5 and plain text has no common
    // field, whichever comes first.
    if (common.value_or(fieldOf(story, story.chars[i])) != fieldOf(story, story.chars[i])) return 0;
    common = fieldOf(story, story.chars[i]);
  }
  return common.value_or(0);
}

// So many paragraphs belong to each copy of a field. Text of several ones is taken for copies where it repeats itself,
// but rows of dots or lines are one place to write in.
static std::size_t countParasOfCopy(const DKTLStory& story, std::span<const DKTLFieldRun> paras) {
  // In a field of a single line each paragraph is a copy. There must be at least one paragraph
  // here, which addCopies sees to.
  if (!dkFieldGetAttribs(dkDocFindField(story.pages.front().page->doc, paras.front().id)).multiLine) return 1;
  std::vector<istr> texts;
  for (const DKTLFieldRun& para : paras) texts.push_back(dkTLGetStr(story, para.first, para.end));
  const auto hasWords = [](const istr& text) {
    return std::any_of(text.begin(), text.end(), [](ichar unit) { return vnkIsAlnum(char32_t{unit}); });
  };
  if (std::none_of(texts.begin(), texts.end(), hasWords)) return texts.size();
  std::size_t count = 1;
  // Looks for the shortest block that repeats to the end. A B A B gives 2, while A B C gives 3,
  // one copy. It stops at the number of texts at the latest, since then nothing is left to
  // compare.
  while (texts.size() % count ||
         !std::equal(texts.begin() + static_cast<std::ptrdiff_t>(count), texts.end(), texts.begin()))
    ++count;
  return count;
}

// Copies may stand in paragraphs below each other.
static void addCopies(const DKTLStory& story, std::span<const DKTLFieldRun> paras, std::vector<DKTLFieldRun>& runs) {
  const std::size_t count = paras.size() > 1 ? countParasOfCopy(story, paras) : 1;
  // The count divides the number of paragraphs, so the last one of a copy is always there.
  for (std::size_t i = 0; i < paras.size(); i += count)
    runs.push_back({paras[i].id, paras[i].first, paras[i + count - 1].end});
}

std::vector<DKTLFieldRun> dkTLFindFields(const DKTLStory& story) {
  // Each key asks for them, and most stories have none.
  if (std::ranges::none_of(story.styles, &DKTLStyle::field)) return {};
  std::vector<DKTLFieldRun> runs, paras;  // of the same field, one behind the other
  bool begins = true;
  for (std::uint32_t i = 0; i < story.chars.size(); ++i) {
    // Stays set across gaps and ends of lines until a letter or a parting tab comes, so an empty
    // paragraph does not hide that a new one has begun.
    begins |= i > 0 && story.chars[i - 1].flags & DKTL_PARA_END;
    const bool parts = leavesField(story, i);
    if (!hasField(story.chars[i]) && !parts) continue;
    // A tab that leaves the field counts as 0 even if its style names the field, and so ends the
    // run.
    const std::uint32_t id = parts ? 0 : fieldOf(story, story.chars[i]);
    if (!paras.empty() && paras.back().id != id) {
      addCopies(story, paras, runs);
      paras.clear();
    }
    // For "ab", an end of paragraph and "cd" in one field this collects 0 to 2 and 3 to 5.
    // addCopies makes one run from 0 to 5 of them if the field has several lines, and two runs
    // otherwise.
    if (id && (begins || paras.empty())) paras.push_back({id, i, i});
    if (id) paras.back().end = i + 1;
    begins = false;
  }
  // The last paragraphs have no other letter behind them that would hand them over.
  addCopies(story, paras, runs);
  return runs;
}

void dkTLSelectFieldRun(DKTLSelection& range) {
  for (const DKTLFieldRun& run : dkTLFindFields(*range.story)) {
    // The ends of a run count as touching it, and the first match wins: at 5, between runs 2 to 5
    // and 5 to 8, the earlier one is selected. Without a match the range stays as it was.
    if (run.first > range.end() || run.end < range.begin()) continue;
    range = {range.story, run.first, run.end, true};
    return;
  }
}

int dkTLSelectSetField(DKTLSelection& range, std::uint32_t id) {
  if (const int error = dkTLSelectionCheck(range)) return error;
  DKTLStory& story = *range.story;
  for (std::uint32_t i = dkTLParaOf(story, range.begin()); i <= dkTLParaOf(story, range.end()); ++i)
    dkTLParaTouch(story, i);
  for (DKTLLine& line : story.lines) {
    // A line that merely meets the edge is left out: a selection from 10 to 20 takes a line from 5
    // to 12, but not one from 20 to 30.
    if (line.first < range.end() && line.end > range.begin()) {
      dkTLLineKeepBlanks(story, line);
      dkTLLineTouch(story, line);
    }
  }
  // An id of 0 takes the letters out of their field. Gaps and ends of lines keep their style.
  for (std::uint32_t i = range.begin(); i < range.end(); ++i)
    if (hasField(story.chars[i])) story.chars[i].style = styleWithField(story, story.chars[i].style, id);
  story.edited = true;
  return 0;
}

void dkTLTakeField(const DKTLSelection& at, DKTLChar& model) {
  DKTLStory& story = *at.story;
  if (model.style >= story.styles.size()) return;
  std::uint32_t field = at.empty() ? 0 : dkTLSelectGetField(at);
  if (at.empty()) {
    // Unlike in dkTLSelectFieldRun, the ends do not count: with a run from 4 to 9, typing at 5 to
    // 8 joins the field, and typing at 4 or 9 stays outside.
    for (const DKTLFieldRun& run : dkTLFindFields(story))
      if (run.first < at.first && at.first < run.end) field = run.id;
  }
  // Also done for 0, which removes a field that the model brought from elsewhere.
  model.style = styleWithField(story, model.style, field);
}
