// What a page of the web has for paper, besides what it has for windows.
//
// Most pages with such rules took them from a few sets that the web shares: the address of a link comes behind its
// words, titles keep with the text below them, rows, pictures and program text stay whole, and no page has fewer than
// three lines of a paragraph. So where addresses are seen, the others hold, too.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

void vnkStripFollowPaperRules(VNKReadStrip& strip);
