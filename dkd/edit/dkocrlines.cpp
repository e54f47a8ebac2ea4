#include "dkd/edit/dkocrlines.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dkocrlooks.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

constexpr int kInvisible = 3;                                // the mode of such text
constexpr double kSmall = 0.52, kTall = 0.72, kDeep = 0.21;  // how far letters reach, in parts of their size

/// How far the letters of a word reach from the baseline; false when some of them don't tell.
bool getReach(istrview word, double& up, double& down) {
  up = kSmall;
  down = 0;
  bool any = false;
  for (const ichar c : word) {
    if (istrview(u".:-").find(c) != istrview::npos) continue;
    if (c > 127 || c == u'Q' || !vnkIsAlnum(char32_t{c})) return false;
    any = true;
    if (c < u'a' || istrview(u"bdfhiklt").find(c) != istrview::npos) up = kTall;
    if (istrview(u"gjpqy").find(c) != istrview::npos) down = kDeep;
  }
  return any;
}

/// The print around a line, in whose space it runs to the right, with its baseline on the axis.
class PrintedLine {
 public:
  PrintedLine(const VNKImage& print, const VNKOCRLine& line) : print_(print), size_(line.size / kDKLetterHeight) {
    const double angle = degToRad(line.angle), cos = std::cos(angle), sin = std::sin(angle);
    toPixels_ = {cos, sin, -sin, cos, line.base.x, line.base.y};
    calcInverseMatrix(toLine_, toPixels_);
  }

  /// From where to where a word reaches along the line.
  Rect GetWord(const VNKOCRWord& word) const {
    // The box around a slanted word is a little larger than the word, at all sides.
    Rect box = dkRectTransform(word.box, toLine_);
    const double more = 2 * std::abs(toLine_.a * toLine_.b) * std::min(word.box.width(), word.box.height());
    box.left += more / 2;
    box.right -= more / 2;
    return box;
  }
  Rect GetBox(const Rect& ink) const { return dkRectTransform(ink, toPixels_); }

  /// The ink of a word's letters, which may go on a little beside its box, up to these limits. What is parted from them
  /// by a white row, such as a rule below them, is none. False without any.
  bool FindInk(const Rect& word, double left, double right, Rect& ink) const {
    constexpr double kUp = 0.95, kDown = 0.3, kAccent = 0.14;  // an accent can stand so far above its letter
    constexpr double kRule = 0.97;                             // of the width
    constexpr double kGap = 0.08;                              // between the letters of a word
    constexpr int kContrast = 40;
    const int columns = static_cast<int>(right - left), low = static_cast<int>(-kDown * size_),
              rows = static_cast<int>(kUp * size_) - low;
    if (columns < 1 || rows < 1) return false;
    std::vector<int> greys(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
    const auto greyOf = [&](int column, int row) -> int& {
      return greys[static_cast<std::size_t>(row) * static_cast<std::size_t>(columns) +
                   static_cast<std::size_t>(column)];
    };
    for (int row = 0; row < rows; ++row)
      for (int column = 0; column < columns; ++column) greyOf(column, row) = greyAt(left + column, low + row);
    const auto [darkest, lightest] = std::ranges::minmax(greys);
    if (lightest - darkest < kContrast) return false;
    const int limit = (darkest + lightest) / 2;
    int begin = std::clamp(static_cast<int>(word.left - left), 0, columns - 1),
        behind = std::clamp(static_cast<int>(word.right - left), begin + 1, columns);
    // How high it is only its own columns tell: beside it the rule of a table may go through all rows.
    std::vector<int> counts(static_cast<std::size_t>(rows));
    for (int row = 0; row < rows; ++row)
      for (int column = begin; column < behind; ++column)
        counts[static_cast<std::size_t>(row)] += greyOf(column, row) < limit;
    const auto isInk = [&](int row) {
      const int count = counts[static_cast<std::size_t>(row)];
      return count > 0 && count < kRule * (behind - begin);
    };
    int first = static_cast<int>(kSmall / 2 * size_) - low, end = first;
    while (first > 0 && isInk(first - 1)) --first;
    for (int row = end; row < rows && row - end <= kAccent * size_; ++row)
      if (isInk(row)) end = row + 1;
    const auto hasInk = [&](int column) {
      for (int row = first; row < end; ++row)
        if (greyOf(column, row) < limit) return true;
      return false;
    };
    const double gap = kGap * size_;
    for (int column = begin; column >= 0 && begin - column <= gap; --column)
      if (hasInk(column)) begin = column;
    for (int column = behind - 1; column < columns && column - behind < gap; ++column)
      if (hasInk(column)) behind = column + 1;
    while (begin + 1 < behind && !hasInk(begin)) ++begin;
    while (begin + 1 < behind && !hasInk(behind - 1)) --behind;
    ink.left = left + begin;
    ink.right = left + behind;
    ink.bottom = low + first;
    ink.top = low + end;
    return true;
  }

  Point GetBase(double above) const { return dkPointTransform({0, above}, toPixels_); }
  double size() const { return size_; }

 private:
  int greyAt(double along, double above) const {
    const Point at = dkPointTransform({along + 0.5, above + 0.5}, toPixels_);
    const int x = static_cast<int>(at.x), row = print_.height - 1 - static_cast<int>(at.y);
    if (at.x < 0 || at.y < 0 || x >= print_.width || row < 0) return 255;
    const std::size_t pixel =
        static_cast<std::size_t>(row) * static_cast<std::size_t>(print_.width) + static_cast<std::size_t>(x);
    return static_cast<int>(static_cast<unsigned char>(print_.rows[pixel * 3 + 1]));
  }

  const VNKImage& print_;
  double size_;
  DKMatrix toPixels_, toLine_;
};

/// Parts the invisible texts of a page into lines and words.
class HiddenTexts {
 public:
  explicit HiddenTexts(const DKMatrix& toPixels) : toPixels_(toPixels) {}

