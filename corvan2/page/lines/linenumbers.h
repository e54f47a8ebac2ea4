// Manuscripts and editions of old texts count their lines in the margin. These numbers are no text: they stand beside
// it.
#pragma once

struct Rect;
struct VNKPage;

/// Marks the words that do so (VNKWord::countsLines).
void vnkPageFindLineNumbers(VNKPage& page);

/// Whether they count most of a page, and text moves along them. Those of a poem or a listing go where its lines go.
bool vnkPageLineNumbersStay(const VNKPage& page);

/// Whether something drawn underlines or frames such a number. `box` is upright, in the page's main turn.
bool vnkIsOfLineNumber(const VNKPage& page, const Rect& box);
