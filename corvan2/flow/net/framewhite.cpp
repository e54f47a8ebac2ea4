#include "corvan2/flow/net/framewhite.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/letterpaper.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/unseen.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"

namespace {

constexpr double kMargin = 18;      // points from the edge of the paper, unless other texts stand nearer to it
constexpr double kCapitals = 0.75;  // of the size

void addEdges(const Rect& box, std::vector<Rect>& edges) {
  edges.push_back({box.top, box.left, box.top, box.right});
  edges.push_back({box.bottom, box.left, box.bottom, box.right});
  edges.push_back({box.top, box.left, box.bottom, box.left});
  edges.push_back({box.top, box.right, box.bottom, box.right});
}

// What a text shows, but for underscores: people write on these.
void addTexts(const DKText* text, const Rect& seen, const DKMatrix& upright, std::vector<Rect>& texts) {
  constexpr int kToWriteOn = 4;
  bool any = false;
  int all = 0;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const istr sign = dkTextOfCode(text->font, c.code, c.length);
    any |= sign != u" ";
    all += sign == u"_";
  });
  if (any && all < kToWriteOn) texts.push_back(dkRectTransform(seen, upright));
  if (all < kToWriteOn) return;
  std::vector<Rect> words;
  int underscores = 0, row = 0;  // the second: behind each other
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const istr sign = dkTextOfCode(text->font, c.code, c.length);
    if (sign == u"_") {
      underscores = std::max(underscores, ++row);
      return;
    }
    if (sign == u" ") return;
    Rect cell = rectFromQuad(dkTextCell(text, c));
    if (!rectIntersect(cell, Rect(cell), seen)) return;
    if (std::exchange(row, 0) > 0 || words.empty())
      words.push_back(cell);
    else
      words.back() = rectUnion(words.back(), cell);
  });
  if (underscores < kToWriteOn) words = {seen};
  for (const Rect& word : words) texts.push_back(dkRectTransform(word, upright));
}

}  // namespace

// One that runs around a box of a diagram, say, and has no edge where its ends are far apart.
static bool isOpenLine(const DKVisual* visual) {
  constexpr double kApart = 1;  // points
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  if (!path || path->fill || path->path.opCount < 2) return false;
  const DKPath& line = path->path;
  const Point from = line.points[0], to = line.points[line.opCount - 1];
  return line.ops[0] == DKPath::Move &&
         std::all_of(line.ops + 1, line.ops + line.opCount, [](auto op) { return op == DKPath::Line; }) &&
         std::hypot(to.x - from.x, to.y - from.y) > kApart;
}

// A circle around the letter of a figure's part, say: the title behind that was beyond it from the beginning.
static bool isAroundLabel(const DKTLStory& story, const Rect& box) {
  if (!story.flow || story.flow->first.empty()) return false;
  const VNKFlowMark& first = story.flow->first.front();
  return box.right < story.lines.front().x + first.width - first.size;
}

std::unordered_set<const DKVisual*> vnkGalleyFindPaper(const DKTLStory& story, const DKTLGalley& galley,
                                                       const std::vector<VNKDrawn>& drawn, std::vector<Rect> texts) {
  constexpr std::ptrdiff_t kMany = 20;
  for (const DKTLLine& line : story.lines)
    if (story.galleys[line.galley].page == galley.page) texts.push_back(dkTLLineGetBox(line));
  std::unordered_set<const DKVisual*> strips;
  std::ptrdiff_t count = 0;
  for (const VNKDrawn& each : drawn) {
    if (!vnkIsStripOfPaper(galley.page, each.visual, each.box)) continue;
    strips.insert(each.visual);
    count += std::ranges::count_if(texts, [&](const Rect& text) {
      return rectHasPoint(each.box, dkPointTransform(rectCentre(text), galley.turn));
    });
  }
  if (count < kMany) strips.clear();
  return strips;
}

VNKNeighbours vnkGalleyFindNeighbours(const DKTLStory& story, const DKTLGalley& galley) {
  VNKNeighbours found;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, galley.turn)) return found;
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  const auto goesAlong = [&story](const DKVisual* sign) {
    return std::ranges::find(story.marks, sign, &DKTLMark::path) != story.marks.end();
  };
  const DKGroup* root = dkPageGetContent(galley.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    Rect seen;
    if (text && text->mode != 3 && !own.contains(text) && !goesAlong(text) && vnkGetSeenBox(galley.page, text, seen))
      addTexts(text, seen, upright, found.texts);
  }
  const Point begin{galley.box.left + kVNKSamePlace, galley.top};
  std::vector<Rect> marks;  // lines under its own words
  for (const DKTLMark& mark : story.marks)
    if (mark.path) marks.push_back(mark.path->bbox);
  const auto isMark = [&marks](const Rect& drawn) {
    return std::ranges::any_of(marks, [&drawn](const Rect& mark) { return rectInsideTol(drawn, mark, kVNKSamePlace); });
  };
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(galley.page);
  const std::unordered_set<const DKVisual*> paper = vnkGalleyFindPaper(story, galley, drawn, found.texts);
  for (const VNKDrawn& each : drawn) {
    if (isMark(each.box) || paper.contains(each.visual) || vnkIsUnseen(each, drawn)) continue;
    const Rect box = dkRectTransform(vnkFindBar(each.visual, each.box).value_or(each.box), upright);
    const bool behind = rectHasPoint(box, begin);
    if (behind && vnkVisualHides(each.visual))  // what lies beneath the ground of the text is no neighbour
      std::erase_if(found.drawn, [&box](const Rect& other) { return rectOverlap(other, box); });
    if (behind && isOpenLine(each.visual)) continue;  // its parts are rules
    if (behind && isAroundLabel(story, box)) continue;
    if (behind)
      addEdges(box, found.drawn);
    else
      found.drawn.push_back(box);
  }
  for (const Rect& rule : vnkPageFindRules(galley.page))
    if (!isMark(rule)) found.drawn.push_back(dkRectTransform(rule, upright));
  for (int i = 0; i < dkPageGetAnnotCount(galley.page); ++i) {
    const DKDict* annot = dkPageGetAnnot(galley.page, i);
    Rect field;
    if (dkDictGetName(annot, DKN.Subtype) == DKN.Widget && dkAnnotGetRect(annot, field))
      found.drawn.push_back(dkRectTransform(field, upright));
  }
  return found;
}

