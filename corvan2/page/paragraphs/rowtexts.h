// Programmes, lists of dates and what is asked: "05/20  The title", "Office hours:  Sunday". Their texts begin at one
// place, and there begin their second lines, too.
#pragma once

struct VNKGalley;
struct VNKPage;

/// Fills in where texts begin behind the first words of such lines, see VNKLine::textLeft.
void vnkFindRowTexts(VNKPage& page, const VNKGalley& galley);
