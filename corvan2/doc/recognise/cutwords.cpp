/*
 * Finds print that goes on behind the last word of a line, and has the whole word read again. Find
 * measures paper and ink around the word's box, follows the print to its end and plans a place in
 * a drawing. Draw makes that drawing, and Mend carries the words read from it back into the lines.
 * The three share the list of cuts and the sizes of picture and drawing, so they have to run in
 * this order, with the same picture and with lines that still have their order.
 */
#include "corvan2/doc/recognise/cutwords.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "global/ichartype.h"

namespace {

constexpr int kWhite = 255;
constexpr int kMargin = 20;  // pixels of white around each word in the drawing

int greyAt(const VNKImage& picture, int x, int row) {
  const std::size_t at =
      (static_cast<std::size_t>(row) * static_cast<std::size_t>(picture.width) + static_cast<std::size_t>(x)) *
      static_cast<std::size_t>(picture.channels);
  int sum = 0;
  for (int i = 0; i < picture.channels; ++i) sum += static_cast<unsigned char>(picture.rows[at + std::size_t(i)]);
  return sum / picture.channels;
}

/// The band of the picture in which a line's letters stand, behind its last word.
struct Band {
  // The line's angle becomes a slope, so that the band follows a line that slants a little.
  Band(const VNKImage& image, const VNKOCRLine& line)
      : picture(image), base(line.base), slope(std::tan(degToRad(line.angle))), size(line.size) {}

  // Lines count y upwards, pictures count rows downwards. With a height of 1000, a base at 200 and
  // a size of 40, a height of 0.65 gives y 226 and row 774. Clamping keeps pixels outside the
  // picture from being read.
  int rowAt(double x, double above) const {
    const double y = base.y + slope * (x - base.x) + above * size;
    return std::clamp(static_cast<int>(std::lround(picture.height - y)), 0, picture.height - 1);
  }
  /// How many pixels are dark in a column, between two heights in parts of the line's.
  int inkAt(int x, double low, double high) const {
    // The upper height has the smaller row, so the loop starts at `high`. It needs the limit from
    // findInk: before that it is 0, and nothing is darker.
    int ink = 0;
    for (int row = rowAt(x, high); row < rowAt(x, low); ++row) ink += greyAt(picture, x, row) < limit;
    return ink;
  }
  /// Paper is what most of the word's surroundings are; what is much nearer to its darkest is print.
  bool findInk(const Rect& word) {
    constexpr int kLeast = 60;  // between paper and print
    std::array<int, kWhite + 1> counts{};
    int all = 0, darkest = kWhite;
    // Looks one line height past the word, so the paper behind it counts too.
    const int last = std::min(static_cast<int>(word.right + size), picture.width);
    for (int x = std::max(static_cast<int>(word.left), 0); x < last; ++x) {
      for (int row = rowAt(x, 0.9); row < rowAt(x, -0.2); ++row, ++all) {
        const int grey = greyAt(picture, x, row);
        ++counts[static_cast<std::size_t>(grey)];
        darkest = std::min(darkest, grey);
      }
    }
    // Goes down from white until more than half of the pixels are counted, and stops one level
    // below that grey. With most pixels at 255 paper becomes 254; if the darkest is 20, the limit
    // is 137. Without any pixels paper falls to 0, and the test below fails.
    for (int lighter = 0; paper > 0 && lighter <= all / 2; --paper) lighter += counts[static_cast<std::size_t>(paper)];
    limit = (darkest + paper) / 2;
    return paper - darkest >= kLeast;
  }

  const VNKImage& picture;
  Point base;
  double slope, size;
  int paper = kWhite, limit = 0;
};

/// Where print ends that begins behind a word as near as its next letter; the word's own end if there is none.
double findPrintEnd(const Band& band, double from, double until) {
  constexpr double kGap = 0.55, kWide = 0.4, kHigh = 0.2, kFoot = 0.12, kHead = 0.65;  // parts of the line's height
  constexpr double kBelow = -0.3, kAbove = 1.05;                                       // what is as high is a rule
  double end = from;
  int highest = 0;
  for (int x = static_cast<int>(from); x < until && x - end <= kGap * band.size; ++x) {
    // Ink is looked for between foot and head only, so a low dot or an underline doesn't carry the
    // print on.
    const int ink = band.inkAt(x, kFoot, kHead);
    if (ink == 0) continue;
    // A column that is dark over nearly the whole band, beyond the height of letters, is a table's
    // rule: print ends before it.
    if (band.inkAt(x, kBelow, kAbove) >= 0.95 * (band.rowAt(x, kBelow) - band.rowAt(x, kAbove))) break;
    highest = std::max(highest, ink);
    end = x + 1;
  }
  return highest >= kHigh * band.size && end - from >= kWide * band.size ? end : from;
}

std::ptrdiff_t countLetters(const VNKOCRWord& word) {
  return std::ranges::count_if(word.text, [](ichar c) { return vnkIsAlnum(char32_t{c}); });
}

}  // namespace

