// Brings a document's objects up to date with what was edited.
//
// Edits change pages, texts and fonts in memory, which is fast. What the file says of them is written when somebody
// needs the objects: for a save, a state for Undo, a copy into another document, or a comparison with the file.
#pragma once

struct DKDoc;
class VNKProgress;

/// Writes changed pages, fonts that have got more glyphs, and the page tree into the objects of the document. What is
/// up to date costs nothing. Returns 0 or an error code.
int dkDocSettle(DKDoc* doc, VNKProgress* progress = nullptr);
