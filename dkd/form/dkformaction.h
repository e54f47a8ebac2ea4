// What buttons of a form do: reset, show and hide fields, take in data, send the form.
//
// An action can have others behind it; each function here does all of its kind. Sending is left to the window, which
// asks here for the address and the data. Scripts are kept and not run.
#pragma once

#include "dkd/form/dkformdata.h"

enum class DKFormAction { None, Submit, Import, Reset, Hide, JavaScript, Other };
/// The kind of a widget's first action.
DKFormAction dkAcroFormGetActionKind(const DKDict* widget);
/// Whether one of its actions is of this kind.
bool dkAcroFormHasAction(const DKDict* widget, DKFormAction kind);

// ---- What the actions say

DKFormFormat dkAcroFormGetSubmitFormat(const DKDict* widget);
std::string dkAcroFormGetSubmitURL(const DKDict* widget);
std::string dkAcroFormGetImportFile(const DKDict* widget);
/// The fields that the first action names.
DKFormSelection dkAcroFormGetActionFields(const DKDict* widget);
/// The fields that are sent.
DKFormSelection dkAcroFormGetSubmitFieldArray(const DKDict* widget);

// ---- Giving a widget a new action. Without names it is for all fields. Each returns 0 or an error code.

int dkAcroFormAddSubmitAction(DKDoc* doc, DKDict* widget, DKFormFormat format, std::string_view url,
                              const std::vector<istr>& names = {});
int dkAcroFormAddResetAction(DKDoc* doc, DKDict* widget, const std::vector<istr>& names = {});
int dkAcroFormAddImportAction(DKDoc* doc, DKDict* widget, std::string_view file);
void dkAcroFormRemoveAction(DKDoc* doc, DKDict* widget);

// ---- Doing them. Each returns 0 or an error code.

/// Gives fields the values that they had at first. Those that can't take them don't keep the others from theirs.
int dkFormReset(DKDoc* doc, const DKFormSelection& selection = {});
int dkAcroFormExecuteResetAction(DKDoc* doc, const DKDict* widget);
int dkAcroFormExecuteHideAction(DKDoc* doc, const DKDict* widget);
/// A file for each of its actions that take in data. A button may name files in the document's own folder only; ""
/// stands for any other, which the user has to choose himself.
std::vector<std::string> dkAcroFormGetImportPaths(DKDoc* doc, const DKDict* widget);
int dkAcroFormExecuteImportAction(DKDoc* doc, const std::vector<std::string>& paths);
/// All three, as a click on the button does them.
int dkAcroFormExecuteActions(DKDoc* doc, const DKDict* widget, const std::vector<std::string>& paths);
