// A font is told by its strokes, which are even or not, and by its widths: in the right one all words are wider than
// usual by the same part.
#include "dkd/edit/dkocrlooks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <utility>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "global/vnkmiddle.h"

namespace {

constexpr const char* kEvenFont = "Courier New";
constexpr const char* kFonts[] = {"Arial", "Times New Roman", kEvenFont};
constexpr std::size_t kFewWords = 4, kManyWords = 30;
constexpr double kClearly = 0.4;  // a line has another font than most when its widths differ by this part
constexpr double kSameSize = 0.08;

DKFontWish wishFor(const char* name) {
  DKFontWish wish;
  wish.name = name;
  return wish;
}

double widthOf(DKFontFace& face, istrview text) {
  double width = 0;
  for (std::size_t at = 0; at < text.size();) width += face.Advance(face.GlyphByUnicode(istrNext(text, at)));
  return width;
}

// How far they lie apart, in parts of their middle.
double spread(const std::vector<double>& values) {
  const double middle = vnkGetMiddle(values);
  std::vector<double> off;
  for (const double value : values) off.push_back(std::abs(value - middle) / std::max(middle, 1e-6));
  return vnkGetMiddle(off);
}

double distance(const DKRGB& a, const DKRGB& b) {
  return static_cast<double>(std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)}));
}

}  // namespace

DKPrintedWord dkPrintReadWord(const VNKImage& picture, const Rect& box) {
  constexpr int kAround = 3, kSteps = 16;  // pixels; of a colour's channel
  constexpr double kOther = 0.25;          // away from all between paper and ink
  constexpr int kMostStrange = 4;          // pixels beside the word
  constexpr double kNear = 0.12, kInk = 0.7,
                   kEven = 0.85;  // of the way from black to white, from paper to ink, of those pixels
  DKPrintedWord word;
  const int left = std::max(0, static_cast<int>(box.left) - kAround),
            right = std::min(picture.width, static_cast<int>(box.right) + kAround),
            top = std::max(0, picture.height - static_cast<int>(box.top) - kAround),
            bottom = std::min(picture.height, picture.height - static_cast<int>(box.bottom) + kAround);
  std::vector<DKRGB> pixels;
  std::vector<int> counts(kSteps * kSteps * kSteps);
  const auto step = [](const DKRGB& c) {
    const auto of = [](float value) { return std::min(kSteps - 1, static_cast<int>(value * kSteps)); };
    return static_cast<std::size_t>((of(c.r) * kSteps + of(c.g)) * kSteps + of(c.b));
  };
  for (int y = top; y < bottom; ++y) {
    for (int x = left; x < right; ++x) {
      const std::size_t at =
          (static_cast<std::size_t>(y) * static_cast<std::size_t>(picture.width) + static_cast<std::size_t>(x)) * 3;
      const auto value = [&](std::size_t c) {
        return static_cast<float>(static_cast<unsigned char>(picture.rows[at + c])) / 255;
      };
      pixels.push_back({value(0), value(1), value(2)});
      ++counts[step(pixels.back())];
    }
  }
  if (pixels.empty()) return word;
  const auto most = static_cast<std::size_t>(std::max_element(counts.begin(), counts.end()) - counts.begin());
  const auto average = [&pixels](const auto& is) {
    DKRGB sum;
    float count = 0;
    for (const DKRGB& pixel : pixels) {
      if (!is(pixel)) continue;
      sum = {sum.r + pixel.r, sum.g + pixel.g, sum.b + pixel.b};
      ++count;
    }
    return count > 0 ? DKRGB{sum.r / count, sum.g / count, sum.b / count} : sum;
  };
  word.paper = average([&](const DKRGB& pixel) { return step(pixel) == most; });
  const int width = right - left, height = bottom - top;
  double farthest = 0;
  std::vector<DKRGB> around;  // the pixels beside the word
  for (int y = 0, i = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x, ++i) {
      const DKRGB& pixel = pixels[static_cast<std::size_t>(i)];
      farthest = std::max(farthest, distance(pixel, word.paper));
      if (std::min({x, y, width - 1 - x, height - 1 - y}) < kAround - 1) around.push_back(pixel);
    }
  }
  word.ink = average([&](const DKRGB& pixel) { return distance(pixel, word.paper) >= kInk * farthest; });
  // Who signs across a word has another ink.
  const auto isStrange = [&](const DKRGB& pixel) {
    const auto part = static_cast<float>(std::min(1.0, distance(pixel, word.paper) / std::max(farthest, 1e-6)));
    const auto mixed = [part](float paper, float ink) { return paper + (ink - paper) * part; };
    return distance(pixel, {mixed(word.paper.r, word.ink.r), mixed(word.paper.g, word.ink.g),
                            mixed(word.paper.b, word.ink.b)}) > kOther;
  };
  // Mostly a row of pixels crosses strokes that go up and down.
  std::vector<double> strokes;
  for (std::size_t i = 0, length = 0; i < pixels.size(); ++i) {
    const bool ink = distance(pixels[i], word.paper) > farthest / 2;
    length += ink;
    if (length > 0 && (!ink || static_cast<int>(i) % width == width - 1)) {
      strokes.push_back(static_cast<double>(length));
      length = 0;
    }
  }
  word.stem = vnkGetMiddle(strokes);
  const auto even = std::count_if(around.begin(), around.end(),
                                  [&](const DKRGB& pixel) { return distance(pixel, word.paper) < kNear; });
  word.stands = farthest > 2 * kNear && static_cast<double>(even) > kEven * static_cast<double>(around.size()) &&
                std::count_if(around.begin(), around.end(), isStrange) <= kMostStrange;
  return word;
}

