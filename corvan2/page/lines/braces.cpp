/*
 * Collects the one-letter brace words of a page once, then tells by size and place whether a brace
 * parts a line from what follows it; the words are kept as pointers into the page, so its list of
 * words must stay unchanged meanwhile.
 */
#include "corvan2/page/lines/braces.h"

#include <algorithm>

#include "corvan2/page/basics/vnkpage.h"

VNKBraces::VNKBraces(const VNKPage& page) : page_(page) {
  // A size of 0 lets braces of any height in, as the size to compare with is known only when a
  // line is asked about.
  for (const VNKWord& word : page.words)
    if (IsAround(word, 0)) words_.push_back(&word);
}

bool VNKBraces::IsAround(const VNKWord& word, double size, istrview signs) const {
  constexpr double kTall = 1.8;  // times
  const istrview text = vnkWordText(page_, word);
  return word.size > kTall * size && text.size() == 1 && signs.find(text[0]) != istrview::npos;
}

bool VNKBraces::ArePartedBefore(const VNKLine& line, const VNKWord& next) const {
  if (IsAround(page_.words[line.words.back()], next.size, u"{") || IsAround(next, line.size, u"}")) return true;
  return std::ranges::any_of(words_, [&](const VNKWord* brace) {
    const double up = next.base - brace->base;
    return brace->turn == line.turn && brace->left > line.right && brace->right < next.left &&
           up < static_cast<double>(brace->ascent) && up > static_cast<double>(brace->descent) &&
           IsAround(*brace, next.size);
  });
}

bool VNKBraces::ArePartedBefore(const VNKLine& line, const VNKLine& next) const {
  return ArePartedBefore(line, page_.words[next.words.front()]);
}
