#include "dkd/form/dkfieldedit.h"

#include <algorithm>
#include <cmath>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

const DKName kTooltip = dkNameCreate("TU"), kOff = dkNameCreate("Off");

// Of the field, for all of its widgets. False when it has that already.
bool putNew(DKDoc* doc, DKDict* widget, DKName key, std::int64_t value) {
  if (dkFieldGetInherited(widget, key).asInt() == value) return false;
  dkFieldPut(doc, widget, key, DKObj(value));
  return true;
}

bool sameColour(const std::optional<DKRGB>& a, const std::optional<DKRGB>& b) {
  constexpr float kStep = 1 / 255.0F;  // what people can choose
  const auto near = [](float x, float y) { return std::abs(x - y) < kStep / 2; };
  return a && b ? near(a->r, b->r) && near(a->g, b->g) && near(a->b, b->b) : a.has_value() == b.has_value();
}

// The states of a box, in all of its looks.
void renameState(DKDict* widget, DKName before, DKName after) {
  const DKDict* looks = dkDictGetDict(widget, DKN.AP);
  for (const DKName look : {DKN.N, DKN.D, DKN.R}) {
    const DKObj states = dkDictGet(looks, look);
    const DKObj* state = states.type == DKType::Dict ? dkDictFind(states.dict, before) : nullptr;
    if (!state) continue;
    const DKObj kept = *state;
    dkDictRemove(states.dict, before);
    dkDictPut(states.dict, after, kept);
  }
}

}  // namespace

// ---- Names

istr dkFieldGetPartialName(DKDict* widget) {
  return dkString2ichar(dkDictGet(dkFieldGetDict(widget), DKN.T).asString());
}

int dkAcroFormCheckName(DKDoc* doc, DKDict* widget, istrview text) {
  if (dkAcroFormGetKind(widget) == DKFieldKind::Radio) {
    const DKName name = dkNameCreate(istrtoUTF8(text));
    if (name == dkAcroFormGetOnState(doc, widget)) return 0;  // in some groups buttons share theirs
    if (text.empty() || name == kOff) return vnkErrorSet(VNK_INVALID_ARGUMENT, "This can't be the name of a button");
    for (const DKDict* each : dkFieldGetWidgets(doc, widget)) {
      if (each != widget && dkAcroFormGetOnState(doc, each) == name)
        return vnkErrorSet(VNK_INVALID_ARGUMENT, "A radio button in this group already has the name %s",
                           istrtoUTF8(text).c_str());
    }
    return 0;
  }
  if (text == dkFieldGetPartialName(widget)) return 0;
  if (text.empty()) return vnkErrorSet(VNK_INVALID_ARGUMENT, "The field needs a name");
  if (text.find(u'.') != text.npos)
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "The name of a field can't have a full stop");
  const istr above = dkFieldGetName(dkDictGetDict(dkFieldGetDict(widget), DKN.Parent));
  if (dkFormHasName(doc, above.empty() ? istr(text) : above + u"." + istr(text)))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "Another field has this name already");
  return 0;
}

int dkAcroFormSetFieldName(DKDoc* doc, DKDict* widget, istrview name) {
  if (const int error = dkAcroFormCheckName(doc, widget, name)) return error;
  if (dkAcroFormGetKind(widget) == DKFieldKind::Radio) return dkAcroFormSetExportValue(doc, widget, name), 0;
  if (name == dkFieldGetPartialName(widget)) return 0;
  dkDictSetText(dkFieldGetDict(widget), DKN.T, name);
  dkDocSetModified(doc);
  return 0;
}

void dkAcroFormSetExportValue(DKDoc* doc, DKDict* widget, istrview text) {
  const DKName before = dkAcroFormGetOnState(doc, widget), name = dkNameCreate(istrtoUTF8(text));
  if (name == before) return;
  const bool on = dkAcroFormIsOn(doc, widget);
  renameState(widget, before, name);
  if (on) dkDictPut(widget, DKN.AS, DKObj(name));
  if (dkFieldGetInherited(widget, DKN.V).asName() == before) dkFieldPut(doc, widget, DKN.V, DKObj(name));
  dkDocSetModified(doc);
}

istr dkAcroFormGetTooltip(const DKDict* widget) {
  return dkString2ichar(dkFieldGetInherited(widget, kTooltip).asString());
}

bool dkAcroFormSetTooltip(DKDoc* doc, DKDict* widget, istrview text) {
  if (text == dkAcroFormGetTooltip(widget)) return false;
  // Each button of a group can have its own.
  DKDict* holder = dkAcroFormGetKind(widget) == DKFieldKind::Radio ? widget : dkFieldGetDict(widget);
  dkDictSetText(holder, kTooltip, text);
  dkDocSetModified(doc);
  return true;
}

std::vector<istr> dkPageGetAcroFormRadioGroups(DKPage* page) {
  std::vector<istr> groups;
  for (const DKDict* widget : dkPageGetWidgets(page)) {
    const istr name = dkFieldGetName(widget);
    if (dkAcroFormGetKind(widget) == DKFieldKind::Radio && std::ranges::find(groups, name) == groups.end())
      groups.push_back(name);
  }
  return groups;
}

// ---- What is seen

bool dkAcroFormSetAnnotFlags(DKDoc* doc, DKDict* widget, std::int64_t flags) {
  if (dkDictGetInt(widget, DKN.F) == flags) return false;
  dkDictPut(widget, DKN.F, DKObj(flags));
  dkDocSetModified(doc);
  return true;
}

