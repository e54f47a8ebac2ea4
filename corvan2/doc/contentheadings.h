// Headings of a content, and what begins a page.
#pragma once

class VNKHeadings;
struct VNKPageItems;

/// Large letters at the head of some pages are titles: slides that go on have the same one.
void vnkItemsTakeTitles(VNKPageItems& items);
/// One that was taken for several paragraphs becomes one. Headings that stand at the top of a page each time begin one,
/// and so do slides.
void vnkItemsMarkHeadings(VNKPageItems& items, const VNKHeadings& headings);
