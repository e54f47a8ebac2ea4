// Form fields: what they are, what they hold, and filling them in.
//
// A field is known by one of its widgets, the annotations that show it. What a field is can stand in the widget or in
// one of the dictionaries above it. Its value stands in the field, so that all of its widgets have the same one.
#pragma once

#include <vector>

#include "dkd/document/dkpage.h"

enum class DKFieldKind { None, Button, CheckBox, Radio, Text, Combo, List, Signature };

/// Bits of a field's Ff entry.
enum DKFieldFlag : std::int64_t {
  DK_FIELD_READ_ONLY = 1,
  DK_FIELD_REQUIRED = 2,
  DK_FIELD_MULTILINE = 0x1000,
  DK_FIELD_PASSWORD = 0x2000,
  DK_FIELD_KEEPS_ON = 0x4000,  ///< a click on the radio button that is on leaves it on
  DK_FIELD_RADIO = 0x8000,
  DK_FIELD_PUSH_BUTTON = 0x10000,
  DK_FIELD_COMBO = 0x20000,
  DK_FIELD_FREE_TEXT = 0x40000,  ///< a combo box takes texts that it doesn't list
  DK_FIELD_SEVERAL = 0x200000,   ///< of a list can be chosen
  DK_FIELD_COMB = 0x1000000
};

// ---- What a field is

/// A value of the field, or of one above it.
DKObj dkFieldGetInherited(const DKDict* widget, DKName key);
/// Tx, Btn, Ch or Sig; nullptr without one.
DKName dkFieldGetType(const DKDict* widget);
DKFieldKind dkAcroFormGetKind(const DKDict* widget);
/// Check boxes and radio buttons: what they hold is the name of a state.
constexpr bool dkFieldIsBox(DKFieldKind kind) {
  return kind == DKFieldKind::CheckBox || kind == DKFieldKind::Radio;
}
/// Whether it names its states and has a look for none of them, as some writers leave it.
bool dkFieldIsBoxWithoutLooks(const DKDict* widget);
std::int64_t dkFieldGetFlags(const DKDict* widget);
/// The whole name: "person.town".
istr dkFieldGetName(const DKDict* widget);

/// The dictionary that is the field: the widget itself, or the one above it that has the name.
DKDict* dkFieldGetDict(DKDict* widget);
/// Sets a value of the field, for all of its widgets; null removes it.
void dkFieldPut(DKDoc* doc, DKDict* widget, DKName key, const DKObj& value);

/// The widgets on a page in the order of Tab.
std::vector<DKDict*> dkPageGetWidgets(DKPage* page);
/// Whether the form has a field of this whole name.
bool dkFormHasName(DKDoc* doc, const istr& name);
/// All widgets of a widget's field, on every page, itself among them.
std::vector<DKDict*> dkFieldGetWidgets(DKDoc* doc, DKDict* widget);

/// Gives all fields their looks, where the form leaves them to readers and nobody has signed it.
int dkFormStoreAllLooks(DKDoc* doc);

// ---- What it holds

/// The text, the chosen items as the list shows them with line ends between, or the name of the state that a check box
/// or a group of radio buttons is in.
istr dkAcroFormGetValue(const DKDict* widget);
/// The most letters that people can put into a text field; 0: any.
std::int64_t dkAcroFormGetMaxLen(const DKDict* widget);

struct DKFieldOption {
  istr text;   ///< that is shown
  istr value;  ///< that is stored and sent
};
std::vector<DKFieldOption> dkAcroFormGetOptions(const DKDict* widget);
/// The places of the chosen ones, ascending.
std::vector<int> dkAcroFormGetSelectedIndexes(const DKDict* widget);

/// The name of the state in which a check box or radio button is on.
DKName dkAcroFormGetOnState(DKDoc* doc, const DKDict* widget);
bool dkAcroFormIsOn(DKDoc* doc, const DKDict* widget);

// ---- Filling in. These store the looks of all widgets of the field as well, and return 0 or an error code.

/// Sets the text of a text field; chooses the item of this text in a list or combo box, which can also take any other
/// text where the form allows it.
int dkAcroFormSetValue(DKDoc* doc, DKDict* widget, istrview text);
int dkAcroFormSetSelectedIndexes(DKDoc* doc, DKDict* widget, const std::vector<int>& options);
/// Switches a check box or radio button. Those of its field that have another name for being on go off.
int dkAcroFormSetOn(DKDoc* doc, DKDict* widget, bool on);
/// The same by the name of the state; "Off" switches all of them off.
int dkAcroFormSetState(DKDoc* doc, DKDict* widget, DKName state);
/// Sets what a data file or a default holds, whatever the kind of the field: a text, items by what is stored for them,
/// or the name of a state. Without values the field is empty, or off.
int dkAcroFormApplyValue(DKDoc* doc, DKDict* widget, const std::vector<istr>& values);
/// The values of an entry such as V or DV.
std::vector<istr> dkFieldGetValues(const DKDict* widget, DKName key);
