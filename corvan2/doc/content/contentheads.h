// Headers and footers.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"

struct DKDoc;
struct VNKPage;
struct VNKPageItems;

/// What says at the edge of its page what others have there is a head or a foot, though it was taken for text, or for a
/// row of it.
void vnkItemsTakeHeads(VNKPageItems& items);
/// A letter of one page has its foot far below its text, near the edge: that is one like those of many pages. Gives
/// what consists of texts beside each other, for the footer.
std::vector<DItem> vnkItemsTakeFoot(VNKPageItems& items);
/// Logos and coloured bars that most pages have at one place of their heads or feet, each once. They are taken out of
/// the text, and headers and footers get them when these are known.
std::vector<DItem> vnkItemsTakeLogos(VNKPageItems& items);
void vnkContentAddLogos(const std::vector<DItem>& logos, VNKContent& content);
/// For spreadsheets, which have neither heads nor feet: each stands in the text where the first page has it.
void vnkItemsKeepHeads(VNKPageItems& items, DKDoc* doc);
/// What heads the first page and not those behind it is the head of a letter, though other letters in the file have it,
/// too: text on each of them.
void vnkItemsKeepLetterheads(VNKPageItems& items);
/// Makes headers and footers of what stands at the heads and feet of the pages, with a number that counts on. `sides`:
/// left pages may have their own.
void vnkContentFindHeads(DKDoc* doc, std::vector<DItem> running, bool sides, VNKContent& content);

/// Puts what neither headers and footers nor any text say back into the text, where it stood first, such as the notice
/// on the back of a title. With VNKReadOptions::sides the first page has its own header and footer for that.
void vnkItemsKeepNotes(VNKPageItems& items);

/// Proofs and manuscripts count their lines in the margin: other programs do that themselves. Where few pages have such
/// numbers, they are text after all.
void vnkItemsTakeLineNumbers(VNKPageItems& items, const VNKPage& analysed);
void vnkItemsCountLines(VNKPageItems& items);

/// What is written across most pages, for headers: paragraphs of the entity "Watermark".
std::vector<DItem> vnkItemsTakeWatermarks(VNKPageItems& items);
/// Else it is said on the first page that has it.
void vnkItemsKeepWatermarks(VNKPageItems& items);
