#include "dkd/form/dkfieldadd.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "dkd/document/dksettings.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dkpdfdoc.h"
#include "global/vnkerror.h"

namespace {

constexpr int kDeepest = 32;
const DKName kOff = dkNameCreate("Off"), kPDFDocEncoding = dkNameCreate("PDFDocEncoding"), kCO = dkNameCreate("CO");

istr translated(const char* word) {
  const auto translate = dkSettings().translate;
  return utf8toistr(translate ? translate(word) : word);
}

// What the names of new fields begin with, by their kinds.
constexpr const char* kWords[] = {"Text", "Button", "Check Box", "Group", "Text", "Combo", "List Box", "Signature"};

DKDict* newObject(DKDoc* doc) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDocAddObj(doc, DKObj(dict));
  return dict;
}

// ---- The form and its fonts

DKDict* makeForm(DKDoc* doc) {
  if (DKDict* form = dkDictGetDict(doc->catalog, DKN.AcroForm)) return form;
  DKDict* form = newObject(doc);
  dkDictPut(form, DKN.DA, DKObj(dkStringCreate(doc->pool, "/Helv 12 Tf 0 g")));
  dkDictPut(doc->catalog, DKN.AcroForm, DKObj::Ref(form->ref));
  return form;
}

// The characters in which texts of forms differ from the encoding that fonts have by themselves.
DKObj makeEncoding(DKDoc* doc) {
  DKDict* encoding = newObject(doc);
  DKArray* differences = dkArrayCreate(doc, doc->pool);
  int last = 0;
  for (int code = 24; code < 256; ++code) {
    if ((code > 31 && code < 128 && code != 39 && code != 96) || code == 127) continue;
    const ichar character = dkPDFDocToUnicode(static_cast<unsigned char>(code));
    const std::string_view name = character == 0xFFFD ? "" : dkGlyphNameFromUnicode(character);
    if (name.empty()) continue;
    if (code != last + 1) dkArrayAppend(differences, DKObj(code));
    dkArrayAppend(differences, DKObj(dkNameCreate(name)));
    last = code;
  }
  dkDictPut(encoding, DKN.Type, DKObj(DKN.Encoding));
  dkDictPut(encoding, DKN.Differences, DKObj(differences));
  return DKObj::Ref(encoding->ref);
}

// Lets the form have the font that a default appearance names, or other programs could not edit the field.
void addFont(DKDoc* doc, DKDict* form, const DKTextStyle& style) {
  DKDict* resources = dkDictMakeDict(form, DKN.DR);
  DKDict* fonts = dkDictMakeDict(resources, DKN.Font);
  const DKName name = dkNameCreate(style.font);
  if (dkDictFind(fonts, name)) return;
  DKDict* font = dkTextStyleFindFont(doc, style)->dict();
  if (dkDictGet(font, DKN.Encoding).isName(DKN.WinAnsiEncoding) && !dkDictFind(font, DKN.FontDescriptor)) {
    font = dkDictCopy(doc, doc->pool, font);  // texts that are there use the other one as it is
    DKDict* encodings = dkDictMakeDict(resources, DKN.Encoding);
    if (!dkDictFind(encodings, kPDFDocEncoding)) dkDictPut(encodings, kPDFDocEncoding, makeEncoding(doc));
    dkDictPut(font, DKN.Encoding, *dkDictFind(encodings, kPDFDocEncoding));
  }
  if (!font->ref) dkDocAddObj(doc, DKObj(font));
  dkDictPut(fonts, name, DKObj::Ref(font->ref));
}

// ---- What a new field says

DKObj colour(DKDoc* doc, const std::optional<DKRGB>& rgb, double grey) {
  DKArray* array = dkArrayCreate(doc, doc->pool, 3);
  if (rgb) {
    for (const float part : {rgb->r, rgb->g, rgb->b}) dkArrayAppend(array, DKObj(std::round(double(part) * 1e5) / 1e5));
  } else {
    dkArrayAppend(array, DKObj(grey));
  }
  return DKObj(array);
}

