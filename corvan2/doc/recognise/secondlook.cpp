/*
 * Picks words whose reading looks cut short or unsure, copies them enlarged and evenly lit onto
 * one white sheet, and merges the second reading into the lines. The caller runs Find, then Draw
 * with the same picture, has the drawing recognised and hands the result to Mend. The list words_
 * joins these steps: each entry names a word by line and index, with its place in the picture and
 * in the drawing, so the lines must not gain or lose words between Find and Mend. Boxes count y
 * upwards from the lower edge, pixel rows count downwards from the top, and both systems meet
 * here.
 */
#include "corvan2/doc/recognise/secondlook.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

constexpr int kWhite = 255;
constexpr int kMargin = 20;      // pixels of white around each word in the drawing
constexpr double kLevel = 10;    // degrees that a line may be turned
constexpr double kSmallest = 8;  // line, in pixels

// The mean of the channels, from 0 to 255. Neither x nor row is checked, so callers keep both
// within the picture.
int greyAt(const VNKImage& picture, int x, int row) {
  const std::size_t at =
      (static_cast<std::size_t>(row) * static_cast<std::size_t>(picture.width) + static_cast<std::size_t>(x)) *
      static_cast<std::size_t>(picture.channels);
  int sum = 0;
  // The bytes are stored as char, which may be signed: without the cast, light pixels could count
  // as negative.
  for (int i = 0; i < picture.channels; ++i) sum += static_cast<unsigned char>(picture.rows[at + std::size_t(i)]);
  return sum / picture.channels;
}

/// The band of the picture in which a line's letters stand, behind its last word.
struct Band {
  Band(const VNKImage& image, const VNKOCRLine& line)
      : picture(image), base(line.base), slope(std::tan(degToRad(line.angle))), size(line.size) {}

  // `above` is a height over the base line in parts of the line's size. In a picture 1000 rows
  // high, with an upright line of size 40 whose base is at y 300, 1 gives row 660 and -0.3 gives
  // row 712. The result is clamped, so that it can always index the picture.
  int rowAt(double x, double above) const {
    const double y = base.y + slope * (x - base.x) + above * size;
    return std::clamp(static_cast<int>(std::lround(picture.height - y)), 0, picture.height - 1);
  }
  /// How many pixels are dark in a column, between two heights in parts of the line's.
  int inkAt(int x, double low, double high) const {
    int ink = 0;
    // The greater height has the smaller row, so the loop runs from `high` down to `low`. Before
    // findInk has set `limit`, nothing counts as ink.
    for (int row = rowAt(x, high); row < rowAt(x, low); ++row) ink += greyAt(picture, x, row) < limit;
    return ink;
  }
  /// Paper is what most of the word's surroundings are; what is much nearer to its darkest is print.
  bool findInk(const Rect& word) {
    constexpr int kLeast = 60;  // between paper and print
    std::array<int, kWhite + 1> counts{};
    int all = 0, darkest = kWhite;
    const int last = std::min(static_cast<int>(word.right + size), picture.width);
    for (int x = std::max(static_cast<int>(word.left), 0); x < last; ++x) {
      for (int row = rowAt(x, 0.9); row < rowAt(x, -0.2); ++row, ++all) {
        const int grey = greyAt(picture, x, row);
        ++counts[static_cast<std::size_t>(grey)];
        darkest = std::min(darkest, grey);
      }
    }
    // Goes down from white until more than half of the pixels are passed, and ends one below that
    // grey. With 70 of 100 pixels at 255 and the darkest at 20, paper becomes 254 and the limit
    // 137. Without any pixels paper falls to 0, and the contrast test fails. As paper isn't set
    // back to white, a band is measured once.
    for (int lighter = 0; paper > 0 && lighter <= all / 2; --paper) lighter += counts[static_cast<std::size_t>(paper)];
    limit = (darkest + paper) / 2;
    return paper - darkest >= kLeast;
  }

  // Only a reference: the picture must outlive the band.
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
  // The gap is counted from the last column with ink, so print may go on for as long as no blank
  // is wider than 0.55 of the line's height.
  for (int x = static_cast<int>(from); x < until && x - end <= kGap * band.size; ++x) {
    // Looks only between foot and head, so that a line drawn under the words doesn't carry the
    // print on.
    const int ink = band.inkAt(x, kFoot, kHead);
    if (ink == 0) continue;
    // A column that is dark over nearly the whole height is the rule of a table, and print ends
    // before it. At size 40 that means about 52 of 54 rows.
    if (band.inkAt(x, kBelow, kAbove) >= 0.95 * (band.rowAt(x, kBelow) - band.rowAt(x, kAbove))) break;
    highest = std::max(highest, ink);
    end = x + 1;
  }
  // Specks and thin dashes are no letters: at size 40, one column must have at least 8 dark
  // pixels, and the print must be at least 16 wide. Otherwise `from` comes back, which findCut
  // takes for nothing found.
  return highest >= kHigh * band.size && end - from >= kWide * band.size ? end : from;
}

