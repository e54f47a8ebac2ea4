// Poems and songs: their author ended each line, however full it is.
#pragma once

#include <vector>

struct VNKGalley;
struct VNKPage;

/// Which lines of a frame go on in none that follows, for they are verses. Text breaks at `edge`.
std::vector<bool> vnkFindVerses(const VNKPage& page, const VNKGalley& galley, double edge);
