// Names at the left and what belongs to them at the right: opening hours, fees, dates. Each line is a row of its own,
// however short it is and whatever letter it begins with.
#pragma once

#include <vector>

struct VNKGalley;
struct VNKPage;

/// For each line of a frame, whether it is such a name or value. The frames before it know their paragraphs.
std::vector<bool> vnkFindPairedLines(const VNKPage& page, const VNKGalley& galley);
