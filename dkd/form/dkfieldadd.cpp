/*
 * Adds, copies, pastes and removes form fields, and moves radio buttons between groups. A field is
 * reached on two paths, from the page through its annotations and from the form through Fields and
 * Kids, so adding, pasting and removing have to deal with both. A new widget is filled in first,
 * then listed in the form, and goes onto the page last. Radio buttons hang in the Kids of a
 * dictionary that holds their common name, type and flags. The form itself is made when a field or
 * font first needs it, and goes when its last field is removed.
 */
#include "dkd/form/dkfieldadd.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_set>

#include "dkd/document/dkcopy.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dkpdfdoc.h"
#include "global/gstr.h"
#include "global/vnkerror.h"

namespace {

// Lists of kids nested deeper than this are left as they are; the limit keeps the recursion of
// removeFrom() bounded in damaged files.
constexpr int kDeepest = 32;
const DKName kOff = dkNameCreate("Off"), kPDFDocEncoding = dkNameCreate("PDFDocEncoding"), kCO = dkNameCreate("CO");

istr translated(const char* word) {
  return utf8toistr(dkGStrLookup(word));
}

// What the names of new fields begin with, by their kinds.
constexpr const char* kWords[] = {"Text", "Button", "Check Box", "Group", "Text", "Combo", "List Box", "Signature"};

// The dictionary becomes an object of the document at once, so that callers can refer to it by its
// ref.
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
  // Entries are made for the codes 24 to 31, 39, 96 and 128 to 255. The rest of ASCII is skipped:
  // 65 is "A" in both encodings. Codes without a character or without a glyph name get no entry.
  std::map<std::uint32_t, DKName> names;
  for (std::uint32_t code = 24; code < 256; ++code) {
    if ((code > 31 && code < 128 && code != 39 && code != 96) || code == 127) continue;
    const ichar character = dkPDFDocToUnicode(static_cast<unsigned char>(code));
    const std::string_view name = character == 0xFFFD ? "" : dkGlyphNameFromUnicode(character);
    if (!name.empty()) names[code] = dkNameCreate(name);
  }
  DKDict* encoding = newObject(doc);
  dkDictPut(encoding, DKN.Type, DKObj(DKN.Encoding));
  dkDictPut(encoding, DKN.Differences, DKObj(dkFontMakeDifferences(doc, names)));
  return DKObj::Ref(encoding->ref);
}

}  // namespace

// Lists the font of the style in the form's resources under the name that the style uses, which is
// how a DA string finds it. A font that is already there under this name stays, whatever it is.
void dkFormAddFont(DKDoc* doc, const DKTextStyle& style) {
  DKDict* form = makeForm(doc);
  DKDict* resources = dkDictMakeDict(form, DKN.DR);
  DKDict* fonts = dkDictMakeDict(resources, DKN.Font);
  const DKName name = dkNameCreate(style.font);
  if (dkDictFind(fonts, name)) return;
  DKDict* font = dkTextStyleFindFont(doc, style)->dict();
  // A WinAnsiEncoding font without a descriptor is listed as a copy with the encoding of form
  // texts. That encoding is made once and shared through the form's resources.
  if (dkDictGet(font, DKN.Encoding).isName(DKN.WinAnsiEncoding) && !dkDictFind(font, DKN.FontDescriptor)) {
    font = dkDictCopy(doc, doc->pool, font);  // texts that are there use the other one as it is
    DKDict* encodings = dkDictMakeDict(resources, DKN.Encoding);
    if (!dkDictFind(encodings, kPDFDocEncoding)) dkDictPut(encodings, kPDFDocEncoding, makeEncoding(doc));
    dkDictPut(font, DKN.Encoding, *dkDictFind(encodings, kPDFDocEncoding));
  }
  // A font that is no object yet, such as a fresh copy, has to become one before the list can
  // refer to it.
  if (!font->ref) dkDocAddObj(doc, DKObj(font));
  dkDictPut(fonts, name, DKObj::Ref(font->ref));
}

