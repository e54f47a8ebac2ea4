/*
 * Moves a short text that stands on a fill-in line into the paragraph that has this line, and
 * erases it as an item of its own. One-line paragraphs are compared by position; findBlank then
 * looks for underscores or a leader tab under the middle of the answer, and fill splits the run
 * there. A Blank holds indexes into the runs, so it must be used before these change.
 */
#include "corvan2/doc/content/filledlines.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "corvan2/doc/items/pageitems.h"

namespace {

constexpr double kOneLine = 1.6;                  // of the leading
constexpr double kLowest = -0.3, kHighest = 0.5;  // ems from the foot of the line to that of the answer
constexpr double kWithin = 0.8;                   // of the answer lies over the line's text
constexpr istrview kTyped = u"__";                // else a tab draws the line

/// In the text of a paragraph.
struct Blank {
  std::size_t run, at;
  std::size_t length;  ///< of underscores; 0 for a tab
};

bool isOneLine(const DItem& item, const ParaInfo& para) {
  return item.turn == 0 && !para.runs.empty() && item.box.height() < kOneLine * std::max(para.props.leading, 1.0);
}

// The line that leads over a place: tabs say how far theirs reach, and underscores are about as wide as other letters.
std::optional<Blank> findBlank(const DItem& item, const ParaInfo& para, double place) {
  const double column = item.box.left - para.props.first;
  std::size_t letters = 0, tab = 0, before = 0;
  for (const TextRun& run : para.runs) letters += run.text.size();
  for (std::size_t i = 0; i < para.runs.size(); ++i) {
    const istr& text = para.runs[i].text;
    for (std::size_t at = 0; at < text.size(); ++at) {
      // The first tab in the text goes with the first stop and so on, so stops without a leader
      // must be counted too.
      if (text[at] == u'\t' && para.props.tabs && tab < para.props.tabs->size()) {
        const DKTLTab& stop = (*para.props.tabs)[tab++];
        if (stop.leader && place < column + stop.at) return Blank{i, at, 0};
      } else if (text.compare(at, kTyped.size(), kTyped) == 0) {
        const std::size_t end = std::min(text.find_first_not_of(u'_', at), text.size());
        // In "Name ______" the blank ends at letter 11 of 11, which is the right edge of the box.
        // Its start isn't tested: the first blank that ends behind the place is taken.
        const double share = static_cast<double>(before + end) / static_cast<double>(letters);
        if (place < item.box.left + share * item.box.width()) return Blank{i, at, end - at};
        at = end - 1;
      }
    }
    before += text.size();
  }
  return {};
}

void fill(ParaInfo& line, const Blank& blank, const ParaInfo& answer) {
  TextRun rest = line.runs[blank.run];
  istr& text = line.runs[blank.run].text;
  std::size_t letters = 0;
  for (const TextRun& run : answer.runs) letters += run.text.size();
  // Three letters on six underscores leave three behind the answer. A tab has length 0 and stays
  // at the start of the rest.
  rest.text.erase(0, blank.at + std::min(blank.length, letters));
  text.erase(blank.at);
  if (!text.empty() && text.back() != u' ') text += u' ';
  const auto behind = line.runs.begin() + static_cast<std::ptrdiff_t>(blank.run) + 1;
  const auto end = line.runs.insert(behind, answer.runs.begin(), answer.runs.end());
  line.runs.insert(end + std::ssize(answer.runs), std::move(rest));
}

}  // namespace

void vnkItemsFillLines(VNKPageItems& items) {
  for (std::size_t i = items.before; i < items.size(); ++i) {
    const ParaInfo* answer = items.GetPara(i);
    if (!answer || !isOneLine(items[i], *answer) || !answer->label.empty()) continue;
    const Rect& box = items[i].box;
    for (std::size_t each = items.before; each < items.size(); ++each) {
      ParaInfo* line = items.GetPara(each);
      if (each == i || !line || !isOneLine(items[each], *line)) continue;
      // At a size of 10, a foot 4 points above that of the line gives 0.4 and passes; 6 points
      // give 0.6 and don't.
      const double up = (box.bottom - items[each].box.bottom) / items.GetSize(*answer);
      const double over = std::min(box.right, items[each].box.right) - std::max(box.left, items[each].box.left);
      if (up < kLowest || up > kHighest || over < kWithin * box.width()) continue;
      const std::optional<Blank> blank = findBlank(items[each], *line, rectCentre(box).x);
      if (!blank) continue;
      fill(*line, *blank, *answer);
      // The next item moves to this index, hence the step back; from 0 it wraps, and the loop's
      // increment returns it to 0. `answer` is no longer valid here.
      items.Erase(i--);
      break;
    }
  }
}
