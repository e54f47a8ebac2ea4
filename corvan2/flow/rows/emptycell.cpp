#include "corvan2/flow/rows/emptycell.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkstatecopies.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr double kMargin = 2;  // points from the lines of a cell to its text, where no neighbour tells

struct Neighbour {
  DKTLStory* story = nullptr;
  std::uint32_t galley = 0, first = 0;  // and the character that it begins with
  Rect box, letters;                    // of its frame, and of its first line
  Point middle;
  double distance = 0;
  bool words = false;  // boxes to be ticked tell no font for any
  bool IsNearer(const Neighbour& other) const {
    return !other.story || (words == other.words ? distance < other.distance : words);
  }
};

bool isWithin(double value, double from, double to) {
  return value > from && value < to;
}

struct FoundCell {
  Rect table, box;
};

std::optional<FoundCell> findCell(DKPage* page, Point point) {
  const std::shared_ptr<const VNKPage> read = vnkPageGetAnalysis(page);
  if (!read || read->turns.empty() || !dkMatrixIsIdentity(read->turns[0])) return {};
  const VNKCellPlace place = vnkPageFindCell(*read, 0, point);
  if (place.grid < 0 || place.cell < 0) return {};
  const VNKGrid& grid = read->grids[static_cast<std::size_t>(place.grid)];
  return FoundCell{grid.box, grid.cells[static_cast<std::size_t>(place.cell)].box};
}

// The last frame of a row may reach far beyond its column: what stands in a cell, its letters tell.
Point findMiddle(const DKTLStory& story, std::uint32_t galley) {
  const std::span<const DKTLLine> lines = dkTLGalleyGetLines(story, galley);
  Rect letters = dkTLLineGetBox(lines.front());
  for (const DKTLLine& line : lines) letters = rectUnion(letters, dkTLLineGetBox(line));
  return rectCentre(letters);
}

bool isWithin(const Rect& cell, Point point) {
  return isWithin(point.x, cell.left, cell.right) && isWithin(point.y, cell.bottom, cell.top);
}

bool hasTextIn(const DKTLStory& story, const DKPage* page, const Rect& cell) {
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    const DKTLGalley& galley = story.galleys[i];
    if (galley.page != page || !dkMatrixIsIdentity(galley.turn) || dkTLGalleyGetLines(story, i).empty()) continue;
    const Point middle = findMiddle(story, i);
    const std::vector<VNKLinePart> parts = vnkLineFindParts(story, dkTLGalleyGetLines(story, i).front());
    const auto isHere = [&](const VNKLinePart& part) {
      return isWithin(cell, {(part.left + part.right) / 2, middle.y});
    };
    if (parts.size() > 1 ? std::ranges::any_of(parts, isHere) : isWithin(cell, middle)) return true;
  }
  return false;
}

// Boxes to be ticked and bullets come from fonts of their own, and the looks of labels are those of their list.
DKTLSelection firstLetterOf(const Neighbour& one) {
  const DKTLLine& line = dkTLGalleyGetLines(*one.story, one.galley).front();
  std::uint32_t at = one.first;
  const auto isLetter = [](const DKTLChar& c) { return !(c.flags & DKTL_LABEL) && vnkIsAlnum(char32_t{c.unit}); };
  while (at < line.end && !isLetter(one.story->chars[at])) ++at;
  if (at == line.end) at = one.first;
  return {one.story, at, at + 1};
}

bool isBold(const Neighbour& one) {
  return dkTLSelectGetFormat(firstLetterOf(one)).bold.value_or(false);
}

bool isOneRow(const std::vector<Neighbour>& cells) {
  const auto baseOf = [](const Neighbour& each) { return dkTLGalleyGetLines(*each.story, each.galley).front().y; };
  return std::ranges::all_of(
      cells, [&](const Neighbour& each) { return std::fabs(baseOf(each) - baseOf(cells.front())) < kMargin; });
}

