// Links as other formats write them.
#pragma once

#include <string>

#include "dkd/form/dklink.h"

/// The address of a link to the web, to mail or to a file, without letters that may not stand in one; empty for others.
std::string exportGetAddress(const DKLink& link);
