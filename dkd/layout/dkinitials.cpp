/*
 * Measures enlarged letters that hang at the start of a paragraph and tells how far the lines
 * beside them are pushed in. findInitial works this out anew from the styles at each call, and the
 * other functions build on it. Only the push of a line and the ratio of a paragraph are stored.
 */
#include "dkd/layout/dkinitials.h"

#include <algorithm>
#include <cmath>

#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"

namespace {

constexpr double kLeastRatio = 1.5;  // of the text behind it
constexpr std::uint32_t kMost = 3;   // letters and quotes
constexpr double kUsualLeading = 1.2;

struct Initial {
  double ratio = 1;   ///< how often it is as large as the text behind it; 1 without one
  double width = 0;   ///< of its characters
  double beside = 0;  ///< lines below the first one that stand beside it
};

Initial findInitial(const DKTLStory& story, std::uint32_t para) {
  const std::uint32_t start = dkTLParaStart(story, para), behind = story.paras[para].end;
  double size = 0, drop = 0, width = 0;
  std::uint32_t end = start;
  // Stops one short of the paragraph's end, so that a character is left whose size can be
  // compared. Widths add up, while size and drop are those of the last hanging character.
  for (; end + 1 < behind && end < start + kMost; ++end) {
    const DKTLStyle& style = story.styles[story.chars[end].style];
    if (!dkTLStyleHangs(style)) break;
    size = dkTLStyleGetSize(style);
    drop = -style.shape.f;
    width += dkTLCharWidth(story, story.chars[end]);
  }
  const double usual = size > 0 ? dkTLStyleGetSize(story.styles[story.chars[end].style]) : 0;
  if (usual <= 0 || size < kLeastRatio * usual) return {};
  const double leading = story.paras[para].props.leading;
  // At 36 over a usual 12, with a drop of 28.8 and no leading set, this gives a ratio of 3 and
  // 28.8 / 14.4 = 2 lines beside it.
  return {size / usual, width, std::round(drop / (leading > 0 ? leading : kUsualLeading * usual))};
}

}  // namespace

double dkTLInitialGetPush(const DKTLStory& story, std::uint32_t para, std::size_t line, const DKTLLine* shown) {
  if (line == 0) return 0;
  const Initial initial = findInitial(story, para);
  const bool isPushed = shown && shown->push.left > 0 && story.galleys[shown->galley].around.empty();
  return static_cast<double>(line) > initial.beside + (isPushed ? 1 : 0) ? 0 : initial.width;
}

void dkTLInitialNotePush(const DKTLStory& story, DKTLLine& line, std::size_t number) {
  constexpr double kNear = 0.25;  // ems
  if (number == 0) return;
  const std::uint32_t para = dkTLParaOf(story, line.first);
  const Initial initial = findInitial(story, para);
  // Only the line right behind the counted ones is in doubt; its noted push is what
  // dkTLInitialGetPush goes by later.
  if (initial.ratio <= 1 || static_cast<double>(number) != initial.beside + 1) return;
  const double in = line.x - story.galleys[line.galley].box.left - story.paras[para].props.start;
  // At size 12 and a width of 30, an indent between 27 and 33 counts as pushed.
  if (std::fabs(in - initial.width) < kNear * static_cast<double>(line.size)) line.push.left = initial.width;
}

DKTLPush dkTLLineFindPush(const DKTLStory& story, const DKTLLine& line, std::size_t number) {
  const std::uint32_t para = dkTLParaOf(story, line.first);
  DKTLPush push;
  if (story.paras[para].props.width == 0)
    push = dkTLGalleyGetPush(story.galleys[line.galley], line.y, static_cast<double>(line.size));
  // The larger push wins, they don't add up: 20 and 30 give 30.
  push.left = std::max(push.left, dkTLInitialGetPush(story, para, number, &line));
  return push;
}

void dkTLInitialNote(DKTLStory& story, std::uint32_t para) {
  constexpr double kSame = 0.001;  // as it is stored
  const double ratio = findInitial(story, para).ratio;
  double& noted = story.paras[para].props.initial;
  // A noted 3 stays when 3.0004 is measured; without an initial it becomes 1.
  if (std::fabs(noted - ratio) > kSame) noted = ratio;
}
