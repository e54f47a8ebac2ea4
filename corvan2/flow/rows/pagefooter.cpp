#include "corvan2/flow/rows/pagefooter.h"

#include <algorithm>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"

namespace {

constexpr double kNone = -1e9;

Rect boxOf(const VNKPage& page, const VNKLine& line) {
  return dkRectTransform({line.top, line.left, line.bottom, line.right}, page.turns[line.turn]);
}

// "35 Among ...", "(12) www ..." or "* ...", in smaller letters than the text.
bool beginsNote(const VNKPage& page, const VNKLine& line) {
  constexpr double kSmaller = 0.95;
  if (line.size > kSmaller * page.mainSize || line.words.empty()) return false;
  istr mark(vnkWordText(page, page.words[line.words.front()]));
  if (mark.size() > 2 && mark.front() == u'(' && mark.back() == u')') mark = mark.substr(1, mark.size() - 2);
  return vnkIsNoteMark(mark);
}

// The line over the footnotes: shorter than the text, with nothing but notes and running feet below it.
double findNotes(const VNKPage& page, double row) {
  constexpr double kLongest = 0.6, kShortest = 0.15;  // of the widest line
  constexpr double kHighest = 0.4, kIndent = 3;       // of the sheet; ems
  const Rect& sheet = page.page->cropBox;
  double widest = 0;
  for (const VNKLine& line : page.lines) widest = std::max(widest, line.right - line.left);
  for (const Rect& rule : vnkPageFindRules(page.page)) {
    if (rule.height() > rule.width() || rule.width() > kLongest * widest || rule.width() < kShortest * widest ||
        rule.top > std::min(row, sheet.bottom + kHighest * sheet.height()))
      continue;
    const VNKLine* first = nullptr;
    bool small = true;
    for (const VNKLine& line : page.lines) {
      const Rect box = boxOf(page, line);
      if (line.running || rectCentre(box).y > rule.bottom || box.right < rule.left) continue;
      small &= line.size < page.mainSize;
      if (!first || line.base > first->base) first = &line;
    }
    if (first && small && first->left < rule.left + kIndent * first->size && beginsNote(page, *first)) return rule.top;
  }
  return kNone;
}

}  // namespace

double vnkPageFindFooter(const VNKPage& page, const std::vector<std::uint32_t>& watermarks, double row) {
  constexpr double kHighest = 0.15;  // of the page: firms have two or three lines there
  constexpr double kTallest = 0.6;   // likewise; else it is the ground or the frame of the page
  constexpr double kFar = 30;        // points of white above what stands by itself
  const Rect& sheet = page.page->cropBox;
  std::vector<Rect> boxes;
  for (std::uint32_t i = 0; i < page.lines.size(); ++i)
    if (!std::ranges::binary_search(watermarks, i)) boxes.push_back(boxOf(page, page.lines[i]));
  const std::vector<const DKVisual*> backdrops = vnkPageFindBackdrops(page.page);
  const DKGroup* root = dkPageGetContent(page.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect box;
    if (each->kind != DKVisualKind::Text && std::ranges::find(backdrops, each) == backdrops.end() &&
        vnkGetDrawnBox(page.page, each, box) && box.height() < kTallest * sheet.height())
      boxes.push_back(box);
  }
  std::ranges::sort(boxes, {}, &Rect::bottom);
  double top = sheet.bottom;
  for (const Rect& box : boxes) {
    if (box.bottom > top + kFar && top > sheet.bottom) break;
    top = std::max(top, box.top);
  }
  const double highest = sheet.bottom + kHighest * sheet.height();
  double footer = top < highest ? top : kNone;
  // What stands there on each page does so also near to the end of a table.
  for (const VNKLine& line : page.lines)
    if (const double head = boxOf(page, line).top; line.running && line.place.grid < 0 && head < highest)
      footer = std::max(footer, head);
  // Rows that have grown may have come near to it.
  for (const VNKGalley& each : page.galleys) {
    const DKTLRowBefore before = dkTLFrameGetRowBefore(each.frame ? each.frame->others : nullptr);
    if (before.height > 0) footer = std::max(footer, before.footer);
  }
  return std::max(footer, findNotes(page, row));
}
