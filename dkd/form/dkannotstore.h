// Looks in files: what an annotation shows becomes its appearance, which every other program draws too.
#pragma once

#include "dkd/form/dkannotlook.h"

/// Makes a look an object of the document. It gets a stream and resources of its own, since annotations can share what
/// they had; fonts stay shared.
DKRef dkDocAddLook(DKDoc* doc, const DKStream* look);

/// Stores a look in place of all appearances that the annotation had, and lets its rectangle be what the look fills.
/// Returns 0 or an error code.
int dkAnnotStoreLook(DKDict* annot, const DKAnnotLook& look);
