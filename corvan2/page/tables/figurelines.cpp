/*
 * Turns loose words into lines from top to bottom, each with its texts from left to right. Words
 * are grouped by their base, then each one either joins the text before it or begins a new one,
 * depending on the white between them, on known column edges and on whether they form a range of
 * years. Digits, letters and extents add up along the way, so that callers can tell figures from
 * names without reading the words again.
 */
#include "corvan2/page/tables/figurelines.h"

#include <cmath>
#include <functional>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "global/ichartype.h"

bool VNKFigureLine::IsBeside(const VNKFigureLine& other) const {
  // The height of this line is what counts, not that of the other, so the answer may differ when
  // the two are swapped.
  return vnkIsInRow(base, other.base, top - bottom);
}

// "(2)" behind a figure.
static bool isNote(istrview text) {
  constexpr std::size_t kLongest = 4;
  // The text must not be empty, as its first character is read. "(12)" is a note, "(123)" is too
  // long.
  return text.size() <= kLongest && text.front() == u'(' && text.back() == u')';
}

bool vnkIsYear(istrview text) {
  constexpr std::size_t kLength = 4;
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  if (text.size() < kLength || !(text.starts_with(u"19") || text.starts_with(u"20"))) return false;
  const istrview year = text.substr(0, kLength), behind = text.substr(kLength);
  // Behind the year may stand nothing, a lone dash or slash, or one with two to four digits:
  // "2019-20" and "2019/2020" pass, "2019-5" does not.
  return std::ranges::all_of(year, isDigit) &&
         (behind.empty() ||
          (behind.size() != 2 && behind.size() <= kLength + 1 &&
           istrview(u"-/\u2013").find(behind[0]) != istrview::npos && std::ranges::all_of(behind.substr(1), isDigit)));
}

static VNKLineText readWord(const VNKPage& page, const VNKWord& word) {
  const istrview text = vnkWordText(page, word);
  const auto count = [text](bool (*is)(char32_t)) {
    return static_cast<int>(std::ranges::count_if(text, [is](ichar c) { return is(char32_t{c}); }));
  };
  const char32_t first{text.front()};
  return {word.left,         word.right,        1,
          count(vnkIsDigit), count(vnkIsAlpha), vnkIsLower(first) || first == U'(',
          isNote(text),      vnkIsYear(text),   word.base};
}

static bool arePartedAt(const VNKTextEdges& edges, const VNKLineText& last, const VNKLineText& next) {
  constexpr double kOver = 1;  // points
  const auto isBetween = [&](double edge) { return edge > last.right - kOver && edge < next.left + kOver; };
  const auto isEnd = [&](double end) {
    return vnkIsSamePlace(last.right, end) && next.left > last.right + kVNKSamePlace;
  };
  // An edge between figures parts nothing but two figures, while the end of a column of figures
  // parts any texts if the first one ends there and the next stands clear of it.
  return (last.IsFigure() && next.IsFigure() && std::ranges::any_of(edges.figures, isBetween)) ||
         std::ranges::any_of(edges.names, isEnd);
}

// "2006 - 2010", whose dash stands as far from one year as from the other. Between other figures it may be a cell of
// its own, in which there is nothing.
static bool isRange(const VNKPage& page, std::span<const VNKWord* const> words) {
  constexpr istrview kDashes = u"-\u2013\u2212";
  constexpr double kMost = 0.9, kSame = 0.1;  // ems of white
  if (words.size() < 3) return false;
  const VNKWord &from = *words[0], &dash = *words[1], &to = *words[2];
  const double before = dash.left - from.right, behind = to.left - dash.right;
  const istrview sign = vnkWordText(page, dash);
  // At size 10, gaps of 5 and 5.5 make a range, but 5 and 7 do not, as they differ by more than 1.
  return sign.size() == 1 && kDashes.find(sign[0]) != istrview::npos && vnkIsYear(vnkWordText(page, from)) &&
         vnkIsYear(vnkWordText(page, to)) && std::max(before, behind) < kMost * dash.size &&
         std::fabs(before - behind) < kSame * dash.size;
}

// `goesOn`: it belongs to the text before it, whatever is between them.
static void addWord(const VNKPage& page, const VNKWord& word, bool goesOn, const VNKTextEdges& edges,
                    VNKFigureLine& line) {
  constexpr double kApart = 0.4, kTyped = 0.9;  // ems of white, more than a blank has
  constexpr double kTouches = 0.1;              // ems between letters that were placed one by one
  const VNKLineText text = readWord(page, word);
  line.base = std::min(line.base, word.base);
  line.top = std::max(line.top, word.base + static_cast<double>(word.ascent));
  line.bottom = std::min(line.bottom, word.base + static_cast<double>(word.descent));
  line.size = std::max(line.size, word.size);
  const double apart = word.follows && vnkPageIsFixedFont(page, word.text->font) ? kTyped : kApart;
  VNKLineText* last = line.texts.empty() ? nullptr : &line.texts.back();
  // A word that goes on skips both tests, the white and the edges. Otherwise, at size 10, a gap of
  // 4 begins a new text, or one of 9 where typed letters need more room.
  if (!last || (!goesOn && (word.left - last->right >= apart * word.size || arePartedAt(edges, *last, text))))
    return line.texts.push_back(text);
  last->words += word.left - last->right > kTouches * word.size;
  last->right = std::max(last->right, word.right);
  // Digits of a note are left out, so "1250 (2)" still counts four. A joined text is no longer a
  // mere note or year, whatever its parts were.
  last->digits += text.note ? 0 : text.digits;
  last->letters += text.letters;
  last->note = last->year = false;
}

std::vector<VNKFigureLine> vnkFindFigureLines(const VNKPage& page, std::vector<const VNKWord*> words,
                                              const VNKTextEdges& edges) {
  constexpr double kRaised = 0.45;  // ems: exponents belong to their line
  std::ranges::stable_sort(words, std::greater(), &VNKWord::base);
  std::vector<VNKFigureLine> lines;
  for (std::size_t first = 0, end; first < words.size(); first = end) {
    // Measured from the highest word of the line, not from the one before, so that small steps
    // can't chain lines together. At size 10, a word 4 points below a raised exponent still joins
    // its line, one 5 below begins the next.
    for (end = first + 1; end < words.size() && words[first]->base - words[end]->base < kRaised * words[end]->size;)
      ++end;
    std::sort(words.begin() + static_cast<std::ptrdiff_t>(first), words.begin() + static_cast<std::ptrdiff_t>(end),
              [](const VNKWord* a, const VNKWord* b) { return a->left < b->left; });
    VNKFigureLine& line = lines.emplace_back(VNKFigureLine{HUGE_VAL, -HUGE_VAL, HUGE_VAL, 0, {}});
    const std::span<const VNKWord* const> own(words.data() + first, end - first);
    for (std::size_t i = 0; i < own.size(); ++i) {
      // The word may be the dash of a range or its second year, so the three words are tried from
      // one and from two places back.
      const bool goesOn = (i > 0 && isRange(page, own.subspan(i - 1))) || (i > 1 && isRange(page, own.subspan(i - 2)));
      addWord(page, *own[i], goesOn, edges, line);
    }
  }
  return lines;
}
