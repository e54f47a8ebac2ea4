/*
 * Measures how much white the document leaves between paragraphs and above its notes. A walk over
 * a page, and then over the pages around it, reports the white above paragraphs to a callback. One
 * caller collects the places where two given looks meet, the other judges whether equal looks get
 * equal white; both keep their answer in the flow, so that later calls need no walk. The white
 * above notes comes from a single page instead. A look here is the size of a line and whether it
 * is bold, nothing else.
 */
#include "corvan2/flow/state/whitearound.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <memory>

#include "corvan2/flow/state/flowrows.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "global/vnkerror.h"

namespace {

constexpr double kMost = 6;  // lines of white; then they belong to different things

template <class One, class Other>
bool isAlike(const One& one, const Other& other) {
  return one.bold == other.bold && vnkIsSameSize(one.size, other.size);
}

// In the column of its frame: a title at the left edge may stand below a name at the right one.
const VNKLine* findLineAbove(const VNKPage& page, const Rect& frame, const VNKLine& line) {
  // The lowest of the lines above, whatever galley it belongs to. One whose baseline is hardly
  // higher counts as standing beside the line, not above it.
  const VNKLine* next = nullptr;
  for (const VNKLine& each : page.lines)
    if (each.base > line.base + kVNKSameSize && each.turn == line.turn && each.left < frame.right &&
        each.right > frame.left && (!next || each.base < next->base))
      next = &each;
  return next;
}

using Tell = std::function<void(const VNKLine& above, const VNKLine& below, double white)>;

// Of all paragraphs that stand below others.
void goThroughWhites(const VNKPage& page, double most, const Tell& tell) {
  for (const VNKGalley& galley : page.galleys) {
    for (const VNKPara& para : galley.paras) {
      const VNKLine& first = page.lines[galley.lines[para.first]];
      if (first.running || first.turn != page.mainTurn) continue;
      const VNKLine* above = findLineAbove(page, galley.box, first);
      if (!above || above->running) continue;
      // Counted from the lower reach of the upper line to the upper reach of the lower one, not
      // between baselines. It can be negative where lines are set tight, as only large values are
      // left out.
      const double white = above->base - kFlowDown * above->size - first.base - kFlowUp * first.size;
      if (white < most) tell(*above, first, white);
    }
  }
}

// The nearest pages first, until `isEnough`: reading them takes time.
void goThroughWhites(const VNKColumnFlow& flow, const DKPage* from, const std::function<bool()>& isEnough,
                     const Tell& tell) {
  DKDoc* doc = from->doc;
  const int number = dkDocFindPage(doc, from->ref);
  const auto read = [&](int index) {
    // An index beyond either end of the document, or a page that can't be had, is passed over.
    DKPage* page = index >= 0 && index < dkDocGetPageCount(doc) ? dkDocGetPage(doc, index) : nullptr;
    if (page) goThroughWhites(*vnkPageRead(page), kMost * flow.leading, tell);
  };
  read(number);
  // `isEnough` is asked only before each pair of pages, so callers can get more places than they
  // wanted, and the first page is read in any case.
  for (int away = 1; away <= kPagesAround && !isEnough(); ++away) read(number - away), read(number + away);
  vnkErrorClear();
}

template <class Above, class Below>
std::array<long, 4> keyOf(const Above& above, const Below& below) {
  // Sizes become whole steps, so that small differences share a key: if a step were 0.5, then 10.9
  // and 11.1 would both give 22.
  const auto round = [](double size) { return std::lround(size / kVNKSameSize); };
  return {above.bold, round(above.size), below.bold, round(below.size)};
}

}  // namespace

const std::vector<double>& vnkFlowGetWhiteAround(VNKColumnFlow& flow, const VNKFlowBand& above,
                                                 const VNKFlowBand& below) {
  const auto [known, fresh] = flow.whites.try_emplace(keyOf(above, below));
  std::vector<double>& whites = known->second;
  // An empty list counts as known too, so a pair of looks that was found nowhere isn't searched
  // for again.
  if (!fresh) return whites;
  constexpr std::size_t kEnough = 12;  // places
  goThroughWhites(
      flow, flow.sheets.front().page, [&whites] { return whites.size() >= kEnough; },
      [&](const VNKLine& upper, const VNKLine& lower, double white) {
        if (isAlike(upper, above) && isAlike(lower, below)) whites.push_back(white);
      });
  std::ranges::sort(whites);
  return whites;
}

