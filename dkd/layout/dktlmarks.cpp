#include "dkd/layout/dktlmarks.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dkpageredact.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkdecor.h"
#include "dkd/layout/dkitembars.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextformat.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

// The large brackets of formulas are letters that mean nothing by themselves, and hang far below their baseline.
bool isUnreadSign(const DKText* text) {
  bool any = false;
  for (const DKTextPiece& piece : std::span(text->pieces, text->pieceCount)) {
    for (std::size_t at = 0; at < piece.length;) {
      const DKFontChar c = text->font->Next({piece.bytes, piece.length}, at);
      if (!text->font->Unicode(c.code, c.length).empty()) return false;
      any = true;
    }
  }
  return any;
}

// As in the names of some programs.
bool isMirroredSign(const DKVisual* visual) {
  const auto* text = visual->kind == DKVisualKind::Text ? static_cast<const DKText*>(visual) : nullptr;
  return text && text->matrix.a * text->matrix.d < text->matrix.b * text->matrix.c && dkTextGetCodeCount(text) == 1;
}

// What a line has behind a blank beyond its width is the place of a sign, or of redacted words.
void keepRoom(DKTLStory& story, DKTLLine& line, std::uint32_t blank) {
  if (line.uneven.empty() || blank < line.first || blank >= line.end) return;
  float& room = line.uneven[blank - line.first];
  DKTLChar& c = story.chars[blank];
  const double unit = dkTLStyleUnit(story.styles[c.style]) / 1000;
  if (room > 0 && unit != 0) c.adjust -= static_cast<double>(std::exchange(room, 0.0F)) / unit;
}

}  // namespace

Rect dkTLMarkGetInk(const DKVisual* visual) {
  Rect ink = visual->bbox;
  if (visual->kind == DKVisualKind::Text) dkTextGetInk(static_cast<const DKText*>(visual), ink);
  return ink;
}

// The head of an arrow, the corner of a frame or the foot of a table, near to a line: what is drawn for words runs
// along or behind them.
static bool isOfDrawing(const Rect& box, const DKTLLine& line) {
  constexpr double kLong = 2;  // times its height
  if (box.bottom > line.y + static_cast<double>(line.ascent)) return true;
  const double middle = line.y + static_cast<double>(line.ascent) / 3;
  return box.width() < kLong * box.height() && (box.bottom > middle || box.top < middle);
}

// The strokes of a drawing under large letters are no marks of theirs.
static void forgetDrawings(DKTLStory& story, std::size_t first) {
  constexpr std::size_t kMost = 4, kPerLetter = 3;  // marks of a line; each letter can have its own
  std::unordered_map<std::uint32_t, std::size_t> marks;
  const auto lineOf = [&story](const DKTLMark& mark) { return dkTLLineOf(story, {mark.at, false}); };
  for (std::size_t i = first; i < story.marks.size(); ++i) ++marks[lineOf(story.marks[i])];
  const auto isDrawing = [&](const DKTLMark& mark) {
    const DKTLLine& line = story.lines[lineOf(mark)];
    return mark.path->kind == DKVisualKind::Path &&
           marks.at(lineOf(mark)) > kMost + kPerLetter * (line.end - line.first);
  };
  story.marks.erase(
      std::remove_if(story.marks.begin() + static_cast<std::ptrdiff_t>(first), story.marks.end(), isDrawing),
      story.marks.end());
}

// Some programs draw the ground of a cell in strips, one behind each line: nobody sees these by themselves.
static bool isPartOfGround(const DKGroup* root, const DKVisual* strip) {
  constexpr double kSame = 1;  // points
  const auto isFilled = [](const DKVisual* each) {
    return each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill;
  };
  if (!isFilled(strip)) return false;
  for (const DKVisual* each = root->first; each && each != strip; each = dkVisGetNextInTree(each, root))
    if (isFilled(each) && each->bbox.height() > strip->bbox.height() + kSame &&
        rectInsideTol(strip->bbox, each->bbox, kSame) && dkColourEqual(each->gstate->fill, strip->gstate->fill))
      return true;
  return false;
}

