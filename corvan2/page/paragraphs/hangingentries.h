// Lists of books, indexes, dictionaries: their entries begin at the edge, and what has no room there is set in below.
#pragma once

struct VNKGalley;
struct VNKPage;

/// Where lines begin that go on with the entry above them; HUGE_VAL in a frame of other text. It breaks at `edge`.
double vnkFindHangingLines(const VNKPage& page, const VNKGalley& galley, double edge);
