// The properties of form fields: names, flags, colours, letters, defaults, items, and the groups of radio buttons.
//
// A setter changes nothing when the value is the one that the field has, so that looks which others have drawn stay as
// they are. Each returns whether it changed something; those that can be refused return 0 or an error code.
#pragma once

#include <optional>

#include "dkd/content/dkcolour.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkfield.h"

// ---- Names

/// The last part of the field's name: "town" of "person.town".
istr dkFieldGetPartialName(DKDict* widget);
/// The name of the state in which a check box or radio button is on, which is what the form sends.
void dkAcroFormSetExportValue(DKDoc* doc, DKDict* widget, istrview name);
/// Sets the last part of the field's name; radio buttons have their group's, and tell their export value. Refuses a
/// name that another field has, an empty one, and one with a full stop.
int dkAcroFormSetFieldName(DKDoc* doc, DKDict* widget, istrview name);
/// What that would answer.
int dkAcroFormCheckName(DKDoc* doc, DKDict* widget, istrview name);
istr dkAcroFormGetTooltip(const DKDict* widget);
bool dkAcroFormSetTooltip(DKDoc* doc, DKDict* widget, istrview text);

/// The names of the groups of radio buttons on a page, in the order of Tab.
std::vector<istr> dkPageGetAcroFormRadioGroups(DKPage* page);
// ---- What is seen

bool dkAcroFormSetAnnotFlags(DKDoc* doc, DKDict* widget, std::int64_t flags);
bool dkAcroFormSetFieldFlags(DKDoc* doc, DKDict* widget, std::int64_t flags);

/// The colour of the background (BG) or of the frame (BC); nothing without one.
std::optional<DKRGB> dkAcroFormGetColour(const DKDict* widget, DKName key);
bool dkAcroFormSetColour(DKDoc* doc, DKDict* widget, DKName key, const std::optional<DKRGB>& colour);
bool dkAcroFormSetBorderWidth(DKDoc* doc, DKDict* widget, double width);
DKTextStyle dkAcroFormGetTextStyle(DKDoc* doc, const DKDict* widget);
bool dkAcroFormSetTextFont(DKDoc* doc, DKDict* widget, const DKTextStyle& style);
/// The label of a push button, or the mark of a box: "4lnu8H".
istr dkAcroFormGetCaption(const DKDict* widget);
bool dkAcroFormSetCaption(DKDoc* doc, DKDict* widget, istrview caption);
/// Draws it anew when one of these has changed. Returns 0 or an error code.
int dkAcroFormRestyle(DKDoc* doc, DKDict* widget);

// ---- What it holds

bool dkAcroFormSetQuadding(DKDoc* doc, DKDict* widget, std::int64_t quadding);
bool dkAcroFormSetMaxLen(DKDoc* doc, DKDict* widget, std::int64_t letters);  ///< 0: any
istr dkAcroFormGetDefaultValue(const DKDict* widget);                        ///< as it is shown
bool dkAcroFormSetDefaultValue(DKDoc* doc, DKDict* widget, istrview text);
bool dkAcroFormSetOptions(DKDoc* doc, DKDict* widget, const std::vector<DKFieldOption>& options);
