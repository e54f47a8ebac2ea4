// The stored look is drawn, and beside it what one expects: the letters of its text, whole and in one colour, on an
// even ground. How a look was written doesn't matter then: what hides a letter, cuts it or adds to it gives other
// pixels. These letters, read as people read them, have to be the value.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <numeric>
#include <vector>

#include "dkd/font/dkletterforms.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/form/dkfieldvalue.h"
#include "dkd/form/dkonelook.h"
#include "dkd/visual/dkplaincolour.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "rip/rippainter.h"
#include "rip/ripupdate.h"

namespace {

constexpr double kLetter = 32;  // pixels of a letter's size
constexpr double kMostPixels = 1e6;
constexpr int kSame = 8;  // of 255: between colours

// In pixels, with rows that count downward.
struct Letter {
  istr text;
  double x = 0, base = 0, size = 0;
  RipBox ink;
  RipColour colour;
  bool embedded = false;
  double gap = 0;  // in front of it, in heights; 0 where its line begins
};

int differenceOf(const RipColour& a, const RipColour& b) {
  return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

RipColour colourAt(RipSurface& picture, int x, int y) {
  const std::uint8_t* pixel = picture.at(x, y);
  return {pixel[0], pixel[1], pixel[2]};
}

RipBox boxOf(const RipMask& mask, int x, int y) {
  return {mask.box.left + x, mask.box.top + y, mask.box.right + x, mask.box.bottom + y};
}

RipColour backgroundOf(const DKDict* widget) {
  double parts[3] = {1, 1, 1};
  const DKArray* colour = dkDictGetArray(dkDictGetDict(widget, DKN.MK), dkNameCreate("BG"));
  if (dkArrayGetReals(colour, parts, 3) == 1) parts[1] = parts[2] = parts[0];
  const auto byteOf = [](double part) { return static_cast<std::uint8_t>(std::clamp(part, 0.0, 1.0) * 255); };
  return {byteOf(parts[0]), byteOf(parts[1]), byteOf(parts[2])};
}

// Points, commas and hyphens have little ink. Otherwise they could be figures.
bool isAsLarge(istrview letter, const RipBox& ink, double size) {
  constexpr istrview kSmall = u".,-'";
  constexpr double kMost = 0.12;
  return kSmall.find(letter) == kSmall.npos || ink.width() * ink.height() <= kMost * size * size;
}

// What most of them are, or `otherwise` where that is less than a share.
RipColour mostOf(const std::vector<RipColour>& colours, double share, const RipColour& otherwise) {
  std::map<RipColour, std::size_t> counts;
  for (const RipColour& each : colours) ++counts[each];
  const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
  return most != counts.end() && static_cast<double>(most->second) >= share * static_cast<double>(colours.size())
             ? most->first
             : otherwise;
}

// Two numbers with a blank between them are no longer one, and the reverse. `gaps`: in front of each letter, in heights
// of it; 0 in front of those that stand elsewhere. Figures of Chinese fonts have as much room as all other signs.
bool hasBlanksOf(istrview value, istrview shown, const std::vector<double>& gaps) {
  constexpr double kLeast = 0.12, kMost = 0.35, kWidest = 0.7, kEven = 1.2;
  if (dkTextWithoutBlanks(value) != shown) return true;
  std::vector<double> within;
  double between = kWidest;  // numbers
  bool blank = false;
  std::size_t at = 0;
  for (const ichar c : value) {
    if (!dkTextWithoutBlanks({&c, 1}).empty()) {
      const bool figures = at > 0 && vnkIsDigit(shown[at - 1]) && vnkIsDigit(c);
      if (figures && gaps[at] > 0 && blank) between = std::min(between, gaps[at]);
      if (figures && gaps[at] > 0 && !blank) within.push_back(gaps[at]);
      ++at;
      blank = false;
    } else {
      if ((c == u'\n' || c == u'\r') && at > 0 && at < gaps.size() && gaps[at] > 0) return false;
      blank = true;
    }
  }
  const double even = within.empty() ? 0 : kEven * std::ranges::min(within);
  return between >= kLeast &&
         std::ranges::all_of(within, [&](double gap) { return gap <= std::clamp(even, kMost, kWidest); });
}

// Sound programs write letters, grounds and lines there. All else, such as pictures, patterns and what shines through,
// is drawn by some programs in ways of their own.
bool isUsual(const DKVisual* visual, const DKStream* look) {
  const auto* text = visual->kind == DKVisualKind::Text ? static_cast<const DKText*>(visual) : nullptr;
  const auto* group = visual->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(visual) : nullptr;
  const bool drawn = text || visual->kind == DKVisualKind::Path;
  return (drawn || visual->kind == DKVisualKind::Mark || (group && (!group->form || group->form == look))) &&
         dkVisualIsOpaque(visual) && !(drawn && visual->gstate->fill.isPattern()) &&
         !(text && (text->mode != 0 || text->font->kind() == DKFont::Kind::Type3));
}

class FieldPicture {
 public:
  FieldPicture(DKDoc* doc, const DKDict* widget, const DKDict* before, DKStream* look, const Rect& place,
               const DKMatrix& fit);
  bool ShowsOnlyLetters();
  /// Read as people read it, or from left to right whatever its script: some programs set Hebrew so.
  bool SaysItsValue(bool fromLeft = false) const;
  /// Also for letters that are somewhat broader.
  bool HasRoom() const;

 private:
  bool addLetters(DKDoc* doc);
  void findGrounds();
  void findLines();
  bool isTooLong() const;
  bool isLine(int x, int y, const RipColour& colour) const;
  bool isTicked() const;
  bool marksItsValue(istrview shown, istrview marked) const;
  bool standsInLine(const Letter& before, const Letter& letter) const;

  const DKDict* widget_;
  std::unique_ptr<DKPageContent> content_;
  std::unique_ptr<RipSurface> seen_, wanted_;
  DKMatrix toPicture_;
  double scale_ = 1;
  int near_ = 0;   // how far from an edge a frame reaches
  int cells_ = 0;  // that its letters stand in
  bool framed_ = false, list_ = false, box_ = false, several_ = false, sound_ = true;
  double usual_;  // size of its letters in points, or 0
  std::vector<Letter> letters_;
  RipColour ground_;                         // of the field
  std::vector<RipColour> grounds_;           // of each row
  std::map<int, RipColour> rows_, columns_;  // that can be lines of a frame, or between cells
};

FieldPicture::FieldPicture(DKDoc* doc, const DKDict* widget, const DKDict* before, DKStream* look, const Rect& place,
                           const DKMatrix& fit)
    : widget_(widget), usual_(dkTextStyleRead(dkFieldGetInherited(before, DKN.DA).asString()).size) {
  const double w = place.width(), h = place.height();
  const int turn = dkFieldGetTurn(widget) & 3;
  const DKMatrix upright[] = {{1, 0, 0, 1, 0, 0}, {0, -1, 1, 0, 0, w}, {-1, 0, 0, -1, w, h}, {0, 1, -1, 0, h, 0}};
  const Point size = turn % 2 ? Point{h, w} : Point{w, h};
  const DKMatrix toCorner = dkMatrixConcat(fit, {1, 0, 0, 1, -place.left, -place.bottom});
  content_ = dkContentFromForm(doc, look, nullptr, dkMatrixConcat(toCorner, upright[turn]), {});

  const std::int64_t flags = dkFieldGetInherited(widget, DKN.Ff).asInt();
  list_ = dkAcroFormGetKind(widget) == DKFieldKind::List;
  box_ = dkFieldIsBox(dkAcroFormGetKind(widget));
  several_ = list_ || box_ || (flags & DK_FIELD_MULTILINE);
  if (flags & DK_FIELD_COMB) cells_ = static_cast<int>(dkFieldGetInherited(widget, DKN.MaxLen).asInt());

  constexpr double kUsual = 10, kLeast = 4, kMost = 30;  // points
  const double letter = std::clamp(usual_ > 0 ? usual_ : several_ ? kUsual : size.y, kLeast, kMost);
  scale_ = std::min(kLetter / letter, std::sqrt(kMostPixels / std::max(size.x * size.y, 1.0)));
  near_ = static_cast<int>(
      std::ceil(scale_ * std::min(2 * dkDictGetReal(dkDictGetDict(before, DKN.BS), DKN.W, 1) + 1, std::min(w, h) / 4)));
  const auto pixels = [&](double points) { return std::max(static_cast<int>(points * scale_ + 0.01), 1); };
  const RipBox area{0, 0, pixels(size.x), pixels(size.y)};
  toPicture_ = {scale_, 0, 0, -scale_, 0, size.y * scale_};
  seen_ = std::make_unique<RipSurface>(area, true);
  wanted_ = std::make_unique<RipSurface>(area, true);
  RipShared shared;
  shared.doc = doc;
  const RipUpdates::Function nobody;
  RipUpdates updates(nobody);
  shared.updates = &updates;
  RipPainter(shared, *seen_, {area, {}}).Draw(content_->root, toPicture_, nullptr);
  ground_ = backgroundOf(before);
  findGrounds();
  sound_ = addLetters(doc) && !shared.flawed;
  for (const DKVisual* v = content_->root->first; v; v = dkVisGetNextInTree(v, content_->root))
    sound_ &= isUsual(v, look);
  findLines();
}

void FieldPicture::findGrounds() {
  constexpr double kMark = 2;  // points: half of the least height of a marked line
  const RipBox& area = seen_->box();
  std::vector<RipColour> colours, most;
  for (int y = 0; y < area.bottom; ++y) {
    colours.clear();
    const int frame = box_ ? 0 : near_;  // marks fill the midst of a box
    for (int x = std::min(frame, area.right / 4); x < area.right - frame; ++x)
      colours.push_back(colourAt(*seen_, x, y));
    most.push_back(mostOf(colours, 0, {}));
  }
  if (!list_) ground_ = mostOf(most, 0, {});  // marked lines can be most of a list
  const int reach = static_cast<int>(kMark * scale_);
  for (int y = 0; y < area.bottom; ++y) {
    const auto from = most.begin() + std::max(y - reach, 0), to = most.begin() + std::min(y + reach + 1, area.bottom);
    grounds_.push_back(list_ ? mostOf({from, to}, 0, {}) : ground_);
    const RipBox row{0, y, area.right, y + 1};
    wanted_->Box(row, {row, {}}, grounds_.back(), DKBlend::Normal);
  }
  // Marked lines begin and end within a pixel.
  for (std::size_t y = 1; y + 1 < grounds_.size(); ++y)
    if (grounds_[y - 1] != grounds_[y + 1]) rows_[static_cast<int>(y)] = most[y];
}

// What runs along an edge or between two cells, behind the letters.
void FieldPicture::findLines() {
  constexpr double kLine = 0.8;  // of its length
  const RipBox& area = seen_->box();
  std::vector<RipColour> colours;
  const auto add = [&](int x, int y) {
    if (differenceOf(colourAt(*wanted_, x, y), grounds_[static_cast<std::size_t>(y)]) == 0)
      colours.push_back(colourAt(*seen_, x, y));
  };
  const auto addRow = [&](int y) {
    colours.clear();
    for (int x = near_; x < area.right - near_; ++x) add(x, y);
    rows_[y] = mostOf(colours, kLine, {0, 0, 0, 0});
    framed_ |= rows_[y].a && differenceOf(rows_[y], ground_) > kSame;
  };
  const auto addColumn = [&](int x) {
    if (x < 0 || x >= area.right) return;
    colours.clear();
    for (int y = near_; y < area.bottom - near_; ++y) add(x, y);
    columns_[x] = mostOf(colours, list_ ? 0 : kLine, {0, 0, 0, 0});  // marked lines may keep off the sides
  };
  for (int y = 0; y < std::min(near_, area.bottom); ++y) addRow(y), addRow(area.bottom - 1 - y);
  // A single upright line beside a text is read with it.
  for (int x = 0; (framed_ || list_) && x < near_; ++x) addColumn(x), addColumn(area.right - 1 - x);
  for (int i = 1; i < std::min(cells_, area.right); ++i)
    for (int x = -static_cast<int>(scale_); x <= std::ceil(scale_); ++x) addColumn(area.right * i / cells_ + x);
}

bool FieldPicture::addLetters(DKDoc* doc) {
  auto& masks = dkDocCache<RipGlyphCache>(doc);
  const RipBox& area = seen_->box();
  constexpr double kSmallest = 2.5, kLevel = 0.05, kSlimmest = 0.5, kBroadest = 2;  // the first one in points
  bool sound = true;
  for (const DKVisual* v = content_->root; v; v = dkVisGetNextInTree(v, content_->root)) {
    if (v->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(v);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr seen = dkTextWithoutBlanks(dkTextOfCode(text->font, c.code, c.length));
      if (seen.empty()) return;
      const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
      const DKMatrix place = dkMatrixConcat(dkMatrixConcat({glyph.stretch, 0, 0, 1, 0, 0}, c.matrix), toPicture_);
      int x, y;
      const RipMask* mask = glyph.face ? masks.Get(glyph.face, glyph.glyph, place, x, y) : nullptr;
      const double size = -place.d, broad = place.a / glyph.stretch;
      if (mask && list_ && ripBoxIntersect(boxOf(*mask, x, y), area).empty()) return;
      sound &= mask && size >= kSmallest * scale_ && broad >= kSlimmest * size && broad <= kBroadest * size &&
               std::fabs(place.b) <= kLevel * size;
      if (!mask) return;
      const bool asItSays = !mask->box.empty() && isAsLarge(seen, mask->box, size) &&
                            dkFontDrawsWhatItSays(*text->font, c.code, c.length, true);
      letters_.push_back({asItSays ? seen : istr(1, kDKFalseLetter), place.e, place.f, size, boxOf(*mask, x, y),
                          ripPrepareColour(RipPixel::RGB, text->gstate->fill), text->font->embedded()});
      wanted_->Stamp(*mask, x, y, {area, {}}, letters_.back().colour, DKBlend::Normal);
    });
  }
  return sound;
}

bool FieldPicture::isLine(int x, int y, const RipColour& colour) const {
  const auto is = [&](const std::map<int, RipColour>& lines, int at) {
    const auto line = lines.find(at);
    return line != lines.end() && line->second.a && differenceOf(line->second, colour) <= kSame;
  };
  return is(rows_, y) || is(columns_, x);
}

// A text that is too long for its field, in its usual size and closely set, fills it from its beginning on and may end
// a little before its edge.
bool FieldPicture::isTooLong() const {
  constexpr double kMargin = 4, kLarger = 1.1, kLargest = 12;  // points
  const RipBox& area = seen_->box();
  const int margin = near_ + static_cast<int>(kMargin * scale_);
  int left = area.right, right = 0, bottom = 0, ink = 0;
  bool small = true;
  for (const Letter& each : letters_) {
    left = std::min(left, each.ink.left);
    right = std::max(right, each.ink.right);
    bottom = std::max(bottom, each.ink.bottom);
    ink += each.ink.width();
    small &= each.size <= kLarger * scale_ * (usual_ > 0 ? usual_ : kLargest);
  }
  const bool spaced = ink < (right - left) / 2;
  const bool across = !spaced && (left < 0 || right > area.right) && left <= margin && right >= area.right - margin &&
                      (left >= -scale_ || dkFieldGetInherited(widget_, DKN.Q).asInt() != 0);
  return small && (across || (several_ && bottom > area.bottom));
}

bool FieldPicture::ShowsOnlyLetters() {
  constexpr int kOther = 16;         // of 255
  constexpr double kMostMargin = 2;  // points
  const RipBox& area = seen_->box();
  const int edge = box_ || isTooLong() ? near_ + static_cast<int>(kMostMargin * scale_) : 0;
  // Only where a frame has its corners, or meets the lines between cells, are colours that no row or column has.
  std::vector<bool> above(static_cast<std::size_t>(area.right) + 1), row = above;
  for (int y = 0; y < area.bottom; ++y, std::swap(above, row))
    for (int x = 0; x < area.right; ++x) {
      const RipColour seen = colourAt(*seen_, x, y), wanted = colourAt(*wanted_, x, y);
      const RipColour& ground = grounds_[static_cast<std::size_t>(y)];
      const std::size_t at = static_cast<std::size_t>(x) + 1;
      const int across = std::min(x, area.right - 1 - x), down = std::min(y, area.bottom - 1 - y);
      const bool cut = (across < edge || (several_ && down < edge)) &&
                       differenceOf(seen, ground) <= differenceOf(wanted, ground) + 2 * kOther;
      row[at] = !cut && differenceOf(seen, wanted) > kOther && !isLine(x, y, seen);
      const auto cell = columns_.find(x);
      const bool corner = framed_ && down < near_ && (across < near_ || (cell != columns_.end() && cell->second.a));
      if (row[at] && (!corner || (row[at - 1] && above[at] && above[at - 1]))) return false;
    }
  // Low fields cut the tails and accents of letters, but of no figures.
  constexpr double kTail = 0.25;  // of the size
  constexpr ichar kBehindASCII = 0x7F;
  const auto isWithin = [&](const Letter& each) {
    const double off = vnkIsAlpha(each.text[0]) ? std::max(scale_, kTail * each.size) : scale_;
    const double above = each.text[0] < kBehindASCII ? scale_ : off;
    return each.ink.left >= -scale_ && each.ink.right <= area.right + scale_ &&
           (several_ ||
            (each.ink.top >= -above && each.base <= area.bottom + scale_ && each.ink.bottom <= area.bottom + off));
  };
  const bool within = edge > 0 || list_ || std::ranges::all_of(letters_, isWithin);
  return sound_ && within;
}

// Of one size and colour, on one line, and not upon each other.
bool FieldPicture::standsInLine(const Letter& before, const Letter& letter) const {
  constexpr double kOff = 0.1, kGap = 3;  // of the size
  constexpr int kSameColour = 50;
  const int common = before.ink.right - letter.ink.left, least = std::min(before.ink.width(), letter.ink.width());
  const bool figure = vnkIsDigit(before.text[0]) || vnkIsDigit(letter.text[0]);
  return std::fabs(letter.size - before.size) <= kOff * letter.size &&
         std::fabs(letter.base - before.base) <= kOff * letter.size && common <= (figure ? 0.15 : 0.6) * least + 1 &&
         (cells_ > 0 || letter.ink.left - before.ink.right <= kGap * letter.size) &&
         (list_ || differenceOf(before.colour, letter.colour) <= kSameColour);
}

// By one sign as large as people make it, of a font that all programs have.
bool FieldPicture::isTicked() const {
  constexpr double kLeast = 0.3;  // of the field
  constexpr int kLegible = 50;    // of 255
  if (letters_.size() != 1) return false;
  const Letter& mark = letters_[0];
  return !mark.embedded && !vnkIsDigit(mark.text[0]) && mark.text[0] != kDKFalseLetter &&
         mark.ink.height() >= kLeast * seen_->box().height() && differenceOf(mark.colour, ground_) >= kLegible;
}

// Lists show some of their items one below the other. Most programs mark those that were chosen.
bool FieldPicture::marksItsValue(istrview shown, istrview marked) const {
  istr items, chosen;
  const std::vector<istr> values = dkFieldGetValues(widget_, DKN.V);
  for (const DKFieldOption& each : dkAcroFormGetOptions(widget_)) {
    const istr text = dkTextWithoutBlanks(each.text);
    items += text;
    if (shown.find(text) != shown.npos &&
        (std::ranges::find(values, each.value) != values.end() || std::ranges::find(values, each.text) != values.end()))
      chosen += text;
  }
  return items.find(shown) != items.npos && (marked.empty() ? !chosen.empty() || values.empty() : marked == chosen);
}

bool FieldPicture::SaysItsValue(bool fromLeft) const {
  constexpr double kLine = 0.5, kNext = 1.5;  // of the size
  constexpr int kLegible = 50;                // of 255
  if (box_) return isTicked();
  std::vector<Letter> letters = letters_;
  std::ranges::stable_sort(letters, {}, &Letter::base);
  istr shown, marked;
  std::vector<double> gaps;
  const Letter* last = nullptr;
  const auto rowOf = [this](const Letter& each) {
    return static_cast<std::size_t>(std::clamp((each.ink.top + each.ink.bottom) / 2, 0, seen_->box().bottom - 1));
  };
  for (auto from = letters.begin(), to = from; from != letters.end(); from = to) {
    while (to != letters.end() && to->base - from->base <= kLine * from->size) ++to;
    std::stable_sort(from, to, [](const Letter& a, const Letter& b) { return a.x < b.x; });
    istr line;
    for (auto each = from; each != to; ++each) {
      const bool joined = dkLetterHasOwnOrder(each->text[0]) || vnkIsMark(each->text[0]);
      const bool sameLine = last && each->base - last->base <= kLine * each->size;
      if (differenceOf(each->colour, grounds_[rowOf(*each)]) < kLegible ||
          (last && !joined && !(sameLine ? standsInLine(*last, *each) : several_)))
        return false;
      if (sameLine && cells_ == 0) each->gap = std::max((each->ink.left - last->ink.right) / each->size, 0.01);
      if (!joined) last = &*each;
      line += each->text[0];
    }
    std::vector<std::uint32_t> order = istrToRead(line).from;
    if (fromLeft) std::iota(order.begin(), order.end(), 0U);
    for (const std::uint32_t at : order) {
      const Letter& each = from[at];
      shown += each.text;
      if (differenceOf(grounds_[rowOf(each)], ground_) > kSame) marked += each.text;
      gaps.resize(shown.size());
      gaps[shown.size() - each.text.size()] = each.gap;
    }
  }
  if (list_) return marksItsValue(shown, marked);
  // What has no room below isn't drawn.
  const std::size_t all = dkTextWithoutBlanks(dkAcroFormGetValue(widget_)).size();
  if (!fromLeft && !dkFieldMayShow(widget_, shown) && std::ranges::any_of(shown, dkLetterHasOwnOrder))
    return SaysItsValue(true);
  return dkFieldMayShow(widget_, shown) && hasBlanksOf(dkAcroFormGetValue(widget_), shown, gaps) &&
         (!several_ || shown.size() >= all || !last || last->base + kNext * last->size > seen_->box().bottom);
}

bool FieldPicture::HasRoom() const {
  constexpr double kMost = 0.9, kLines = 0.7;  // of the field's width and height
  int left = seen_->box().right, right = 0, bottom = 0;
  for (const Letter& each : letters_) {
    left = std::min(left, each.ink.left);
    right = std::max(right, each.ink.right);
    bottom = std::max(bottom, each.ink.bottom);
  }
  if (several_) return !list_ && bottom <= kLines * seen_->box().bottom;
  return cells_ > 0 || right - left <= kMost * seen_->box().right;
}

// Some programs take the font of the field, and others that of the form which has the same name.
bool areFontsSound(DKDoc* doc, const DKDict* widget, istrview value) {
  const DKDict* form = dkDictGetDict(doc->catalog, DKN.AcroForm);
  DKObj style = dkFieldGetInherited(widget, DKN.DA);
  if (style.isNull()) style = dkDictGet(form, DKN.DA);
  const DKName name = dkNameCreate(dkTextStyleRead(style.asString()).font);
  const auto isSound = [&](const DKDict* resources) {
    DKDict* found = dkDictGetDict(dkDictGetDict(resources, DKN.Font), name);
    DKFont* font = found ? dkDocGetFont(doc, DKObj(found)) : nullptr;
    return !font || std::ranges::all_of(value, [font](ichar c) {
      constexpr ichar kBehindASCII = 0x7F;
      return c <= ' ' || c >= kBehindASCII ||
             (font->Unicode(c, 1) == istr(1, c) && dkFontDrawsWhatItSays(*font, c, 1, true));
    });
  };
  return isSound(dkFieldGetInherited(widget, DKN.DR).asDict()) && isSound(dkDictGetDict(form, DKN.DR));
}

// Of what their fonts lack some programs draw nothing, and others a dot or a blank. No number may hang on that.
bool saysTheSameWithout(istrview value) {
  constexpr ichar kBehindASCII = 0x7F;
  bool figure = false, lacks = false;  // the last sign that all fonts have, and what came since
  for (const ichar c : value) {
    const bool known = (c >= ' ' && c < kBehindASCII) || c == '\n' || c == '\r';
    if (known ? figure && lacks && vnkIsDigit(c)
              : vnkIsDigit(c) || isHighSurrogate(c) || (figure && !lacks && vnkIsMark(c)))
      return false;
    if (known) figure = vnkIsDigit(c);
    lacks = !known;
  }
  return true;
}

bool showsNothing(DKDoc* doc, DKStream* look) {
  const auto content = dkContentFromStream(doc, look, dkDictGetDict(look->dict, DKN.Resources), {});
  bool nothing = true;
  for (const DKVisual* each = content->root->first; each; each = dkVisGetNextInTree(each, content->root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    nothing &= text || each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark;
    if (text)
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        nothing &= dkTextWithoutBlanks(dkTextOfCode(text->font, c.code, c.length)).empty();
      });
  }
  return nothing;
}

}  // namespace

bool dkFieldShowsItsValue(DKDoc* doc, const DKDict* widget, const DKDict* before) {
  DKStream* look = dkAnnotGetAppearance(widget);
  Rect place;
  DKMatrix fit;
  const istr value = dkAcroFormGetValue(widget);
  if (!look && value.empty()) return true;
  // Some programs store no letters that their fonts lack. Others draw the value by rules of their own, so it has to fit
  // well.
  const bool unwritten = !look || (!value.empty() && dkAcroFormGetValue(before).empty() && showsNothing(doc, look));
  if (unwritten) look = dkAnnotBuildLook(dkDocGetPage(doc, 0), widget).form;  // a field's is the same on all pages
  const bool hidden = dkFieldGetInherited(widget, DKN.Ff).asInt() & DK_FIELD_PASSWORD;  // by some programs only
  if (!look || (unwritten && hidden)) return false;
  if (!dkAnnotGetRect(widget, place) || !dkLookFit(look, place, fit)) return true;
  FieldPicture picture(doc, widget, before, look, place, fit);
  return picture.ShowsOnlyLetters() && picture.SaysItsValue() &&
         (!unwritten || (picture.HasRoom() && saysTheSameWithout(value) && areFontsSound(doc, widget, value)));
}
