#include "corvan2/doc/replace/closingplan.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/pagefooter.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/blocks.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dklists.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"

namespace {

constexpr double kEdge = 1.5;  // points between edges that are one
constexpr double kSeen = 3;    // nobody misses less white
constexpr double kThin = 4;    // points: no line is as wide
constexpr double kBorder = 6;  // but the box that a browser cuts the side of a border with round corners out of

Rect bodyOf(const VNKLine& line) {
  return {line.base + kVNKBlockUp * line.size, line.left, line.base - kVNKBlockDown * line.size, line.right};
}

bool overlapsX(const Rect& a, const Rect& b) {
  return a.right > b.left + kEdge && a.left < b.right - kEdge;
}
bool overlapsY(const Rect& a, const Rect& b) {
  return a.top > b.bottom + kEdge && a.bottom < b.top - kEdge;
}
bool isLevel(const Rect& a, const Rect& b) {
  return std::fabs(a.top - b.top) < kEdge && std::fabs(a.bottom - b.bottom) < kEdge;
}
// Lines have no area, but a place.
bool isAround(const Rect& outer, const Rect& inner) {
  return inner.left > outer.left - kEdge && inner.right < outer.right + kEdge && inner.top < outer.top + kEdge &&
         inner.bottom > outer.bottom - kEdge;
}

// Some programs draw the grounds of several rows as one path.
bool isOneShape(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Path) return true;
  const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
  const Rect all = dkPathGetBounds(path);
  return std::ranges::any_of(dkPathComputeBBoxes(path), [&all](const Rect& part) { return isAround(part, all); });
}

// Some fonts have boxes to tick for codes that no letter has.
bool isUnnamedSign(const DKVisual* visual) {
  const istr text = dkTextGetString(static_cast<const DKText*>(visual));
  const auto isLetter = [](ichar c) { return c > u' ' && (c < 0x7F || c >= 0xA0); };
  return text.find_first_not_of(u' ') != istr::npos && std::ranges::none_of(text, isLetter);
}

bool hasWords(istrview text) {
  return vnkHasLetter(text) || vnkHasDigit(text);
}

}  // namespace

VNKClosingPlan::VNKClosingPlan(DKPage* page, const DKPageText& text, const DKTextRange& range)
    : page_(page), read_(vnkPageRead(page)), lists_(*read_, 0), places_(text, range) {}

// Only whole lines can go, and no parts of paragraphs. A bullet or number before them needn't be marked.
bool VNKClosingPlan::readLines() {
  const std::vector<DKPageText> texts = vnkPageGetLineTexts(*read_);
  std::vector<bool> goes(texts.size());
  for (std::size_t i = 0; i < texts.size(); ++i) {
    const VNKLine& line = read_->lines[i];
    if (!dkMatrixIsIdentity(read_->turns[line.turn])) {
      const Rect own{line.top, line.left, line.bottom, line.right};
      things_.push_back({dkRectTransform(own, read_->turns[line.turn]), nullptr, &line});
      continue;
    }
    istr before;
    std::vector<Rect> label;
    bool broken = false;
    for (std::size_t at = 0; at < texts[i].text.size(); ++at) {
      if (!texts[i].owners[at] || texts[i].text[at] == u' ') continue;
      const bool marked = places_.Have(texts[i].boxes[at]);
      broken |= goes[i] && !marked;
      goes[i] = goes[i] || marked;
      if (goes[i]) continue;
      before += texts[i].text[at];
      label.push_back(texts[i].boxes[at]);
    }
    if (!goes[i]) {
      things_.push_back({bodyOf(line), nullptr, &line});
      continue;
    }
    const bool ruled = line.place.grid >= 0 && read_->grids[static_cast<std::size_t>(line.place.grid)].ruled;
    if (broken || line.running || ruled || (hasWords(before) && !dkTLIsLabel(before))) return false;
    marked_.push_back(&line);
    labels_.insert(labels_.end(), label.begin(), label.end());
  }
  const auto isTorn = [&goes](const VNKGalley& galley) {
    return std::ranges::any_of(galley.paras, [&](const VNKPara& para) {
      const auto first = galley.lines.begin() + para.first, end = galley.lines.begin() + para.end;
      const auto count = std::count_if(first, end, [&goes](std::uint32_t line) { return goes[line]; });
      return count > 0 && count < end - first;
    });
  };
  return !marked_.empty() && std::ranges::none_of(read_->galleys, isTorn);
}

// Numbers may stand in a column of their own.
bool VNKClosingPlan::isLabel(const Thing& thing) const {
  constexpr std::size_t kLongest = 4;
  if (!thing.line) return false;
  const istr text = vnkLineText(*read_, *thing.line);
  if (text.size() > 3 && text[text.size() - 3] == u'.' && vnkIsNumber(text)) return false;  // a price
  return dkTLIsLabel(text) || (text.size() < kLongest && vnkIsNumber(text));
}

