// Annotations that become a part of their page, for copies from which nobody is to take them off.
#pragma once

#include "dkd/form/dkannot.h"

class VNKProgress;

/// Draws what the page's annotations show into its content. They themselves stay; who wants them gone removes them.
/// Pages on which nothing is to be seen of them aren't touched. With `only` it draws no others. Returns 0 or an error
/// code.
int dkPageMergeAnnots(DKPage* page, const DKAnnotView& view, const std::vector<const DKDict*>* only = nullptr);

/// Makes what the fields of a form show a part of its pages. There is no form then. Buttons that aren't printed go.
/// Returns 0 or an error code.
int dkDocFlattenForm(DKDoc* doc, VNKProgress* progress);
