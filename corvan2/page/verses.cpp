#include "corvan2/page/verses.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/vnkpage.h"
#include "global/ichartype.h"

namespace {

// Lines as far from each other, in one size.
struct Stanza {
  std::size_t first = 0, end = 0;
};

class VerseFinder {
 public:
  VerseFinder(const VNKPage& page, const VNKGalley& galley, double edge) : page_(page), galley_(galley), edge_(edge) {}

  // Running text has room for the next word only where a sentence ended, so capital letters in the middle of one,
  // behind a comma and white, are those of verses. One frame may hold several songs with their titles.
  std::vector<bool> Find() const {
    constexpr std::size_t kFewest = 2, kOneIn = 4;
    std::vector<bool> verses(count());
    std::size_t broken = 0, commas = 0, lines = 0;
    for (Stanza stanza{}; stanza.first < count(); stanza.first = stanza.end) {
      stanza.end = findEnd(stanza.first);
      if (stanza.end - stanza.first < 2 || !beginsAnew(stanza)) continue;
      for (std::size_t i = stanza.first; i < stanza.end; ++i) {
        verses[i] = true;
        if (i == stanza.first || !isBroken(line(i - 1), line(i))) continue;
        ++broken;
        commas += endsWithComma(line(i - 1));
      }
      lines += stanza.end - stanza.first;
    }
    if (commas < 1 || broken < kFewest || broken * kOneIn < lines) verses.assign(count(), false);
    return verses;
  }

 private:
  const VNKLine& line(std::size_t i) const { return page_.lines[galley_.lines[i]]; }
  std::size_t count() const { return galley_.lines.size(); }

  std::size_t findEnd(std::size_t first) const {
    constexpr double kSameSize = 0.1, kMoreSpace = 1.18;  // points; times the white between lines
    constexpr double kFarthest = 2.2;  // ems from line to line; "Yours sincerely," and a name stand farther apart
    std::size_t end = first + 1;
    for (double least = HUGE_VAL; end < count(); ++end) {
      const double apart = line(end - 1).base - line(end).base;
      if (std::fabs(line(end).size - line(first).size) > kSameSize || apart > kMoreSpace * least ||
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
      if (each.hyphen || each.fixed || each.leader || each.tab || each.endsAtEdge || (i > stanza.first && each.label) ||
          !beginsWithCapital(each))
        return false;
    }
    return true;
  }

  bool beginsWithCapital(const VNKLine& each) const {
    const istr text = vnkLineText(page_, each);
    const auto letter = std::ranges::find_if(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); });
    return letter != text.end() && vnkToLower(*letter) != *letter;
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
