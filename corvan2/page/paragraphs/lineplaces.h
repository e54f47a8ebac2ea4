// Where a line stands that is a paragraph by itself: this shows how it was set.
#pragma once

#include <cstdint>
#include <span>

struct VNKGalley;
struct VNKLine;
struct VNKPage;
struct VNKParaFacts;

/// Whether justified paragraphs of the page, whose text ends at `edge`, begin like this line and go on where its frame
/// begins. Tables part running text into several frames.
bool vnkLineIsIndented(const VNKPage& page, const VNKGalley& galley, const VNKLine& each, double edge);

/// Whether it ends where other text of the pages around does, but begins later.
bool vnkLineIsAtEnd(const VNKParaFacts& facts, const VNKLine& each);
/// Likewise at the margin of its page, or so near to it that it could hardly go on.
bool vnkLineIsAtMargin(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsBeforeBadge(const VNKParaFacts& facts, const VNKLine& each);
/// A label with its dots, number or box far behind it, which goes on below itself. What explains a word is longer than
/// that, or stands behind a colon.
bool vnkLineLeadsToValue(const VNKPage& page, const VNKLine& each);

bool vnkLineIsInMiddleOfSheet(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsInMiddleOfColumn(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsInMiddleOfCell(const VNKParaFacts& facts, const VNKLine& each);
/// Of a line to sign on.
bool vnkLineIsInMiddleOfRule(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsInMiddleOfShape(const VNKParaFacts& facts, const VNKLine& each);
/// What its scale measures, below the numbers of that and in the middle.
bool vnkLineIsBelowChart(const VNKParaFacts& facts, const VNKLine& each);

/// Whether it begins right behind a picture, as a name beside a portrait does, whatever its middle is.
bool vnkLineIsBehindPicture(const VNKParaFacts& facts, const VNKLine& each);

/// Of the letters of its font, as that tells it: Arabic ones need much more than Latin ones.
double vnkLineGetFontHeight(const VNKLine& line);

/// Whether the first word of the next line, with the blank before it, would have fitted into white of this width.
bool vnkLineHasRoom(double white, const VNKLine& above, const VNKLine& next);
/// Whether these lines of the frame, as those of an address, are short and end in white that has room for more: nobody
/// but their author ended them there.
bool vnkLinesAreInTheOpen(const VNKParaFacts& facts, const VNKGalley& galley, std::span<const std::uint32_t> lines);
