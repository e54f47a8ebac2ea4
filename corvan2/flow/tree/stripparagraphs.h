// Which lines of a strip are one paragraph, and how high they are.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// What holds all lines of the text with which a line of a browser begins or ends, though its words have elements of
/// their own.
const DKDict* vnkStripFindText(const VNKReadStrip& strip, const VNKStripItem& line, bool end);
/// Lines of paragraphs are as high as they stand apart, and all others as most of these.
void vnkStripFindParagraphs(VNKReadStrip& strip);
/// Whether a paragraph goes on from one line to another, which may be on the next page.
bool vnkStripIsOneText(const VNKReadStrip& strip, std::size_t last, std::size_t next);