namespace {

// ---- What a new field says

DKObj colour(DKDoc* doc, const std::optional<DKRGB>& rgb, double grey) {
  // Without a colour the array has one number, which PDF reads as a grey: 0 is black and 1 is
  // white.
  if (rgb) return dkRGBToArray(doc, *rgb);
  DKArray* array = dkArrayCreate(doc, doc->pool, 1);
  dkArrayAppend(array, DKObj(grey));
  return DKObj(array);
}

// Text fields get a background and a border colour only where the properties name them; other
// kinds fall back to light grey and black. The turn counts quarter turns, so 3 is written as 270.
void addFrame(DKDict* widget, const NewFieldProps& props, bool text, int turn) {
  DKDict* look = dkDictMakeDict(widget, DKN.MK);
  if (props.background || !text) dkDictPut(look, DKN.BG, colour(widget->doc, props.background, 0.76));
  if (props.borderColour || !text) dkDictPut(look, DKN.BC, colour(widget->doc, props.borderColour, 0));
  if (turn) dkDictPut(look, DKN.R, DKObj(turn * 90));
  dkAnnotSetBorderStyleWidth(widget, props.borderWidth);
}

// The kind decides about the three bits that tell kinds apart, whatever the properties say. For a
// combo box, 0x10002 loses the push button bit, keeps 2 for required, and becomes 0x20002.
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
  // With Choice1 and Choice3 taken the result is Choice2. The search ends, as n buttons can take
  // no more than n names.
  std::unordered_set<DKName> taken;
  for (std::uint32_t i = 0; i < dkArrayGetCount(buttons); ++i)
    taken.insert(dkAcroFormGetOnState(doc, dkArrayGet(buttons, i).asDict()));
  const std::string word = istrtoUTF8(translated("Choice"));
  for (int i = 1;; ++i) {
    const DKName name = dkNameCreate(word + std::to_string(i));
    if (!taken.contains(name)) return name;
  }
}

// ---- Groups of radio buttons

DKDict* makeGroup(DKDoc* doc, istrview name) {
  // The group is listed in the form while it still has no buttons; callers go on to enterGroup(),
  // which adds the first.
  DKDict* group = newObject(doc);
  dkDictPut(group, DKN.FT, DKObj(DKN.Btn));
  dkDictPut(group, DKN.Ff, DKObj(DK_FIELD_RADIO | DK_FIELD_KEEPS_ON));
  dkDictSetText(group, DKN.T, name);
  dkArrayAppend(dkDictMakeArray(makeForm(doc), DKN.Fields), DKObj::Ref(group->ref));
  return group;
}

// The group of a button. One that is a field by itself gets a dictionary above it, which takes over what the field is.
DKDict* groupOf(DKDoc* doc, DKDict* button) {
  DKDict* above = dkDictGetDict(button, DKN.Parent);
  // A button without a name of its own is a mere widget of the dictionary above it, so that one is
  // the group already.
  if (!dkDictFind(button, DKN.T) && above) return above;
  DKDict* group = newObject(doc);
  DKArray* list = above ? dkDictGetArray(above, DKN.Kids) : dkDictMakeArray(makeForm(doc), DKN.Fields);
  // The group takes the very place of the button in the list, so the order of the fields stays the
  // same.
  for (std::uint32_t i = 0; i < dkArrayGetCount(list); ++i) {
    if (dkArrayGet(list, i).asDict() == button) list->items[i] = DKObj::Ref(group->ref);
  }
  // Parent moves up as well, which hangs the group below whatever the button was below.
  for (const DKName key : {DKN.T, DKN.FT, DKN.Ff, DKN.V, DKN.DV, DKN.Parent}) {
    const DKObj* value = dkDictFind(button, key);
    if (!value) continue;
    // The pointer leads into the button's own dictionary, so the value is copied before its entry
    // is removed.
    const DKObj kept = *value;
    dkDictRemove(button, key);
    dkDictPut(group, key, kept);
  }
  // This has to follow the loop, which would otherwise move the new Parent into the group and make
  // the group its own parent.
  dkDictPut(button, DKN.Parent, DKObj::Ref(group->ref));
  dkArrayAppend(dkDictMakeArray(group, DKN.Kids), DKObj::Ref(button->ref));
  return group;
}

