// What has changed between two versions: each change once, and nothing that only moved.
#include <gtest/gtest.h>

#include "corvan2/doc/compare/vnkcompare.h"

namespace {

// Paragraphs are parted by "|", pages by "/". "^" begins a header, "*" a word in another look.
std::vector<VNKComparedPage> pagesOf(std::string_view text) {
  // There is one page at least, even for empty text. Look 0 keeps its defaults and look 1 differs
  // from it in size alone.
  std::vector<VNKComparedPage> pages(1);
  pages.back().looks.resize(2);
  pages.back().looks[1].size = 20;
  // Both counters live outside the lambda: para runs on over page ends, while line starts again at
  // 0 on a new page.
  std::uint32_t para = 0, line = 0;
  const auto add = [&](std::string_view word) {
    VNKComparedPage& page = pages.back();
    // word[0] needs a word that isn't empty, so exactly one space may stand between words and none
    // at the start of the text.
    const bool header = word[0] == '^', other = word[0] == '*';
    const istr letters = istrFromBytes(word.substr(header || other ? 1 : 0));
    VNKComparedWord out;
    out.key = vnkComparedKey(letters);
    // Taken before the letters are appended below, so that it is the offset where this word
    // begins. The page's letters have no spaces between words.
    out.first = static_cast<std::uint32_t>(page.letters.size());
    out.length = static_cast<std::uint32_t>(letters.size());
    out.para = para;
    out.line = line++ / 8;
    out.look = other;
    out.place = Rect{0, 0, 10, 10};
    page.letters += letters;
    // A header word is kept apart from the page's words, with the number of words that stood
    // before it. Its letters are in the page's letters all the same.
    if (header)
      page.running.push_back({letters, out.place, static_cast<std::uint32_t>(page.words.size()), {out}});
    else
      page.words.push_back(out);
  };
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = std::min(text.find(' ', at), text.size());
    const std::string_view word = text.substr(at, end - at);
    // Skips the space as well. After the last word, at lies beyond the size, which ends the loop.
    at = end + 1;
    if (word == "|" || word == "/") {
      // Both marks begin a new paragraph, so no paragraph goes on over a page end.
      ++para;
      if (word == "|") continue;
      // This may move the pages in memory. add() takes pages.back() anew at each call, so it holds
      // no reference to an old place.
      pages.emplace_back();
      pages.back().looks = pages.front().looks;
      line = 0;
      continue;
    }
    add(word);
  }
  return pages;
}

std::string changesOf(std::string_view other, std::string_view open) {
  // row.kind is the index, so the letters must keep the order of the enum's values. The tests
  // expect c for changed words, l for another look, m for moved ones, h for headers and p for
  // pages.
  constexpr char kKinds[] = "cmlhtp";
  std::string out;
  const auto a = pagesOf(other), b = pagesOf(open);
  for (const VNKDifference& row : vnkCompareText(a, b, true).differences) {
    out += kKinds[row.kind];
    // A side with nothing changed still writes "()", so "c()(and) " is a word that only the open
    // version has.
    for (const VNKDifference::Side& side : row.sides)
      out += "(" + istrtoUTF8(side.text.substr(side.changed.first, side.changed.length)) + ")";
    out += ' ';
  }
  return out;
}

// The upper end is left out and a space follows each word: numbered(0, 3) gives "w0 w1 w2 ". Other
// text can therefore be appended directly.
std::string numbered(int from, int to) {
  std::string text;
  for (; from < to; ++from) text += "w" + std::to_string(from) + " ";
  return text;
}

}  // namespace

TEST(Compare, EachChangeIsToldOnce) {
  // The cases have no space at their ends, so begin ends with one and end starts with one. The
  // thirty equal words on either side are paragraphs of their own.
  const std::string begin = numbered(0, 30) + "| ", end = " | " + numbered(40, 70);
  const struct {
    const char *other, *open, *changes;
  } cases[] = {
      {"one two three", "one two three", ""},
      {"one two three", "one 2 three", "c(two)(2) "},
      {"one two three", "one two and three", "c()(and) "},
      {"one two three four", "one four", "c(two three)() "},
      {"the covariance of it", "the covariances of it", "c()(s) "},
      {"a b c d e f g", "a B c D e f g", "c(b c d)(B c D) "},
      {"an exam- ple here", "an example here", ""},
      {"a low-level thing", "a lowlevel thing", ""},
      {"one bold word", "one *bold word", "l(bold)(bold) "},
      // "and" is that behind the sentence that has gone.
      {"saro ko 23 in that of it and so on . and sori sebe", "saro ko and sori sebe",
       "c(23 in that of it and so on .)() "},
      // A whole caption or sentence goes or comes, though the next one begins with the same words.
      {"fig 3 level over time . | fig 1 gain over time . | so", "fig 1 gain over time . | so",
       "c(fig 3 level over time .)() "},
      {"my dog sat . so", "my cat sat . my dog sat . so", "c()(my cat sat .) "},
  };
  for (const auto& each : cases)
    EXPECT_EQ(changesOf(begin + each.other + end, begin + each.open + end), each.changes) << each.open;
}

TEST(Compare, WhatMovesByAPageEndIsNoChangeAndWhatMovesFurtherIsOneRow) {
  // The three runs share no word, so none of them can be matched with a part of another.
  const std::string first = numbered(0, 40), second = numbered(50, 90), third = numbered(100, 140),
                    note = "1 See the other book . ";
  EXPECT_EQ(changesOf(first + "| " + second + "/ " + third, first + "/ " + second + "| " + third), "");
  // A footnote follows its line to the next page.
  EXPECT_EQ(
      changesOf(first + "| " + note + "/ " + second + "| " + third, first + "/ " + second + "| " + note + "| " + third),
      "");
  // The last words of a footnote stand at the foot of the next column, in one of the versions.
  EXPECT_EQ(changesOf(first + "| 1 See the other book for it . | " + second,
                      first + "| 1 See the other book | " + second + "| for it . "),
            "");
  // These twelve words go from the start of the first page to the end of the fourth, which is
  // further than over one page end.
  const std::string moved = numbered(200, 212);
  const std::string far = numbered(300, 340) + "/ " + numbered(400, 440) + "/ " + numbered(500, 540);
  const std::string told = changesOf(moved + "| " + first + "/ " + far, first + "/ " + far + "| " + moved);
  EXPECT_EQ(told.substr(0, 6), "m(w200") << told;
  // A row writes one bracket for each of its two sides, and the words contain none. Two brackets
  // are thus one row; a removal and an insertion told apart would give four.
  EXPECT_EQ(std::count(told.begin(), told.end(), '('), 2) << told;
}

TEST(Compare, HeadersAreOneRowForAllPagesAndPageNumbersAreNone) {
  // Each page has words of its own, so pages are matched by their text whatever their headers say.
  const std::string a = numbered(0, 20), b = numbered(20, 40), c = numbered(40, 60);
  EXPECT_EQ(
      changesOf("^Old-1 " + a + "/ ^Old-2 " + b + "/ ^Old-3 " + c, "^New-1 " + a + "/ ^New-2 " + b + "/ ^New-3 " + c),
      "h(Old-1)(New-1) ");
  // Only the numbers differ here, 1 and 2 against 7 and 8, so no row is expected.
  EXPECT_EQ(changesOf("^P-1 " + a + "/ ^P-2 " + b, "^P-7 " + a + "/ ^P-8 " + b), "");
  // The page in the middle is missing from the other version, so that side is empty and the open
  // one begins with w20.
  EXPECT_EQ(changesOf(a + "/ " + c, a + "/ " + b + "/ " + c).substr(0, 7), "p()(w20");
}
