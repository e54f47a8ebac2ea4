/*
 * Replaces typed dots between an entry and its closing number by one tab with a dotted leader. The
 * runs of a one-line paragraph are joined to find the dots, whose offsets then lead back into the
 * runs.
 */
#include "corvan2/doc/content/dottedentries.h"

#include <algorithm>

#include "corvan2/doc/items/pageitems.h"
#include "global/ichartype.h"

namespace {

// Where the dots of "Words ..... 12" begin and end, with the blanks around them; `first` is `end` where there are none.
struct Dots {
  std::size_t first, end;
};

Dots findDots(istrview text) {
  constexpr std::ptrdiff_t kFewest = 5;
  constexpr std::size_t kLongest = 4;  // digits
  std::size_t end = text.size();
  while (end > 0 && vnkIsDigit(text[end - 1])) --end;
  std::size_t first = end;
  while (first > 0 && istrview(u". \t").find(text[first - 1]) != istrview::npos) --first;
  // "Intro ..... 12" passes with first 5 and end 12: five dots, two digits.
  const bool entry = first > 0 && end < text.size() && text.size() - end <= kLongest &&
                     std::count(text.begin() + static_cast<std::ptrdiff_t>(first),
                                text.begin() + static_cast<std::ptrdiff_t>(end), u'.') >= kFewest;
  return entry ? Dots{first, end} : Dots{0, 0};
}

void putTab(ParaInfo& para, const Dots& dots) {
  std::size_t at = 0;  // of the run in the text
  bool done = false;
  for (TextRun& run : para.runs) {
    const std::size_t size = run.text.size(), first = std::max(dots.first, at), end = std::min(dots.end, at + size);
    if (first < end) {
      // Dots may spread over several runs: the first takes the tab, the others only lose their
      // share.
      run.text.replace(first - at, end - first, done ? istr() : istr(u"\t"));
      done = true;
    }
    // The old size, as the offsets count in the text before the change.
    at += size;
  }
  // Runs that hold a picture stay, even without text.
  std::erase_if(para.runs, [](const TextRun& run) { return run.text.empty() && run.picture < 0; });
}

}  // namespace

void vnkItemsLeadToNumbers(VNKPageItems& items) {
  constexpr double kOneLine = 1.6;  // of its leading
  for (std::size_t i = items.before; i < items.size(); ++i) {
    ParaInfo* para = items.GetPara(i);
    if (!para || para->fromRight || items[i].box.height() > kOneLine * para->props.leading) continue;
    istr text;
    for (const TextRun& run : para->runs) text += run.text;
    const Dots dots = findDots(text);
    if (dots.first == dots.end) continue;
    putTab(*para, dots);
    // Replaces earlier stops; first 20 and width 400 give 420.
    para->props.tabs = {
        DKTLTab{.at = para->props.first + items[i].box.width(), .kind = DKTLTabKind::End, .leader = U'.'}};
  }
}
