// PDFDocEncoding: the 8-bit form of text strings outside page content.
#pragma once

#include <string>

#include "global/ichar.h"

ichar dkPDFDocToUnicode(unsigned char code);  ///< U+FFFD for the codes without a character

/// False when a character has no code, or when the bytes would read as UTF-16 or UTF-8.
bool dkTextToPDFDoc(istrview text, std::string& bytes);