void addFrame(DKDict* widget, const NewFieldProps& props, bool text, int turn) {
  DKDict* look = dkDictMakeDict(widget, DKN.MK);
  if (props.background || !text) dkDictPut(look, DKN.BG, colour(widget->doc, props.background, 0.76));
  if (props.borderColour || !text) dkDictPut(look, DKN.BC, colour(widget->doc, props.borderColour, 0));
  if (turn) dkDictPut(look, DKN.R, DKObj(turn * 90));
  dkAnnotSetBorderStyleWidth(widget, props.borderWidth);
}

std::int64_t flagsOf(const NewFieldProps& props, DKFieldKind kind) {
  constexpr std::int64_t kKinds = DK_FIELD_RADIO | DK_FIELD_PUSH_BUTTON | DK_FIELD_COMBO;
  const std::int64_t flags = props.fieldFlags & ~kKinds;
  return kind == DKFieldKind::Button  ? flags | DK_FIELD_PUSH_BUTTON
         : kind == DKFieldKind::Combo ? flags | DK_FIELD_COMBO
         : kind == DKFieldKind::Radio ? flags | DK_FIELD_RADIO | DK_FIELD_KEEPS_ON
                                      : flags;
}

// "Choice" and the first number that no button of the group has.
DKName freeState(DKDoc* doc, const DKArray* buttons) {
  std::unordered_set<DKName> taken;
  for (std::uint32_t i = 0; i < dkArrayGetCount(buttons); ++i)
    taken.insert(dkAcroFormGetOnState(doc, dkArrayGet(buttons, i).asDict()));
  const std::string word = istrtoUTF8(translated("Choice"));
  for (int i = 1;; ++i) {
    const DKName name = dkNameCreate(word + std::to_string(i));
    if (!taken.contains(name)) return name;
  }
}

// ---- Fields that go

// A field that has no other widget goes too.
void removeFrom(DKArray* fields, const std::unordered_set<const DKDict*>& widgets,
                std::unordered_set<const DKArray*>& seen, int depth = 0) {
  if (!fields || depth > kDeepest || !seen.insert(fields).second) return;
  for (std::uint32_t i = fields->count; i-- > 0;) {
    const DKDict* field = dkArrayGet(fields, i).asDict();
    DKArray* kids = dkDictGetArray(field, DKN.Kids);
    const bool hadKids = dkArrayGetCount(kids) > 0;
    removeFrom(kids, widgets, seen, depth + 1);
    if (widgets.contains(field) || (hadKids && kids->count == 0)) dkArrayDelete(fields, i);
  }
}

}  // namespace

istr dkPageGetNewFieldName(DKPage* page, DKFieldKind kind) {
  std::unordered_set<istr> taken;
  const DKArray* fields = dkDictGetArray(dkDictGetDict(page->doc->catalog, DKN.AcroForm), DKN.Fields);
  for (std::uint32_t i = 0; i < dkArrayGetCount(fields); ++i)
    taken.insert(dkString2ichar(dkDictGet(dkArrayGet(fields, i).asDict(), DKN.T).asString()));
  for (const DKDict* widget : dkPageGetWidgets(page)) taken.insert(dkFieldGetName(widget));
  const istr begin = translated(kWords[static_cast<int>(kind)]) + u"-" +
                     utf8toistr(std::to_string(dkDocFindPage(page->doc, page->ref) + 1)) + u"-";
  for (int i = 1;; ++i) {
    const istr name = begin + utf8toistr(std::to_string(i));
    if (!taken.contains(name)) return name;
  }
}

