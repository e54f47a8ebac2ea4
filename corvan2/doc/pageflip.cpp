// Each line comes to its mirrored place by itself, with all that stands in it: so a paragraph that began at the left
// margin ends at the right one. Text that a translation has turned begins there already; its frames are mirrored.
//
// A page whose lines end at another side can be read otherwise than before. So it notes what has moved as one, and that
// goes back as it came, unless it has changed since.
#include "corvan2/doc/pageflip.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/readpage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <numeric>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/tables.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr double kApart = 1.5;         // times the height of the letters: white that belongs to no line
constexpr std::size_t kLeastDots = 4;  // that lead to something
constexpr std::size_t kMostSigns = 4;  // of a formula, in a text of their own
constexpr double kAskew = 3;           // degrees that lines can be apart

// `/VNKFlipped [left bottom right top x ...]`: lines where they are now, on the page as it is shown, and how far each
// of them has to go back.
const DKName kFlipped = dkNameCreate("VNKFlipped");

struct Flipped {
  Rect box;
  double back;
};

// What moves by few decimals comes back to the very place, for files don't keep all of them.
double writable(double length) {
  return std::round(length * 1000) / 1000;
}

std::vector<Flipped> readFlipped(const DKPage* page) {
  constexpr std::size_t kNumbers = 5, kMost = 20'000;
  const DKArray* array = dkDictGetArray(page->dict, kFlipped);
  std::vector<double> n(std::min<std::size_t>(dkArrayGetCount(array), kMost));
  n.resize(dkArrayGetReals(array, n.data(), n.size()) / kNumbers * kNumbers);
  std::vector<Flipped> lines;
  for (std::size_t i = 0; i < n.size(); i += kNumbers)
    lines.push_back({{n[i + 3], n[i], n[i + 1], n[i + 2]}, n[i + 4]});
  return lines;
}

class Flip {
 public:
  Flip(DKPage* page, std::optional<bool> turned)
      : page_(page), turned_(turned), shown_(dkPageGetMatrix(page)), width_(writable(dkPageGetShownWidth(page))) {}

