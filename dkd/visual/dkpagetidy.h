// Tidies the objects of content that was just read, so that people find texts and pictures and not the traces of the
// program that made the file. Nothing looks different by it, and it does not count as a change.
//
// Many programs clip every line of text to its own box, or everything to the page. Such clips cut nothing, but objects
// that are moved vanish behind them: they go, and so do clips and marks around nothing.
#pragma once

struct DKPageContent;

void dkContentTidy(DKPageContent& content);
