// Watermarks of a few words, like those that come with the program.
#pragma once

#include <memory>

#include "global/ichar.h"

struct DKDoc;

/// A page of this size with the words from corner to corner, grey and as large as it allows. nullptr where no font is
/// installed.
std::unique_ptr<DKDoc> dkWordMarkCreate(istrview words, double width, double height);