  void Add(DKText* text) {
    const Point origin = dkPointTransform({text->matrix.e, text->matrix.f}, toPixels_);
    const double angle = angleOf(text), size = sizeOf(text);
    const bool goesOn = !lines.empty() && continues(origin, angle, size);
    if (!goesOn) {
      DKHiddenLine& line = lines.emplace_back();
      line.line.base = origin;
      line.line.angle = angle;
      line.line.size = size * kDKLetterHeight;
    }
    DKHiddenLine& line = lines.back();
    line.texts.push_back(text);
    last_ = origin;
    bool apart = true;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr letters = text->font->Unicode(c.code, c.length);
      if (letters.empty() || vnkIsSpace(char32_t{letters[0]})) {
        apart = true;
        return;
      }
      const Quad cell = dkTextCell(text, c);
      const Rect box = dkRectTransform(rectFromQuad(cell), toPixels_);
      if (apart) line.line.words.push_back({{}, box, 100});
      apart = false;
      VNKOCRWord& word = line.line.words.back();
      word.text += letters;
      word.box = rectUnion(word.box, box);
      end_ = word.box;
    });
  }

  double angleOf(const DKText* text) const {
    const DKMatrix& m = text->matrix;
    const double x = m.a * toPixels_.a + m.b * toPixels_.c, y = m.a * toPixels_.b + m.b * toPixels_.d;
    const double angle = radToDeg(std::atan2(y, x));
    return angle < -45 ? angle + 360 : angle;
  }

  std::vector<DKHiddenLine> lines;

 private:
  // Words of a slanted line each stand a little higher or lower than the one before.
  bool continues(Point origin, double angle, double size) const {
    constexpr double kSteepest = 0.06, kHigh = 0.25, kFar = 3, kBack = 0.5;
    const VNKOCRLine& line = lines.back().line;
    const double own = line.size / kDKLetterHeight;
    if (std::abs(angle - line.angle) > 1 || std::abs(size - own) > 0.3 * own) return false;
    const double turn = degToRad(angle), cos = std::cos(turn), sin = std::sin(turn);
    const auto along = [&](Point to) { return (to.x - last_.x) * cos + (to.y - last_.y) * sin; };
    const double ahead = along(origin), above = (origin.y - last_.y) * cos - (origin.x - last_.x) * sin;
    const double end = std::max(along({end_.left, end_.bottom}), along({end_.right, end_.top}));
    return ahead > end - kBack * size && ahead < end + kFar * size &&
           std::abs(above) < kHigh * size + kSteepest * ahead;
  }
  double sizeOf(const DKText* text) const {
    return text->size * std::hypot(text->matrix.c, text->matrix.d) * std::hypot(toPixels_.c, toPixels_.d);
  }

  DKMatrix toPixels_;
  Point last_;  ///< where the last text begins
  Rect end_;    ///< its last word
};

}  // namespace

