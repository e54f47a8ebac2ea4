// What a field is like, in a sheet of pages; new fields begin with what was chosen there last.
#pragma once

#include "dkd/form/dkfieldadd.h"

class CMainFrame;

/// For a field that is to be drawn.
NewFieldProps loadNewFieldDefaults(DKFieldKind kind);

/// Shows the sheet, and changes the field as one step for Undo. A new field is to be named first; others open on the
/// page that was used last.
void EditFieldProperties(CMainFrame& frame, int page, DKDict* widget, bool isNew);