// Word processors shade a paragraph line by line: each strip touches the next, and begins a little before the text.
// What people have marked with a colour begins with their words.
static bool isOfShadedPara(const DKGroup* root, const DKVisual* strip, const Rect& box, const DKTLLine& line) {
  constexpr double kBeyond = 0.7, kSame = 0.1;  // points
  const auto* path = strip->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(strip) : nullptr;
  if (!path || !path->fill || path->stroke || box.left > line.x - kBeyond) return false;
  const auto isSame = [](double a, double b) { return std::fabs(a - b) < kSame; };
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const Rect &own = strip->bbox, &other = each->bbox;
    const bool touches = isSame(own.top, other.bottom) || isSame(own.bottom, other.top);
    if (touches && each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill &&
        isSame(own.left, other.left) && isSame(own.right, other.right) &&
        dkColourEqual(each->gstate->fill, strip->gstate->fill))
      return true;
  }
  return false;
}

// Whether a line stands right beside a ground or the piece of a border, where the words have ended: both belong to a
// cell that its text fills.
static bool isOfCell(const DKGroup* root, const DKVisual* path, const Rect& box, const DKMatrix& upright,
                     const DKTLLine& line) {
  constexpr double kThin = 3, kTouches = 0.1;  // points
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Path || each == path) continue;
    const Rect other = dkRectTransform(each->bbox, upright);
    const bool touches = std::fabs(other.right - box.left) < kTouches || std::fabs(other.left - box.right) < kTouches;
    if (touches && std::min(other.width(), other.height()) < kThin && rectOverlapY(other, box) &&
        (other.right < line.x || other.left > line.x + line.width))
      return true;
  }
  return false;
}

// Whether a rule below the letters of a line parts the text from its notes: small print begins right under it.
static bool isAboveNotes(const DKGroup* root, const Rect& rule, const DKTLLine& line, const DKMatrix& upright) {
  constexpr double kThin = 4, kNear = 1.5, kSmaller = 0.95;  // points, with the white around it; ems; times the size
  const double size = line.size, middle = (rule.top + rule.bottom) / 2;
  if (rule.height() > kThin || middle > line.y + static_cast<double>(line.descent)) return false;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text || each->excluded) continue;
    const Rect text = dkRectTransform(dkTLMarkGetInk(each), upright);
    if ((text.top + text.bottom) / 2 < middle && text.top > middle - kNear * size &&
        std::fabs(text.left - rule.left) < size / 2 &&
        dkTextGetSize(static_cast<const DKText*>(each)) < kSmaller * size)
      return true;
  }
  return false;
}

// Whether another text than a sign reaches into a place beside that.
static bool touchesText(const DKGroup* root, const DKVisual* sign, const DKMatrix& upright, const Rect& place) {
  const double middle = (place.top + place.bottom) / 2;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text || each == sign) continue;
    const Rect other = dkRectTransform(dkTLMarkGetInk(each), upright);
    if (other.top > middle && other.bottom < middle && other.left < place.right && other.right > place.left)
      return true;
  }
  return false;
}

// Whether a sign stands right before a line in the middle, as the arrows of forms do: it goes where that begins. Behind
// another text it belongs to that.
static bool leadsToCentred(const DKGroup* root, const DKVisual* sign, const Rect& box, const DKTLStory& story,
                           const DKTLLine& line, const DKMatrix& upright) {
  constexpr double kNear = 0.5;  // ems
  const double near = kNear * static_cast<double>(line.size);
  if (box.left > line.x || std::fabs(line.x - box.right) > near ||
      story.paras[dkTLParaOf(story, line.first)].props.align != DKTLAlign::Centre)
    return false;
  return !touchesText(root, sign, upright, {box.top, box.left - near, box.bottom, box.left});
}

