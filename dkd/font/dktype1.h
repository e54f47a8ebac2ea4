// Type 1 programs: plain text, the second half of which is sealed.
#pragma once

#include <set>
#include <string>

/// Takes glyphs out of a program by their names, with the codes that lead to them. False, with the program as it was,
/// when it is of another kind.
bool dkType1Empty(std::string& program, const std::set<std::string>& names);
