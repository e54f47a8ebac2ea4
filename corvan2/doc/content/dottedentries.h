// Dots that lead from an entry to the number of its page: in another font, or a wider column, as many of them would be
// too many or too few.
#pragma once

struct VNKPageItems;

/// Puts a tab that draws them in their place.
void vnkItemsLeadToNumbers(VNKPageItems& items);