// A name for being on that another button has would switch both.
void enterGroup(DKDoc* doc, DKDict* group, DKDict* button) {
  // Names are compared before the button is appended, since it would otherwise always clash with
  // itself. It enters switched off, so the choice that the group has stays.
  DKArray* buttons = dkDictMakeArray(group, DKN.Kids);
  const DKName on = dkAcroFormGetOnState(doc, button), free = freeState(doc, buttons);
  bool taken = false;
  for (std::uint32_t i = 0; i < buttons->count; ++i)
    taken |= dkAcroFormGetOnState(doc, dkArrayGet(buttons, i).asDict()) == on;
  dkDictPut(button, DKN.Parent, DKObj::Ref(group->ref));
  dkDictPut(button, DKN.AS, DKObj(kOff));
  dkArrayAppend(buttons, DKObj::Ref(button->ref));
  dkDocSetModified(doc);
  if (taken) dkAcroFormSetExportValue(doc, button, utf8toistr(free->view()));
}

// Gives a button of the group, not the group, and looks on this page only. A button that is about
// to move is passed as besides, so that it isn't found itself.
DKDict* findRadio(DKPage* page, const istr& group, const DKDict* besides = nullptr) {
  for (DKDict* each : dkPageGetWidgets(page)) {
    if (each != besides && dkAcroFormGetKind(each) == DKFieldKind::Radio && dkFieldGetName(each) == group) return each;
  }
  return nullptr;
}

// ---- Fields that go

// A field that has no other widget goes too.
void removeFrom(DKArray* fields, const std::unordered_set<const DKDict*>& widgets,
                std::unordered_set<const DKArray*>& seen, int depth = 0) {
  // Takes the widgets out of a list and of the lists below it. Lists that were visited are
  // skipped, which also ends loops in Kids.
  if (!fields || depth > kDeepest || !seen.insert(fields).second) return;
  // Going backwards, a deletion moves only items that were dealt with.
  for (std::uint32_t i = fields->count; i-- > 0;) {
    const DKDict* field = dkArrayGet(fields, i).asDict();
    DKArray* kids = dkDictGetArray(field, DKN.Kids);
    const bool hadKids = dkArrayGetCount(kids) > 0;
    // Kids come first, so that a field emptied by this can go in the same pass: a group loses both
    // of its two buttons and goes, but stays if one is left. A field that had no kids before goes
    // only if it is in the set itself.
    removeFrom(kids, widgets, seen, depth + 1);
    if (widgets.contains(field) || (hadKids && kids->count == 0)) dkArrayDelete(fields, i);
  }
}

}  // namespace

// The name is made of the word for the kind, the page counted from 1, and the first free number:
// "Text-3-1" on the third page, then "Text-3-2" once that is taken.
istr dkPageGetNewFieldName(DKPage* page, DKFieldKind kind) {
  std::unordered_set<istr> taken;
  const DKArray* fields = dkDictGetArray(dkDictGetDict(page->doc->catalog, DKN.AcroForm), DKN.Fields);
  for (std::uint32_t i = 0; i < dkArrayGetCount(fields); ++i)
    taken.insert(dkString2ichar(dkDictGet(dkArrayGet(fields, i).asDict(), DKN.T).asString()));
  // Widgets on the page count too, as the form's list may lack them and shows only the first part
  // of longer names.
  for (const DKDict* widget : dkPageGetWidgets(page)) taken.insert(dkFieldGetName(widget));
  // The kind is the index into kWords, so its order has to follow that of DKFieldKind.
  const istr begin = translated(kWords[static_cast<int>(kind)]) + u"-" +
                     utf8toistr(std::to_string(dkDocFindPage(page->doc, page->ref) + 1)) + u"-";
  for (int i = 1;; ++i) {
    const istr name = begin + utf8toistr(std::to_string(i));
    if (!taken.contains(name)) return name;
  }
}