// The arrow behind the last word of a label, before the place to write on. Before another text it belongs to that.
static bool endsLabel(const DKGroup* root, const DKVisual* sign, const Rect& box, const DKTLStory& story,
                      const DKTLLine& line, const DKMatrix& upright) {
  constexpr double kNear = 1, kReach = 0.1;  // ems
  const double size = line.size, end = line.x + line.width;
  const DKTLPara& para = story.paras[dkTLParaOf(story, line.first)];
  return para.props.align == DKTLAlign::Left && line.end == para.end &&
         story.chars[line.end - 1].flags & DKTL_PARA_END && box.left > end - kReach * size &&
         box.left < end + kNear * size &&
         !touchesText(root, sign, upright, {box.top, box.right, box.bottom, box.right + kNear * size});
}

// A ground for the last words of a line only, such as the badge behind a title: it reaches as far beyond them as before
// them. Returns the first character on it; the end of the line where it is none.
static std::uint32_t findOnBadge(const DKTLStory& story, const DKTLLine& line, const DKVisual* ground,
                                 const Rect& box) {
  constexpr double kSame = 1, kMost = 1, kHighest = 1.7;  // points; ems
  const double size = line.size, behind = box.right - line.x - line.width;
  const bool isBehindLine = box.bottom < line.y && box.top > line.y + static_cast<double>(line.ascent) / 2;
  if (!isBehindLine || ground->kind != DKVisualKind::Path || !static_cast<const DKPathObject*>(ground)->fill ||
      behind > kMost * size || box.height() > kHighest * size || box.height() < size)
    return line.end;
  std::uint32_t at = line.first;
  const auto leftOf = [&](std::uint32_t c) { return dkTLLineGetExtent(story, line, c, c + 1).left; };
  while (at < line.end && (leftOf(at) < box.left || story.chars[at].flags & (DKTL_BLANK | DKTL_GAP))) ++at;
  // Its end is no word, though the side of a cell may have a ground of its own there.
  const bool any = at > line.first && at < line.end && story.chars[at].code != kNoCode;
  return any && std::fabs(leftOf(at) - box.left - behind) < kSame ? at : line.end;
}

// Browsers paint the ground of a price over the end of the dots that lead to it. Left behind, it hides other words.
static bool isOverDots(const DKTLStory& story, const DKTLLine& line, const Rect& ground) {
  return ground.bottom < line.y && ground.top > line.y + static_cast<double>(line.ascent) / 2 &&
         dkTLLineHasDotsOnly(story, line, ground.left - static_cast<double>(line.size), ground.left);
}

static double widthOf(const DKTLStory& story, const DKTLMark& words) {
  const DKTLLine& line = story.lines[dkTLLineOf(story, {words.at, false})];
  std::uint32_t first = words.at, end = std::min(words.end, line.end);
  while (first < end && story.chars[first].flags & (DKTL_BLANK | DKTL_GAP)) ++first;
  while (end > first && story.chars[end - 1].flags & (DKTL_BLANK | DKTL_GAP)) --end;
  if (first == end) return 0;
  const DKTLExtent extent = dkTLLineGetExtent(story, line, first, end);
  const DKTLChar& last = story.chars[end - 1];  // without the white that it has behind it
  return extent.right - extent.left - (dkTLCharWidth(story, last) - static_cast<double>(last.advance));
}

// The words on a colour, such as a button or a marked term: it goes from before the first to behind the last one.
static void findWordsOn(const DKTLStory& story, const DKTLLine& line, const Rect& ground, DKTLMark& mark) {
  constexpr double kOver = 1, kMost = 1.2;  // points; ems
  double x = line.x, left = 0, right = 0;
  std::uint32_t end = 0;
  for (std::uint32_t i = line.first; i < line.end; ++i) {
    const double begin = x, middle = x + dkTLCharGetWidth(story, line, i) / 2;
    x += dkTLCharGetWidth(story, line, i);
    if (middle < ground.left || middle > ground.right || i < mark.at ||
        story.chars[i].flags & (DKTL_BLANK | DKTL_GAP | DKTL_TAB | DKTL_PARA_END))
      continue;
    if (end == 0) left = begin;
    right = x;
    end = i + 1;
  }
  const double most = kMost * static_cast<double>(line.size), before = left - ground.left,
               behind = ground.right - right;
  if (end == 0 || before < -kOver || behind < -kOver || before > most || behind > most) return;
  mark.end = end;
  mark.width = widthOf(story, mark);
}