DKDict* dkPageAddWidget(DKPage* page, const NewFieldProps& props, DKFieldKind kind, const Rect& rect, DKDict* join) {
  DKDoc* doc = page->doc;
  if (kind == DKFieldKind::None || !(rect.width() > 0) || !(rect.height() > 0)) {
    vnkErrorSet(VNK_INVALID_ARGUMENT, "There can be no such field");
    return nullptr;
  }
  const bool box = dkFieldIsBox(kind), text = kind == DKFieldKind::Text;
  const DKName type = box || kind == DKFieldKind::Button ? DKN.Btn : text ? DKN.Tx : DKN.Ch;
  const istr name = dkPageGetNewFieldName(page, kind);
  DKDict* form = makeForm(doc);
  DKDict* widget = dkAnnotCreate(page, rect, DKN.Widget);
  dkDictPut(widget, DKN.F, DKObj(props.annotFlags));
  dkDictPut(widget, DKN.P, DKObj::Ref(page->ref));
  if (kind == DKFieldKind::Signature) {
    dkDictPut(widget, DKN.FT, DKObj(dkNameCreate("Sig")));
    dkDictSetText(widget, DKN.T, name);
    dkArrayAppend(dkDictMakeArray(form, DKN.Fields), DKObj::Ref(widget->ref));
    return dkPageAddAnnot(page, widget) ? nullptr : widget;
  }
  addFrame(widget, props, text, page->rotation);

  DKDict* field = widget;
  DKName state = dkNameCreate("Yes");
  if (kind == DKFieldKind::Radio) {
    // Above a button with a name of its own is no group.
    DKDict* group =
        dkPageFindAnnot(page, join) >= 0 && dkAcroFormGetKind(join) == DKFieldKind::Radio && !dkDictFind(join, DKN.T)
            ? dkDictGetDict(join, DKN.Parent)
            : nullptr;
    field = group && group->ref ? group : newObject(doc);
    DKArray* buttons = dkDictMakeArray(field, DKN.Kids);
    state = freeState(doc, buttons);
    dkDictPut(widget, DKN.Parent, DKObj::Ref(field->ref));
  }
  const bool fresh = !dkDictFind(field, DKN.T);
  if (fresh) {
    dkDictPut(field, DKN.FT, DKObj(type));
    dkDictSetText(field, DKN.T, name);
    if (const std::int64_t flags = flagsOf(props, kind)) dkDictPut(field, DKN.Ff, DKObj(flags));
  }
  const DKTextStyle style = box ? DKTextStyle{"ZaDb", 0, "0 g"} : props.text;
  addFont(doc, form, style);
  dkDictPut(widget, DKN.DA, DKObj(dkStringCreate(doc->pool, dkTextStyleWrite(style))));
  if (props.quadding && !box) dkDictPut(widget, DKN.Q, DKObj(props.quadding));
  if (text && props.maxLen > 0) dkDictPut(widget, DKN.MaxLen, DKObj(props.maxLen));
  DKDict* look = dkDictMakeDict(widget, DKN.MK);
  if (kind == DKFieldKind::Button) dkDictSetText(look, DKN.CA, translated("Button"));
  if (box && props.checkChar) dkDictPut(look, DKN.CA, DKObj(dkStringCreate(doc->pool, {&props.checkChar, 1})));
  if (box) dkDictPut(widget, DKN.AS, DKObj(kOff));
  const int error =
      box ? dkCheckBoxCreateAppearance(doc, widget, state) : dkAcroFormUpdateAppearanceStream(doc, widget);
  if (error) return nullptr;
  if (field != widget) dkArrayAppend(dkDictMakeArray(field, DKN.Kids), DKObj::Ref(widget->ref));
  if (fresh) dkArrayAppend(dkDictMakeArray(form, DKN.Fields), DKObj::Ref(field->ref));
  return dkPageAddAnnot(page, widget) ? nullptr : widget;
}

void dkFormRemoveWidgets(DKDoc* doc, const std::unordered_set<const DKDict*>& widgets) {
  const DKDict* form = dkDictGetDict(doc->catalog, DKN.AcroForm);
  std::unordered_set<const DKArray*> seen;
  removeFrom(dkDictGetArray(form, DKN.Fields), widgets, seen);
  for (const DKDict* widget : widgets)  // fields that the form doesn't know
    removeFrom(dkDictGetArray(dkDictGetDict(widget, DKN.Parent), DKN.Kids), widgets, seen);
  // The order in which fields are calculated names them too, and would keep their values in the file.
  DKArray* order = dkDictGetArray(form, kCO);
  for (std::uint32_t i = dkArrayGetCount(order); i-- > 0;) {
    const DKDict* field = dkArrayGet(order, i).asDict();
    const DKArray* kids = dkDictGetArray(field, DKN.Kids);
    if (widgets.contains(field) || (kids && kids->count == 0)) dkArrayDelete(order, i);
  }
}

int dkPageRemoveAcroForm(DKPage* page, DKDict* widget) {
  const int index = dkPageFindAnnot(page, widget);
  if (index < 0) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "The field is not on this page");
  dkFormRemoveWidgets(page->doc, {widget});
  return dkPageDeleteAnnot(page, index);
}