std::ptrdiff_t countLetters(const VNKOCRWord& word) {
  return std::ranges::count_if(word.text, [](ichar c) { return vnkIsAlnum(char32_t{c}); });
}

// Figures, and signs that stand alone, are nothing that a dictionary knows: only the recogniser's own confidence tells.
bool isDoubtful(const VNKOCRWord& word) {
  constexpr double kSure = 80, kSureOfFigures = 94;
  constexpr std::size_t kShort = 2;
  const bool figure =
      word.text.size() <= kShort || std::ranges::any_of(word.text, [](ichar c) { return vnkIsDigit(char32_t{c}); });
  // At a confidence of 90, "27" is doubtful and "house" is not. A word without letters or digits
  // is never doubtful, whatever its confidence.
  return countLetters(word) > 0 && word.confidence < (figure ? kSureOfFigures : kSure);
}

// "2 l" is taken for 21, though as much white lies in it as a blank has.
void partFigures(const VNKImage& picture, VNKOCRLine& line) {
  constexpr double kBlank = 0.55;  // parts of the line's height
  for (std::size_t i = 0; i < line.words.size(); ++i) {
    // A copy, because the insertion below may move the words, and the second part is made from the
    // whole word.
    const VNKOCRWord word = line.words[i];
    Band band(picture, line);
    if (word.text.size() < 2 || std::ranges::none_of(word.text, [](ichar c) { return vnkIsDigit(char32_t{c}); }) ||
        !band.findInk(word.box))
      continue;
    std::vector<std::pair<int, int>> signs;  // from the first column with ink up to the first one without
    for (int x = std::max(static_cast<int>(word.box.left), 0); x < std::min<double>(word.box.right, picture.width);
         ++x) {
      if (band.inkAt(x, -0.2, 1) == 0) continue;
      // `second` is the column behind the last ink, so a run goes on when it equals x, and a new
      // one begins when white lies between.
      if (signs.empty() || signs.back().second < x) signs.emplace_back(x, x);
      signs.back().second = x + 1;
    }
    // Only when there are as many runs as characters does run `at` belong to character `at`.
    // Letters that touch or are broken make the numbers differ, and the word stays whole.
    if (signs.size() != word.text.size()) continue;
    for (std::size_t at = 1; at < signs.size(); ++at) {
      if (signs[at].first - signs[at - 1].second < kBlank * line.size) continue;
      VNKOCRWord &first = line.words[i], second = word;
      first.text.resize(at);
      first.box.right = signs[at - 1].second;
      second.text.erase(0, at);
      second.box.left = signs[at].first;
      // Zero makes findDoubtful choose each part that has a letter or digit.
      first.confidence = second.confidence = 0;  // nobody has read them so
      line.words.insert(line.words.begin() + static_cast<std::ptrdiff_t>(i) + 1, second);
      // The second part now stands at i + 1 and is looked at next, so "1 2 3" read as 123 is
      // parted in two rounds.
      break;
    }
  }
}

}  // namespace

void VNKSecondLook::Find(const VNKImage& picture, std::vector<VNKOCRLine>& lines) {
  words_.clear();
  // Mend has no picture and needs the height to turn rows into y.
  height_ = picture.height;
  width_ = rows_ = 0;
  // Other formats leave words_ empty, and the lines unchanged.
  if (picture.bits != 8 || (picture.channels != 1 && picture.channels != 3)) return;
  // Figures are parted before anything is recorded, since each new word shifts the indices behind
  // it.
  for (VNKOCRLine& line : lines)
    if (std::abs(line.angle) <= kLevel && line.size >= kSmallest) partFigures(picture, line);
  // Cut words come first, because findDoubtful leaves out those that are already listed.
  findCut(picture, lines);
  findDoubtful(picture, lines);
  // `add` puts white above each word; this is the white below the last one.
  rows_ += kMargin;
  constexpr int kMost = 3;
  constexpr double kWanted = 80;  // pixels of a line
  std::vector<double> sizes;
  for (const Word& word : words_) sizes.push_back(lines[word.line].size);
  // For lines of 30 pixels, 80 / 30 is cut down to 2; lines of 20 would give 4 and get 3; lines of
  // 100 would give 0 and stay at 1.
  if (!sizes.empty()) larger_ = std::clamp(static_cast<int>(kWanted / vnkGetMiddle(sizes)), 1, kMost);
}