// The blank of a line in which a picture stands between words, such as the button that people shall press; the end of
// the line where it is on letters or beside the line.
static std::uint32_t findBlankUnder(const DKTLStory& story, const DKTLLine& line, const Rect& picture) {
  constexpr double kOver = 1, kMostHigh = 2;  // points; ems
  const double middle = (picture.top + picture.bottom) / 2;
  if (middle > line.y + static_cast<double>(line.ascent) || middle < line.y + static_cast<double>(line.descent) ||
      picture.height() > kMostHigh * static_cast<double>(line.size))
    return line.end;
  std::uint32_t blank = line.end;
  double x = line.x, most = picture.width() / 2;
  for (std::uint32_t i = line.first; i < line.end; ++i) {
    const double left = x;
    x += dkTLCharGetWidth(story, line, i);
    const double shared = std::min(x, picture.right) - std::max(left, picture.left);
    if (!(story.chars[i].flags & (DKTL_BLANK | DKTL_GAP))) {
      if (shared > kOver) return line.end;
    } else if (shared > most) {
      most = shared;
      blank = i;
    }
  }
  return blank;
}

void dkTLFindMarks(DKTLStory& story, DKPage* page) {
  constexpr double kReach = 2;     // points beyond the letters
  constexpr double kAround = 0.4;  // times their size: a colour behind words reaches above and below them
  constexpr double kAsRow = 1;     // likewise: what hides dots may be as high as the row
  const DKGroup* root = dkPageGetContent(page)->root;
  const std::vector<DKVisual*> redacted = dkPageGetRedactBoxes(page);
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  const std::size_t known = story.marks.size();
  const DKTLItemBars bars(page);
  const auto rules = dkTLFindItemRules(story, page);
  const DKVisual* shape = nullptr;  // a label stands behind its box, and goes where that goes
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const bool label = each->kind == DKVisualKind::Text && shape &&
                       std::find(redacted.begin(), redacted.end(), each) != redacted.end();
    if (!label) shape = each;
    const bool foreign = each->kind == DKVisualKind::Text && !own.contains(static_cast<const DKText*>(each));
    const bool mirrored = foreign && isMirroredSign(each);
    const bool sign = foreign && !label && (mirrored || isUnreadSign(static_cast<const DKText*>(each)));
    const bool picture = each->kind == DKVisualKind::Image;
    if ((each->kind != DKVisualKind::Path && !picture && !sign && !label) || each->locked || each->hidden ||
        dkTLIsRule(story, each) || std::ranges::find(story.marks, each, &DKTLMark::path) != story.marks.end())
      continue;
    if (const auto rule = std::ranges::find(rules, each, &decltype(rules)::value_type::first); rule != rules.end()) {
      const DKTLLine& line = *rule->second;
      story.marks.push_back({each, line.first, line.galley, {line.x, line.y}, {}, true});
      continue;
    }
    const Rect ink = dkTLMarkGetInk(shape);
    for (DKTLLine& line : story.lines) {
      const DKTLGalley& galley = story.galleys[line.galley];
      DKMatrix upright;
      // What has no room may lie anywhere: the drawings there are none of it.
      if (galley.page != page || line.texts.empty() || line.flags & DKTL_LINE_OVERSET ||
          !calcInverseMatrix(upright, galley.turn))
        continue;
      if (dkMatrixIsIdentity(galley.turn) && bars.IsOf(each, line)) {
        story.marks.push_back({each, line.first, line.galley, {line.x, line.y}, {}, true});
        break;
      }
      const Rect box = dkRectTransform(ink, upright);
      if (picture) {
        const std::uint32_t at = findBlankUnder(story, line, box);
        if (at == line.end) continue;
        story.marks.push_back({each, at, line.galley, {dkTLLineGetExtent(story, line, at, at + 1).left, line.y}});
        keepRoom(story, line, at);
        break;
      }
      const bool before = box.left < line.x - kReach;
      const bool behind = box.right > line.x + line.width + kReach;
      if (behind && !before && !sign)
        if (const std::uint32_t at = findOnBadge(story, line, each, box); at < line.end) {
          story.marks.push_back({each, at, line.galley, {dkTLLineGetExtent(story, line, at, at + 1).left, line.y}});
          break;
        }
      if ((before || behind) && !sign) continue;
      const double size = line.size;
      const bool hidesDots = each->kind == DKVisualKind::Path && isOverDots(story, line, box);
      const double top = line.y + line.ascent, bottom = line.y + line.descent, middle = (box.top + box.bottom) / 2,
                   around = std::max(kReach, (hidesDots ? kAsRow : kAround) * size);
      if (sign ? middle > top || middle < bottom
               : box.top > top + around || box.bottom < bottom - around || box.width() < box.height())
        continue;
      if (before && !leadsToCentred(root, each, box, story, line, upright)) continue;
      if (behind && !endsLabel(root, each, box, story, line, upright)) continue;
      if (each->kind == DKVisualKind::Path && (isOfDrawing(box, line) || isOfCell(root, each, box, upright, line) ||
                                               isAboveNotes(root, box, line, upright)))
        continue;
      if (each->kind == DKVisualKind::Path && (dkTLLineIsTypedBetween(story, line, box.left, box.right) ||
                                               dkTLLineHasDotsOnly(story, line, box.left, box.right)))
        continue;
      if (box.height() > static_cast<double>(line.size) / 2 && !hidesDots &&
          (isPartOfGround(root, each) || isOfShadedPara(root, each, box, line)))
        break;
      double x = line.x;
      std::uint32_t at = line.first;
      while (at + 1 < line.end && x + dkTLCharGetWidth(story, line, at) / 2 < box.left)
        x += dkTLCharGetWidth(story, line, at++);
      // A name begins behind the blank, which may become wider.
      while (mirrored && at + 1 < line.end && story.chars[at].flags & (DKTL_BLANK | DKTL_GAP))
        x += dkTLCharGetWidth(story, line, at++);
      const bool blank = story.chars[at].flags & (DKTL_BLANK | DKTL_GAP);
      if (mirrored || std::ranges::find(redacted, each) != redacted.end())
        keepRoom(story, line, blank && !mirrored ? at : at - 1);
      const bool whole = before || (!sign && !label && box.height() > static_cast<double>(line.size) / 2 &&
                                    box.left < line.x + kReach && box.right > line.x + line.width - kReach);
      story.marks.push_back({each, at, line.galley, {x, line.y}, {}, whole});
      if (each->kind == DKVisualKind::Path && box.height() > static_cast<double>(line.size) / 2 && !whole &&
          !hidesDots && !dkTLGalleyIsFromRight(galley) && std::ranges::find(redacted, each) == redacted.end())
        findWordsOn(story, line, box, story.marks.back());
      break;
    }
  }
  forgetDrawings(story, known);
}

