// What kind of page it is: how much an edit may move there.
#pragma once

#include <cstdint>

struct DKPage;
struct VNKPage;

enum class VNKPageMoves : std::uint8_t {
  All,      ///< that makes room for the text
  NoRows,   ///< but for rows of tables: sheets of cards, floor plans and diagrams have none, whatever it looks like
  Nothing,  ///< forms that people fill in, and text that nobody can read: nobody knows what belongs together there
};
VNKPageMoves vnkPageGetMoves(DKPage* page);
inline bool vnkPageKeepsPlaces(DKPage* page) {
  return vnkPageGetMoves(page) == VNKPageMoves::Nothing;
}
/// Whether it has fields that people fill in.
bool vnkPageHasFields(const DKPage* page);
/// Whether fields belong to many of its lines: what is printed there stays beside them. A contract that is only signed
/// in some is none.
bool vnkPageIsForm(DKPage* page);
/// The size of most of its letters, before anybody typed there.
double vnkPageGetTextSize(DKPage* page);
/// Whether a page is one of a presentation, below a title of its own: no text goes on there.
bool vnkPageIsSlide(const VNKPage& page);
/// Whether a page has so many objects that nobody can look at all of them for each key.
bool vnkPageIsMap(const DKPage* page);
