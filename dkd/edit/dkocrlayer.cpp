// A word is a text object of its own, as wide as its picture and on the baseline of its line. All pages share a font.
#include "dkd/edit/dkocrlayer.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "dkd/content/dkimageinfo.h"
#include "dkd/content/dkimageredact.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/edit/dkocrlooks.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkmiddle.h"

namespace {

constexpr int kInvisible = 3;       // the mode of such text
constexpr double kSmallest = 0.25;  // a word that would be squeezed to this part of its usual width was misread
constexpr double kCoarsest = 150, kFinest = 300;  // dots per inch; more don't tell more words
constexpr double kMostPixels = 1e8;
constexpr float kBlack = 0.35F;  // ink that is darker was black
constexpr int kDrawings = 10;    // paths; pages with so few have lines and frames, and no letters among them

/// Whether a picture lets nothing through that lies below it.
bool isOpaque(const DKImage* image) {
  if (!image->stream || image->gstate->fillAlpha < 1 || image->gstate->blend != DKBlend::Normal) return false;
  const DKDict* dict = image->stream->dict;
  const bool see = dkDictFind(dict, DKN.SMask) || dkDictFind(dict, DKN.Mask) || dkDictFind(dict, DKN.ImageMask);
  return !see && !image->gstate->softMask;
}

double turnedBy(const DKImage* image) {
  return std::min(std::abs(image->matrix.b) + std::abs(image->matrix.c),
                  std::abs(image->matrix.a) + std::abs(image->matrix.d));
}

}  // namespace

std::vector<DKText*> dkPageGetHiddenTexts(DKPage* page) {
  std::vector<DKText*> hidden, shown;
  DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      (text->mode == kInvisible ? hidden : shown).push_back(text);
    } else if (each->kind == DKVisualKind::Image) {
      const auto* image = static_cast<const DKImage*>(each);
      Rect seen;
      if (turnedBy(image) > 1 || !isOpaque(image) || !dkVisGetVisibleRect(page, image, seen)) continue;
      const auto covered = [&seen](const DKText* text) { return rectInsideTol(text->bbox, seen, 1); };
      const auto first = std::stable_partition(shown.begin(), shown.end(), std::not_fn(covered));
      hidden.insert(hidden.end(), first, shown.end());
      shown.erase(first, shown.end());
    }
  }
  return hidden;
}

double dkPageGetRecognisingDpi(DKPage* page) {
  constexpr double kWide = 20, kHigh = 8;  // points; smaller pictures are bullets and icons
  double finest = 0;
  for (const DKImage* image : dkPageGetImageArray(page, true)) {
    DKImageInfo info;
    Rect seen;
    if (!dkImageGetInfo(page->doc, image, info) || !dkVisGetVisibleRect(page, image, seen)) continue;
    if (seen.width() >= kWide && seen.height() >= kHigh) finest = std::max({finest, info.dpiX, info.dpiY});
  }
  if (finest == 0) {  // letters may have been turned into shapes
    const DKGroup* root = dkPageGetContent(page)->root;
    int drawings = 0;
    for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind == DKVisualKind::Text) return 0;
      drawings += each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill;
    }
    if (drawings <= kDrawings) return 0;
    finest = kFinest;
  }
  const double area = dkPageGetShownWidth(page) * dkPageGetShownHeight(page) / (72 * 72);
  return std::min(std::clamp(finest, kCoarsest, kFinest), std::sqrt(kMostPixels / std::max(area, 1e-3)));
}

namespace {

/// What the words of a page have in common.
class Layer {
 public:
  Layer(DKPage* page, double dotsPerInch) : page_(page), toPage_(dkPageGetPrintMatrix(page, dotsPerInch)) {
    font_ = dkDocGetFontByName(page->doc, "Arial", false);
    if (!font_) font_ = dkDocGetDefaultFont(page->doc);
    if (font_) dkFontAddCharacters(font_, u" ");  // else gaps take the place of blanks
  }