// ---- Marks that move

struct DKTLMarkAway {
  DKVisual* own;
  DKPage *home, *page;
  std::uint32_t galley;  ///< of `home`
  Point place;
  DKVisAway objects;
};

// Where a character stands in its frame, and in which line.
static Point placeOf(const DKTLStory& story, std::uint32_t at, std::uint32_t& line) {
  line = dkTLLineOf(story, {at, false});
  const DKTLLine& its = story.lines[line];
  return {dkTLLineGetExtent(story, its, at, std::min(at + 1, its.end)).left, its.y};
}

static void takeBack(DKTLStory& story, DKTLMark& mark) {
  const std::shared_ptr<DKTLMarkAway> away = std::exchange(mark.away, nullptr);
  dkTLAddDamageOf(story, away->page, mark.path);
  dkVisMoveBack(away->home, away->page, {away->own}, away->objects);
  mark.path = away->own;
  mark.galley = std::min(away->galley, static_cast<std::uint32_t>(story.galleys.size() - 1));
  mark.place = away->place;
  dkTLAddDamageOf(story, away->home, mark.path);
}

// Behind the letters there, as it was.
static void takeAway(DKTLStory& story, DKTLMark& mark, std::uint32_t number, Point place) {
  const DKTLGalley &from = story.galleys[mark.galley], &to = story.galleys[number];
  const Point begin = dkPointTransform(mark.place, from.turn), end = dkPointTransform(place, to.turn);
  const auto away = std::make_shared<DKTLMarkAway>(mark.path, from.page, to.page, mark.galley, mark.place);
  const DKVisual* above = dkPageGetContent(to.page)->root->first;
  while (above && std::ranges::find(story.homes, above) == story.homes.end()) above = above->next;
  dkTLAddDamageOf(story, from.page, mark.path);
  const DKMatrix matrix = dkMatrixTranslation(end.x - begin.x, end.y - begin.y);
  if (dkVisMoveToPage(from.page, to.page, {mark.path}, matrix, above, away->objects)) return vnkErrorClear();
  mark = {away->objects.copies.front(), mark.at, number, place, away, mark.whole};
  dkTLAddDamageOf(story, to.page, mark.path);
}