// Gives nullptr and sets an error when the field can't be made. Join is a radio button whose group
// the new one shall enter; it matters for radio buttons only.
DKDict* dkPageAddWidget(DKPage* page, const NewFieldProps& props, DKFieldKind kind, const Rect& rect, DKDict* join) {
  DKDoc* doc = page->doc;
  // Written as negations, the comparisons turn away sizes that are not numbers as well.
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
  // Signature fields end here: they get no frame, font or look.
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
    // A new group is an object before the button needs its ref for Parent. An existing one is used
    // only if join is on this page.
    field = group && group->ref ? group : newObject(doc);
    DKArray* buttons = dkDictMakeArray(field, DKN.Kids);
    state = freeState(doc, buttons);
    dkDictPut(widget, DKN.Parent, DKObj::Ref(field->ref));
  }
  // A group that has its name keeps its type and flags too. Every other kind is its own field and
  // is always fresh.
  const bool fresh = !dkDictFind(field, DKN.T);
  if (fresh) {
    dkDictPut(field, DKN.FT, DKObj(type));
    dkDictSetText(field, DKN.T, name);
    if (const std::int64_t flags = flagsOf(props, kind)) dkDictPut(field, DKN.Ff, DKObj(flags));
  }
  // Marks of boxes are characters of ZapfDingbats; size 0 leaves the size to be fitted.
  const DKTextStyle style = box ? DKTextStyle{"ZaDb", 0, "0 g"} : props.text;
  dkFormAddFont(doc, style);
  dkDictPut(widget, DKN.DA, DKObj(dkStringCreate(doc->pool, dkTextStyleWrite(style))));
  if (props.quadding && !box) dkDictPut(widget, DKN.Q, DKObj(props.quadding));
  if (text && props.maxLen > 0) dkDictPut(widget, DKN.MaxLen, DKObj(props.maxLen));
  DKDict* look = dkDictMakeDict(widget, DKN.MK);
  if (kind == DKFieldKind::Button) dkDictSetText(look, DKN.CA, translated("Button"));
  if (box && props.checkChar) dkDictPut(look, DKN.CA, DKObj(dkStringCreate(doc->pool, {&props.checkChar, 1})));
  if (box) dkDictPut(widget, DKN.AS, DKObj(kOff));
  // The look is made before the widget enters Kids, Fields or the page, so an error here leaves
  // none of these lists with a half-made field.
  const int error =
      box ? dkCheckBoxCreateAppearance(doc, widget, state) : dkAcroFormUpdateAppearanceStream(doc, widget);
  if (error) return nullptr;
  if (field != widget) dkArrayAppend(dkDictMakeArray(field, DKN.Kids), DKObj::Ref(widget->ref));
  if (fresh) dkArrayAppend(dkDictMakeArray(form, DKN.Fields), DKObj::Ref(field->ref));
  return dkPageAddAnnot(page, widget) ? nullptr : widget;
}

// Moves the button to the group of this name on the page, or to a new one. A new name can't be
// empty, be in use, or have a dot, which separates the parts of whole names. So a group that is
// only on another page is refused. These checks come before the first change.
int dkAcroFormMoveToRadioGroup(DKPage* page, DKDict* widget, const istr& name) {
  DKDoc* doc = page->doc;
  if (name == dkFieldGetName(widget)) return 0;
  DKDict* other = findRadio(page, name, widget);
  if (!other && (name.empty() || name.find(u'.') != name.npos || dkFormHasName(doc, name)))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "There can be no new group of this name");
  // Switching off has to happen while the button still belongs to its old group, whose value it
  // concerns.
  if (const int error = dkAcroFormSetOn(doc, widget, false)) return error;
  // Parent must still be there for this call, which uses it to find lists that the form doesn't
  // reach.
  dkFormRemoveWidgets(doc, {widget});
  for (const DKName key : {DKN.T, DKN.FT, DKN.Ff, DKN.V, DKN.DV, DKN.Parent}) dkDictRemove(widget, key);
  enterGroup(doc, other ? groupOf(doc, other) : makeGroup(doc, name), widget);
  return 0;
}

// What the field has from above comes along; the page and the form that it was in do not.
DKFieldCopy dkAcroFormCopyWidgetDict(DKDoc* doc, const DKDict* widget) {
  // The copy lives in a small document of its own, the holder, and has to be kept together with
  // it.
  DKFieldCopy copied{dkDocCreate(1, 1), nullptr, {}};
  DKDict* whole = dkDictCreate(doc, doc->pool);
  for (const DKDictEntry& entry : *widget) {
    if (entry.key != DKN.Parent && entry.key != DKN.P && entry.key != DKN.Kids)
      dkDictPut(whole, entry.key, entry.value);
  }
  // Inherited values only fill gaps; what the widget says itself wins.
  for (const DKName key : {DKN.FT, DKN.Ff, DKN.Opt, DKN.MaxLen, DKN.Q, DKN.DA, DKN.V, DKN.DV}) {
    const DKObj value = dkFieldGetInherited(widget, key);
    if (!value.isNull() && !dkDictFind(whole, key)) dkDictPut(whole, key, value);
  }
  if (dkAcroFormGetKind(widget) == DKFieldKind::Radio) copied.group = dkFieldGetName(widget);
  copied.widget = dkObjCopyToDoc(copied.holder.get(), doc, DKObj(whole)).asDict();
  return copied;
}

