// Signs of icon fonts: the ticks of a price list, the telephone before a number. Unicode has no characters for them, and
// no other font shows them, so exports have them as pictures among the letters.
#pragma once

struct VNKPageItems;

/// Notes where those of the page stand.
void vnkItemsNoteIcons(VNKPageItems& items);
/// Puts pictures in their place, when all pages are read and nobody looks at their texts any more.
void vnkItemsDrawIcons(VNKPageItems& items);