// Its corners stay as they are.
static void widen(DKTLStory& story, DKPage* page, const DKMatrix& turn, DKPathObject* ground, double by) {
  const DKPath& path = ground->path;
  const Point middle = rectCentre(dkPathGetBounds(path)), along = dkVectorTransform({1, 0}, turn);
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(path.pointCount);
  for (std::uint32_t i = 0; i < path.pointCount; ++i) {
    const Point& p = path.points[i];
    const bool behind = (p.x - middle.x) * along.x + (p.y - middle.y) * along.y > 0;
    points[i] = behind ? Point{p.x + by * along.x, p.y + by * along.y} : p;
  }
  dkTLAddDamageOf(story, page, ground);
  dkPathReshape(page, ground, points);
  dkTLAddDamageOf(story, page, ground);
}

// A colour is as wide as the words on it.
static void fitGround(DKTLStory& story, DKTLMark& mark) {
  constexpr double kNear = 0.1;  // points
  if (mark.end <= mark.at || mark.away || mark.path->kind != DKVisualKind::Path) return;
  const double width = widthOf(story, mark), by = width - mark.width;
  if (width == 0 || std::fabs(by) < kNear) return;
  const DKTLGalley& galley = story.galleys[mark.galley];
  widen(story, galley.page, galley.turn, static_cast<DKPathObject*>(mark.path), by);
  mark.width = width;
}

// Lines under letters are drawn anew on another page, see dkdecor.h.
static void moveMarks(DKTLStory& story) {
  constexpr double kNear = 0.1;  // points
  for (DKTLMark& mark : story.marks) {
    std::uint32_t line = 0;
    Point place = placeOf(story, mark.at, line);
    if (mark.whole) place.x = story.lines[line].x;
    const std::uint32_t number = story.lines[line].galley;
    const DKTLGalley& to = story.galleys[number];
    if (mark.away && mark.away->page != to.page) takeBack(story, mark);
    if (!mark.away && story.galleys[mark.galley].page != to.page && !dkTLIsRule(story, mark.path))
      takeAway(story, mark, number, place);
    const DKTLGalley& from = story.galleys[mark.galley];
    if (from.page != to.page || pointsNear(place, mark.place, kNear)) continue;
    const Point begin = dkPointTransform(mark.place, from.turn), end = dkPointTransform(place, to.turn);
    dkTLAddDamage(story, to.page, dkTLMarkGetInk(mark.path));
    dkTLAddDamageOf(story, to.page, mark.path);
    if (dkVisualTransform(to.page, mark.path, dkMatrixTranslation(end.x - begin.x, end.y - begin.y))) {
      vnkErrorClear();
      continue;
    }
    dkTLAddDamage(story, to.page, dkTLMarkGetInk(mark.path));
    dkTLAddDamageOf(story, to.page, mark.path);
    mark.place = place;
    mark.galley = number;
  }
}

void dkTLMoveMarks(DKTLStory& story) {
  moveMarks(story);
  for (DKTLMark& mark : story.marks) fitGround(story, mark);
}