namespace {

constexpr std::size_t kSerif = 1;  // into kFonts

// How thin the strokes that go along a line are, beside those across it: letters with serifs have half as much, all
// others three quarters. The darkness of pixels counts, for strokes are only a few of them wide. 0 when nothing tells.
double evennessOf(const VNKImage& picture, const Rect& box, bool upright) {
  constexpr double kThin = 0.3, kFaint = 0.1;    // the thinnest of all strokes; of the way from paper to ink
  constexpr double kDust = 0.4, kContrast = 64;  // pixels
  constexpr std::size_t kFewest = 12;
  if (picture.bits != 8 || picture.channels != 3) return 0;
  const int left = std::max(0, static_cast<int>(box.left)),
            right = std::min(picture.width, static_cast<int>(std::ceil(box.right))),
            top = std::max(0, picture.height - static_cast<int>(std::ceil(box.top))),
            bottom = std::min(picture.height, picture.height - static_cast<int>(box.bottom));
  if (right <= left || bottom <= top) return 0;
  const auto greyAt = [&picture](int x, int y) {
    const std::size_t at =
        (static_cast<std::size_t>(y) * static_cast<std::size_t>(picture.width) + static_cast<std::size_t>(x)) * 3;
    return static_cast<int>(static_cast<unsigned char>(picture.rows[at + 1]));
  };
  std::vector<double> greys;
  for (int y = top; y < bottom; ++y)
    for (int x = left; x < right; ++x) greys.push_back(greyAt(x, y));
  const double paper = vnkGetMiddle(greys), contrast = paper - *std::ranges::min_element(greys);
  if (contrast < kContrast) return 0;
  const auto readStrokes = [&](int lines, int length, const auto& at) {
    std::vector<double> strokes;
    for (int line = 0; line < lines; ++line) {
      double stroke = 0;
      for (int i = 0; i <= length; ++i) {
        const double ink = i < length ? (paper - at(line, i)) / contrast : 0;
        if (ink > kFaint) {
          stroke += ink;
        } else {
          if (stroke > kDust) strokes.push_back(stroke);
          stroke = 0;
        }
      }
    }
    return strokes;
  };
  std::vector<double> across =
      readStrokes(bottom - top, right - left, [&](int line, int i) { return greyAt(left + i, top + line); });
  std::vector<double> along =
      readStrokes(right - left, bottom - top, [&](int line, int i) { return greyAt(left + line, top + i); });
  if (!upright) std::swap(across, along);
  if (std::min(across.size(), along.size()) < kFewest) return 0;
  std::ranges::sort(along);
  return along[static_cast<std::size_t>(kThin * static_cast<double>(along.size()))] / vnkGetMiddle(across);
}

// Whether a font has such strokes; between the two nothing is sure.
bool hasStrokes(std::size_t font, double evenness) {
  constexpr double kSerifs = 0.59, kPlain = 0.66;
  return evenness <= 0 || (font == kSerif ? evenness < kPlain : evenness > kSerifs);
}

}  // namespace

// Whether one line stands below the other as in a paragraph.
static bool areTogether(const VNKOCRLine& a, const VNKOCRLine& b) {
  constexpr double kLeading = 2;  // times the size
  const bool upright = std::lround(a.angle / 90) % 2 == 0;
  const double apart = std::abs(upright ? a.base.y - b.base.y : a.base.x - b.base.x);
  return std::abs(a.size - b.size) < kSameSize * a.size && apart < kLeading * a.size;
}

