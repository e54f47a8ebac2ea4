// Titles that stand over several columns, though most of them are no longer than one.
//
// Text reads on past the title of a section in its own column. Where all columns end above a title and begin anew below
// it, everything above it is read first.
#pragma once

struct VNKPage;

/// Marks these lines (VNKLine::across). The page has its lines, and knows which of them are running heads.
void vnkPageFindTitlesAcross(VNKPage& page);
