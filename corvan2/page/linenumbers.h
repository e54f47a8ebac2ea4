// Manuscripts and editions of old texts count their lines in the margin. These numbers are no text: they stand beside it.
#pragma once

struct VNKPage;

/// Marks the words that do so (VNKWord::countsLines).
void vnkPageFindLineNumbers(VNKPage& page);
