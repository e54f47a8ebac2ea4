// What a document does to its pages when nobody asks it to.
#pragma once

#include "global/ichar.h"

struct DKDict;
struct DKDoc;

/// Whether people may first see only a part, or actions that begin with opening, printing or turning pages, or
/// with what shows no button, can show something else. Scripts are read as text, never run: those that only get
/// functions ready, or tell the reader something, change nothing.
bool dkDocChangesItself(DKDoc* doc);

/// The script of an action, or nothing.
istr dkActionGetScript(const DKDict* action);
