// What the XML files of other programs have in common.
#pragma once

#include "global/xmltext.h"

/// What XML files begin with.
constexpr char kXMLStart[] = "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\"?>\n";