bool vnkFlowHasEvenWhite(VNKColumnFlow& flow, const DKPage* page) {
  constexpr std::size_t kFewest = 4, kEnough = 24;  // places
  constexpr double kMostOfAll = 0.75;               // of them, that are the same
  constexpr double kLeast = 0.1;                    // lines beyond the white between them
  constexpr double kStretch = 0.4;                  // lines; what differs by more is meant to
  // One answer serves the whole flow, so `page` matters in the first call only.
  if (flow.evenWhite) return *flow.evenWhite;
  std::map<std::array<long, 4>, std::vector<double>> looks;
  std::size_t count = 0;
  goThroughWhites(
      flow, page, [&count] { return count >= kEnough; },
      [&](const VNKLine& above, const VNKLine& below, double white) {
        // Paragraphs that follow each other as closely as lines do tell nothing about white
        // between them, and they don't count towards `kEnough`.
        if (white <= flow.WhiteBetweenLines() + kLeast * flow.leading) return;
        looks[keyOf(above, below)].push_back(white);
        ++count;
      });
  std::ptrdiff_t all = 0, same = 0;
  for (auto& [look, whites] : looks) {
    if (whites.size() < kFewest) continue;
    std::ranges::sort(whites);
    // The middle one rather than the mean, so that a few places with far more white don't shift
    // it.
    const double usual = whites[whites.size() / 2];
    const auto countWithin = [&](double most) {
      return std::ranges::count_if(whites, [&](double white) { return std::fabs(white - usual) < most; });
    };
    all += countWithin(kStretch * flow.leading);
    same += countWithin(kVNKExactly);
  }
  // Four of five equal places are even, but three of four are not, as 0.75 must be exceeded. Where
  // no look was seen often enough, white counts as even.
  flow.evenWhite = all == 0 || static_cast<double>(same) > kMostOfAll * static_cast<double>(all);
  return *flow.evenWhite;
}

// Word processors leave as much white above the line over the notes as below it. Typesetters leave hardly any below it.
std::optional<double> vnkPageGetWhiteAboveNotes(const VNKPage& page, const VNKSurroundings& around, double size) {
  constexpr double kLeastBelow = 2;                            // points
  constexpr double kLeast = 0.15, kMost = 0.3, kUsual = 0.21;  // of its size, that a line reaches below its baseline
  const VNKBlock* notes = nullptr;                             // the highest ones
  for (const VNKBlock& block : page.blocks)
    if (block.kind == VNKBlockKind::Note && block.placed && !block.lines.empty() &&
        (!notes || block.box.top > notes->box.top))
      notes = &block;
  // Zero must not get further, for `size` is a divisor below.
  if (!notes || size == 0) return {};
  const std::vector<Rect>& rules = vnkPageGetObstacles(page, page.mainTurn).rules;
  const VNKLine& first = page.lines[notes->lines.front()];
  const auto rule = std::ranges::find_if(rules, [&](const Rect& each) {
    return each.bottom > first.base && each.top < notes->box.top + 1 && rectOverlapX(each, notes->box);
  });
  if (rule == rules.end()) return {};
  const DKFont* font = page.words[first.words.back()].text->font;
  // The font gives its descent as a negative number, hence the sign; the limits keep odd values of
  // a font out of the result.
  const double down = font && font->face() ? std::clamp(-font->face()->metrics().descent, kLeast, kMost) : kUsual;
  // The text's leading is brought to the size of the notes first, and the tighter of the two
  // counts.
  const double leading = std::min(around.Leading(first.size), around.Leading(size) / size * first.size);
  // What is left beyond the usual distance between lines. With size 8, leading 10 and `down` 0.2,
  // a rule 14 above the baseline leaves 14 - (10 - 1.6) = 5.6; one at 10 leaves 1.6, which is
  // below `kLeastBelow` and gives no answer.
  const double white = rule->bottom - first.base - (leading - down * first.size);
  // The flow takes `kFlowDown` of the size as the reach below a baseline, so the difference to the
  // font's own reach is added for a text of `size`.
  return white < kLeastBelow ? std::nullopt : std::optional(white + (down - kFlowDown) * size);
}