// The widget is copied anew from the holder each time, so one copy can be pasted repeatedly.
DKDict* dkDocPasteWidget(DKPage* page, const DKFieldCopy& copied, Point centre) {
  DKDoc* doc = page->doc;
  Rect rect;
  DKDict* widget = copied.widget ? dkObjCopyToDoc(doc, copied.holder.get(), DKObj(copied.widget)).asDict() : nullptr;
  if (!widget || !dkAnnotGetRect(widget, rect)) {
    vnkErrorSet(VNK_MISSING_ARGUMENTS, "There is no field to be pasted");
    return nullptr;
  }
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  const istr name = dkPageGetNewFieldName(page, kind);
  if (!widget->ref) dkDocAddObj(doc, DKObj(widget));
  // The shift leads from the middle of the old rectangle to the centre: from 10 to 50 with a
  // centre at 100 it is 70, which gives 80 to 120.
  const double x = centre.x - (rect.left + rect.right) / 2, y = centre.y - (rect.top + rect.bottom) / 2;
  dkAnnotSetRect(widget, {rect.top + y, rect.left + x, rect.bottom + y, rect.right + x});
  dkDictPut(widget, DKN.P, DKObj::Ref(page->ref));
  dkFormAddFont(doc, dkAcroFormGetTextStyle(doc, widget));
  // What belongs to the field goes from the button, as its group holds it. The button joins the
  // group it was copied from if that is on this page, otherwise a new one under the new name.
  if (kind == DKFieldKind::Radio) {
    DKDict* other = findRadio(page, copied.group);
    for (const DKName key : {DKN.T, DKN.FT, DKN.Ff, DKN.V, DKN.DV}) dkDictRemove(widget, key);
    enterGroup(doc, other ? groupOf(doc, other) : makeGroup(doc, name), widget);
  } else {
    dkDictSetText(widget, DKN.T, name);
    dkArrayAppend(dkDictMakeArray(makeForm(doc), DKN.Fields), DKObj::Ref(widget->ref));
  }
  return dkPageAddAnnot(page, widget) ? nullptr : widget;
}

// Unlinks the widgets from the form but leaves them on their pages; dkPageRemoveAcroForm() does
// both. An empty set never removes the form, even one without fields.
void dkFormRemoveWidgets(DKDoc* doc, const std::unordered_set<const DKDict*>& widgets) {
  const DKDict* form = dkDictGetDict(doc->catalog, DKN.AcroForm);
  std::unordered_set<const DKArray*> seen;
  removeFrom(dkDictGetArray(form, DKN.Fields), widgets, seen);
  for (const DKDict* widget : widgets)  // fields that the form doesn't know
    removeFrom(dkDictGetArray(dkDictGetDict(widget, DKN.Parent), DKN.Kids), widgets, seen);
  // The order in which fields are calculated names them too, and would keep their values in the file.
  DKArray* order = dkDictGetArray(form, kCO);
  // Fields whose Kids have been emptied above go from this list too; it is therefore cleared after
  // the others.
  for (std::uint32_t i = dkArrayGetCount(order); i-- > 0;) {
    const DKDict* field = dkArrayGet(order, i).asDict();
    const DKArray* kids = dkDictGetArray(field, DKN.Kids);
    if (widgets.contains(field) || (kids && kids->count == 0)) dkArrayDelete(order, i);
  }
  // Without fields there is no form: others would still call the document one.
  if (const DKArray* fields = dkDictGetArray(form, DKN.Fields); fields && fields->count == 0 && !widgets.empty())
    dkDictRemove(doc->catalog, DKN.AcroForm);
}

int dkPageRemoveAcroForm(DKPage* page, DKDict* widget) {
  // The place is looked up first, so that nothing changes if the field isn't on the page. It stays
  // valid, as the next call touches only lists of the form.
  const int index = dkPageFindAnnot(page, widget);
  if (index < 0) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "The field is not on this page");
  dkFormRemoveWidgets(page->doc, {widget});
  return dkPageDeleteAnnot(page, index);
}
