// Words that no author parts, but lines do: "23 September" and "2026", "Maximilian von der" and "Heide".
#pragma once

struct VNKLine;
struct VNKPage;

/// Whether the text of one line waits for that of the line below it: a date isn't over, or a small word ends the line,
/// as "of" and "von der" do. Entries that stand below each other can end so only by chance, and seldom fill their line.
bool vnkLineWaitsFor(const VNKPage& page, const VNKLine& above, const VNKLine& next);
