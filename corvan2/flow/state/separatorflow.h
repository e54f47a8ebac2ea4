// Lines between columns begin and end with the text of these.
#pragma once

#include "corvan2/flow/state/flowrows.h"
#include "corvan2/flow/state/flowtext.h"

/// Those of a page that was just read, with the columns that begin beside them.
void vnkFlowFindSeparators(const VNKColumnFlow& flow, const VNKPage& reading, VNKFlowSheet& sheet);
/// Notes how far each piece of the lines has gone down, and how much longer it is.
void vnkFlowStretchSeparators(VNKColumnFlow& flow, const VNKFlowRoom& room);
