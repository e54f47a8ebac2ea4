// What kind of page it is: how much an edit may move there.
#pragma once

struct DKPage;
struct VNKPage;

/// Whether an edit moves nothing there: on forms that people fill in, and where nobody can read the text, nobody knows
/// what belongs together.
bool vnkPageKeepsPlaces(DKPage* page);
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
