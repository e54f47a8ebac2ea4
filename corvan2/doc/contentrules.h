// Ruled lines below and above paragraphs, as headings have them.
#pragma once

class VNKGrounds;
struct VNKPageItems;

/// Gives each line across the page's text to the paragraph next to it, unless a table, a picture or a running head is
/// nearer.
void vnkItemsTakeRules(VNKPageItems& items, const VNKGrounds& grounds);
