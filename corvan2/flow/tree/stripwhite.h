// White between the things of a strip: that of paragraphs, of blank lines, and what a cut has taken.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// How far paragraphs stand apart, and how high their lines are. More white between them is that of blank lines.
void vnkStripFindSpacing(VNKReadStrip& strip);
/// White that is too high to lie between two paragraphs, or above a title.
void vnkStripFindBlankLines(VNKReadStrip& strip);
/// Those within a text of a browser, such as program code. Other white there is that of boxes.
void vnkStripFindBlankLinesWithin(VNKReadStrip& strip);
/// A browser parts no row from the white above its text: where one begins a page with that, others like it do, too.
void vnkStripFindWhiteOfRows(VNKReadStrip& strip);
/// As others of these kinds stand below each other.
double vnkStripFindGap(const VNKReadStrip& strip, std::size_t last, std::size_t next);
/// The white between the text of a row and the line above it, as in others. None without such lines.
std::optional<double> vnkStripFindWhiteInRow(const VNKReadStrip& strip, std::size_t text);
/// Buttons of a browser stand in lines that are higher than they are. Nobody knows which part of the white above one is
/// its line's, and which goes where it begins a page: each is taken for a half.
void vnkStripFindWhiteOfButtons(VNKReadStrip& strip);