// Amounts may have other letters than names, in all rows. A row of totals has its own.
bool isColumnItsOwn(DKPage* page, const std::vector<Neighbour>& all, const Neighbour& row, const Neighbour& column) {
  const std::optional<FoundCell> besides = column.story ? findCell(page, row.middle) : std::nullopt;
  const std::optional<FoundCell> above = besides ? findCell(page, column.middle) : std::nullopt;
  if (!above) return false;
  const Rect corner{above->box.top, besides->box.left, above->box.bottom, besides->box.right};
  const auto other = std::ranges::find_if(all, [&](const Neighbour& each) { return isWithin(corner, each.middle); });
  if (other == all.end()) return false;
  const DKTLFormat own = dkTLSelectGetFormat(firstLetterOf(row)), its = dkTLSelectGetFormat(firstLetterOf(*other));
  const bool sameFont = own.font && its.font && (*own.font)->wish().name == (*its.font)->wish().name;
  return sameFont && own.size == its.size;
}

// A text begins or ends where most of its column do when the nearest one stands by itself, such as a figure among
// words. Between narrow columns the others tell how far it may reach to its other side.
void findRoomLike(const std::vector<Neighbour>& all, const Rect& cell, VNKEmptyCell& found) {
  if (found.align != DKTLAlign::Right && found.align != DKTLAlign::Left) return;
  const auto side = found.align == DKTLAlign::Left ? &Rect::left : &Rect::right;
  std::vector<Rect> texts;
  for (const Neighbour& each : all)
    if (isWithin(each.middle.x, cell.left, cell.right)) texts.push_back(each.letters);
  const auto count = [&](double edge) {
    return std::ranges::count_if(texts, [=](const Rect& text) { return vnkIsNear(text.*side, edge); });
  };
  const auto usual = std::ranges::max_element(texts, {}, [&](const Rect& text) { return count(text.*side); });
  if (usual != texts.end() && count(found.room.*side) < 2 && count((*usual).*side) > 2)
    found.room.*side = (*usual).*side;
  for (const Rect& text : texts) {
    if (found.align == DKTLAlign::Right) found.room.left = std::min(found.room.left, text.left - kVNKNear);
    if (found.align == DKTLAlign::Left) found.room.right = std::max(found.room.right, text.right + kVNKNear);
  }
}

double opacityOf(const Neighbour& one) {
  const DKTLStory& story = *one.story;
  const DKGState* state = story.styles[story.chars[firstLetterOf(one).first].style].gstate;
  return state ? state->fillAlpha : 1;
}

// Pale letters may be transparent black ones.
void setOpacity(DKTLStory& story, double opacity) {
  DKPage* page = story.galleys.front().page;
  DKStateCopies states(page, [page, opacity](DKGState& state) {
    if (state.fillAlpha == opacity) return false;
    return dkGStateSetOpacity(page, state, opacity), true;
  });
  for (DKTLStyle& style : story.styles)
    if (style.gstate) style.gstate = states.Get(style.gstate);
}

bool beginsWithLetter(const Neighbour& one) {
  return vnkIsAlpha(char32_t{one.story->chars[one.first].unit});
}

// At which edge the texts of a column stand, where that can be seen: one of them alone may fill its cell. Those as long
// as each other tell nothing, but words begin below each other. `more`: the texts of the rows below, which are asked
// when those above have no edge in common.
std::optional<DKTLAlign> findAlign(const std::vector<Neighbour>& all, const Rect& cell, bool words,
                                   const std::vector<Neighbour>& more = {}) {
  std::vector<Rect> texts;
  for (const Neighbour& each : all)
    if (isWithin(each.middle.x, cell.left, cell.right)) texts.push_back(each.letters);
  const auto count = [&texts](auto edgeOf, auto isSame) {
    std::ptrdiff_t most = 0;
    for (const Rect& text : texts)
      most = std::max(
          most, std::ranges::count_if(texts, [&](const Rect& other) { return isSame(edgeOf(other), edgeOf(text)); }));
    return most;
  };
  const auto leftOf = [](const Rect& text) { return text.left; };
  const auto rightOf = [](const Rect& text) { return text.right; };
  const auto left = count(leftOf, vnkIsNear), right = count(rightOf, vnkIsNear),
             middle = count([](const Rect&text) { return rectCentre(text).x; }, vnkIsNear);
  if (!more.empty() && std::max({left, right, middle}) < 2) {
    std::vector<Neighbour> both = all;
    both.insert(both.end(), more.begin(), more.end());
    return findAlign(both, cell, words);
  }
  // Those as long as each other have equal white on both sides, and more than they need.
  const auto isInMiddle = [&cell](const Rect& text) {
    return std::fabs(rectCentre(text).x - rectCentre(cell).x) < kMargin && 2 * text.width() < cell.width();
  };
  if (left == right && left == middle && left > 1 && std::ranges::count_if(texts, isInMiddle) >= left)
    return DKTLAlign::Centre;
  if (middle > std::max(left, right)) return DKTLAlign::Centre;  // two of them may be as long as each other
  // Two names of sums may be nearly as long as each other.
  const bool ends = left == right && count(rightOf, vnkIsExactly) > count(leftOf, vnkIsExactly);
  if (left > std::max(right, middle) || (words && left == right && !ends)) return DKTLAlign::Left;
  if (ends && right >= middle) return DKTLAlign::Right;
  return right > std::max(left, middle) ? std::optional(DKTLAlign::Right) : std::nullopt;
}