bool dkAcroFormSetFieldFlags(DKDoc* doc, DKDict* widget, std::int64_t flags) {
  return putNew(doc, widget, DKN.Ff, flags);
}

std::optional<DKRGB> dkAcroFormGetColour(const DKDict* widget, DKName key) {
  return dkArrayToRGB(dkDictGetArray(dkDictGetDict(widget, DKN.MK), key));
}

bool dkAcroFormSetColour(DKDoc* doc, DKDict* widget, DKName key, const std::optional<DKRGB>& colour) {
  if (sameColour(dkAcroFormGetColour(widget, key), colour)) return false;
  if (colour)
    dkDictPut(dkDictMakeDict(widget, DKN.MK), key, dkRGBToArray(doc, *colour));
  else
    dkDictRemove(dkDictGetDict(widget, DKN.MK), key);
  dkDocSetModified(doc);
  return true;
}

bool dkAcroFormSetBorderWidth(DKDoc* doc, DKDict* widget, double width) {
  if (dkAnnotGetBorderStyleWidth(widget) == width) return false;
  dkAnnotSetBorderStyleWidth(widget, width);
  dkDocSetModified(doc);
  return true;
}

DKTextStyle dkAcroFormGetTextStyle(DKDoc* doc, const DKDict* widget) {
  const DKObj own = dkFieldGetInherited(widget, DKN.DA);
  return dkTextStyleRead(
      (own.isNull() ? dkDictGet(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.DA) : own).asString());
}

bool dkAcroFormSetTextFont(DKDoc* doc, DKDict* widget, const DKTextStyle& style) {
  const std::string text = dkTextStyleWrite(style);
  if (text == dkTextStyleWrite(dkAcroFormGetTextStyle(doc, widget))) return false;
  dkFormAddFont(doc, style);
  dkDictPut(widget, DKN.DA, DKObj(dkStringCreate(doc->pool, text)));
  dkDocSetModified(doc);
  return true;
}

istr dkAcroFormGetCaption(const DKDict* widget) {
  return dkString2ichar(dkDictGet(dkDictGetDict(widget, DKN.MK), DKN.CA).asString());
}

bool dkAcroFormSetCaption(DKDoc* doc, DKDict* widget, istrview caption) {
  if (caption == dkAcroFormGetCaption(widget)) return false;
  dkDictSetText(dkDictMakeDict(widget, DKN.MK), DKN.CA, caption);
  dkDocSetModified(doc);
  return true;
}

int dkAcroFormRestyle(DKDoc* doc, DKDict* widget) {
  if (dkFieldIsBox(dkAcroFormGetKind(widget)))
    return dkCheckBoxCreateAppearance(doc, widget, dkAcroFormGetOnState(doc, widget));
  return dkAcroFormUpdateAppearanceStream(doc, widget);
}

// ---- What it holds

bool dkAcroFormSetQuadding(DKDoc* doc, DKDict* widget, std::int64_t quadding) {
  return putNew(doc, widget, DKN.Q, quadding);
}

bool dkAcroFormSetMaxLen(DKDoc* doc, DKDict* widget, std::int64_t letters) {
  if (letters > 0) return putNew(doc, widget, DKN.MaxLen, letters);
  if (dkFieldGetInherited(widget, DKN.MaxLen).isNull()) return false;
  dkFieldPut(doc, widget, DKN.MaxLen, {});
  return true;
}

// Of an item the field has what is sent for it.
istr dkAcroFormGetDefaultValue(const DKDict* widget) {
  const std::vector<istr> values = dkFieldGetValues(widget, DKN.DV);
  if (values.empty()) return {};
  const std::vector<DKFieldOption> options = dkAcroFormGetOptions(widget);
  const auto option = std::ranges::find(options, values[0], &DKFieldOption::value);
  return option == options.end() ? values[0] : option->text;
}

bool dkAcroFormSetDefaultValue(DKDoc* doc, DKDict* widget, istrview text) {
  if (text == dkAcroFormGetDefaultValue(widget)) return false;
  const std::vector<DKFieldOption> options = dkAcroFormGetOptions(widget);
  const auto option = std::ranges::find(options, text, &DKFieldOption::text);
  const istrview value = option == options.end() ? text : istrview(option->value);
  dkFieldPut(doc, widget, DKN.DV, text.empty() ? DKObj() : DKObj(dkStringCreateText(doc->pool, value)));
  return true;
}

// The choice goes by what is stored: it stays where its item does.
bool dkAcroFormSetOptions(DKDoc* doc, DKDict* widget, const std::vector<DKFieldOption>& options) {
  const auto same = [](const DKFieldOption& a, const DKFieldOption& b) {
    return a.text == b.text && a.value == b.value;
  };
  if (std::ranges::equal(dkAcroFormGetOptions(widget), options, same)) return false;
  DKArray* list = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(options.size()));
  for (const DKFieldOption& option : options) {
    DKArray* pair = dkArrayCreate(doc, doc->pool, 2);
    dkArrayAppend(pair, DKObj(dkStringCreateText(doc->pool, option.value)));
    dkArrayAppend(pair, DKObj(dkStringCreateText(doc->pool, option.text)));
    dkArrayAppend(list, DKObj(pair));
  }
  dkFieldPut(doc, widget, DKN.Opt, options.empty() ? DKObj() : DKObj(list));
  dkFieldPut(doc, widget, DKN.I, {});
  return true;
}