void VNKSecondLook::add(const Word& word) {
  if (word.right <= word.left || word.end <= word.top) return;
  words_.push_back(word);
  // Words are stacked with a margin between them: a first one of 40 rows begins at 20 and ends at
  // 60, and the next begins at 80.
  words_.back().drawn = rows_ + kMargin;
  rows_ = words_.back().drawn + word.end - word.top;
  width_ = std::max(width_, word.right - word.left + 2 * kMargin);
}

void VNKSecondLook::findCut(const VNKImage& picture, const std::vector<VNKOCRLine>& lines) {
  constexpr double kLongest = 8;  // what was cut off, in parts of the line's height
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const VNKOCRLine& line = lines[i];
    if (std::abs(line.angle) > kLevel || line.size < kSmallest) continue;
    // Each line must have at least one word here.
    const Rect& box = line.words.back().box;
    double until = std::min(box.right + kLongest * line.size, static_cast<double>(picture.width));
    for (const VNKOCRLine& other : lines) {
      for (const VNKOCRWord& word : other.words) {
        // Any word further right that shares some height with this one bounds the search,
        // whichever line it is in, so that print already read elsewhere isn't taken for a cut end.
        if (&word != &line.words.back() && word.box.right > box.right && word.box.bottom < box.top &&
            word.box.top > box.bottom)
          until = std::min(until, word.box.left);
      }
    }
    Band band(picture, line);
    if (until <= box.right || !band.findInk(box)) continue;
    const double end = findPrintEnd(band, box.right, until);
    if (end <= box.right) continue;
    const double before = line.words.size() > 1 ? line.words[line.words.size() - 2].box.right + 1 : 0;
    // A quarter of the line's height is added on both sides, but not into the neighbouring words.
    // The rows are taken at both ends, because a turned line is higher at one of them.
    add({.line = i,
         .index = line.words.size() - 1,
         .cut = true,
         .left = static_cast<int>(std::max({box.left - line.size / 4, before, 0.0})),
         .right = static_cast<int>(std::min(end + line.size / 4, until)),
         .top = std::min(band.rowAt(box.left, 1), band.rowAt(end, 1)),
         .end = std::max(band.rowAt(box.left, -0.3), band.rowAt(end, -0.3)),
         .drawn = 0,
         .print = end,
         .paper = band.paper});
  }
}

void VNKSecondLook::findDoubtful(const VNKImage& picture, const std::vector<VNKOCRLine>& lines) {
  constexpr std::size_t kMost = 400;  // words; who isn't sure of more reads a drawing, or a language that it lacks
  // Entries before this position come from findCut, and only they are searched by isCut.
  const std::size_t cut = words_.size();
  const auto isCut = [&](std::size_t line, std::size_t index) {
    return std::any_of(words_.begin(), words_.begin() + static_cast<std::ptrdiff_t>(cut),
                       [=](const Word& word) { return word.line == line && word.index == index; });
  };
  // The limit is checked between lines, so a line that was begun is finished and the list may grow
  // somewhat beyond it.
  for (std::size_t i = 0; i < lines.size() && words_.size() < kMost; ++i) {
    const VNKOCRLine& line = lines[i];
    if (std::abs(line.angle) > kLevel || line.size < kSmallest) continue;
    for (std::size_t j = 0; j < line.words.size(); ++j) {
      const Rect& box = line.words[j].box;
      Band band(picture, line);
      // The pixels are read last, after the tests that cost little.
      if (!isDoubtful(line.words[j]) || isCut(i, j) || !band.findInk(box)) continue;
      const double before = j > 0 ? line.words[j - 1].box.right + 1 : 0;
      const double behind = j + 1 < line.words.size() ? line.words[j + 1].box.left - 1 : picture.width;
      add({.line = i,
           .index = j,
           .cut = false,
           .left = static_cast<int>(std::max({box.left - line.size / 4, before, 0.0})),
           .right = static_cast<int>(std::min({box.right + line.size / 4, behind, static_cast<double>(picture.width)})),
           .top = std::min(band.rowAt(box.left, 1), band.rowAt(box.right, 1)),
           .end = std::max(band.rowAt(box.left, -0.3), band.rowAt(box.right, -0.3)),
           .drawn = 0,
           .print = box.right,
           .paper = band.paper});
    }
  }
}

