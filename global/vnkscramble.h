// Scrambled data: settings files, word lists and streams that are not meant to be read in passing. There is no key, so
// nothing that has to stay secret may rely on it.
#pragma once

#include <string>

/// Scrambles bytes in place, and scrambled ones back.
void vnkScrambleBytes(std::string& bytes);

/// The text as a scrambled file holds it, behind a mark.
std::string vnkScrambleText(std::string text);

/// Makes a text plain that begins with that mark; any other stays as it is. Tells whether it was scrambled.
bool vnkUnscrambleText(std::string& text);

/// Writes the plain text of a scrambled file into another one. Returns 0 or an error code.
int vnkUnscrambleFile(const std::string& source, const std::string& destination);