// Whether a column has nothing but its name, in the middle of a cell: that doesn't tell where texts below it begin.
bool isOnlyNamed(DKPage* page, const std::vector<Neighbour>& all, const Neighbour& name, const Rect& cell) {
  const std::optional<FoundCell> own = findCell(page, name.middle);
  const auto isInColumn = [&cell](const Neighbour& each) { return isWithin(each.middle.x, cell.left, cell.right); };
  return own && std::ranges::count_if(all, isInColumn) == 1 && name.letters.left > own->box.left + 2 * kMargin &&
         vnkIsNear(rectCentre(name.letters).x, rectCentre(own->box).x);
}

// Letters begin or end where others of the column do, or have their middle. `last`: where no lines are, the frames of
// that column may reach beyond the table.
void findSides(const Neighbour& column, bool last, double margin, VNKEmptyCell& found) {
  const Rect cell = found.room;
  found.room.left = cell.left + margin;
  found.room.right = cell.right - kMargin;
  if (!column.story) return;
  if (column.box.left > cell.left && (last || column.box.right < cell.right)) {
    found.room.left = column.box.left;
    found.room.right = column.box.right;
  }
  const Rect& letters = column.letters;
  if (found.align == DKTLAlign::Right && letters.right < cell.right) {
    found.room.right = letters.right;
    // The frame of the text above may be as narrow as a column, though the names of sums have all of their cell.
    found.room.left = std::min(found.room.left, cell.left + std::max(kMargin, cell.right - letters.right));
  }
  if (found.align == DKTLAlign::Left && letters.left > cell.left) found.room.left = letters.left;
  if (found.align == DKTLAlign::Centre) {
    const double middle = rectCentre(letters).x, half = std::min(middle - cell.left, cell.right - middle) - kMargin;
    if (half > 0) found.room.left = middle - half, found.room.right = middle + half;
  }
}

// The stops of a text that ends with dots up to the next column, from the left edge of the new text on.
std::vector<DKTLTab> findLeaders(const Neighbour& column, double left) {
  const DKTLStory& story = *column.story;
  std::uint32_t end = story.paras[dkTLParaOf(story, column.first)].end;
  while (end > column.first && story.chars[end - 1].flags & (DKTL_PARA_END | DKTL_GAP | DKTL_BLANK)) --end;
  std::vector<DKTLTab> tabs = dkTLSelectGetParaFormat(firstLetterOf(column)).tabs.value_or(std::vector<DKTLTab>());
  const auto leads = [](const DKTLTab& tab) { return tab.leader != 0; };
  if (end == column.first || !(story.chars[end - 1].flags & DKTL_TAB) || std::ranges::none_of(tabs, leads)) return {};
  for (DKTLTab& tab : tabs) {
    for (double* place : {&tab.at, &tab.phase}) *place += story.galleys[column.galley].box.left - left;
    if (tab.last > 0) tab.last += story.galleys[column.galley].box.left - left;
  }
  return tabs;
}