void VNKClosingPlan::takeLabels() {
  constexpr double kFar = 4;  // ems
  const double size = marked_.front()->size;
  Rect lines = bodyOf(*marked_.front());
  for (const VNKLine* line : marked_) lines = rectUnion(lines, bodyOf(*line));
  for (std::size_t i = 0; i < things_.size();) {
    const Thing& each = things_[i];
    const double y = rectCentre(each.box).y;
    const auto isOfOthers = [&] {  // bullets stand before the edge of their list
      return hasWords(vnkLineText(*read_, *each.line)) && lists_.AreApart({lines.left, lines.bottom}, each.box);
    };
    if (y > lines.top || y < lines.bottom || each.box.right > lines.left || lines.left - each.box.right > kFar * size ||
        !isLabel(each) || isOfOthers()) {
      ++i;
      continue;
    }
    labels_.push_back(each.box);
    marked_.push_back(each.line);
    things_.erase(things_.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

// The price of an entry goes with it, and so do its ticks and dots: whatever says no more than a value at its height,
// where other entries have one at the same edge. Items of a list beside it have bullets, or stand in another box, or
// say more at the heights of other entries.
void VNKClosingPlan::takeValues() {
  Rect lines = bodyOf(*marked_.front());
  for (const VNKLine* line : marked_) lines = rectUnion(lines, bodyOf(*line));
  constexpr int kOthers = 2;
  constexpr std::size_t kLong = 8;
  const auto isValue = [this](const Thing& thing) {
    const istr text = vnkLineText(*read_, *thing.line);
    return !hasWords(text) || vnkIsValue(text) || (vnkHasDigit(text) && text.size() < kLong);  // "2 of 3"
  };
  const auto isBesideEntry = [&](const Thing& thing) {
    return std::ranges::any_of(things_, [&](const Thing& entry) {
      return entry.line && &entry != &thing && overlapsX(entry.box, lines) &&
             vnkIsInRow(entry.line->base, thing.line->base, thing.line->size);
    });
  };
  const auto gridOf = [this](const VNKLine& line) {
    const Point middle = rectCentre(bodyOf(line));
    return std::ranges::find_if(read_->grids, [&](const VNKGrid& grid) {
      return grid.turn == line.turn && vnkGridFindCell(grid, middle) >= 0;
    });
  };
  const auto own = gridOf(*marked_.front());
  const auto isInOtherTable = [&](const VNKLine& line) {
    return own != read_->grids.end() && gridOf(line) != read_->grids.end() && gridOf(line) != own;
  };
  std::vector<std::size_t> values;
  for (std::size_t i = 0; i < things_.size(); ++i) {
    const Thing& each = things_[i];
    const double y = rectCentre(each.box).y;
    if (!each.line || y > lines.top || y < lines.bottom || each.box.left < lines.right || isInOtherTable(*each.line))
      continue;
    std::ptrdiff_t alike = 0, others = 0;
    for (const Thing& other : things_)
      if (other.line && &other != &each && vnkIsSameSize(other.line->size, each.line->size) &&
          (vnkIsNear(other.box.right, each.box.right) || vnkIsNear(other.box.left, each.box.left)) &&
          isBesideEntry(other))
        ++(isValue(other) ? alike : others);
    if (std::ranges::any_of(things_, [&](const Thing& other) {
          return isSignOf(other, each) || (isCard(other, each) && !isAround(other.box, lines));
        }))
      return;
    if (!isValue(each) || alike < kOthers || others >= alike) return;
    values.push_back(i);
  }
  for (std::size_t i = values.size(); i-- > 0;) {
    labels_.push_back(things_[values[i]].box);
    marked_.push_back(things_[values[i]].line);
    things_.erase(things_.begin() + static_cast<std::ptrdiff_t>(values[i]));
  }
}

void VNKClosingPlan::readDrawn() {
  constexpr double kSheet = 0.9;  // of the paper: what is as large lies below it all
  const std::vector<const DKVisual*> backdrops = vnkPageFindBackdrops(page_);
  const Rect& sheet = page_->cropBox;
  const DKGroup* root = dkPageGetContent(page_)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const bool form = each->kind == DKVisualKind::Group && dkVisIsForm(each);
    Rect box;
    if ((each->kind == DKVisualKind::Group && !form) || each->kind == DKVisualKind::Mark ||
        (each->kind == DKVisualKind::Text && !isUnnamedSign(each)) || dkVisGetFormGroup(each) ||
        !vnkGetSeenBox(page_, each, box))
      continue;
    if (each->kind == DKVisualKind::Text) {  // with white above and below it
      constexpr double kWhite = 0.25;
      const double white = kWhite * box.height();
      box.top -= white;
      box.bottom += white;
    }
    if (std::ranges::find(backdrops, each) != backdrops.end() ||
        (box.height() > kSheet * sheet.height() && box.width() > kSheet * sheet.width()))
      ends_[each] = 0;
    else if (!goesOnWithDots(box, each))
      things_.push_back({box, each});
  }
}

// Some browsers draw the dots of a rule one by one: they are one thing.
bool VNKClosingPlan::goesOnWithDots(const Rect& dot, DKVisual* visual) {
  constexpr double kLargest = 3, kApart = 2;  // points, and dots between them
  const auto isDot = [](double width, double height) { return width < kLargest && height < kLargest; };
  if (things_.empty() || things_.back().line || !isDot(dot.width(), dot.height())) return false;
  Thing& last = things_.back();
  const double white = dot.left - last.box.right;
  if (!isLevel(last.box, dot) || white < 0 || white > kApart * dot.width()) return false;
  if (!dots_.contains(last.visual) && !isDot(last.box.width(), last.box.height())) return false;
  dots_[last.visual].push_back(visual);
  last.box = rectUnion(last.box, dot);
  return true;
}

// A number, or the circle that it stands in.
bool VNKClosingPlan::isNumbered(const Thing& thing) const {
  if (thing.line) return isLabel(thing);
  return std::ranges::all_of(things_, [&](const Thing& each) {
    return !each.line || !rectHasPoint(thing.box, rectCentre(each.box)) || isLabel(each);
  });
}

// Whether nothing else stands between the marked lines.
bool VNKClosingPlan::isFree(const Rect& place) const {
  return std::ranges::none_of(things_, [&place](const Thing& each) {
    const Point middle = rectCentre(each.box);
    return each.line && overlapsX(each.box, place) && middle.y > place.bottom && middle.y < place.top;
  });
}

// Columns of text, such as those of two pages on one sheet. What stands in rows is in none.
void VNKClosingPlan::findColumns() {
  VNKPage page = *read_;
  vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
  columns_.assign(page.lines.size(), -1);
  for (const VNKBlock& block : page.blocks) {
    if (block.kind == VNKBlockKind::Table || block.column < 0) continue;
    for (const std::uint32_t line : block.lines) columns_[line] = block.column;
    Rect& box = columnBoxes_.try_emplace(block.column, block.box).first->second;
    box = rectUnion(box, block.box);
  }
}

// Whether a line stands in a column that runs beside that of another one.
bool VNKClosingPlan::isInNextColumn(const VNKLine& line, const VNKLine& own) const {
  const auto columnOf = [this](const VNKLine& each) {
    return columns_[static_cast<std::size_t>(&each - read_->lines.data())];
  };
  const auto next = columnBoxes_.find(columnOf(line));
  return next != columnBoxes_.end() && columnOf(own) >= 0 && next->first != columnOf(own) &&
         overlapsY(next->second, bodyOf(own));
}

// Whether a text stands in another column, at whatever height: its lines are not level with those of this one. What
// runs over both ends columns.
bool VNKClosingPlan::isApart(const Thing& thing, const Rect& place) const {
  constexpr double kFar = 5, kColumn = 15;  // lines
  const double y = rectCentre(thing.box).y;
  const auto isWithin = [&](double lines, const Thing& each) {
    const double at = rectCentre(each.box).y, far = lines * thing.line->size;
    return at < place.top + far && at > place.bottom - far;
  };
  if (!thing.line || overlapsX(thing.box, place)) return false;
  if (isInNextColumn(*thing.line, *marked_.front())) return true;
  if (!isWithin(kFar, thing)) return false;
  const auto isBoxed = [&](const Thing& other) {
    return !other.line && rectHasPoint(other.box, rectCentre(thing.box)) && !isAround(other.box, place);
  };
  const auto isOver = [&](const Thing& other) {
    const double at = rectCentre(other.box).y;
    return !other.around && overlapsX(other.box, thing.box) && overlapsX(other.box, place) &&
           (y > place.top ? at < y && at > place.top : at > y && at < place.bottom);
  };
  // A title may stand by itself above texts that are rows with those below the place. Lines of two columns may also
  // stand nearly at one height, so those on one baseline count twice.
  int level = 0, others = 0;
  for (const Thing& each : things_) {
    if (!each.line || !vnkIsNear(each.box.left, thing.box.left) || !isWithin(kColumn, each)) continue;
    int beside = 0;
    for (const Thing& other : things_)
      if (other.line && overlapsX(other.box, place) && overlapsY(other.box, each.box))
        beside = std::max(beside, vnkIsInRow(other.line->base, each.line->base, each.line->size) ? 2 : 1);
    level += beside;
    others += beside == 0;
  }
  return (lists_.AreApart({place.left, place.bottom}, thing.box) || level <= others) &&
         std::ranges::none_of(things_, isOver) && std::ranges::none_of(things_, isBoxed);
}

// A column is as wide as nothing else stands beside it. Texts do, and boxes with texts in them.
Rect VNKClosingPlan::widen(const Rect& place, const Rect& room) const {
  const auto hasText = [this](const Thing& thing) {
    return thing.line || std::ranges::any_of(things_, [&thing](const Thing& other) {
             return other.line && rectHasPoint(thing.box, rectCentre(other.box));
           });
  };
  const auto listOf = [this](const Thing& each) { return lists_.Find({each.box.left, each.box.bottom}); };
  std::vector<const Thing*> beside, others;
  for (const Thing& each : things_) {
    const bool before = each.box.right < place.left + kEdge;
    if (!isAround(room, each.box) || overlapsX(each.box, place) || (before && !each.IsRule() && isNumbered(each)))
      continue;
    const bool is = overlapsY(each.box, place) ? hasText(each) : isApart(each, place);
    (is ? beside : others).push_back(&each);
  }
  for (std::size_t i = 0; i < beside.size(); ++i)  // with all other lines of their columns
    std::erase_if(others, [&](const Thing* other) {
      const bool same = other->line && beside[i]->line && vnkIsNear(other->box.left, beside[i]->box.left) &&
                        listOf(*other) == listOf(*beside[i]);  // a title above all lists may be longer
      if (same) beside.push_back(other);
      return same;
    });
  Rect column = place;
  column.left = room.left;
  column.right = room.right;
  for (const Thing* each : beside) {
    if (each->box.right < place.left + kEdge) column.left = std::max(column.left, each->box.right);
    if (each->box.left > place.right - kEdge) column.right = std::min(column.right, findBegin(*each, place));
  }
  // Rules may be longer than the texts that they part, but those of tables are drawn cell by cell.
  for (const Thing* each : others) {
    const auto isOver = [each](const Thing* text) { return text->line && overlapsX(text->box, each->box); };
    const auto goesOn = [each](const Thing& next) {
      return next.IsRule() && isLevel(next.box, each->box) && std::fabs(next.box.left - each->box.right) < kSeen;
    };
    if (!each->IsRule() || std::ranges::none_of(beside, isOver) || std::ranges::any_of(things_, goesOn)) continue;
    if (each->box.right < place.left + kEdge) column.left = std::max(column.left, each->box.right);
    if (each->box.left > place.right - kEdge) column.right = std::min(column.right, each->box.left);
  }
  return column;
}

// Where a text begins that stands to the right of the place, with the bullet or icon that is drawn before it.
double VNKClosingPlan::findBegin(const Thing& thing, const Rect& place) const {
  if (!thing.line) return thing.box.left;
  double begin = thing.box.left;
  for (const Thing& each : things_)
    if (isSignOf(each, thing) && each.box.left > place.right - kEdge) begin = std::min(begin, each.box.left);
  return begin;
}

// Whether a box holds a line and others below or above it.
bool VNKClosingPlan::isCard(const Thing& box, const Thing& line) const {
  return !box.line && isAround(box.box, line.box) && std::ranges::any_of(things_, [&](const Thing& other) {
    return other.line && isAround(box.box, other.box) && !overlapsY(other.box, line.box);
  });
}

bool VNKClosingPlan::isSignOf(const Thing& sign, const Thing& text) const {
  constexpr double kLargest = 1.6, kFar = 1.5;  // ems
  const double y = rectCentre(sign.box).y, size = text.line->size, white = text.box.left - sign.box.right;
  return !sign.line && std::max(sign.box.width(), sign.box.height()) < kLargest * size && y < text.box.top &&
         y > text.box.bottom && white > -kEdge && white < kFar * size;
}

void VNKClosingPlan::take(const Thing* thing) {
  gone_.push_back(thing->visual);
  if (const auto dots = dots_.find(thing->visual); dots != dots_.end())
    gone_.insert(gone_.end(), dots->second.begin(), dots->second.end());
  constexpr double kBullet = 3;  // ems: numbers may stand in circles
  const VNKLine& first = *marked_.front();
  drawn_ |= std::min(thing->box.width(), thing->box.height()) > kThin;
  bullet_ |= std::max(thing->box.width(), thing->box.height()) < kBullet * first.size &&
             thing->box.right < first.left + kEdge && first.left - thing->box.right < kBullet * first.size;
  things_.erase(things_.begin() + (thing - things_.data()));
}

// Such as that of a chart. The sides of a box are upright.
static bool isCurve(const DKVisual* visual, double height) {
  if (visual->kind != DKVisualKind::Path) return false;
  const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
  return dkPathBendsAt(path, path.points, height);
}

// What is drawn at the height of the marked lines is theirs, unless other text in the column stands there, too.
// Pictures are only where others are as large.
bool VNKClosingPlan::takeOwn(const Rect& column) {
  for (std::size_t i = 0; i < things_.size();) {
    Thing& each = things_[i];
    const Point middle = rectCentre(each.box);
    const bool rule = each.IsRule();
    if (each.line || middle.x < column.left || middle.x > column.right ||
        (rule ? middle.y > place_.top || middle.y < place_.bottom
              : each.box.top < place_.bottom + kEdge || each.box.bottom > place_.top - kEdge)) {
      ++i;
      continue;
    }
    const auto isBeside = [&](const Thing& other) {
      const double y = rectCentre(other.box).y;
      return other.line && (overlapsX(other.box, column) || overlapsX(other.box, each.box)) && y < each.box.top &&
             y > each.box.bottom;
    };
    const auto isLike = [&each](const Thing& other) {
      return &other != &each && other.visual && other.visual->kind == DKVisualKind::Image &&
             vnkIsNear(other.box.width(), each.box.width()) && vnkIsNear(other.box.height(), each.box.height());
    };
    if (std::ranges::any_of(things_, isBeside)) {
      if (each.visual->kind == DKVisualKind::Image) return false;
      each.around = true;
      ++i;
      continue;
    }
    if (each.visual->kind == DKVisualKind::Image && !rule && std::ranges::none_of(things_, isLike)) return false;
    place_.top = std::max(place_.top, each.box.top);
    place_.bottom = std::min(place_.bottom, each.box.bottom);
    take(&each);
  }
  return true;
}

// The nearest thing above or below the place.
const VNKClosingPlan::Thing* VNKClosingPlan::findNext(const Rect& column, bool above, bool lines) const {
  const Thing* next = nullptr;
  for (const Thing& each : things_) {
    const double y = rectCentre(each.box).y;
    if ((lines && !each.line) || each.around || !overlapsX(each.box, column) || isAround(each.box, place_) ||
        y > column.top || y < column.bottom || (above ? y < rectCentre(place_).y : y > rectCentre(place_).y))
      continue;
    if (!next || (above ? each.box.bottom < next->box.bottom : each.box.top > next->box.top)) next = &each;
  }
  return next;
}

// A bar or picture right below an entry is its own when the next one has the same there.
void VNKClosingPlan::takeBars(const Rect& column) {
  const Thing* below = findNext(column, false, true);
  if (!below) return;
  const Rect next = below->box;
  const double last = bodyOf(*marked_.back()).bottom;
  const auto isBar = [&](const Thing& each) {
    const auto isLike = [&](const Thing& other) {
      return !other.line && vnkIsNear(other.box.left, each.box.left) &&
             vnkIsNear(other.box.height(), each.box.height()) &&
             vnkIsNear(next.bottom - other.box.top, last - each.box.top);
    };
    return !each.line && !each.IsRule() && overlapsX(each.box, column) && each.box.top < last + kEdge &&
           each.box.bottom > next.top - kEdge && last - each.box.top < each.box.bottom - next.top &&
           std::ranges::any_of(things_, isLike);
  };
  std::vector<const DKVisual*> bars;
  for (const Thing& each : things_)
    if (isBar(each)) bars.push_back(each.visual);
  for (const DKVisual* bar : bars) {
    const auto thing = std::ranges::find(things_, bar, &Thing::visual);
    place_.bottom = std::min(place_.bottom, thing->box.bottom);
    take(&*thing);
  }
}

// Rules part entries: one of two goes with the entry between them. Where only one is there, it goes when the next entry
// has one like it, too; else it is the line above sums, or below a title.
void VNKClosingPlan::takeRule(const Rect& column) {
  const Thing *above = findNext(column, true, true), *below = findNext(column, false, true);
  const double top = above ? above->box.bottom : column.top, bottom = below ? below->box.top : foot_;
  const auto isLike = [](const Rect& a, const Rect& b) {
    return std::fabs(a.width() - b.width()) < kVNKSameWall && std::fabs(a.left - b.left) < kVNKSameWall &&
           std::fabs(a.height() - b.height()) < kVNKSamePlace;
  };
  const auto isSide = [this](const Rect& rule) {  // of a box
    constexpr double kTouches = 2;
    return std::ranges::any_of(things_, [&rule](const Thing& each) {
      const double y = rectCentre(rule).y;
      return !each.line && !each.IsRule() && rectOverlapX(each.box, rule) &&
             std::min(std::fabs(each.box.top - y), std::fabs(each.box.bottom - y)) < kTouches;
    });
  };
  const Thing *upper = nullptr, *lower = nullptr;
  for (const Thing& each : things_) {
    const double y = rectCentre(each.box).y;
    if (!each.IsRule() || !overlapsX(each.box, place_) || isSide(each.box)) continue;
    if (y > place_.top - kEdge && y < top) upper = &each;
    if (y < place_.bottom + kEdge && y > bottom) lower = &each;
  }
  const auto count = [&](const Thing* rule) {
    return std::ranges::count_if(things_,
                                 [&](const Thing& each) { return each.IsRule() && isLike(each.box, rule->box); });
  };
  const Thing* own = upper ? upper : lower;
  if (!own) return;
  const Thing* next = upper ? above : below;
  const auto isOfNext = [&](const Thing& each) {
    if (&each == own || !next || !each.IsRule() || !isLike(each.box, own->box)) return false;
    const double beyond = upper ? each.box.bottom - next->box.top : next->box.bottom - each.box.top;
    return beyond > -kEdge &&
           beyond < 2 * next->box.height() + std::fabs(rectCentre(own->box).y - rectCentre(place_).y);
  };
  if (upper && lower)
    own = count(upper) > count(lower) ? upper : lower;
  else if (std::ranges::none_of(things_, isOfNext))
    return;
  if (isAround(own->box, place_)) return;
  sign_ |= count(own) > 1;
  const Rect rule = own->box;
  place_.top = std::max(place_.top, rule.top);
  place_.bottom = std::min(place_.bottom, rule.bottom);
  for (std::size_t i = things_.size(); i-- > 0;) {  // it may be drawn cell by cell
    const Rect& box = things_[i].box;
    if (things_[i].IsRule() && isLevel(box, rule) && box.left > column.left - kEdge && box.right < column.right + kEdge)
      take(&things_[i]);
  }
}

// The next entry comes to where the first line stood. Other things keep the white above themselves, and so do entries
// between others like them, for the next may begin another group. Below a title that goes there is less of it than
// above.
bool VNKClosingPlan::findHeight(const Rect& column) {
  constexpr double kBelowTitle = 0.5;
  const VNKLine& first = *marked_.front();
  const Thing *above = findNext(column, true, false), *below = findNext(column, false, false);
  const Thing* line = findNext(column, false, true);
  const auto isLike = [&first](const Thing* other) {
    return other && other->line && vnkIsSameSize(first.size, other->line->size) && first.font == other->line->font &&
           vnkIsNear(first.left, other->line->left) && first.label == other->line->label;
  };
  if (!below) {  // the box around it ends higher
    const Thing* last = findNext(column, true, true);
    if (isLike(last)) height_ = last->line->base - marked_.back()->base;
    return true;
  }
  const bool between = line != below && line && below->box.bottom > line->box.top - kEdge;  // something is drawn there
  const double before = above ? above->box.bottom - place_.top : 0, after = place_.bottom - below->box.top;
  if (!between && isLike(line) && !isLike(above))
    height_ = first.base - line->line->base;
  else if (!between && isLike(line) && drawn_)  // its ground is higher than its text
    height_ = above->line->base - marked_.back()->base;
  else if (above && (below->IsRule() || after > kBelowTitle * before))
    height_ = above->box.bottom - place_.bottom;
  else
    height_ = place_.height() + after;
  // Round numbers may be higher than the lines beside them.
  const auto isInColumn = [&column](const Thing& each) { return !each.line && overlapsX(each.box, column); };
  for (const Thing& each : things_)
    for (const Thing& next : things_)
      if (isInColumn(each) && isInColumn(next) && std::min(each.box.width(), each.box.height()) > kThin &&
          rectCentre(each.box).y > place_.bottom && each.box.bottom > next.box.top - kEdge &&
          next.box.top < place_.bottom + kEdge && overlapsX(each.box, next.box) && !isAround(each.box, place_))
        height_ = std::min(height_, each.box.bottom - next.box.top);
  return height_ > 0;
}

// The smallest box around a place that other text stands in as well.
const VNKClosingPlan::Thing* VNKClosingPlan::findRoom(const Rect& place) const {
  const Thing* room = nullptr;
  for (const Thing& each : things_)
    if (!each.line && isAround(each.box, place) && !isLevel(each.box, place) &&
        (!room || rectArea(each.box) < rectArea(room->box)))
      room = &each;
  return room;
}

// Where something runs over the edge of the column: all below that goes on together.
double VNKClosingPlan::findSection(const Rect& room, const Rect& column) const {
  const double end = std::max(foot_, room.bottom);
  const bool left = column.left > room.left, right = column.right < room.right;
  if (!left && !right) return end;
  const auto isIn = [&](const Rect& box) { return box.left > column.left - kEdge && box.right < column.right + kEdge; };
  const auto isBelow = [&](const Thing& each) {
    return !each.around && each.box.top < column.bottom + kEdge && isAround(room, each.box);
  };
  // A phone number below names is none.
  const auto isValue = [&](const Thing& thing) {
    int values = 0, others = 0;
    for (const Thing& each : things_)
      if (each.line && &each != &thing &&
          (vnkIsNear(each.box.left, thing.box.left) || vnkIsNear(each.box.right, thing.box.right)))
        ++(vnkIsValue(vnkLineText(*read_, *each.line)) ? values : others);
    return vnkIsValue(vnkLineText(*read_, *thing.line)) && values >= others;
  };
  const auto areOneRow = [&](const Thing& own, const Thing& other) {
    if (own.line && other.line && isInNextColumn(*other.line, *own.line)) return false;
    if (own.line && other.line && own.line->place.grid >= 0 && own.line->place.grid == other.line->place.grid &&
        vnkGridHasRows(*read_, read_->grids[static_cast<std::size_t>(own.line->place.grid)]))
      return overlapsY(own.box, other.box);
    if (own.line && other.line)
      return overlapsY(own.box, other.box) && isValue(other) && !vnkIsValue(vnkLineText(*read_, *own.line)) &&
             !lists_.AreApart({own.box.left, own.box.bottom}, other.box);
    return !own.line && !other.line && !own.IsRule() && isLevel(own.box, other.box) &&
           own.box.height() > 2 * marked_.front()->size;
  };
  double top = std::max(end, lists_.FindLevelTitles(column.bottom));
  std::vector<const Thing*> own, others;
  for (const Thing& each : things_) {
    if (!isBelow(each)) continue;
    const bool outside = each.box.right < column.left + kEdge || each.box.left > column.right - kEdge;
    if (isIn(each.box))
      own.push_back(&each);
    else if (outside)
      others.push_back(&each);
    else
      top = std::max(top, each.box.top);
  }
  for (const Thing* each : own)
    for (const Thing* other : others)
      if (each->box.top > top && areOneRow(*each, *other)) top = std::max(top, std::max(each->box.top, other->box.top));
  // With their titles, which are nearer to them than to what is above.
  std::ranges::sort(own, {}, [](const Thing* each) { return each->box.bottom; });
  for (auto each = own.begin(); top > end && each != own.end(); ++each) {
    if ((*each)->box.bottom < top - kEdge || !(*each)->line) continue;
    const auto next = std::find_if(each + 1, own.end(),
                                   [&](const Thing* above) { return above->box.bottom > (*each)->box.top - kEdge; });
    const double above = next == own.end() ? column.bottom : (*next)->box.bottom;
    if ((*each)->box.bottom - top > above - (*each)->box.top - kVNKNear) break;
    top = (*each)->box.top;
  }
  return top;
}

// How far all below `top` comes up: what it was nearest to lets it come no nearer. `place` is the lower edge of what
// goes.
double VNKClosingPlan::findShift(const Rect& room, double top, double place, double most) const {
  double white = place - top, least = HUGE_VAL;
  for (const Thing& each : things_) {
    if (each.around || !isAround(room, each.box) || each.box.top < top + kEdge) continue;
    const double own = each.box.bottom - top;
    if (own < -kEdge) return 0;
    white = std::min(white, own);
    least = std::min(least, own + each.shift);
  }
  const double shift = std::min(most, least - white);
  return shift < kSeen ? 0 : shift;
}

// What stands below a place in its room comes up. Returns by how much the room may end higher.
double VNKClosingPlan::close(const Rect& place, const Rect& room, double height) {
  const Rect column = widen(place, room);
  const double section = findSection(room, column);
  const auto add = [&](const Rect& box, double shift) {
    zones_.push_back({box, shift});
    for (Thing& each : things_)
      if (!each.around && rectHasPoint(box, rectCentre(each.box))) each.shift = shift;
  };
  add({place.bottom + kEdge, column.left, section, column.right}, height);
  if (section <= std::max(room.bottom, foot_)) return height;
  const double shift = findShift(room, section, place.bottom, height);
  add({section, room.left, std::max(room.bottom, foot_), room.right}, shift);
  return shift;
}

// A box keeps the white at its foot, and boxes beside it end where it does. `all`: all of them.
double VNKClosingPlan::shorten(const Thing& room, double most, Rect& all) {
  constexpr double kMostWhite = 40;  // points: more is there for its looks
  const auto findWhite = [&](const Rect& box, bool after) {
    double white = HUGE_VAL;
    for (const Thing& each : things_)
      if (each.line && rectHasPoint(box, rectCentre(each.box)))
        white = std::min(white, each.box.bottom + (after ? each.shift : 0) - box.bottom);
    return white;
  };
  const Rect box = all = room.box;
  double white = std::min(findWhite(box, false), place_.bottom - box.bottom);
  double left = findWhite(box, true);
  std::vector<Thing*> ends;
  for (Thing& each : things_) {
    if (each.line || !isLevel(each.box, box) || each.IsRule()) continue;
    ends.push_back(&each);
    all = rectUnion(all, each.box);
    white = std::min(white, findWhite(each.box, false));
    left = std::min(left, findWhite(each.box, true));
  }
  double shift = std::min(most, left - white);
  const auto isStiff = [](const Thing* each) { return each->visual->kind != DKVisualKind::Path; };
  constexpr double kFoot = 0.05;  // of the paper
  const double foot = std::max(foot_, page_->cropBox.bottom + kFoot * page_->cropBox.height());
  if (white > kMostWhite || shift < kSeen || box.bottom < foot || std::ranges::any_of(ends, isStiff)) shift = 0;
  for (Thing* each : ends) {
    each->around = true;
    ends_[each->visual] = shift;
  }
  // Its lower side may be drawn by itself.
  zones_.insert(zones_.begin(), {{box.bottom + kEdge, box.left - kEdge, box.bottom - kEdge, box.right + kEdge}, shift});
  return shift;
}

// In a row of cards that end at one height, buttons and prices at their feet do so, too: they stay in a card that does.
void VNKClosingPlan::keepFoot(const Thing& card) {
  constexpr double kFar = 2.5;  // ems: what follows the text stands nearer to it
  const auto isIn = [](const Rect& box, const Rect& thing) { return rectInside(thing, box) && !isLevel(thing, box); };
  const auto isBeside = [&](const Rect& foot) {
    return std::ranges::any_of(things_, [&](const Thing& other) {
      return !other.line && isLevel(other.box, card.box) && !overlapsX(other.box, foot) &&
             std::ranges::any_of(
                 things_, [&](const Thing& each) { return isIn(other.box, each.box) && isLevel(each.box, foot); });
    });
  };
  std::vector<const Thing*> below;
  for (const Thing& each : things_)
    if (!each.around && isIn(card.box, each.box) && each.box.top < place_.bottom + kEdge) below.push_back(&each);
  std::ranges::sort(below, std::ranges::greater(), [](const Thing* each) { return each->box.top; });
  double last = place_.bottom;
  for (const Thing* each : below) {
    if (last - each->box.top > kFar * marked_.front()->size && isBeside(each->box)) {
      zones_.insert(zones_.begin(),
                    {{each->box.top + kEdge, card.box.left, card.box.bottom - kEdge, card.box.right}, 0});
      return;
    }
    last = std::min(last, each->box.bottom);
  }
}

bool VNKClosingPlan::Find() {
  if (read_->cards || vnkPageKeepsPlaces(page_) || vnkPageIsMap(page_) || !readLines()) return false;
  findColumns();
  readDrawn();
  takeLabels();
  takeValues();
  std::ranges::sort(marked_, [](const VNKLine* a, const VNKLine* b) {
    return vnkIsNear(a->base, b->base) ? a->left < b->left : a->base > b->base;
  });
  place_ = bodyOf(*marked_.front());
  for (const VNKLine* line : marked_) place_ = rectUnion(place_, bodyOf(*line));
  if (!isFree(place_)) return false;
  foot_ = std::max(vnkPageFindFooter(*read_, {}, place_.bottom) + kVNKRounding, page_->cropBox.bottom);
  const Rect text = place_;
  const auto boxOf = [this](const Thing* room) { return room ? room->box : page_->cropBox; };
  for (const Thing& each : things_)
    if (!each.line && overlapsY(each.box, place_) &&
        (!isOneShape(each.visual) || (overlapsX(each.box, place_) && isCurve(each.visual, marked_.front()->base))))
      return false;
  // Grounds of the marked lines alone are no rooms.
  for (const Thing* room = findRoom(place_); room; room = findRoom(place_)) {
    const Rect& box = room->box;
    if (std::ranges::any_of(things_,
                            [&box](const Thing& each) { return each.line && rectHasPoint(box, rectCentre(each.box)); }))
      break;
    if (room->visual->kind == DKVisualKind::Image) return false;
    place_ = rectUnion(place_, box);
    take(room);
  }
  const Thing* room = findRoom(place_);
  Rect around = boxOf(room);
  Rect column = widen(place_, around);
  if (!takeOwn(column)) return false;
  const bool alone = column.left <= around.left && column.right >= around.right;
  sign_ = bullet_ || marked_.front()->label || (alone && drawn_);
  const auto getColumn = [&] {
    const Rect beside = widen(place_, around);
    return Rect{around.top, beside.left, around.bottom, beside.right};
  };
  takeBars(getColumn());
  takeRule(getColumn());
  if (!findHeight(getColumn())) return false;
  room = findRoom(text);
  double height = close(place_, around, height_);
  for (Rect place = place_; room && height > 0; room = findRoom(place)) {
    height = shorten(*room, height, place);
    if (height == 0) keepFoot(*room);
    around = boxOf(findRoom(place));
    if (height > 0) height = close(place, around, height);
  }
  // Lines beside the text end with it, and those between columns with the longer one.
  for (const Thing& each : things_) {
    if (!each.around || ends_.contains(each.visual)) continue;
    if (std::min(each.box.width(), each.box.height()) > kBorder && !isAround(each.box, place_)) {
      ends_[each.visual] = 0;
      continue;
    }
    const double at = std::min(each.box.bottom - kEdge, place_.bottom);
    const auto getShift = [&](double x) { return GetShift({at, x, at, x}); };
    ends_[each.visual] = std::min(getShift(each.box.left - kThin), getShift(each.box.right + kThin));
  }
  for (const auto& [first, dots] : dots_)
    if (const auto end = ends_.find(first); end != ends_.end())
      for (const DKVisual* dot : dots) ends_[dot] = end->second;
  return true;
}

bool VNKClosingPlan::HasLabel(const Rect& letter) const {
  const Point middle = rectCentre(letter);
  return std::ranges::any_of(labels_, [middle](const Rect& label) { return rectHasPoint(label, middle); });
}

double VNKClosingPlan::GetShift(const Rect& thing) const {
  const Point middle = rectCentre(thing);
  const auto zone = std::ranges::find_if(zones_, [middle](const Zone& each) { return rectHasPoint(each.box, middle); });
  return zone == zones_.end() ? 0 : zone->shift;
}

std::optional<double> VNKClosingPlan::GetShiftOfEnd(const DKVisual* visual) const {
  const auto end = ends_.find(visual);
  return end == ends_.end() ? std::nullopt : std::optional(end->second);
}
