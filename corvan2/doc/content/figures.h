// Charts, diagrams and plans whose labels would be strewn over the page: they are pictures with all that is written in
// them.
//
// Nobody tells a drawing by its lines, which tables and forms have, too. It is one when its caption says so, when
// arrows lead from one thing to another, when curves run beside the figures of an axis, or when two axes have marks.
// Running text and tables in it mean more than what is drawn around them.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKBlock;
struct VNKPage;

/// Where they stand on the shown page; `shown` leads there from page space. The blocks of the page are known: those
/// that count as pictures already aren't looked at.
std::vector<Rect> vnkPageFindFigures(const VNKPage& page, const DKMatrix& shown);

/// Whether it is a chart, with marks and figures along its axes: all words of the block are a part of it.
bool vnkBlockHasAxes(const VNKPage& page, const VNKBlock& block, const DKMatrix& shown);

/// A drawing with the frames around its parts and the lines that lead there, which may reach farther than what they
/// hold. What lies around other texts is none of it.
Rect vnkPageGetWithFrames(const VNKPage& page, const DKMatrix& shown, const Rect& figure);
