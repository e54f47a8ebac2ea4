#include "corvan2/page/paragraphs/rowtexts.h"

#include <algorithm>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

static constexpr double kLongestNumber = 8;  // ems

static bool beginsWordAt(const VNKPage& page, const VNKLine& line, double left) {
  return std::ranges::any_of(
      line.words, [&](std::uint32_t i) { return !page.words[i].blank && vnkIsExactly(page.words[i].left, left); });
}

// Behind a date or a year, which are as wide as each other; else where the line begins, as that of a telephone number,
// or of a day with its month.
static double findBehindNumber(const VNKPage& page, const VNKLine& line) {
  bool white = false;
  istrview before;
  for (auto each = line.words.begin(); each != line.words.end(); ++each) {
    const VNKWord& word = page.words[*each];
    if (word.blank) continue;
    const istrview text = vnkWordText(page, word);
    const bool number = vnkIsNumber(text), apart = white || word.gap;
    if (number == apart || (apart && dkTLIsWithinFigure({}, before, text, {}))) return line.left;
    // "2013 to 2018", "2013 - 2018", "12 double rooms": one phrase.
    const auto next = std::find_if(each + 1, line.words.end(), [&](std::uint32_t i) { return !page.words[i].blank; });
    const bool span = !vnkHasLetter(text) && next != line.words.end() && !page.words[*next].gap &&
                      vnkIsNumber(vnkWordText(page, page.words[*next]));
    if (apart && !word.gap && !text.empty() && (span || vnkIsLower(char32_t{text.front()}))) return line.left;
    if (apart) return word.left < line.left + kLongestNumber * line.size ? word.left : line.left;
    white = word.blankBehind;
    before = text;
  }
  return line.left;
}

void vnkFindRowTexts(VNKPage& page, const VNKGalley& galley) {
  struct Row {
    VNKLine* line;
    double behindNumber;
  };
  std::vector<Row> rows;
  for (const std::uint32_t i : galley.lines) {
    VNKLine& line = page.lines[i];
    if (!line.label && !line.fixed && !line.leader && !line.endsAtEdge)
      rows.push_back({&line, findBehindNumber(page, line)});
  }
  for (const auto& [line, behindNumber] : rows) {
    if (line->textLeft > line->left) continue;
    for (const Row& other : rows) {
      if (other.line == line || !vnkIsExactly(other.line->left, line->left)) continue;
      const double left = other.line->left,
                   begin = other.line->textLeft > left ? other.line->textLeft : other.behindNumber;
      if (begin > left && (other.line->tab ? beginsWordAt(page, *line, begin) : vnkIsExactly(begin, behindNumber)))
        line->textLeft = begin;
    }
  }
}
