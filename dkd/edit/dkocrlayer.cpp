// A word is a text object of its own, as wide as its picture and on the baseline of its line. All pages share a font.
#include "dkd/edit/dkocrlayer.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

constexpr int kInvisible = 3;       // the mode of such text
constexpr double kSmallest = 0.25;  // a word that would be squeezed to this part of its usual width was misread
constexpr double kCoarsest = 150, kFinest = 300;  // dots per inch; more don't tell more words
constexpr double kLetters = 0.93;  // from the top of a d to the foot of a p, in parts of the size of usual fonts
constexpr double kMostPixels = 1e8;
constexpr int kDrawings = 10;  // paths; pages with so few have lines and frames, and no letters among them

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
  Layer(DKPage* page, double dotsPerInch) : page_(page), unit_(72 / dotsPerInch) {
    const double height = dkPageGetShownHeight(page);
    calcInverseMatrix(toPage_, dkPageGetMatrix(page));
    toPage_ = dkMatrixConcat({unit_, 0, 0, unit_, 0, height - std::ceil(height / unit_ - 1e-3) * unit_}, toPage_);
    font_ = dkDocGetFontByName(page->doc, "Arial", false);
    if (!font_) font_ = dkDocGetDefaultFont(page->doc);
    if (font_) dkFontAddCharacters(font_, u" ");  // else gaps take the place of blanks
  }

  int Add(const VNKOCRLine& line, const VNKOCRWord& word) {
    const double turn = degToRad(std::round(line.angle / 90) * 90), slant = degToRad(line.angle) - turn;
    const Point along{std::cos(degToRad(line.angle)), std::sin(degToRad(line.angle))};
    const bool upright = std::abs(std::cos(turn)) > 0.5;
    // The box around a slanted word is wider than the word.
    const double boxWidth = upright ? word.box.width() : word.box.height();
    const double width = std::max(boxWidth - line.size * std::abs(std::sin(slant)), boxWidth / 2);
    const Point middle = rectCentre(word.box);
    const double begin = (middle.x - line.base.x) * along.x + (middle.y - line.base.y) * along.y - width / 2;
    const DKMatrix place = dkMatrixConcat(
        {along.x, along.y, -along.y, along.x, line.base.x + begin * along.x, line.base.y + begin * along.y}, toPage_);
    return add(word.text + u' ', place, width, line.size);
  }

 private:
  /// The blank at its end, which keeps it apart from the next word, doesn't count for the width.
  int add(istrview string, const DKMatrix& place, double width, double height) {
    DKVisual* before = dkPageGetContent(page_)->root->last;
    DKText* first = nullptr;
    if (const int error = dkPageInsertText(page_, {}, font_, 1, string, first)) return error;
    // Letters that the font lacks stand behind the others, in texts of their own.
    double natural = 0, blank = 0;
    for (const DKVisual* each = first; each; each = each->next) {
      const auto measure = [&blank](const DKPlacedChar& c) { blank = c.next.x - c.pen.x; };
      natural += dkTextForEachChar(static_cast<const DKText*>(each), measure).x;
    }
    natural -= blank;
    const double size = height / kLetters;
    const double scale = natural > 0 ? width / (natural * size) : 0;
    if (scale < kSmallest) {
      while (dkPageGetContent(page_)->root->last != before) dkVisRemove(dkPageGetContent(page_)->root->last);
      return 0;
    }
    double pen = 0;
    for (DKVisual* each = first; each; each = each->next) {
      auto* text = static_cast<DKText*>(each);
      const double own = dkTextForEachChar(text, [](const DKPlacedChar&) {}).x;
      const double unit = std::hypot(place.c, place.d);
      text->matrix = dkMatrixConcat({1 / unit, 0, 0, 1 / unit, pen * size * scale, 0}, place);
      text->size = size * unit;
      text->scale = scale;
      text->mode = kInvisible;
      pen += own;
      dkVisUpdateBounds(text);
    }
    return 0;
  }

  DKPage* page_;
  double unit_;
  DKMatrix toPage_;
  DKFont* font_ = nullptr;
};

}  // namespace

int dkPageSetRecognised(DKPage* page, const std::vector<VNKOCRLine>& lines, double dotsPerInch) {
  if (const int error = dkPageCheckEditable(page)) return error;
  for (DKText* text : dkPageGetHiddenTexts(page)) {
    if (dkPageIsEditable(page, text)) dkPageRemoveVisObject(page, text);
  }
  Layer layer(page, dotsPerInch);
  for (const VNKOCRLine& line : lines) {
    for (const VNKOCRWord& word : line.words) {
      const VNKErrorGuard guard;
      layer.Add(line, word);  // a word that no installed font can show is left out
    }
  }
  return 0;
}