  /// Letters in the place of printed ones. All of a line stand on one level, as in any text. They are as wide as usual
  /// in their line, unless they would come too near to the next word, which begins behind so many pixels.
  int AddLetters(const VNKOCRLine& line, const VNKOCRWord& word, const DKPrintedLine& lineLooks, const DKRGB& ink,
                 double room, bool bold) {
    constexpr double kLeastBlank = 0.18;  // of the size
    constexpr double kLevel = 0.5;        // degrees; scans lie so far askew by chance
    constexpr double kNarrowest = 0.7, kWidest = 1.4;
    const Rect all = rectUnion(line.words.front().box, line.words.back().box);
    double width;
    const DKMatrix place = placeOf(levelled(line, rectCentre(all), kLevel), word, width);
    // Bold letters are wider in all fonts.
    const DKPrintedLine looks = bold ? lineLooks : dkPrintFitWord(lineLooks, word.text, width);
    DKFont* font = dkDocGetFontByName(page_->doc, looks.font, false);
    DKFont* heavy = bold && font ? dkDocFindFamilyStyle(page_->doc, font, DKFontStyle::Bold, word.text) : nullptr;
    if (heavy) font = heavy;
    if (font) dkFontAddCharacters(font, u" ");
    DKText* first = nullptr;
    if (const int error = dkPageInsertText(page_, {}, font ? font : font_, 1, word.text + u' ', first)) return error;
    const double natural = std::max(measure(first) * looks.size, 1e-6),
                 most = (room - kLeastBlank * looks.size) / natural;
    const double usual = heavy ? std::clamp(width / natural, kNarrowest, kWidest) : looks.scale;
    const double scale = most > 0 ? std::min(usual, most) : usual;
    put(first, place, looks.size, std::floor(scale * 100) / 100, 0);
    const double across = std::hypot(place.a, place.b);
    placed_.push_back({first, natural * scale * across, looks.size * across});
    if (std::max({ink.r, ink.g, ink.b}) < kBlack) return 0;
    const double values[3] = {static_cast<double>(ink.r), static_cast<double>(ink.g), static_cast<double>(ink.b)};
    const DKColour colour = dkPageMakeColour(page_, DKColourSpace::Family::RGB, values);
    for (DKVisual* each = first; each; each = each->next) dkVisSetFillColour(page_, each, colour);
    return 0;
  }

  /// The letters of a line aren't quite as wide as its printed ones. Its blanks are one as wide as the other then, as
  /// they were; wider white stays.
  void EvenBlanks() {
    constexpr double kWidest = 0.8, kFarthest = 0.5;  // ems
    const auto beginOf = [](const Placed& word) {
      const DKMatrix& place = static_cast<const DKText*>(word.first)->matrix;
      return (place.e * place.a + place.f * place.b) / std::hypot(place.a, place.b);
    };
    for (std::size_t first = 0, end = 0; first < placed_.size(); first = end) {
      const double begin = beginOf(placed_[first]);
      double blanks = 0;
      for (end = first + 1; end < placed_.size(); ++end) {
        const double blank = beginOf(placed_[end]) - beginOf(placed_[end - 1]) - placed_[end - 1].width;
        if (blank > kWidest * placed_[end].size) break;
        blanks += blank;
      }
      const double blank = blanks / std::max(static_cast<double>(end - first - 1), 1.0);
      double at = begin;
      for (std::size_t i = first; i < end; at += placed_[i++].width + blank)
        if (const double by = at - beginOf(placed_[i]); std::abs(by) < kFarthest * placed_[i].size)
          for (DKVisual* each = placed_[i].first; each && (i + 1 == placed_.size() || each != placed_[i + 1].first);
               each = each->next) {
            DKMatrix& place = static_cast<DKText*>(each)->matrix;
            const double unit = by / std::hypot(place.a, place.b);
            place.e += unit * place.a, place.f += unit * place.b;
            dkVisUpdateBounds(each);
          }
    }
    placed_.clear();
  }

  /// An invisible word over the printed one. Each is level by itself: many programs take slanted words apart.
  int Add(const VNKOCRLine& line, const VNKOCRWord& word) {
    constexpr double kLevel = 3;  // degrees
    double width;
    const DKMatrix place = placeOf(levelled(line, rectCentre(word.box), kLevel), word, width);
    DKVisual* before = dkPageGetContent(page_)->root->last;
    DKText* first = nullptr;
    if (const int error = dkPageInsertText(page_, {}, font_, 1, word.text + u' ', first)) return error;
    const double size = line.size / kDKLetterHeight, natural = measure(first);
    const double scale = natural > 0 ? width / (natural * size) : 0;
    if (scale >= kSmallest) {
      put(first, place, size, scale, kInvisible);
      return 0;
    }
    while (dkPageGetContent(page_)->root->last != before) dkVisRemove(dkPageGetContent(page_)->root->last);
    return 0;
  }

