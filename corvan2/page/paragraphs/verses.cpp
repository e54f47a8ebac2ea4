#include "corvan2/page/paragraphs/verses.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "global/ichartype.h"

namespace {

// Lines as far from each other, in one size.
struct Stanza {
  std::size_t first = 0, end = 0;
};

class VerseFinder {
 public:
  VerseFinder(const VNKPage& page, const VNKGalley& galley, double edge) : page_(page), galley_(galley), edge_(edge) {}

  std::vector<bool> Find() const {
    std::vector<bool> verses = findByCapitals();
    return std::ranges::count(verses, true) > 0 ? verses : findByLengths();
  }

 private:
  // Running text has room for the next word only where a sentence ended, so capital letters in the middle of one,
  // behind a comma and white, are those of verses. One frame may hold several songs with their titles. Where lines are
  // about as long as each other, many such letters tell it, if nearly all lines have them. Justified ones are text.
  std::vector<bool> findByCapitals() const {
    constexpr std::size_t kFewest = 2, kOneIn = 4, kMany = 6;
    std::vector<bool> verses(count());
    constexpr double kRagged = 1.5;  // ems between the ends of lines
    std::size_t broken = 0, commas = 0, lines = 0, within = 0;
    double shortest = HUGE_VAL, longest = 0;
    for (Stanza stanza{}; stanza.first < count(); stanza.first = stanza.end) {
      stanza.end = findEnd(stanza.first);
      if (stanza.end - stanza.first < 2 || !beginsAnew(stanza)) continue;
      for (std::size_t i = stanza.first; i < stanza.end; ++i) {
        verses[i] = true;
        if (i + 1 < stanza.end) {  // the last line may end anywhere
          shortest = std::min(shortest, line(i).right / line(i).size);
          longest = std::max(longest, line(i).right / line(i).size);
        }
        within += i > stanza.first && !line(i - 1).sentenceEnd && !isInCapitals(line(i));
        if (i == stanza.first || !isBroken(line(i - 1), line(i))) continue;
        ++broken;
        commas += endsWithComma(line(i - 1));
      }
      lines += stanza.end - stanza.first;
    }
    const bool all =
        within >= kMany && longest - shortest > kRagged && 2 * within >= lines && kOneIn * (count() - lines) <= lines;
    if (!all && (commas < 1 || broken < kFewest || broken * kOneIn < lines)) verses.assign(count(), false);
    return verses;
  }

