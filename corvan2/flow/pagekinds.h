// Pages on which text that grows moves less than elsewhere, or nothing.
#pragma once

struct DKPage;

bool vnkPageHasFields(const DKPage* page);
/// Whether all keeps its place there while people type: what others fill in, and text that nobody can read, for then
/// nobody knows what belongs together.
bool vnkPageKeepsPlaces(DKPage* page);
/// Whether it is a sheet of cards (vnkPageIsCardSheet), a floor plan or a diagram: what is typed into one card or room
/// moves nothing else.
bool vnkPageHasLooseTexts(DKPage* page);