  /// Where a part of the page lies in its picture.
  Rect GetPixels(const Rect& part) const {
    DKMatrix toPicture;
    return calcInverseMatrix(toPicture, toPage_) ? dkRectTransform(part, toPicture) : Rect();
  }
  Quad GetQuad(const Rect& box) const { return dkQuadTransform(quadFromRect(box), toPage_); }

 private:
  struct Baseline {
    Point base;
    double angle, size;
  };

  /// The baseline without a slight slant; it stays as high as it is below `where`.
  static Baseline levelled(const VNKOCRLine& line, Point where, double most) {
    const double turn = std::round(line.angle / 90) * 90;
    if (std::abs(line.angle - turn) >= most) return {line.base, line.angle, line.size};
    const Point along = directionOf(line.angle), straight = directionOf(turn);
    const double far = (where.x - line.base.x) * along.x + (where.y - line.base.y) * along.y;
    return {{line.base.x + far * (along.x - straight.x), line.base.y + far * (along.y - straight.y)}, turn, line.size};
  }
  static Point directionOf(double angle) { return {std::cos(degToRad(angle)), std::sin(degToRad(angle))}; }

  /// From a space in which the word begins at the origin and runs to the right, in pixels.
  DKMatrix placeOf(const Baseline& line, const VNKOCRWord& word, double& width) const {
    const double turn = std::round(line.angle / 90) * 90, slant = degToRad(line.angle - turn);
    const Point along = directionOf(line.angle);
    // The box around a slanted word is wider than the word.
    const double box = std::lround(turn / 90) % 2 == 0 ? word.box.width() : word.box.height();
    width = std::max(box - line.size * std::abs(std::sin(slant)), box / 2);
    const Point middle = rectCentre(word.box);
    const double begin = (middle.x - line.base.x) * along.x + (middle.y - line.base.y) * along.y - width / 2;
    return dkMatrixConcat(
        {along.x, along.y, -along.y, along.x, line.base.x + begin * along.x, line.base.y + begin * along.y}, toPage_);
  }

  /// How wide a new word is, in parts of its size. Letters that its font lacks stand behind the others, in texts of
  /// their own. The blank at its end, which keeps it apart from the next word, doesn't count.
  static double measure(const DKVisual* first) {
    double width = 0, blank = 0;
    for (const DKVisual* each = first; each; each = each->next) {
      const auto note = [&blank](const DKPlacedChar& c) { blank = c.next.x - c.pen.x; };
      width += dkTextForEachChar(static_cast<const DKText*>(each), note).x;
    }
    return width - blank;
  }

  static void put(DKVisual* first, const DKMatrix& place, double size, double scale, int mode) {
    const double unit = std::hypot(place.c, place.d);
    double pen = 0;
    for (DKVisual* each = first; each; each = each->next) {
      auto* text = static_cast<DKText*>(each);
      const double own = dkTextForEachChar(text, [](const DKPlacedChar&) {}).x;
      text->matrix = dkMatrixConcat({1 / unit, 0, 0, 1 / unit, pen * size * scale, 0}, place);
      text->size = std::round(size * unit * 100) / 100;
      text->scale = scale;
      text->mode = mode;
      pen += own;
      dkVisUpdateBounds(text);
    }
  }

  /// A word that is seen, in points.
  struct Placed {
    DKVisual* first;
    double width, size;
  };

  DKPage* page_;
  DKMatrix toPage_;
  DKFont* font_ = nullptr;
  std::vector<Placed> placed_{};  ///< in one line
};

}  // namespace

static void remove(DKPage* page, const std::vector<DKText*>& texts) {
  for (DKText* text : texts) {
    if (dkPageIsEditable(page, text)) dkPageRemoveVisObject(page, text);
  }
}

