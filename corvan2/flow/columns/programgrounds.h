// Listed programs often stand on a ground. It parts between their lines, as the program does.
#pragma once

#include "corvan2/flow/state/flowrows.h"
#include "corvan2/flow/state/flowtext.h"

/// While room is looked for, each line of a program stands on its own part of the ground. Two lines stay together at
/// each end of the program.
void vnkFlowPartGrounds(std::vector<VNKFlowRow>& rows);
/// Puts together what has stayed in one column. A row is left for each column that has some of the ground.
void vnkFlowJoinGrounds(const VNKColumnFlow& state, VNKFlowRoom& room);
