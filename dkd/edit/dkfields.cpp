#include "dkd/edit/dkfields.h"

#include <algorithm>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdoc.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"

namespace {

const DKName kNamedStyles = dkNameCreate("NamedStyles"), kField = dkNameCreate("Field"),
             kName = dkNameCreate("CalloutName");

const DKArray* fieldsOf(DKDoc* doc) {
  return dkDictGetArray(dkDictGetDict(dkDocGetPrivateDict(doc, false), kNamedStyles), kField);
}

std::uint16_t styleWithField(DKTLStory& story, std::uint16_t number, std::uint32_t field) {
  DKTLStyle style = story.styles[number];
  style.field = field;
  return dkTLStyleAdd(story, style, number);
}

}  // namespace

DKDict* dkTLFieldCreate(DKDoc* doc, std::string_view name) {
  std::int64_t id = 0;
  const DKArray* known = fieldsOf(doc);
  for (std::uint32_t i = 0; i < dkArrayGetCount(known); ++i)
    id = std::max(id, dkDictGetInt(dkArrayGet(known, i).asDict(), DKN.ID));
  DKDict* field = dkDictCreate(doc, doc->pool);
  dkDictPut(field, DKN.Type, DKObj(kField));
  dkDictPut(field, DKN.ID, DKObj(std::clamp<std::int64_t>(id, 0, 0x7FFFFFFE) + 1));
  dkDictPut(field, kName, DKObj(dkStringCreate(doc->pool, name)));
  const DKRef ref = dkDocAddObj(doc, DKObj(field));
  dkArrayAppend(dkDictMakeArray(dkDictMakeDict(dkDocGetPrivateDict(doc, true), kNamedStyles), kField), DKObj::Ref(ref));
  return field;
}

const DKDict* dkDocFindField(DKDoc* doc, std::uint32_t id, std::string_view name) {
  const DKArray* known = fieldsOf(doc);
  for (std::uint32_t i = 0; id && i < dkArrayGetCount(known); ++i) {
    const DKDict* field = dkArrayGet(known, i).asDict();
    if (dkDictGetInt(field, DKN.ID) == id && dkDictGet(field, kName).asString() == name) return field;
  }
  return nullptr;
}

int dkTLSelectSetField(DKTLSelection& range, std::uint32_t id) {
  if (const int error = dkTLSelectionCheck(range)) return error;
  DKTLStory& story = *range.story;
  for (std::uint32_t i = dkTLParaOf(story, range.begin()); i <= dkTLParaOf(story, range.end()); ++i)
    dkTLParaTouch(story, i);
  for (DKTLLine& line : story.lines)
    if (line.first < range.end() && line.end > range.begin()) dkTLLineTouch(story, line);
  for (std::uint32_t i = range.begin(); i < range.end(); ++i)
    if (story.chars[i].code != kNoCode) story.chars[i].style = styleWithField(story, story.chars[i].style, id);
  story.edited = true;
  return 0;
}

void dkTLLeaveField(DKTLStory& story, DKTLChar& model) {
  if (model.style < story.styles.size() && story.styles[model.style].field)
    model.style = styleWithField(story, model.style, 0);
}
