// Objects of a page by their place in drawing order, which they keep when the page is written and read anew: after a
// save or Undo, what pointed at them is gone.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

struct DKPage;
struct DKVisual;

/// Texts take a place for each of their characters, for reading may cut and join them; everything else takes one.
struct DKVisPlace {
  std::uint32_t first, count;
};

/// Calls `visit` for what has a place: no marks and clips, nor what paints nothing and is not written.
void dkPageForEachPlace(DKPage* page, const std::function<void(DKVisual* visual, const DKVisPlace& place)>& visit);

/// The places of these objects, ascending.
std::vector<DKVisPlace> dkPageGetPlaces(DKPage* page, const std::vector<DKVisual*>& objects);
/// The objects that stand at such places now.
std::vector<DKVisual*> dkPageFindAtPlaces(DKPage* page, const std::vector<DKVisPlace>& places);

/// Whether an object is drawn before another one of its page, which may cover it then.
bool dkVisIsBeneath(const DKVisual* visual, const DKVisual* other);