std::vector<DKPrintedLine> dkPrintReadLines(const VNKImage& picture, const std::vector<VNKOCRLine>& lines,
                                            const char*& mostly) {
  std::array<std::shared_ptr<DKFontFace>, std::size(kFonts)> faces;
  for (std::size_t i = 0; i < faces.size(); ++i) faces[i] = dkFontFindInstalled(wishFor(kFonts[i]));
  // Sizes of lines are measured by their letters, of which few may reach up and down.
  std::vector<DKPrintedLine> looks(lines.size());
  for (std::size_t i = 0; i < lines.size(); ++i) {
    std::vector<double> near;
    for (const VNKOCRLine& other : lines) {
      if (std::abs(other.size - lines[i].size) < kSameSize * lines[i].size) near.push_back(other.size);
    }
    looks[i].size = vnkGetMiddle(near) / kDKLetterHeight;
  }
  // By font: how wide the words of a line are, and those of the page.
  std::vector<std::array<std::vector<double>, std::size(kFonts)>> widths(lines.size());
  std::array<std::vector<double>, std::size(kFonts)> all;
  std::vector<std::vector<double>> evenness(lines.size());  // of words
  std::vector<double> allEvenness;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const bool upright = std::lround(lines[i].angle / 90) % 2 == 0;
    for (const VNKOCRWord& word : lines[i].words) {
      if (const double even = word.text.size() > 2 ? evennessOf(picture, word.box, upright) : 0; even > 0) {
        evenness[i].push_back(even);
        allEvenness.push_back(even);
      }
      for (std::size_t f = 0; f < faces.size() && word.text.size() > 2; ++f) {
        const double usual = faces[f] ? widthOf(*faces[f], word.text) * looks[i].size : 0;
        if (usual <= 0) continue;
        widths[i][f].push_back((upright ? word.box.width() : word.box.height()) / usual);
        all[f].push_back(widths[i][f].back());
      }
    }
  }
  const auto best = [](const auto& of, double even) {
    std::size_t found = of.size();
    for (std::size_t f = 0; f < of.size(); ++f)
      if (hasStrokes(f, even) && (found == of.size() || spread(of[f]) < spread(of[found]))) found = f;
    return found;
  };
  const double usualEvenness = vnkGetMiddle(allEvenness);
  // Pages of one document have one font, unless their words clearly say something else.
  std::size_t usual = best(all, usualEvenness);
  const auto before = std::ranges::find(kFonts, mostly);
  if (before != std::end(kFonts)) {
    const auto same = static_cast<std::size_t>(before - std::begin(kFonts));
    if (hasStrokes(same, usualEvenness) && spread(all[usual]) >= kClearly * spread(all[same])) usual = same;
  }
  if (all[usual].size() >= kManyWords) mostly = kFonts[usual];
  std::vector<std::size_t> fonts;
  for (std::size_t i = 0; i < widths.size(); ++i) {
    const auto& each = widths[i];
    const double even = evenness[i].size() >= kFewWords ? vnkGetMiddle(evenness[i]) : 0;
    const std::size_t own = best(each, even);
    const bool other = each[own].size() >= kFewWords &&
                       (!hasStrokes(usual, even) || spread(each[own]) < kClearly * spread(each[usual]));
    fonts.push_back(other ? own : usual);
  }
  for (std::size_t i = 0; i < lines.size(); ++i) {
    // A line has few words: within a paragraph it has another font only together with the next one.
    const bool above = i > 0 && areTogether(lines[i], lines[i - 1]),
               below = i + 1 < lines.size() && areTogether(lines[i], lines[i + 1]);
    const bool alone = !(above && fonts[i - 1] == fonts[i]) && !(below && fonts[i + 1] == fonts[i]);
    const std::size_t font = (above || below) && alone ? usual : fonts[i];
    looks[i].font = kFonts[font];
    // Titles can have another font than the text, of which only the width is known.
    std::vector<double> alike;
    for (std::size_t j = 0; j < lines.size(); ++j) {
      if (looks[j].size == looks[i].size) alike.insert(alike.end(), widths[j][font].begin(), widths[j][font].end());
    }
    const double scale = vnkGetMiddle(alike.empty() ? all[font] : alike);
    if (scale > 0) looks[i].scale = std::clamp(scale, 0.7, 1.4);
  }
  return looks;
}

DKPrintedLine dkPrintFitWord(const DKPrintedLine& line, istrview text, double width) {
  constexpr std::size_t kFewest = 5;
  constexpr double kWider = 1.15, kNarrowest = 0.75, kWidest = 1.1;
  if (line.font == kEvenFont || text.size() < kFewest) return line;
  const auto usual = dkFontFindInstalled(wishFor(line.font)), even = dkFontFindInstalled(wishFor(kEvenFont));
  if (!usual || !even) return line;
  const double expected = widthOf(*usual, text) * line.size * line.scale,
               scale = width / std::max(widthOf(*even, text) * line.size, 1e-6);
  if (width < kWider * expected || scale < kNarrowest || scale > kWidest) return line;
  return {kEvenFont, line.size, scale};
}