  int Run() {
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page_, stories)) return error;  // it parts texts
    collect(dkPageGetContent(page_)->root);
    findCells();
    flipped_ = readFlipped(page_);
    flippedUnits_.resize(flipped_.size());
    std::vector<DKVisual*> all = texts_;  // lines under words belong to their box
    all.insert(all.end(), others_.begin(), others_.end());
    for (const VNKTextBox& box : vnkPageFindTextBoxes(page_, all)) addBox(box);
    for (DKVisual* each : texts_) {
      if (!known_.insert(each).second) continue;
      for (Unit& unit : unitsOf(each))
        if (!takeFlipped(unit)) units_.push_back(std::move(unit));
    }
    addFlipped();
    joinLines();
    std::erase_if(units_, [](const Unit& unit) { return unit.objects.empty(); });
    std::ranges::sort(units_, std::greater(), [](const Unit& unit) { return unit.box.top; });
    const std::vector<DKVisual*> drawn = findOthers();
    moveAnnots();
    std::vector<DKMatrix> places;  // forms can lie in others, which take them along
    for (const DKGroup* form : forms_) places.push_back(placeOf(boxOf(form->first)));
    for (std::size_t i = 0; i < forms_.size(); ++i) {
      if (const int error = move({forms_[i]}, places[i])) return error;
      moved_[forms_[i]] = places[i];
    }
    for (const std::vector<Unit>* units : {&units_, &figures_})
      for (const Unit& unit : *units)
        if (const int error = move(unit.objects, placeOf(unit))) return error;
    noteFlipped();
    return move(drawn, dkPageFromShown(page_, {-1, 0, 0, 1, width_, 0}));
  }

 private:
  /// What moves as one. Boxes are those on the page as it is shown.
  struct Unit {
    std::vector<DKVisual*> objects = {};
    Rect box = {};
    double angle = 0;                  ///< degrees of its text
    bool isBlank = false;              ///< white space only
    int cell = -1;                     ///< of a table
    int frame = -1;                    ///< of the text box that it is a line of
    bool isLeader = false;             ///< dots that lead to a number
    bool hasLetters = true;            ///< no number
    bool isLine = true;                ///< what stands within it belongs to it
    std::vector<DKDict*> annots = {};  ///< of a whole frame
    std::optional<Rect> figure = {};   ///< the picture that it goes with
    std::optional<double> back = {};   ///< how far it goes to where it was before the page was flipped
  };

  Rect boxOf(const DKVisual* visual) const { return dkRectTransform(visual->bbox, shown_); }
  // Of what is seen of a drawing: groups can be as large as what cuts them, such as the whole page.
  Rect drawnBoxOf(const DKVisual* visual) const {
    const auto* group = visual->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(visual) : nullptr;
    Rect box;
    for (const DKVisual* each = group ? group->first : nullptr; each; each = dkVisGetNextInTree(each, group)) {
      const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
      Rect seen;
      if (each->kind == DKVisualKind::Shading || (path && (path->fill || path->stroke)))
        if (dkVisGetVisibleRect(page_, each, seen) && rectIntersect(seen, seen, each->bbox))
          box = rectAddRect(box, seen);
    }
    return rectIsEmpty(box) ? boxOf(visual) : dkRectTransform(box, shown_);
  }

  /// The box of what is seen of a text, and that with the blanks at its ends.
  struct Reach {
    Rect seen, box;
  };

  /// A letter that is seen.
  struct Char {
    std::size_t at;
    Quad cell;
    bool isDot, hasLetters, isWord;  ///< the last one: a letter or a digit
  };
  static std::vector<Char> readChars(const DKText* text) {
    std::vector<Char> chars;
    std::size_t count = 0;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr read = dkTextOfCode(text->font, c.code, c.length);
      if (read.empty() || !std::ranges::all_of(read, [](ichar unit) { return vnkIsSpace(char32_t{unit}); }))
        chars.push_back({count, dkTextCell(text, c), read == u".", vnkHasLetter(read),
                         std::ranges::any_of(read, [](ichar unit) { return vnkIsAlnum(char32_t{unit}); })});
      ++count;
    });
    return chars;
  }

  // Around what is seen of a text: many lines have blanks at their ends.
  Unit unitOf(DKText* text, std::span<const Char> chars) {
    Rect box;
    for (const Char& each : chars) box = rectAddRect(box, rectFromQuad(each.cell));
    const bool isBlank = chars.empty();
    box = dkRectTransform(rectIsEmpty(box) ? text->bbox : box, shown_);
    const double angle = angleOf(text);
    if (angle == 0) findInk(text, box, chars.size() <= kMostSigns);
    noteReach(text, box, isBlank);
    return {.objects = {text},
            .box = box,
            .angle = angle,
            .isBlank = isBlank,
            .cell = cellOf(text),
            .isLeader = chars.size() >= kLeastDots && std::ranges::all_of(chars, &Char::isDot),
            .hasLetters = std::ranges::any_of(chars, &Char::hasLetters)};
  }

  // Some fonts say that letters are narrower than they are, or have no width. Large brackets and integrals hang below
  // their line, out of their cells.
  void findInk(const DKText* text, Rect& box, bool isSigns) const {
    constexpr double kOut = 0.3, kWider = 0.5;  // of the cell: between their middles; beside it
    Rect ink;
    if (!dkTextGetInk(text, ink)) return;
    ink = dkRectTransform(ink, shown_);
    const double wider = kWider * ink.height();
    if (ink.left < box.left - wider) box.left = ink.left;
    if (ink.right > box.right + wider) box.right = ink.right;
    if (!isSigns || std::fabs(ink.top + ink.bottom - box.top - box.bottom) < 2 * kOut * box.height()) return;
    box.top = ink.top;
    box.bottom = ink.bottom;
  }

  // As far as a blank at its ends goes: many of them part texts, as tabs do.
  void noteReach(const DKText* text, const Rect& seen, bool isBlank) {
    const double most = seen.height();
    if (isBlank && seen.width() > most) return;
    Rect box = boxOf(text);
    box = {seen.top, std::max(box.left, seen.left - most), seen.bottom, std::min(box.right, seen.right + most)};
    reaches_[text] = {seen, box};
  }

  // A text can have the cells of a whole row in it with blanks between them, or a title with the dots that lead to its
  // page. Each of these changes sides by itself.
  std::vector<Unit> unitsOf(DKVisual* visual) {
    auto* text = static_cast<DKText*>(visual);
    std::vector<Char> chars = readChars(text);
    std::vector<std::size_t> cuts;
    for (std::size_t first = 0, end = 0; first < chars.size(); first = end) {
      while (end < chars.size() && chars[end].isDot == chars[first].isDot) ++end;
      if (!chars[first].isDot || end - first < kLeastDots || (end < chars.size() && !chars[end].isWord)) continue;
      if (first > 0) cuts.push_back(first);
      if (end < chars.size()) cuts.push_back(end);
    }
    for (std::size_t i = 1; i < chars.size(); ++i) {
      const Quad &one = chars[i - 1].cell, &next = chars[i].cell;
      if (chars[i].at > chars[i - 1].at + 1 &&
          pointsDistance(one.p[3], next.p[0]) > kApart * pointsDistance(one.p[0], one.p[1]))
        cuts.push_back(i);
    }
    const std::map<std::size_t, int> cells = cells_.contains(text) ? cells_.at(text) : std::map<std::size_t, int>();
    std::ranges::sort(cuts, std::greater());
    std::vector<Unit> units(1);
    for (const std::size_t cut : cuts) {
      DKText* rest = cut < chars.size() ? dkContentSplitTextAt(*dkPageGetContent(page_), text, chars[cut].at) : nullptr;
      if (!rest) continue;
      if (const auto behind = cells.upper_bound(chars[cut].at); behind != cells.begin())
        cells_[rest].emplace(0, std::prev(behind)->second);
      units.push_back(unitOf(rest, std::span(chars).subspan(cut)));
      chars.resize(cut);
    }
    units.front() = unitOf(text, chars);
    return units;
  }

  static void join(Unit& unit, Unit& other) {
    unit.objects.insert(unit.objects.end(), other.objects.begin(), other.objects.end());
    unit.annots.insert(unit.annots.end(), other.annots.begin(), other.annots.end());
    if (!other.isBlank) unit.box = unit.isBlank ? other.box : rectUnion(unit.box, other.box);
    unit.isBlank &= other.isBlank;
    unit.hasLetters |= other.hasLetters;
    other.objects.clear();
  }

  // Groups without texts and pictures are one drawing.
  void collect(DKGroup* group) {
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Mark || each->excluded) continue;
      order_.emplace(each, order_.size());
      if (each->kind == DKVisualKind::Text) {
        texts_.push_back(each);
        continue;
      }
      auto* inner = each->kind == DKVisualKind::Group ? static_cast<DKGroup*>(each) : nullptr;
      bool parts = false;
      for (const DKVisual* one = inner ? inner->first : nullptr; one && !parts; one = dkVisGetNextInTree(one, inner))
        parts = one->kind == DKVisualKind::Text || one->kind == DKVisualKind::Image;
      if (!parts) {
        others_.push_back(each);
        continue;
      }
      if (inner->first && dkVisIsFormBox(inner->first)) forms_.push_back(inner);
      collect(inner);
    }
  }

  // A form cuts what leaves its box. So this comes to its mirrored place first, and what is in it has moved with it.
  int move(const std::vector<DKVisual*>& objects, const DKMatrix& matrix) {
    std::unordered_map<const DKGroup*, std::vector<DKVisual*>> inForms;
    for (DKVisual* each : objects) {
      const DKGroup* form = dkVisGetFormGroup(each);
      while (form && !moved_.contains(form)) form = dkVisGetFormGroup(form);
      inForms[form].push_back(each);
    }
    for (const auto& [form, inside] : inForms) {
      DKMatrix back;
      if (form) calcInverseMatrix(back, moved_.at(form));
      if (const int error = dkVisListTransform(page_, inside, dkMatrixConcat(back, matrix))) return error;
    }
    return 0;
  }

  double wayOf(const Rect& box) const { return writable(width_ - box.left - box.right); }
  // To where its mirror image is.
  DKMatrix placeOf(const Rect& box) const { return dkPageFromShown(page_, dkMatrixTranslation(wayOf(box), 0)); }
  DKMatrix placeOf(const Unit& unit) const {
    if (unit.back) return dkPageFromShown(page_, dkMatrixTranslation(*unit.back, 0));
    return unit.angle == 0 || unit.figure ? placeOf(unit.figure.value_or(unit.box)) : placeOfTurned(unit);
  }
  // Text that is read upwards is read downwards there, and what leans to the left leans to the right.
  DKMatrix placeOfTurned(const Unit& unit) const {
    const double angle = unit.angle * std::numbers::pi / 180;
    const bool isPicture = unit.objects.front()->kind == DKVisualKind::Image;
    const Point centre =
        isPicture || std::fabs(std::remainder(unit.angle, 90)) < kAskew ? rectCentre(unit.box) : middleOf(unit, angle);
    return dkPageFromShown(page_, dkMatrixConcat(dkMatrixRotateAbout(-2 * angle, centre),
                                                 dkMatrixTranslation(writable(width_ - 2 * centre.x), 0)));
  }
  // Of the frame that lies along its line.
  Point middleOf(const Unit& unit, double angle) const {
    const DKMatrix along = dkMatrixConcat(shown_, dkMatrixRotateAbout(-angle, {}));
    Rect line;
    for (const DKVisual* each : unit.objects)
      if (each->kind == DKVisualKind::Text)
        line = rectAddRect(line, rectFromQuad(dkQuadTransform(dkVisGetQuad(each), along)));
    return dkPointTransform(rectCentre(line), dkMatrixRotateAbout(angle, {}));
  }

  // 0 for text that is read along the page, though it may be a little askew.
  double angleOf(const DKVisual* text) const {
    const double angle = quadGetAngle(dkQuadTransform(dkVisGetQuad(text), shown_));
    return std::fabs(std::remainder(angle, 180)) < kAskew ? 0 : angle;
  }

  // 0 for pictures whose edges lie along the page: many are upright because their data lie on their side.
  double slantOf(const DKVisual* picture) const {
    const double angle = angleOf(picture);
    return std::fabs(std::remainder(angle, 90)) < kAskew ? 0 : angle;
  }

  static bool isAlong(const Unit& one, const Unit& other) {
    return std::fabs(std::remainder(one.angle - other.angle, 360)) < kAskew;
  }

  // How much of the lower one of two boxes stands beside the other one.
  static double shareOfLine(const Rect& line, const Rect& next) {
    return (std::min(line.top, next.top) - std::max(line.bottom, next.bottom)) / std::min(line.height(), next.height());
  }
  static bool isOnLine(const Rect& line, const Rect& next) { return shareOfLine(line, next) > 0.5; }

  // However little white is between them, cells of a table are no line.
  void findCells() {
    const VNKPage page = vnkPageAnalyse(page_);
    int first = 0;
    for (const VNKTableArea& table : vnkPageFindTables(page)) {
      for (const VNKWord& word : page.words) {
        const int cell = word.turn == table.grid.turn ? vnkGridFindCell(table.grid, vnkWordGetMiddle(word)) : -1;
        if (cell >= 0) cells_[word.text].emplace(word.first, first + cell);
      }
      first += static_cast<int>(table.grid.cells.size());
    }
  }
  int cellOf(const DKVisual* text) const {
    const auto found = cells_.find(text);
    return found == cells_.end() ? -1 : found->second.begin()->second;
  }

  // Times the height of the letters: white between two texts of a frame that are on one line. Numbers are cells of
  // their own more often than words are.
  static double mostWhite(const Unit& line, const Unit& next) {
    constexpr double kNumber = 1, kNumbers = 0.6;  // beside a word, and beside another one
    if (line.hasLetters && next.hasLetters) return kApart;
    return line.hasLetters || next.hasLetters ? kNumber : kNumbers;
  }

  // Turned otherwise, in other cells, or behind a tab.
  static bool isApart(const Unit& line, const Unit& next) {
    const double gap = std::max(next.box.left - line.box.right, line.box.left - next.box.right);
    return !isAlong(line, next) || line.cell != next.cell || line.isLeader != next.isLeader ||
           gap > mostWhite(line, next) * std::min(line.box.height(), next.box.height());
  }

  void addBox(const VNKTextBox& box) {
    if (turned_ == box.fromRight) {
      Unit unit{.box = dkRectTransform(rectFromQuad(box.frame), shown_), .isLine = false, .annots = box.annots};
      for (DKVisual* each : box.objects)
        if (known_.insert(each).second) unit.objects.push_back(each);
      units_.push_back(std::move(unit));
      return;
    }
    bool isFirst = true;
    for (DKVisual* each : box.objects) {
      if (each->kind != DKVisualKind::Text || !known_.insert(each).second) continue;
      for (Unit& text : unitsOf(each)) {
        if (takeFlipped(text)) continue;
        text.frame = frames_;
        if (isFirst || (text.angle == 0 && !isOnLine(units_.back().box, text.box)) || isApart(units_.back(), text))
          units_.push_back(std::move(text));
        else
          join(units_.back(), text);
        isFirst = false;
      }
    }
    ++frames_;
  }

  // Whether a text stands in a line that was flipped before. Where lines overlap it is in that of its height.
  bool takeFlipped(Unit& text) {
    if (text.angle != 0) return false;
    std::vector<Unit>* found = nullptr;
    double least = 0;
    for (std::size_t i = 0; i < flipped_.size(); ++i) {
      const double away = std::fabs(rectCentre(text.box).y - rectCentre(flipped_[i].box).y);
      if (!rectInsideTol(text.box, flipped_[i].box, kVNKExactly) || (found && least <= away)) continue;
      found = &flippedUnits_[i];
      least = away;
    }
    if (found) found->push_back(std::move(text));
    return found != nullptr;
  }

  // Only lines that are still as long go back as they came.
  void addFlipped() {
    for (std::size_t i = 0; i < flipped_.size(); ++i) {
      std::vector<Unit>& texts = flippedUnits_[i];
      if (texts.empty()) continue;
      Unit line = texts.front();
      for (std::size_t k = 1; k < texts.size(); ++k) {
        Unit text = texts[k];
        join(line, text);
      }
      if (rectInsideTol(flipped_[i].box, line.box, kVNKExactly)) {
        line.back = flipped_[i].back;
        texts = {std::move(line)};
      }
      std::ranges::move(texts, std::back_inserter(units_));
    }
  }

  void noteFlipped() {
    std::vector<double> numbers;
    for (const Unit& unit : units_) {
      if (!unit.isLine || unit.angle != 0 || unit.isBlank) continue;
      const double way = unit.back.value_or(wayOf(unit.figure.value_or(unit.box)));
      for (const double each : {unit.box.left + way, unit.box.bottom, unit.box.right + way, unit.box.top, -way})
        numbers.push_back(writable(each));
    }
    DKArray* array = dkArrayCreate(page_->doc, page_->doc->pool, static_cast<std::uint32_t>(numbers.size()));
    for (const double each : numbers) dkArrayAppend(array, DKObj(each));
    dkDictPut(page_->dict, kFlipped, DKObj(array));
  }

  /// A text that can join with those beside it.
  struct Piece {
    Reach reach;
    std::size_t unit;
    struct {
      double share = 0;
      std::size_t piece = 0;
    } before = {}, behind = {};  ///< what stands nearest to its height
  };

  bool isBeside(const Piece& line, const Piece& next) const {
    constexpr double kBlank = 0.4, kPieces = 1;  // times the height of the letters; the second: of texts without a box
    constexpr double kTouches = 0.1;             // likewise, where a blank ends at the next word
    const Unit &one = units_[line.unit], &other = units_[next.unit];
    const double most = one.frame != other.frame ? kBlank : one.frame < 0 ? kPieces : mostWhite(one, other);
    const double height = std::min(line.reach.box.height(), next.reach.box.height());
    return isAlong(one, other) && one.cell == other.cell && one.isLine == other.isLine &&
           one.isLeader == other.isLeader &&
           (next.reach.box.left - line.reach.box.right < kTouches * height ||
            next.reach.seen.left - line.reach.seen.right < most * height);
  }

  // What stands close together on a line is read as one, though it may have been taken for two columns. The upper and
  // lower parts of formulas reach less far into their line, and go with what is beside them.
  void joinLines() {
    constexpr double kPart = 0.25;             // of its height
    constexpr double kShort = 3, kOver = 0.1;  // times its height: its width; how far others may reach over its end
    std::vector<Piece> pieces;
    for (std::size_t i = 0; i < units_.size(); ++i)
      for (const DKVisual* each : units_[i].objects)
        if (const auto reach = reaches_.find(each); reach != reaches_.end() && !units_[i].back)
          pieces.push_back({reach->second, i});
    std::ranges::stable_sort(pieces, {}, [](const Piece& each) { return each.reach.box.left; });
    std::vector<std::size_t> joined(units_.size());
    std::iota(joined.begin(), joined.end(), std::size_t{0});
    const auto find = [&joined](std::size_t unit) {
      while (joined[unit] != unit) unit = joined[unit] = joined[joined[unit]];
      return unit;
    };
    const auto joinPieces = [&](const Piece& one, const Piece& other) {
      const std::size_t first = find(one.unit), next = find(other.unit);
      joined[std::max(first, next)] = std::min(first, next);
    };
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      Piece& line = pieces[i];
      const Rect& box = line.reach.box;
      for (std::size_t k = i + 1; k < pieces.size() && pieces[k].reach.box.left < box.right + box.height(); ++k) {
        Piece& next = pieces[k];
        const double share = shareOfLine(box, next.reach.box);
        if (share < kPart || !isBeside(line, next)) continue;
        if (isOnLine(box, next.reach.box)) joinPieces(line, next);
        if (next.reach.seen.left < line.reach.seen.right - kOver * std::min(box.height(), next.reach.box.height()))
          continue;
        if (share > line.behind.share) line.behind = {share, k};
        if (share > next.before.share) next.before = {share, i};
      }
    }
    for (const Piece& each : pieces) {
      if (each.reach.seen.width() > kShort * each.reach.seen.height()) continue;
      for (const auto& beside : {each.before, each.behind})
        if (beside.share > 0) joinPieces(each, pieces[beside.piece]);
    }
    for (std::size_t i = units_.size(); i-- > 0;) {
      const std::size_t into = find(i);
      if (into != i) join(units_[into], units_[i]);
    }
  }

  // The line that a thing stands in, such as a key among words, or a rule under one of them; nullptr for none.
  Unit* findLine(const Rect& box) {
    constexpr double kBeside = 0.2;                  // times the height of the line
    constexpr double kThin = 1.5, kOutOfCell = 0.4;  // points: lines around cells stand this far beside their text
    const double middle = (box.top + box.bottom) / 2;
    const bool isThin = std::min(box.width(), box.height()) < kThin;
    for (Unit& unit : units_) {
      const Rect& line = unit.box;
      const double height = std::min(line.width(), line.height());
      const double beside = isThin && unit.cell >= 0 ? kOutOfCell : kBeside * height;
      if (line.top <= middle) break;
      if (unit.isLine && std::fabs(std::remainder(unit.angle, 90)) < 1 && middle > line.bottom - beside &&
          box.height() < 2 * line.height() && box.left > line.left - beside && box.right < line.right + beside)
        return &unit;
    }
    return nullptr;
  }

  // The picture that a thing belongs to: what points at something in it, or names it. The grounds of pages and rows
  // have text of their own.
  Unit* findFigure(const Rect& box, bool isDrawing = false) {
    constexpr double kLeast = 50, kBeside = 2;  // points
    constexpr double kMost = 0.6;               // of the page
    const auto isOver = [&](const Rect& area) {
      if (!isDrawing) return rectInsideTol(box, area, kBeside);
      return std::min(box.right, area.right) - std::max(box.left, area.left) >= box.width() / 2 &&
             std::min(box.top, area.top) - std::max(box.bottom, area.bottom) >= box.height() / 2;
    };
    const double most = kMost * width_ * dkPageGetShownHeight(page_);
    for (Unit& figure : figures_) {
      const Rect& area = figure.box;
      if (std::min(area.width(), area.height()) > kLeast && area.width() * area.height() < most && isOver(area))
        return &figure;
    }
    return nullptr;
  }

  // The scan that recognised text was read from. Such text is invisible, or lies under it.
  const Unit* findScan(const Unit& unit) const {
    const DKVisual* first = unit.objects.front();
    const auto* text = first->kind == DKVisualKind::Text ? static_cast<const DKText*>(first) : nullptr;
    if (!text) return nullptr;
    const bool isHidden = text->hidden || (text->mode & 3) == 3;
    const Point middle{(unit.box.left + unit.box.right) / 2, (unit.box.top + unit.box.bottom) / 2};
    const auto found = std::ranges::find_if(figures_, [&](const Unit& each) {
      return rectHasPoint(each.box, middle) && (isHidden || covers(each.objects.front(), text));
    });
    return found == figures_.end() ? nullptr : &*found;
  }

  bool covers(const DKVisual* figure, const DKText* text) const {
    const auto place = order_.find(text);  // parts that were cut off have none
    if (place == order_.end() || order_.at(figure) < place->second || figure->kind != DKVisualKind::Image) return false;
    const DKDict* dict = static_cast<const DKImage*>(figure)->stream->dict;
    return std::ranges::all_of(std::array{DKN.SMask, DKN.Mask, DKN.ImageMask},
                               [dict](DKName key) { return dkDictGet(dict, key).isNull(); });
  }

  // Finds out with what pictures, drawings and texts on pictures go. The drawings that are left are mirrored.
  std::vector<DKVisual*> findOthers() {
    std::vector<DKVisual*> drawn;
    const auto areaOf = [](const DKVisual* each) { return each->bbox.width() * each->bbox.height(); };
    std::ranges::stable_sort(others_, [&](const DKVisual* a, const DKVisual* b) {
      const bool one = a->kind == DKVisualKind::Image, other = b->kind == DKVisualKind::Image;
      return one != other ? one : one && areaOf(a) > areaOf(b);
    });
    for (DKVisual* each : others_) {
      if (known_.contains(each)) continue;
      const Rect box = drawnBoxOf(each);
      Unit* with = findLine(box);
      if (!with) with = findFigure(box, each->kind != DKVisualKind::Image);
      if (with)
        with->objects.push_back(each);
      else if (each->kind == DKVisualKind::Image)
        figures_.push_back({.objects = {each}, .box = box, .angle = slantOf(each)});
      else
        drawn.push_back(each);
    }
    for (Unit& unit : units_) {
      const Unit* with = findScan(unit);
      if (!with) with = findFigure(unit.box);
      if (with) unit.figure = with->box;
    }
    return drawn;
  }

  DKMatrix placeOnLine(const Rect& box) {
    const Unit* with = findLine(box);
    if (!with) with = findFigure(box);
    return with ? placeOf(*with) : placeOf(box);
  }

  void moveAnnots() {
    std::unordered_set<const DKDict*> known;
    for (const Unit& unit : units_)
      for (DKDict* annot : unit.annots)
        if (known.insert(annot).second) dkAnnotMove(annot, placeOf(unit));
    for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
      DKDict* annot = dkPageGetAnnot(page_, i);
      Rect rect;
      if (!annot || !dkAnnotGetRect(annot, rect) || !known.insert(annot).second) continue;
      const DKAnnotLook look = dkDictGet(annot, DKN.AP).isNull() ? dkAnnotBuildLook(page_, annot) : DKAnnotLook();
      if (look.form) rect = look.place;  // where it is seen, for some files have its rectangle elsewhere
      if (!moveMarked(annot)) dkAnnotMove(annot, placeOnLine(dkRectTransform(rect, shown_)));
    }
  }

  // What marks words on several lines. False for all else.
  bool moveMarked(DKDict* annot) {
    constexpr std::size_t kQuad = 8;  // numbers
    const DKArray* quads = dkDictGetArray(annot, DKN.QuadPoints);
    std::vector<double> numbers(dkArrayGetCount(quads));
    numbers.resize(dkArrayGetReals(quads, numbers.data(), numbers.size()) / kQuad * kQuad);
    if (numbers.size() < 2 * kQuad) return false;
    std::vector<DKMatrix> ways;
    for (std::size_t i = 0; i < numbers.size(); i += kQuad) {
      Quad quad;
      for (std::size_t k = 0; k < 4; ++k) quad.p[k] = {numbers[i + 2 * k], numbers[i + 2 * k + 1]};
      ways.push_back(placeOnLine(dkRectTransform(rectFromQuad(quad), shown_)));
    }
    return dkAnnotItemMoveLines(page_, annot, ways) == 0;
  }

  DKPage* page_;
  std::optional<bool> turned_;
  const DKMatrix shown_;
  const double width_;
  std::vector<DKVisual*> texts_, others_;
  std::unordered_set<const DKVisual*> known_;
  std::unordered_map<const DKVisual*, Reach> reaches_;  ///< of texts that can join with those beside them
  std::unordered_map<const DKVisual*, std::map<std::size_t, int>> cells_;  ///< of texts in tables, by their first code
  std::unordered_map<const DKVisual*, std::size_t> order_;                 ///< in which they are drawn
  std::vector<Unit> units_, figures_;
  std::vector<Flipped> flipped_;
  std::vector<std::vector<Unit>> flippedUnits_;  ///< the texts in each of them
  int frames_ = 0;
  std::vector<DKGroup*> forms_;                         ///< that have texts or pictures in them
  std::unordered_map<const DKGroup*, DKMatrix> moved_;  ///< those that are where they belong
};

}  // namespace

int vnkPageFlip(DKPage* page, std::optional<bool> turned) {
  if (!dkPageIsEditable(page)) return vnkErrorSet(VNK_NOT_AVAILABLE, "The page could not be read to its end");
  return Flip(page, turned).Run();
}