  // Verses may begin with small letters. Then most of them leave much room up to where the longer ones end, as no lines
  // do that were broken at an edge.
  std::vector<bool> findByLengths() const {
    constexpr std::size_t kFewestLines = 4, kFewest = 3;
    constexpr double kMuch = 0.2;  // of the width
    std::vector<Stanza> stanzas;
    std::vector<double> ends;
    for (Stanza stanza{}; stanza.first < count(); stanza.first = stanza.end) {
      stanza.end = findEnd(stanza.first);
      if (!isNarrow(stanza)) continue;
      stanzas.push_back(stanza);
      for (std::size_t i = stanza.first; i < stanza.end; ++i) ends.push_back(line(i).right);
    }
    std::vector<bool> verses(count());
    if (ends.size() < kFewestLines) return verses;
    std::ranges::nth_element(ends, ends.begin() + 1, std::greater<>());  // one line may be too long for the others
    const double much = kMuch * (ends[1] - galley_.box.left);
    std::size_t broken = 0, full = 0, small = 0;
    for (const Stanza& stanza : stanzas) {
      const std::size_t lines = stanza.end - stanza.first;
      std::size_t own = 0, others = 0;
      for (std::size_t i = stanza.first + 1; i < stanza.end; ++i) {
        const VNKLine& above = line(i - 1);
        const bool ended = hasRoom(i, ends[1]) && ends[1] - above.right > much;
        if (!above.sentenceEnd) ++(ended ? own : others);
        small += ended && line(i).lower;
      }
      if (own == 0 || hasGap(stanza, ends[1])) continue;  // a paragraph among them
      broken += own;
      full += others;
      std::fill_n(verses.begin() + static_cast<std::ptrdiff_t>(stanza.first), lines, true);
    }
    if (broken < std::max(kFewest, full)) return std::vector<bool>(count());
    // Titles, names and dates, as in a CV: what begins with a small letter goes on from the full line above.
    for (std::size_t i = 1; i < count() && small == 0; ++i)
      if (line(i).lower && !hasRoom(i, ends[1])) verses[i] = false;
    return verses;
  }
  // Whether the line above has room for the first word of a line.
  bool hasRoom(std::size_t next, double right) const {
    const VNKLine& above = line(next - 1);
    return right - above.right > above.blank + line(next).firstWord;
  }
  // Whether some lines that leave room were broken at an edge of their own, before a picture that may be gone.
  bool hasGap(const Stanza& stanza, double right) const {
    constexpr std::size_t kFewest = 3;
    constexpr double kAlike = 0.8;  // of the longest
    const double left = galley_.box.left;
    for (std::size_t first = stanza.first, end; first < stanza.end; first = end + 1) {
      double longest = 0, shortest = HUGE_VAL;
      for (end = first; end + 1 < stanza.end && hasRoom(end + 1, right); ++end) {
        longest = std::max(longest, line(end).right);
        shortest = std::min(shortest, line(end).right);
      }
      bool even = end - first >= kFewest && shortest - left > kAlike * (longest - left);
      for (std::size_t i = first; i < end && even; ++i) even = !hasRoom(i + 1, longest);
      if (even) return true;
    }
    return false;
  }
  // Text narrower than a column across the page, without anything that other short lines have.
  bool isNarrow(const Stanza& stanza) const {
    constexpr double kWidest = 0.6;       // of the page
    constexpr double kIndent = 4;         // ems
    constexpr std::size_t kFewWords = 2;  // on average; lists and labels have less
    const double widest = kWidest * vnkPageGetSheet(page_, galley_.turn).width();
    std::size_t words = 0;
    for (std::size_t i = stanza.first; i < stanza.end; ++i) {
      const VNKLine& each = line(i);
      if (!isPlain(each) || each.label || each.right - each.left > widest ||
          each.left > galley_.box.left + kIndent * each.size)
        return false;
      words += each.words.size();
    }
    return words > kFewWords * (stanza.end - stanza.first);
  }
  static bool isPlain(const VNKLine& each) {
    return !each.hyphen && !each.fixed && !each.leader && !each.tab && !each.endsAtEdge;
  }

  const VNKLine& line(std::size_t i) const { return page_.lines[galley_.lines[i]]; }
  std::size_t count() const { return galley_.lines.size(); }

  std::size_t findEnd(std::size_t first) const {
    constexpr double kMoreSpace = 1.18;  // times the white between lines
    constexpr double kFarthest = 2.2;    // ems from line to line; "Yours sincerely," and a name stand farther apart
    std::size_t end = first + 1;
    for (double least = HUGE_VAL; end < count(); ++end) {
      const double apart = line(end - 1).base - line(end).base;
      if (!vnkIsSameSize(line(end).size, line(first).size) || apart > kMoreSpace * least ||
          apart > kFarthest * line(end).size)
        break;
      // What stands closer is a text of its own, as below "Dear Sir,".
      if (least < HUGE_VAL && apart * kMoreSpace < least) return end - 1;
      least = std::min(least, apart);
    }
    return end;
  }

  // Its first line may have a number.
  bool beginsAnew(const Stanza& stanza) const {
    for (std::size_t i = stanza.first; i < stanza.end; ++i) {
      const VNKLine& each = line(i);
      if (!isPlain(each) || (i > stanza.first && each.label) || !beginsWithCapital(each)) return false;
    }
    return true;
  }

  bool beginsWithCapital(const VNKLine& each) const {
    const istr text = vnkLineText(page_, each);
    const auto letter = std::ranges::find_if(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); });
    return letter != text.end() && vnkToLower(*letter) != *letter;
  }

  bool isInCapitals(const VNKLine& each) const {
    return std::ranges::none_of(vnkLineText(page_, each), [](ichar c) { return vnkIsLower(char32_t{c}); });
  }

  bool endsWithComma(const VNKLine& each) const {
    return istrview(u",;:").find(vnkLineText(page_, each).back()) != istrview::npos;
  }

  bool isBroken(const VNKLine& above, const VNKLine& next) const {
    constexpr double kSlack = 0.1;  // ems
    return !above.sentenceEnd && edge_ - above.right > above.blank + next.firstWord + kSlack * above.size;
  }

  const VNKPage& page_;
  const VNKGalley& galley_;
  const double edge_;
};

}  // namespace

std::vector<bool> vnkFindVerses(const VNKPage& page, const VNKGalley& galley, double edge) {
  return VerseFinder(page, galley, edge).Find();
}