// Dots behind the first letter, which go on giving way while people type before them.
int addLeaders(const std::vector<DKTLTab>& tabs, DKTLSelection& at) {
  const std::uint32_t typed = at.last;
  if (const int error = dkTLInsertText(at, u"\t")) return error;
  at.first = at.last = typed;
  return dkTLSelectSetParaFormat(at, {.tabs = tabs});
}

}  // namespace

std::vector<VNKLinePart> vnkLineFindParts(const DKTLStory& story, const DKTLLine& line) {
  constexpr double kWide = 0.45;  // ems; wider than blanks are
  std::vector<VNKLinePart> parts{{line.first, line.first, line.x, line.x}};
  double x = line.x, white = 0, letter = 0;
  for (std::uint32_t at = line.first; at < line.end; ++at) {
    const double width = dkTLCharGetWidth(story, line, at);
    if (story.chars[at].flags & (DKTL_GAP | DKTL_BLANK | DKTL_PARA_END | DKTL_LINE_BREAK)) {
      white += width;
    } else {
      const bool typed = vnkIsExactly(white, letter) && vnkIsExactly(white, width);  // a typewriter's blank is a letter
      if (white > kWide * static_cast<double>(line.size) && !typed && parts.back().end > parts.back().first)
        parts.push_back({at, at, x, x});
      white = 0;
      letter = width;
      parts.back().end = at + 1;
      parts.back().right = x + width;
    }
    x += width;
  }
  return parts;
}

std::optional<VNKEmptyCell> vnkPageFindEmptyCell(DKPage* page, Point point) {
  const std::optional<FoundCell> at = findCell(page, point);
  return at ? vnkPageGetEmptyCell(page, at->table, at->box) : std::nullopt;
}

std::optional<VNKEmptyCell> vnkPageGetEmptyCell(DKPage* page, const Rect& table, const Rect& cell) {
  const VNKErrorGuard guard;
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return {};
  if (std::ranges::any_of(stories, [&](const DKTLStory* story) { return hasTextIn(*story, page, cell); })) return {};

  const Point point = rectCentre(cell);
  std::vector<Neighbour> all, outside;
  Neighbour row, column, text;  // the last: the nearest one outside the table that isn't bold
  for (DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
      const DKTLGalley& galley = story->galleys[i];
      if (galley.page != page || !dkMatrixIsIdentity(galley.turn) || dkTLGalleyGetLines(*story, i).empty()) continue;
      const DKTLLine& first = dkTLGalleyGetLines(*story, i).front();
      if (first.first == first.end) continue;  // emptied
      const std::vector<VNKLinePart> parts = vnkLineFindParts(*story, first);
      for (const VNKLinePart& part : parts) {
        Neighbour here{story, i, part.first, galley.box, dkTLLineGetBox(first), findMiddle(*story, i)};
        here.letters.left = part.left;  // without the blanks that some programs leave behind a text
        here.letters.right = part.right;
        if (parts.size() > 1) {
          here.box.left = part.left;
          here.box.right = part.right;
          here.middle.x = (part.left + part.right) / 2;
        }
        here.distance = std::hypot(here.middle.x - point.x, here.middle.y - point.y);
        here.words = vnkIsAlnum(char32_t{story->chars[firstLetterOf(here).first].unit});
        if (!isWithin(table, here.middle)) {
          outside.push_back(here);
          if (here.words && here.IsNearer(text) && !isBold(here)) text = here;
          continue;
        }
        all.push_back(here);
        // A short text is as near as one that fills its cell.
        here.distance = std::fabs(here.middle.x - point.x);
        if (isWithin(here.middle.y, cell.bottom, cell.top) && here.IsNearer(row)) row = here;
        here.distance = std::fabs(here.middle.y - point.y);
        if (isWithin(here.middle.x, cell.left, cell.right) && here.IsNearer(column)) column = here;
      }
    }
  }
  if (!row.story && !column.story) return {};

  const Neighbour& model = row.story && !isColumnItsOwn(page, all, row, column) ? row : column;
  VNKEmptyCell found{cell, dkTLSelectGetFormat(firstLetterOf(model)), opacityOf(model)};
  // Below nothing but a heading, letters are those of the page.
  if (!row.story && text.story && isBold(model) && isOneRow(all)) {
    const std::optional<double> size = found.letters.size;
    found.letters = dkTLSelectGetFormat(firstLetterOf(text));
    found.letters.size = size;
    found.opacity = opacityOf(text);
  }
  // A cell over several columns, as that of a sum, tells nothing of these, nor they of it.
  const auto isAsWide = [&](const Neighbour& each) {
    const std::optional<FoundCell> other = findCell(page, each.middle);
    return other && vnkIsSameWall(other->box.left, cell.left) && vnkIsSameWall(other->box.right, cell.right);
  };
  if (std::ranges::any_of(all, isAsWide)) std::erase_if(all, std::not_fn(isAsWide));
  const std::optional<FoundCell> above = column.story ? findCell(page, column.middle) : std::nullopt;
  std::erase_if(outside, [&](const Neighbour& each) { return !above || !isWithin(above->table, each.middle); });
  if (column.story) found.align = findAlign(all, cell, beginsWithLetter(column), outside);
  if (column.story && !found.align) found.align = dkTLSelectGetParaFormat(firstLetterOf(column)).align;
  const bool leads = column.story && !findLeaders(column, 0).empty();
  if (leads) found.align = DKTLAlign::Left;
  const bool named = column.story && isOnlyNamed(page, all, column, cell);
  if (named) found.align = DKTLAlign::Left;
  const std::optional<FoundCell> beside = row.story ? findCell(page, row.middle) : std::nullopt;
  const double margin = beside ? row.letters.left - beside->box.left : 0;
  findSides(named ? Neighbour() : column, cell.right >= table.right,
            isWithin(margin, 0, 4 * kMargin) ? margin : kMargin, found);
  findRoomLike(all, cell, found);
  if (leads) found.leaders = findLeaders(column, found.room.left);
  const double size = found.letters.size.value_or(0);
  const Neighbour& level = row.story ? row : column;
  if (size > 0) found.room.top = dkTLGalleyGetLines(*level.story, level.galley).front().y + size;
  if (row.story) return found;
  // In an empty row text stands as far below its upper edge as elsewhere.
  found.room.top = above ? found.room.top + cell.top - above->box.top : cell.top;
  return found;
}

