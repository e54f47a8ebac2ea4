// Frames that the page tells of by itself, because their text was edited before.
//
// They hold as long as their text stands there line by line. Whatever happened to it otherwise, analysis finds out.
#pragma once

#include <cstdint>
#include <functional>

struct VNKGalley;
struct VNKLine;
struct VNKPage;

/// Makes their lines; `add` puts a word into one.
void vnkPageTakeStoredLines(VNKPage& page, const std::function<void(VNKLine&, std::uint32_t)>& add);
/// Forgets stored frames whose lines don't stand there as they were. True when there are some: the lines are to be
/// found anew then.
bool vnkPageDropTornFrames(VNKPage& page);
/// Whether a stored line had no room in its frame, so that nobody sees it.
bool vnkLineIsOverset(const VNKPage& page, const VNKLine& line);
/// The paragraphs of a stored frame.
void vnkGalleyReadParas(const VNKPage& page, VNKGalley& galley);
