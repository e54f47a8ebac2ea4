// Redacted words where no text is: in names that people gave to places, layers, styles, buttons and properties, in
// what page content says besides its drawings, in notes within pictures, and in what programs keep for themselves.
#pragma once

struct DKDoc;
class DKKeptObjects;
class VNKProgress;

/// For one save: the document keeps its own. Names change everywhere alike, and stay different. Returns 0, or an error
/// code when `progress` stopped it.
int dkDocCleanNames(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress);
