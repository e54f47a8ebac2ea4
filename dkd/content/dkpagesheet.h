// Pages whose content becomes one drawing among others: scaled, or with something on top that stays with it.
//
// The old content turns into a form. What it leaves open ends there, its patterns keep their place in it, and nothing
// of it is interpreted.
#pragma once

#include <string_view>
#include <vector>

#include "dkd/document/dkpage.h"

/// A form on a page. `matrix` leads from it to the page.
struct DKPlacedForm {
  DKRef form;
  DKMatrix matrix;
  bool multiplies = false;  ///< it darkens what lies under it
};

/// Lets a page show these forms and nothing else, the first one at the bottom.
void dkPageSetForms(DKPage* page, const std::vector<DKPlacedForm>& forms);

/// What a page shows within its crop box, as a form of the page's document. Returns 0 or an error code.
int dkPageGetAsForm(DKPage* page, DKRef& form);
