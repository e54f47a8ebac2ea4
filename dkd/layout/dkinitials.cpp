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
  std::uint32_t end = 0;      ///< behind its characters
  double size = 0, drop = 0;  ///< from the first baseline to its own
};

Initial findInitial(const DKTLStory& story, std::uint32_t para) {
  Initial initial;
  const std::uint32_t start = dkTLParaStart(story, para), behind = story.paras[para].end;
  for (initial.end = start; initial.end + 1 < behind && initial.end < start + kMost; ++initial.end) {
    const DKTLStyle& style = story.styles[story.chars[initial.end].style];
    if (!dkTLStyleHangs(style)) break;
    initial.size = dkTLStyleGetSize(style);
    initial.drop = -style.shape.f;
  }
  return initial;
}

// How often it is as large as the text behind it; 1 without one.
double ratioOf(const DKTLStory& story, std::uint32_t para) {
  const Initial initial = findInitial(story, para);
  if (initial.size <= 0) return 1;
  const double size = dkTLStyleGetSize(story.styles[story.chars[initial.end].style]);
  return size > 0 && initial.size >= kLeastRatio * size ? initial.size / size : 1;
}

}  // namespace

// How many lines below the first one stand beside the letter.
static double countBeside(const DKTLStory& story, std::uint32_t para, double ratio) {
  const Initial initial = findInitial(story, para);
  const double leading = story.paras[para].props.leading;
  return std::round(initial.drop / (leading > 0 ? leading : kUsualLeading * initial.size / ratio));
}

static double widthOfInitial(const DKTLStory& story, std::uint32_t para) {
  double width = 0;
  for (std::uint32_t i = dkTLParaStart(story, para), end = findInitial(story, para).end; i < end; ++i)
    width += dkTLCharWidth(story, story.chars[i]);
  return width;
}

double dkTLInitialGetPush(const DKTLStory& story, std::uint32_t para, std::size_t line, const DKTLLine* shown) {
  const double ratio = line > 0 ? ratioOf(story, para) : 1;
  if (ratio <= 1) return 0;
  const bool isPushed = shown && shown->push.left > 0 && story.galleys[shown->galley].around.empty();
  const double beside = countBeside(story, para, ratio) + (isPushed ? 1 : 0);
  return static_cast<double>(line) > beside ? 0 : widthOfInitial(story, para);
}

void dkTLInitialNotePush(const DKTLStory& story, DKTLLine& line, std::size_t number) {
  constexpr double kNear = 0.25;  // ems
  const std::uint32_t para = dkTLParaOf(story, line.first);
  const double ratio = number > 0 ? ratioOf(story, para) : 1;
  if (ratio <= 1 || static_cast<double>(number) != countBeside(story, para, ratio) + 1) return;
  const double width = widthOfInitial(story, para),
               in = line.x - story.galleys[line.galley].box.left - story.paras[para].props.start;
  if (std::fabs(in - width) < kNear * static_cast<double>(line.size)) line.push.left = width;
}

DKTLPush dkTLLineFindPush(const DKTLStory& story, const DKTLLine& line, std::size_t number) {
  const std::uint32_t para = dkTLParaOf(story, line.first);
  DKTLPush push;
  if (story.paras[para].props.width == 0)
    push = dkTLGalleyGetPush(story.galleys[line.galley], line.y, static_cast<double>(line.size));
  push.left = std::max(push.left, dkTLInitialGetPush(story, para, number, &line));
  return push;
}

void dkTLInitialNote(DKTLStory& story, std::uint32_t para) {
  constexpr double kSame = 0.001;  // as it is stored
  const double ratio = ratioOf(story, para);
  double& noted = story.paras[para].props.initial;
  if (std::fabs(noted - ratio) > kSame) noted = ratio;
}
