// Titles of forms, which stand in the middle of the upright lines that part the head of the page.
#pragma once

#include <optional>
#include <utility>

struct VNKGalley;
struct VNKLine;
struct VNKPage;

/// From where to where such a title has room; nothing for any other line. It is larger than text of `textSize`.
std::optional<std::pair<double, double>> vnkLineFindHead(const VNKPage& page, const VNKLine& each, double textSize);
/// Whether a line stands in the middle of a title right above or below it, or has that in its own middle.
bool vnkLineIsInMiddleOfTitle(const VNKPage& page, const VNKLine& each, double textSize);
/// Centres the only paragraph of a frame that isn't, if it is a line in the middle of the others: blanks and signs push
/// it a little aside.
void vnkGalleyCentreTitle(const VNKPage& page, VNKGalley& galley);