bool vnkStandsBeside(const DKTLLine& line, const Rect& box) {
  constexpr double kFrom = 0.12, kTo = 0.65;  // of the size, over the baseline
  const double size = line.size;
  return box.top > line.y + kFrom * size && box.bottom < line.y + kTo * size;
}

// From `first` to `last`, for text that reaches from side to side of `text`.
static Rect findWhite(const DKTLGalley& galley, const VNKNeighbours& neighbours, const DKTLLine* first,
                      const DKTLLine* last, const Rect& text) {
  DKMatrix upright;
  if (!calcInverseMatrix(upright, galley.turn)) return galley.box;
  const Rect paper = dkRectTransform(galley.page->cropBox, upright);
  double left = text.left, right = text.right;  // as far as anything else stands
  for (const std::vector<Rect>* boxes : {&neighbours.texts, &neighbours.drawn})
    for (const Rect& box : *boxes) left = std::min(left, box.left), right = std::max(right, box.right);
  Rect texts = text;
  for (const Rect& box : neighbours.texts) texts = rectUnion(texts, box);
  const auto leaveMargin = [](double before) { return std::clamp(before, kVNKSamePlace, kMargin); };
  left = std::max(left, paper.left + leaveMargin(texts.left - paper.left));
  right = std::min(right, paper.right - leaveMargin(paper.right - texts.right));
  const double size = first->size, top = first->y + kCapitals * size,
               foot = last->y + static_cast<double>(last->descent);
  double ceiling = paper.top - leaveMargin(paper.top - texts.top),
         ground = paper.bottom + leaveMargin(texts.bottom - paper.bottom);
  const auto look = [&](const Rect& box, double beside, double over) {
    for (const DKTLLine* line = first; line <= last; ++line) {
      if (!vnkStandsBeside(*line, box)) continue;
      const double middle = line->x + std::min(line->width, static_cast<double>(line->size)) / 2;
      if (box.left > middle) right = std::min(right, box.left - beside * size);
      if (box.right < middle) left = std::max(left, box.right + beside * size);
      if (box.left < line->x && box.right >= middle) left = std::max(left, line->x);  // they touch
    }
    if (box.left > text.right || box.right < text.left) return;
    if (box.bottom > top - kVNKSamePlace) ceiling = std::min(ceiling, box.bottom - over * size);
    if (box.top < foot + kVNKSamePlace) ground = std::max(ground, box.top + over * size);
  };
  for (const Rect& box : neighbours.texts) look(box, kVNKApart, kVNKPad);
  for (const Rect& box : neighbours.drawn) look(box, kVNKPad, kVNKPad / 2);
  return {std::max(ceiling, top), std::min(left, galley.box.left), std::min(ground, foot), right};
}

Rect vnkGalleyFindWhite(const DKTLStory& story, const DKTLGalley& galley, const VNKNeighbours& neighbours,
                        std::size_t lines) {
  const auto number = static_cast<std::uint32_t>(&galley - story.galleys.data());
  const DKTLLine *first = nullptr, *last = nullptr;
  Rect text = galley.box;
  for (const DKTLLine& line : dkTLGalleyGetLines(story, number)) {
    if (line.flags & DKTL_LINE_OVERSET || lines-- == 0) break;
    first = first ? first : &line;
    last = &line;
    text = {text.top, std::min(text.left, line.x), text.bottom, std::max(text.right, line.x + line.width)};
  }
  return first ? findWhite(galley, neighbours, first, last, text) : galley.box;
}

Rect vnkLineFindWhite(const DKTLGalley& galley, const VNKNeighbours& neighbours, const DKTLLine& line) {
  return findWhite(galley, neighbours, &line, &line, dkTLLineGetBox(line));
}

double vnkFindFloor(const VNKNeighbours& neighbours, double base, double left, double right) {
  double floor = -HUGE_VAL;
  for (const std::vector<Rect>* boxes : {&neighbours.texts, &neighbours.drawn})
    for (const Rect& box : *boxes)
      if (box.left < right && box.right > left && box.top < base + kVNKSamePlace) floor = std::max(floor, box.top);
  return floor;
}

double vnkGalleyGetCapitals(const DKTLStory& story, const DKTLGalley& galley) {
  const auto lines = dkTLGalleyGetLines(story, static_cast<std::uint32_t>(&galley - story.galleys.data()));
  return lines.empty() ? galley.box.top : lines.front().y + kCapitals * static_cast<double>(lines.front().size);
}
