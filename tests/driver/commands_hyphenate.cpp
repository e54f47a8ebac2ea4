// Words in, a line each, and out again with all hyphens that they may have.
#include <cstdio>
#include <iostream>

#include "global/hyphenate.h"
#include "global/vnkerror.h"
#include "tests/driver/commands.h"

namespace {

int hyphenate(DKDoc*, const Options&, const Words& words) {
  // For "en-gb" the file is hyph-en-gb.tex in the folder of the patterns.
  const auto dict = vnkHyphenGet(DOVRA_HYPHENATION "/hyph-" + words[0] + ".tex");
  if (!dict) return VNK_OPEN_FAILED;
  for (std::string line; std::getline(std::cin, line);) {
    istr word = utf8toistr(line);
    const std::vector<std::uint32_t> places = vnkHyphenateWord(*dict, word);
    // From the last place to the first, because each hyphen moves what follows it. With places 2
    // and 6 "hyphenation" becomes "hyphen-ation", then "hy-phen-ation"; the other way round, the
    // second hyphen would land one letter early.
    for (auto place = places.rbegin(); place != places.rend(); ++place) word.insert(*place, 1, u'-');
    std::puts(istrtoUTF8(word).c_str());
  }
  return 0;
}

const DriverCommand kHyphenate("hyphenate LANGUAGE\n         parts the words of the standard input: en-gb, de-1996 ...",
                               1, 1, hyphenate, false);

}  // namespace
