// Lines of text that are made of several objects.
#pragma once

#include "dkd/visual/dkvisual.h"
#include "global/ichar.h"

struct DKPage;

/// Shows another text as dkTextSetString does; what stands behind it on the same line moves along, as far as words
/// follow each other there. Columns of a table stay. Returns 0 or an error code; then the page is as it was.
int dkTextSetStringInLine(DKPage* page, DKText* text, istrview string);
