// The mark on the pages of a document that somebody still has to approve: a pale text across each page.
//
// It is an annotation under all others, so that links stay within reach and edits of the page leave it alone.
#pragma once

#include "global/ichar.h"

struct DKDoc;

/// Puts a text across every page, in place of the one that was there; an empty text only takes that away. That is no
/// change by the user. Returns 0 or an error code.
int dkDocSetApprovalMark(DKDoc* doc, istrview text);
