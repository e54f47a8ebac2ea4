// Scrambled data: settings files, word lists and streams that are not meant to be read in passing. There is no key, so
// nothing that has to stay secret may rely on it.
#pragma once

#include <string>

/// Scrambles bytes in place, and scrambled ones back.
void vnkScrambleBytes(std::string& bytes);

/// Makes a text plain that begins with that mark; any other stays as it is. Tells whether it was scrambled.
bool vnkUnscrambleText(std::string& text);
