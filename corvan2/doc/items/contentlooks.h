// How letters and paragraphs look where they are written, which isn't always how they looked on their page.
#pragma once

#include <vector>

#include "dkd/content/dkcolour.h"

struct DItem;
struct ParaInfo;
class VNKGrounds;
struct VNKContent;

/// In layouts text that something covers must not show above the picture of the page.
void vnkParaHide(VNKContent& content, ParaInfo& para);
/// White letters on white paper: spreadsheets hide so what only they count with.
void vnkItemsDropWhite(const VNKContent& content, const VNKGrounds& grounds, std::vector<DItem>& items);
void vnkContentDropSpaces(VNKContent& content);
/// Whether letters of this colour can't be read on white paper.
bool vnkIsLight(const DKRGB& colour);
/// Light letters stood on a ground that flowing text doesn't have, but cells do.
void vnkContentDarkenLetters(VNKContent& content);
