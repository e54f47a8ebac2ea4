// Blocks beside each other of which a browser draws one after the other: each is a text or a list of its own. Tables are
// drawn row by row.
#pragma once

#include <span>
#include <vector>

struct VNKObstacles;
struct VNKPage;
struct VNKWord;

struct VNKDrawnBeside {
  std::vector<double> begins;  ///< ascending; the first one has all before the second
  double top, bottom;          ///< of all of them
};

/// From top to bottom. None where both are running text: these are columns of the page. The words are in drawing order
/// and of one direction.
std::vector<VNKDrawnBeside> vnkFindDrawnBeside(const VNKPage& page, std::span<const VNKWord* const> words,
                                               const VNKObstacles& drawn);
