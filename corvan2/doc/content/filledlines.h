// What somebody has filled in on the lines of a printed form belongs into them.
#pragma once

struct VNKPageItems;

/// Words that stand on a line to write on, as "Name ______", are a text by themselves in the file: they join the text
/// of that line, in place of as much of it.
void vnkItemsFillLines(VNKPageItems& items);
