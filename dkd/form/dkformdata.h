// The values of a form as data of their own: written as FDF, XML or the query of a web address, read from FDF.
#pragma once

#include <functional>
#include <string>

#include "dkd/form/dkfield.h"

enum class DKFormFormat { None, FDF, XML, Query, PDF };

/// The fields that an action names, by their names or widgets. Without a list these are all.
struct DKFormSelection {
  const DKArray* fields = nullptr;
  bool exclude = false;  ///< all but those
  bool buttons = false;  ///< push buttons too
};
/// Calls `each(page, widget)` for the widgets of the selected fields, page by page.
void dkFormForEachWidget(DKDoc* doc, const DKFormSelection& selection,
                         const std::function<void(int page, DKDict* widget)>& each);

/// The values as text; each field stands there once.
std::string dkDocExtractFormText(DKDoc* doc, DKFormFormat format, const DKFormSelection& selection = {});
int dkDocExtractFormToFile(DKDoc* doc, const std::string& path, DKFormFormat format,
                           const DKFormSelection& selection = {});

/// Fills in what an FDF file holds. `filled` counts the fields, and `refused` names those that can't take their value:
/// they don't keep the others out. Only when nothing but these was there it is an error. Returns 0 or an error code.
int dkDocImportForm(DKDoc* doc, const std::string& path, int& filled, std::vector<istr>& refused);
