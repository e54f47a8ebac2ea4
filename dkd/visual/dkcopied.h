// Whether people who copy a line of a page get what they see of it. Nothing here draws: the source is
// rip/ripcopied.cpp.
#pragma once

struct DKPage;
class VNKProgress;

/// False when words that nobody sees stand beside others in their line: copied, they are one text. Hidden texts by
/// themselves are usual, such as what was recognised in scans, or marks for programs.
bool dkPageCopiesWhatItShows(DKPage* page, VNKProgress* progress = nullptr);