int dkPageSetRecognised(DKPage* page, const std::vector<VNKOCRLine>& lines, double dotsPerInch) {
  if (const int error = dkPageCheckEditable(page)) return error;
  remove(page, dkPageGetHiddenTexts(page));
  Layer layer(page, dotsPerInch);
  for (const VNKOCRLine& line : lines) {
    for (const VNKOCRWord& word : line.words) {
      const VNKErrorGuard guard;
      layer.Add(line, word);  // a word that no installed font can show is left out
    }
  }
  return 0;
}

// Whether a part of the printed page shows nothing but these words on white paper. Dust and the grain of the paper
// don't count, but what could be a dot or a thin line does.
static bool holdsNothingElse(const VNKImage& print, const Rect& part, const std::vector<Rect>& words) {
  constexpr int kWhite = 225;
  constexpr int kMostDust = 3;  // pixels side by side, or one below the other
  if (print.channels != 3 || print.bits != 8 || part.width() < 1 || part.height() < 1) return false;
  const auto limited = [](double value, int most) { return std::clamp(static_cast<int>(std::lround(value)), 0, most); };
  const int left = limited(part.left, print.width), right = limited(part.right, print.width);
  bool any = false;
  std::vector<int> down(static_cast<std::size_t>(print.width));
  for (int y = limited(part.bottom, print.height); y < limited(part.top, print.height); ++y) {
    std::vector<bool> taken(static_cast<std::size_t>(print.width) + 1);
    for (const Rect& word : words) {
      if (y + 1 < word.bottom || y > word.top) continue;
      const auto first = taken.begin() + limited(word.left, print.width);
      std::fill(first, std::max(first, taken.begin() + limited(word.right, print.width)), true);
      any = true;
    }
    const auto* row = reinterpret_cast<const unsigned char*>(print.rows.data()) +
                      static_cast<std::size_t>(print.height - 1 - y) * static_cast<std::size_t>(print.width) * 3;
    int along = 0;
    for (int x = left; x < right; ++x) {
      const auto column = static_cast<std::size_t>(x);
      const bool ink = !taken[column] && *std::min_element(row + 3 * x, row + 3 * x + 3) < kWhite;
      along = ink ? along + 1 : 0;
      down[column] = ink ? down[column] + 1 : 0;
      if (std::max(along, down[column]) > kMostDust) return false;
    }
  }
  return any;
}

namespace {

double contrastOf(const DKPrintedWord& look) {
  return static_cast<double>(std::max(
      {std::abs(look.paper.r - look.ink.r), std::abs(look.paper.g - look.ink.g), std::abs(look.paper.b - look.ink.b)}));
}

// How bold a printed word is: 1 lies between plain and bold. Strokes of few pixels fade into the paper and so seem
// wider.
double weightOf(const DKPrintedWord& look, double size) {
  constexpr double kBoldStem = 0.115;  // of the size
  return look.stem * contrastOf(look) / (kBoldStem * size);
}

bool isDarkGrey(const DKRGB& ink) {
  constexpr float kDark = 0.5F, kGrey = 0.1F;
  const auto [least, most] = std::minmax({ink.r, ink.g, ink.b});
  return most < kDark && most - least < kGrey;
}

// Which lines are bold, by the mean of their words: by themselves, or beside most others of their page.
std::vector<bool> findBoldLines(const std::vector<std::vector<double>>& weights) {
  constexpr double kMore = 1.2, kLeast = 0.8;
  std::vector<double> means(weights.size()), all;
  for (std::size_t i = 0; i < weights.size(); ++i) {
    const double count = std::max(1.0, static_cast<double>(weights[i].size()));
    means[i] = std::accumulate(weights[i].begin(), weights[i].end(), 0.0) / count;
    all.insert(all.end(), weights[i].size(), means[i]);
  }
  const double middle = vnkGetMiddle(all);
  std::vector<bool> bold;
  for (const double mean : means) bold.push_back(mean > 1 || (mean > kLeast && mean > kMore * middle));
  return bold;
}

}  // namespace

// Where a word begins and ends on the way along its line.
static std::pair<double, double> alongLine(const VNKOCRLine& line, const Rect& box) {
  switch (std::lround(line.angle / 90)) {
    case 1:
      return {box.bottom, box.top};
    case 2:
      return {-box.right, -box.left};
    case 3:
      return {-box.top, -box.bottom};
    default:
      return {box.left, box.right};
  }
}