void VNKCutWords::Find(const VNKImage& picture, const std::vector<VNKOCRLine>& lines) {
  constexpr double kLevel = 10;    // degrees
  constexpr double kLongest = 8;   // what was cut off, in parts of the line's height
  constexpr double kSmallest = 8;  // line, in pixels
  // Clears the last result first, so that a picture of another format leaves the list empty.
  words_.clear();
  height_ = picture.height;
  width_ = rows_ = 0;
  if (picture.bits != 8 || (picture.channels != 1 && picture.channels != 3)) return;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const VNKOCRLine& line = lines[i];
    if (std::abs(line.angle) > kLevel || line.size < kSmallest) continue;
    // Needs at least one word in the line.
    const Rect& box = line.words.back().box;
    double until = std::min(box.right + kLongest * line.size, static_cast<double>(picture.width));
    for (const VNKOCRLine& other : lines) {
      for (const VNKOCRWord& word : other.words) {
        // Words further right at the same height, from whatever line, set the limit, so a
        // neighbouring column isn't taken for the rest of this word. Tops are greater than bottoms
        // here.
        if (&word != &line.words.back() && word.box.right > box.right && word.box.bottom < box.top &&
            word.box.top > box.bottom)
          until = std::min(until, word.box.left);
      }
    }
    Band band(picture, line);
    if (until <= box.right || !band.findInk(box)) continue;
    const double end = findPrintEnd(band, box.right, until);
    if (end <= box.right) continue;
    // The cut begins a little before the word, but not in the word before it, which would be read
    // twice.
    const double before = line.words.size() > 1 ? line.words[line.words.size() - 2].box.right + 1 : 0;
    Word word{};
    word.line = i;
    word.left = static_cast<int>(std::max({box.left - line.size / 4, before, 0.0}));
    word.right = static_cast<int>(std::min(end + line.size / 4, until));
    // Both ends are measured because the line may slant; the cut holds the higher and the lower
    // one.
    word.top = std::min(band.rowAt(box.left, 1), band.rowAt(end, 1));
    word.end = std::max(band.rowAt(box.left, -0.3), band.rowAt(end, -0.3));
    // Cuts of 30 and 40 rows begin at rows 20 and 70 and end at 50 and 110; the last margin makes
    // the drawing 130 high.
    word.drawn = rows_ + kMargin;
    word.print = end;
    word.paper = band.paper;
    if (word.right <= word.left || word.end <= word.top) continue;
    rows_ = word.drawn + word.end - word.top;
    width_ = std::max(width_, word.right - word.left + 2 * kMargin);
    words_.push_back(word);
  }
  rows_ += kMargin;
}

VNKImage VNKCutWords::Draw(const VNKImage& picture) const {
  VNKImage drawing;
  drawing.width = width_;
  drawing.height = rows_;
  drawing.channels = 1;
  drawing.rows.assign(static_cast<std::size_t>(width_) * static_cast<std::size_t>(rows_), static_cast<char>(kWhite));
  for (const Word& word : words_) {
    for (int row = word.top; row < word.end; ++row) {
      std::size_t at =
          static_cast<std::size_t>(word.drawn + row - word.top) * static_cast<std::size_t>(width_) + kMargin;
      // Stretches grey so that paper becomes white: on paper of 200, a grey of 100 becomes 127 and
      // lighter spots stop at 255. The lower bound of 1 keeps the division from failing on black.
      for (int x = word.left; x < word.right; ++x)
        drawing.rows[at++] =
            static_cast<char>(std::min(greyAt(picture, x, row) * kWhite / std::max(word.paper, 1), kWhite));
    }
  }
  return drawing;
}

void VNKCutWords::Mend(const std::vector<VNKOCRLine>& read, std::vector<VNKOCRLine>& lines) const {
  constexpr double kSure = 60;
  for (const Word& cut : words_) {
    std::vector<VNKOCRWord> whole;
    std::ptrdiff_t letters = 0;
    for (const VNKOCRLine& line : read) {
      for (VNKOCRWord word : line.words) {
        // The row of a word's middle in the drawing tells to which cut it belongs, however the
        // recogniser grouped the lines.
        const double row = rows_ - rectCentre(word.box).y;
        if (row < cut.drawn || row >= cut.drawn + cut.end - cut.top) continue;
        // Undoes the placing by Draw. With a picture of 1000 rows, a cut from row 300, drawn at 70
        // in a drawing of 130, `up` is 640: y 40 in the drawing becomes 680, which is row 320.
        const double right = cut.left - kMargin, up = height_ - cut.top + cut.drawn - rows_;
        word.box = {word.box.top + up, word.box.left + right, word.box.bottom + up, word.box.right + right};
        letters += countLetters(word);
        whole.push_back(std::move(word));
      }
    }
    VNKOCRLine& line = lines[cut.line];
    const bool sure = std::ranges::all_of(whole, [](const VNKOCRWord& word) { return word.confidence >= kSure; });
    // Keeps the old word if nothing was read, if a part of it is doubtful, or if the last new word
    // ends more than a quarter of the line's size before the print does.
    if (whole.empty() || !sure || whole.back().box.right < cut.print - line.size / 4) continue;
    if (letters <= countLetters(line.words.back())) continue;  // lines of drawings are taken for signs
    line.words.pop_back();
    // Find makes at most one cut for a line, so changing the last word doesn't disturb the other
    // cuts.
    line.words.insert(line.words.end(), whole.begin(), whole.end());
  }
}
