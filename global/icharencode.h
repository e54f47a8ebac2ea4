// Text in the encodings of old programs.
#pragma once

#include <functional>
#include <string>

#include "global/ichar.h"

/// Appends UTF-8 text in a named encoding (ICU's names). `lacking` says what stands for a character that it lacks, in
/// ASCII. Returns 0 or an error code.
int istrToEncoding(std::string_view utf8, const char* encoding, const std::function<std::string(char32_t)>& lacking,
                   std::string& bytes);
