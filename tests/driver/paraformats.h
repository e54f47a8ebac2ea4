// Formats of paragraphs as the words of a command: "align=centre start=18 first=-18 tab=L72,R400. list=bullets".
#pragma once

#include <string>

#include "dkd/edit/dkparaformat.h"

std::string writeParaFormat(const DKTLParaProps& props);

/// Takes one word. False when it is none for paragraphs.
bool readParaFormat(const std::string& word, DKTLParaFormat& format);