// Adds what lies between a word and the one before it on the same line.
static void takeBlank(Rect& box, const Rect& before, bool upright) {
  double &low = upright ? box.left : box.bottom, &high = upright ? box.right : box.top;
  const double first = upright ? before.left : before.bottom, last = upright ? before.right : before.top;
  if (last < high) low = std::min(low, last);
  if (first > low) high = std::max(high, first);
}

// `known`: what these lines are on the page so far; nullptr when they are new, and take the place of all hidden text.
static int setEditable(DKPage* page, const std::vector<VNKOCRLine>& lines, double dotsPerInch, const VNKImage& print,
                       const char*& mostly, const std::vector<DKHiddenLine>* known, int& shown) {
  constexpr double kSure = 60;      // percent
  constexpr double kSeen = 0.2;     // between paper and ink
  constexpr double kAround = 2;     // pixels, where letters fade into the paper
  constexpr double kClearly = 0.1;  // words further off tell by themselves
  constexpr double kWidestBlank = 0.7, kFewPixels = 3.5;
  if (const int error = dkPageCheckEditable(page)) return error;
  Layer layer(page, dotsPerInch);
  const std::vector<DKPrintedLine> looks = dkPrintReadLines(print, lines, mostly);
  std::vector<Quad> places;
  std::vector<Rect> wipedBoxes;  // in pixels
  std::vector<DKRGB> papers, inks;
  std::vector<std::vector<double>> weights(lines.size());
  std::vector<int> faded(lines.size());
  struct Wiped {
    std::size_t line;
    const VNKOCRWord* word;
    double weight, pixel;  ///< see weightOf, and what half a pixel makes of it
  };
  std::vector<Wiped> words;
  std::vector<std::pair<const VNKOCRLine*, const VNKOCRWord*>> unsure;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    std::vector<DKPrintedWord> printed;
    std::vector<bool> stays;  // in the picture
    for (const VNKOCRWord& word : lines[i].words) {
      const DKPrintedWord& look = printed.emplace_back(dkPrintReadWord(print, word.box));
      weights[i].push_back(weightOf(look, looks[i].size));
      // Text that somebody changes would be torn if some of its words stayed there.
      const bool stands = known ? contrastOf(look) > kSeen : look.stands;
      stays.push_back(word.confidence < kSure || !stands);
    }
    if (known && !(*known)[i].wanted) continue;
    const bool manyStay = 3 * std::ranges::count(stays, true) > std::ssize(stays);  // the others would seem torn off
    const VNKOCRWord* before = nullptr;                                             // in the line, when it is wiped too
    for (std::size_t j = 0; j < stays.size(); ++j) {
      const VNKOCRWord& word = lines[i].words[j];
      const DKPrintedWord& look = printed[j];
      const double weight = weights[i][j];
      if (stays[j] || manyStay) {
        unsure.push_back({&lines[i], &word});
        before = nullptr;
        continue;
      }
      Rect box = word.box;
      rectGrow(box, kAround, kAround);
      // Boxes are sometimes too narrow, and then a part of a letter stands in the blank.
      const double blank = before ? alongLine(lines[i], word.box).first - alongLine(lines[i], before->box).second : 0;
      if (blank > 0 && blank < kWidestBlank * lines[i].size)
        takeBlank(box, before->box, std::lround(lines[i].angle / 90) % 2 == 0);
      before = &word;
      places.push_back(layer.GetQuad(box));
      wipedBoxes.push_back(box);
      papers.push_back(look.paper);
      inks.push_back(look.ink);
      // Strokes of few pixels are never quite black, nor are some words beside them.
      if (isDarkGrey(look.ink)) faded[i] += look.stem < kFewPixels ? 1 : -1;
      words.push_back({i, &word, weight, look.stem > 0 ? weight / look.stem / 2 : 0});
    }
  }
  shown = static_cast<int>(words.size());
  if (known && words.empty()) return 0;
  std::vector<DKText*> hidden;
  if (!known) hidden = dkPageGetHiddenTexts(page);
  for (std::size_t i = 0; known && i < known->size(); ++i)
    if ((*known)[i].wanted) hidden.insert(hidden.end(), (*known)[i].texts.begin(), (*known)[i].texts.end());
  std::vector<std::pair<DKImage*, DKImage>> wiped;
  std::vector<DKImage*> blank;
  for (DKImage* image : dkPageGetImageArray(page, true)) {
    DKImage changed;
    Rect seen;
    if (!dkPageIsEditable(page, image)) continue;
    if (dkVisGetVisibleRect(page, image, seen) && holdsNothingElse(print, layer.GetPixels(seen), wipedBoxes)) {
      blank.push_back(image);
      continue;
    }
    if (const int error = dkImageRedact(page->doc, image, places, changed, papers)) return error;
    if (changed.stream != image->stream) wiped.push_back({image, changed});
  }
  for (const auto& [image, changed] : wiped) {
    image->stream = changed.stream;
    image->ref = changed.ref;
    dkVisSetChanged(page, image);
  }
  for (DKImage* image : blank) dkPageRemoveVisObject(page, image);
  remove(page, hidden);
  const VNKErrorGuard guard;
  const std::vector<bool> bold = findBoldLines(weights);
  const auto isClear = [](const Wiped& each) {
    return each.word->text.size() > 2 && std::abs(each.weight - 1) > kClearly + each.pixel;
  };
  std::vector<int> votes(lines.size());  // of words that tell by themselves, for the short ones between them
  for (const Wiped& each : words)
    if (isClear(each)) votes[each.line] += each.weight > 1 ? 1 : -1;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const auto& [number, word, weight, pixel] = words[i];
    const VNKOCRLine& line = lines[number];
    const auto beginOf = [&line](const VNKOCRWord& each) { return alongLine(line, each.box).first; };
    const double room = word == &line.words.back() ? 1e9 : std::abs(beginOf(word[1]) - beginOf(*word));
    const bool agree = 2 * std::abs(votes[number]) > static_cast<int>(line.words.size());
    const bool heavy = isClear(words[i]) ? weight > 1 : agree ? votes[number] > 0 : bold[number];
    const DKRGB ink = faded[number] > 0 && isDarkGrey(inks[i]) ? DKRGB{} : inks[i];
    layer.AddLetters(line, *word, looks[number], ink, room, heavy);
    if (i + 1 == words.size() || words[i + 1].line != number) layer.EvenBlanks();
  }
  for (const auto& [line, word] : unsure) layer.Add(*line, *word);
  return 0;
}

