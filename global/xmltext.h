// Texts within XML.
#pragma once

#include <string>
#include <string_view>

#include "global/ichar.h"

/// Appends a text to UTF-8 markup, in content or within quotes. Characters that XML forbids are left out.
void xmlAppendText(std::string& markup, istrview text);

/// The same for UTF-8.
std::string xmlText(std::string_view text);
