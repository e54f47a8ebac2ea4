// Headings of a content, and what begins a page.
#pragma once

class VNKHeadings;
struct VNKPageItems;

/// Letters to many people, certificates and cards say the same on each page, with another name: what stands at the head
/// and foot of all is their text, and each begins a page.
void vnkItemsPartSeries(VNKPageItems& items);
/// One that was taken for several paragraphs becomes one. Headings that stand at the top of a page each time begin one,
/// and so do slides.
void vnkItemsMarkHeadings(VNKPageItems& items, const VNKHeadings& headings);
