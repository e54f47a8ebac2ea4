// Texts that stand beside each other in the head of a letter or an invoice, each with several lines: who sells, where it
// goes, the number and the date. Read one after the other they would be torn from their places.
#pragma once

struct VNKPageItems;

/// Puts those of the page into tables without lines, each column whole. What belongs to columns of running text stays.
void vnkItemsPlaceBeside(VNKPageItems& items);
