// Ruled lines below and above paragraphs, as headings have them, and those to write on.
#pragma once

class VNKGrounds;
struct VNKPageItems;

/// Gives each line across the page's text to the paragraph next to it, unless a table, a picture or a running head is
/// nearer. Lines to write on go to their label, or to what stands below them beside others.
void vnkItemsTakeRules(VNKPageItems& items, const VNKGrounds& grounds);
