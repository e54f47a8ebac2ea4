// Text that runs around pictures. Lines beside one keep out of its place, on the side with more room.
#pragma once

#include "dkd/layout/dktlstory.h"

/// How high the middle of letters lies over their baseline, in parts of their size. It decides whether a line stands
/// beside a picture.
constexpr double kMiddleOfLetters = 0.3;

/// How far a line with letters of this size is pushed from the edges of its frame.
DKTLPush dkTLGalleyGetPush(const DKTLGalley& galley, double baseline, double size);
