// The page as the outermost room of its texts: what an edit moves on it.
#pragma once

#include <cstdint>

struct DKDict;
struct DKPage;
struct VNKPage;

enum class VNKPageMoves : std::uint8_t {
  Below,    ///< all that stands below the text
  Frames,   ///< what stands in the same card, box or room: sheets of cards, floor plans, diagrams
  Clauses,  ///< forms: what people fill in stays, and so do its labels; only running text moves what is below it
  Nothing,  ///< text that nobody can read, for then nobody knows what belongs together
};
VNKPageMoves vnkPageGetMoves(DKPage* page);
/// Whether all keeps its place there while people type a few words.
inline bool vnkPageKeepsPlaces(DKPage* page) {
  return vnkPageGetMoves(page) >= VNKPageMoves::Clauses;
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
