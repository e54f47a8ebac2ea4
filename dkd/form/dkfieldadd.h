// New form fields, and fields that go.
#pragma once

#include <memory>
#include <optional>
#include <unordered_set>

#include "dkd/content/dkcolour.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkfield.h"

/// What a new field is to be like.
struct NewFieldProps {
  std::optional<DKRGB> background, borderColour;
  double borderWidth = 1;
  DKTextStyle text{"Helv", 12, "0 g"};
  std::int64_t annotFlags = 4;  ///< DKAnnotFlag
  std::int64_t fieldFlags = 0;  ///< DKFieldFlag, but for those that make the kind
  std::int64_t quadding = 0;    ///< 0 left, 1 centred, 2 right
  int maxLen = 0;               ///< 0: any
  char checkChar = 0;           ///< "4lnu8H": check, circle, square, diamond, cross, star; 0 for the usual one
};

/// Puts a new field on a page, on top of what is there and upright as the page is shown. A radio button joins the group
/// of `join` when that lies on this page. A signature shows nothing until it is signed. nullptr, with an error, when
/// there can be no such field.
DKDict* dkPageAddWidget(DKPage* page, const NewFieldProps& props, DKFieldKind kind, const Rect& rect,
                        DKDict* join = nullptr);
/// "Text-3-1": the kind, the page's number and the first number that no field has.
istr dkPageGetNewFieldName(DKPage* page, DKFieldKind kind);

/// Lets the form have the font that a style names, or other programs could not edit the field.
void dkFormAddFont(DKDoc* doc, const DKTextStyle& style);

/// Moves a radio button to the group of this name on its page, or to a new one. It is off then. Returns 0 or an error
/// code.
int dkAcroFormMoveToRadioGroup(DKPage* page, DKDict* widget, const istr& name);

/// A field that was copied. It stays what it is, whatever becomes of its document.
struct DKFieldCopy {
  std::unique_ptr<DKDoc> holder;
  DKDict* widget = nullptr;
  istr group;  ///< of a radio button
};
DKFieldCopy dkAcroFormCopyWidgetDict(DKDoc* doc, const DKDict* widget);
/// Puts a copy on a page, with a name of its own and about a point of the page's space. A radio button joins its group
/// when that is on this page too. nullptr, with an error, when there can be no such field.
DKDict* dkDocPasteWidget(DKPage* page, const DKFieldCopy& copied, Point centre);

/// Takes widgets out of the form before they go. A field goes with the last of its widgets, and the form with its last
/// field.
void dkFormRemoveWidgets(DKDoc* doc, const std::unordered_set<const DKDict*>& widgets);
/// Takes a widget off its page and out of the form. Returns 0 or an error code.
int dkPageRemoveAcroForm(DKPage* page, DKDict* widget);
