// Paragraphs of a page that belong together, and those that don't.
#pragma once

struct VNKContent;
struct VNKPageItems;
struct VNKVocabulary;

/// Text that is drawn twice at nearly the same place has a shadow, or an edge of another colour: it is one.
void vnkItemsDropShadows(VNKPageItems& items);
/// Labels may stand so far from their items that they seem to be texts of their own, and a line may be taken for two
/// where one word touches the next.
void vnkItemsJoinLines(VNKPageItems& items);
/// A column may end within a word that goes on behind notes and pictures, in the next one or on the next page.
void vnkItemsJoinWords(VNKPageItems& items, const VNKVocabulary& known);
/// A sentence may go on at the top of the next page, where notes, tables or pictures end this one or begin that one.
void vnkItemsJoinPages(VNKPageItems& items);
/// Centred lines of nearly one size, as VNKReadLimits::centredSizes says.
void vnkItemsJoinCentred(VNKPageItems& items);
/// Paragraphs that are far from each other, or of other sizes, get text boxes of their own.
void vnkItemsPartFrames(VNKPageItems& items);
/// Tables are as far from the texts around them as they were.
void vnkItemsKeepDistances(VNKPageItems& items);
/// Texts of several lines that stand beside each other without being a table are read one after the other.
void vnkItemsReadInTurn(VNKPageItems& items);
/// The lines of an address or a verse are paragraphs without white between them. Formats that put some between any two
/// need one paragraph instead, whose lines end there.
void vnkContentJoinShortLines(VNKContent& content);