int dkPageSetEditable(DKPage* page, const std::vector<VNKOCRLine>& lines, double dotsPerInch, const VNKImage& print,
                      const char*& mostly) {
  int shown = 0;
  std::vector<VNKOCRLine> measured = lines;
  for (VNKOCRLine& line : measured) dkPrintMeasureLine(print, line, false);
  return setEditable(page, measured, dotsPerInch, print, mostly, nullptr, shown);
}

int dkPageShowHidden(DKPage* page, const std::vector<DKHiddenLine>& lines, double dotsPerInch, const VNKImage& print,
                     int& shown) {
  std::vector<VNKOCRLine> read;
  for (const DKHiddenLine& each : lines) read.push_back(each.line);
  const char* mostly = nullptr;
  return setEditable(page, read, dotsPerInch, print, mostly, &lines, shown);
}

int dkPageHideTextOverPictures(DKPage* page) {
  DKGroup* root = dkPageGetContent(page)->root;
  std::vector<Rect> pictures;
  std::vector<DKText*> found;
  for (DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    Rect seen;
    if (each->kind == DKVisualKind::Image && dkVisGetVisibleRect(page, each, seen)) pictures.push_back(seen);
    if (each->kind != DKVisualKind::Text) continue;
    auto* text = static_cast<DKText*>(each);
    const bool over = std::any_of(pictures.begin(), pictures.end(),
                                  [text](const Rect& picture) { return rectInsideTol(text->bbox, picture, 1); });
    if (over && text->mode < kInvisible && dkPageIsEditable(page, text)) found.push_back(text);
  }
  for (DKText* text : found) {
    text->mode = kInvisible;
    dkVisUpdateBounds(text);
    dkVisSetChanged(page, text);
  }
  return static_cast<int>(found.size());
}