VNKImage VNKSecondLook::Draw(const VNKImage& picture) const {
  VNKImage drawing;
  drawing.width = larger_ * width_;
  drawing.height = larger_ * rows_;
  drawing.channels = 1;
  drawing.rows.assign(static_cast<std::size_t>(drawing.width) * static_cast<std::size_t>(drawing.height),
                      static_cast<char>(kWhite));
  for (const Word& word : words_) {
    const auto at = [&](int x, int row) {
      // Mixing asks for one column and row beyond the word. Clamping repeats its last ones, so
      // that no neighbour shows and nothing outside the picture is read.
      const int grey = greyAt(picture, std::min(x, word.right - 1), std::min(row, word.end - 1));
      // Stretches the greys so that the word's paper becomes white: on paper of 200, a grey of 100
      // becomes 127.5, and 220 stays at 255. Otherwise the word would stand in a grey box on the
      // white sheet.
      return std::min(static_cast<double>(grey) * kWhite / std::max(word.paper, 1), static_cast<double>(kWhite));
    };
    for (int y = 0; y < larger_ * (word.end - word.top); ++y) {
      auto* pixel =
          &drawing.rows[static_cast<std::size_t>(larger_ * word.drawn + y) * static_cast<std::size_t>(drawing.width) +
                        static_cast<std::size_t>(larger_ * kMargin)];
      const int row = word.top + y / larger_;
      // The part of the way to the next row. Enlarged twice, y = 3 lies halfway between the word's
      // second and third rows; each pixel is mixed from its four neighbours.
      const double down = static_cast<double>(y % larger_) / larger_;
      for (int x = 0; x < larger_ * (word.right - word.left); ++x) {
        const int column = word.left + x / larger_;
        const double along = static_cast<double>(x % larger_) / larger_;
        *pixel++ = static_cast<char>(
            std::lround((1 - down) * ((1 - along) * at(column, row) + along * at(column + 1, row)) +
                        down * ((1 - along) * at(column, row + 1) + along * at(column + 1, row + 1))));
      }
    }
  }
  return drawing;
}

namespace {

// Two readings of the same print.
void compare(VNKOCRWord& word, const VNKOCRWord& again) {
  constexpr double kSure = 90, kPoor = 50;
  if (again.text == word.text) {
    if (again.confidence > word.confidence) word.box = again.box;  // the first one may reach into other lines
    word.confidence = std::max(word.confidence, again.confidence);
  } else if (again.confidence >= kSure && again.confidence > word.confidence && again.text.size() == word.text.size()) {
    // Another text is taken only if it is sure and just as long. "27.36" at 93 replaces "27.86" at
    // 70, but at 85 it would only lower the confidence to 50.
    word = again;
  } else if (word.confidence < kSure || again.confidence > kPoor) {
    // The smaller value stays, so figures that were parted keep their 0. A first reading of 90 or
    // more is left alone if the other has 50 or less.
    word.confidence = std::min(word.confidence, kPoor);
  }
}

}  // namespace

void VNKSecondLook::Mend(const std::vector<VNKOCRLine>& read, std::vector<VNKOCRLine>& lines) const {
  constexpr double kSure = 60;
  // Cut words may become several, so that those before them go first.
  for (auto each = words_.rbegin(); each != words_.rend(); ++each) {
    const Word& looked = *each;
    std::vector<VNKOCRWord> whole;
    std::ptrdiff_t letters = 0;
    for (const VNKOCRLine& line : read) {
      for (VNKOCRWord word : line.words) {
        const Rect& box = word.box;
        word.box = {box.top / larger_, box.left / larger_, box.bottom / larger_, box.right / larger_};
        // The middle of the box, as a row from the top, decides which strip of the drawing a word
        // belongs to.
        const double row = rows_ - rectCentre(word.box).y;
        if (row < looked.drawn || row >= looked.drawn + looked.end - looked.top) continue;
        // Offsets from the drawing to the picture. With a height of 1000, top 200, drawn 20 and
        // 100 rows, `up` is 720: the strip's upper edge at y 80 goes to 800, which is row 200.
        const double right = looked.left - kMargin, up = height_ - looked.top + looked.drawn - rows_;
        word.box = {word.box.top + up, word.box.left + right, word.box.bottom + up, word.box.right + right};
        letters += countLetters(word);
        whole.push_back(std::move(word));
      }
    }
    if (whole.empty()) continue;
    VNKOCRLine& line = lines[looked.line];
    if (!looked.cut) {
      // A doubtful word remains one word: its pieces are joined without blanks and are only as
      // sure as the least sure piece.
      for (std::size_t i = 1; i < whole.size(); ++i) {
        whole[0].text += whole[i].text;
        whole[0].box = rectUnion(whole[0].box, whole[i].box);
        whole[0].confidence = std::min(whole[0].confidence, whole[i].confidence);
      }
      compare(line.words[looked.index], whole[0]);
      continue;
    }
    const bool sure = std::ranges::all_of(whole, [](const VNKOCRWord& word) { return word.confidence >= kSure; });
    // If the new reading ends more than a quarter of the line's height before the print does, it
    // was cut again and is not used.
    if (!sure || whole.back().box.right < looked.print - line.size / 4) continue;
    if (letters <= countLetters(line.words.back())) continue;  // lines of drawings are taken for signs
    // "27." has two letters or digits and "27.86" has four, so it gets in. The last word may be
    // replaced by several.
    line.words.pop_back();
    line.words.insert(line.words.end(), whole.begin(), whole.end());
  }
}
