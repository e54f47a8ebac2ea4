// Fills in the named fields of the text (dkd/edit/dkfields.h).
#pragma once

#include <functional>
#include <optional>

#include "dkd/edit/dkfields.h"

/// What a field on a page is to show; nothing when it is to stay.
using VNKFieldText = std::function<std::optional<istr>(const DKDict* field, const DKPage* page)>;

/// Puts texts into the fields of a page as these want it, and counts those that got another one. Returns 0 or an error
/// code.
int vnkPageReplaceFields(DKPage* page, const VNKFieldText& textOf, int& count);
/// The same for all pages.
int vnkDocReplaceFields(DKDoc* doc, const VNKFieldText& textOf, int& count);
