// Messages of the engine in the language of the interface.
//
// Messages are written in English in the code and looked up here before they are shown. The table is a text file
// with one entry a line: the English text, a tab, the localised text. In both \n, \r and \t stand for the characters,
// and a backslash before the line's end continues the text on the next line. English needs no table.
#pragma once

#include <string>

/// Loads the process's table; replaces an earlier one. Returns 0 or an error code.
int dkGStrInit(const std::string& path);
void dkGStrFree();

/// The localised text, or `english` itself. Texts with printf conversions are used only when the translation has the
/// same ones in the same order. The result lives until the table is replaced.
const char* dkGStrLookup(const char* english);