int vnkBeginInCell(const VNKEmptyCell& cell, DKTLSelection& at) {
  const VNKOtherStories others(at.story->galleys.front().page->doc, at.story);
  DKTLSelection typed{at.story, 0, at.last};
  if (dkTLSelectSetFormat(typed, cell.letters)) vnkErrorClear();  // the letter stands there all the same
  const istr text = dkTLGetStr(*at.story, typed.begin(), typed.end());
  if (cell.letters.font && !dkFontFindMissing(*cell.letters.font, text).empty()) {
    // A subset lacks it: what stands in for that is as bold.
    DKFont* like = dkFontFindSubstituteForText(at.story->galleys.front().page->doc, *cell.letters.font, text);
    if (like && dkTLSelectSetFormat(typed, {.font = like})) vnkErrorClear();
  }
  at.first = at.last = typed.last;
  setOpacity(*at.story, cell.opacity);
  DKTLParaFormat format{.align = cell.align, .leading = cell.leading};
  if (cell.leading) format.leadingMode = DKTLLeading::AtLeast;  // else letters that got their size ask for more
  if (cell.align || cell.leading)
    if (const int error = dkTLSelectSetParaFormat(at, format)) return error;
  if (!cell.leaders.empty())
    if (const int error = addLeaders(cell.leaders, at)) return error;
  return dkTLShow(*at.story);
}

bool vnkPageKeepCell(DKPage* page, Point point, std::vector<DKTLStory*>& stories) {
  const std::optional<FoundCell> at = findCell(page, point);
  const auto isHere = [&](const DKTLStory* story) { return hasTextIn(*story, page, at->box); };
  if (!at || std::ranges::none_of(stories, isHere)) return false;
  DKTLPlace place;
  const DKTLStory* under = dkTLFindNearest(stories, page, point, 0, place);
  if (under && !isHere(under)) return false;  // a title may run over several cells
  std::erase_if(stories, std::not_fn(isHere));
  return true;
}
