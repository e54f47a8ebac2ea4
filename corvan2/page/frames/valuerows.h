// Values and what they belong to are read together, for those who mark text: a price behind its item, a date before its
// job. Frames go down the page, and may have all prices in one and all items in another.
#pragma once

struct VNKPage;

/// Parts frames where a value stands beside a line of another one. The page has its cells.
void vnkPagePartValues(VNKPage& page);