DKMatrix dkPageGetPrintMatrix(DKPage* page, double dotsPerInch) {
  const double unit = 72 / dotsPerInch, height = dkPageGetShownHeight(page);
  DKMatrix toPage;
  calcInverseMatrix(toPage, dkPageGetMatrix(page));
  return dkMatrixConcat({unit, 0, 0, unit, 0, height - std::ceil(height / unit - 1e-3) * unit}, toPage);
}

void dkPrintMeasureLine(const VNKImage& print, VNKOCRLine& line, bool boxes) {
  constexpr double kAside = 0.5;  // of the size, around a word
  constexpr double kMore = 1.1;   // letters that seem so much larger may have been cut off
  constexpr int kMostTries = 3;
  if (print.bits != 8 || print.channels != 3 || line.words.empty()) return;
  for (int tries = 0; tries < kMostTries; ++tries) {
    const PrintedLine printed(print, line);
    std::vector<Rect> words;
    for (const VNKOCRWord& word : line.words) words.push_back(printed.GetWord(word));
    std::vector<double> sizes, raised;
    for (std::size_t i = 0; i < words.size(); ++i) {
      double left = words[i].left - kAside * printed.size(), right = words[i].right + kAside * printed.size();
      if (i > 0 && words[i - 1].right <= words[i].left) left = std::max(left, (words[i - 1].right + words[i].left) / 2);
      if (i + 1 < words.size() && words[i + 1].left >= words[i].right)
        right = std::min(right, (words[i + 1].left + words[i].right) / 2);
      Rect ink;
      if (!printed.FindInk(words[i], left, right, ink)) continue;
      if (boxes) line.words[i].box = printed.GetBox(ink);
      double up = 0, down = 0;
      if (!getReach(line.words[i].text, up, down)) continue;
      sizes.push_back(ink.height() / (up + down));
      raised.push_back(ink.bottom + down * sizes.back());
    }
    if (sizes.empty()) return;
    line.base = printed.GetBase(vnkGetMiddle(raised));
    line.size = vnkGetMiddle(sizes) * kDKLetterHeight;
    if (line.size < kMore * printed.size() * kDKLetterHeight) return;
  }
}

std::vector<DKHiddenLine> dkPageReadHiddenLines(DKPage* page, double dotsPerInch, const VNKImage& print) {
  constexpr double kLevel = 0.01, kMostSlant = 5;  // degrees
  DKMatrix toPixels;
  calcInverseMatrix(toPixels, dkPageGetPrintMatrix(page, dotsPerInch));
  HiddenTexts hidden(toPixels);
  std::vector<double> slants;  // of what else tells how the page lies
  DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    auto* text = static_cast<DKText*>(each);
    if (text->mode == kInvisible)
      hidden.Add(text);
    else
      slants.push_back(std::remainder(hidden.angleOf(text), 90));
  }
  std::vector<DKHiddenLine> lines = std::move(hidden.lines);
  std::erase_if(lines, [](const DKHiddenLine& each) { return each.line.words.empty(); });
  std::vector<VNKOCRLine*> level;
  for (DKHiddenLine& each : lines) {
    VNKOCRLine& line = each.line;
    // Where words stand level, only their heights tell the slant.
    const Point first = dkPointTransform({each.texts.front()->matrix.e, each.texts.front()->matrix.f}, toPixels),
                last = dkPointTransform({each.texts.back()->matrix.e, each.texts.back()->matrix.f}, toPixels);
    if (std::hypot(last.x - first.x, last.y - first.y) > 4 * line.size) {
      const double angle = radToDeg(std::atan2(last.y - first.y, last.x - first.x));
      line.angle += std::remainder(angle - line.angle, 360);
      slants.push_back(std::remainder(line.angle, 90));
    } else if (std::abs(std::remainder(line.angle, 90)) < kLevel) {
      level.push_back(&line);
    }
  }
  const double slant = vnkGetMiddle(slants);
  for (VNKOCRLine* line : level)
    if (std::abs(slant) < kMostSlant) line->angle += slant;
  for (DKHiddenLine& each : lines) dkPrintMeasureLine(print, each.line, true);
  return lines;
}
