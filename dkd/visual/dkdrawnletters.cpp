/*
 * Finds out about Type 3 letters by reading the little content streams that draw them: the box
 * from the numbers at their start, the bullet from the pixels of their only picture. Both answers
 * are kept in a cache of the document under the font's dictionary and the code, so a stream is
 * read once for each question, however often its letter is used. Failures are kept as well, as an
 * empty box or an empty string.
 */
#include "dkd/visual/dkdrawnletters.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <optional>
#include <string_view>
#include <utility>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"

namespace {

using Letter = std::pair<const DKDict*, std::uint32_t>;  // its font and its code

// The views in `bullets` are empty or point to a literal, so they need no owner.
struct KnownLetters {
  std::map<Letter, std::optional<Rect>> boxes;
  std::map<Letter, istrview> bullets;
};

// A letter begins with "wx wy llx lly urx ury d1", or with its width alone.
std::optional<Rect> readBox(const DKFont* font, std::uint32_t code) {
  static constexpr std::string_view kWhite = " \r\n\t";
  DKStreamData data;
  const DKStream* letter = font->CharProc(code);
  if (!letter || dkStreamDecode(letter, data) != 0) return {};
  double said[6];
  std::string_view rest = data.bytes;
  // from_chars doesn't skip white space itself. When nothing but white is left, the search gives
  // npos, and the minimum turns that into the whole rest.
  const auto skipWhite = [&rest] { rest.remove_prefix(std::min(rest.find_first_not_of(kWhite), rest.size())); };
  for (double& number : said) {
    skipWhite();
    const auto read = std::from_chars(rest.data(), rest.data() + rest.size(), number);
    // A letter that begins with its width alone ends here, as its operator stands where the third
    // number should be.
    if (read.ec != std::errc()) return {};
    rest.remove_prefix(static_cast<std::size_t>(read.ptr - rest.data()));
  }
  skipWhite();
  if (!rest.starts_with("d1")) return {};
  // The numbers said[2] to said[5] are left, bottom, right and top, while the rectangle takes top,
  // left, bottom, right. The font's matrix brings them from the letter's units to those of text:
  // with a scale of 0.001, a height of 750 becomes 0.75.
  const Rect box = rectFromQuad(dkQuadTransform(quadFromRect({said[5], said[2], said[3], said[4]}), font->matrix()));
  constexpr double kLargest = 1e4;  // no letter is larger, in its own unit
  const bool sound = box.width() > 0 && box.height() > 0 && box.width() < kLargest && box.height() < kLargest;
  return sound ? std::optional(box) : std::nullopt;
}

// Whether black fills a circle, and nothing else of the picture.
bool isDot(const DKPixels& picture) {
  constexpr int kLeast = 4, kLargest = 500;  // pixels
  constexpr double kUneven = 0.15;           // of its width; pixels have corners, too
  // Starts with the edges crossed over, so a picture without black gets a negative width and is
  // refused: 20 pixels wide, it gives -1 - 20 + 1 = -20.
  int left = picture.width, right = -1, top = picture.height, bottom = -1;
  const auto isBlack = [&picture](int x, int y) {
    return picture.alpha[static_cast<std::size_t>(y) * static_cast<std::size_t>(picture.width) +
                         static_cast<std::size_t>(x)] > 127;
  };
  for (int y = 0; y < picture.height; ++y)
    for (int x = 0; x < picture.width; ++x)
      if (isBlack(x, y)) {
        left = std::min(left, x), right = std::max(right, x);
        top = std::min(top, y), bottom = std::max(bottom, y);
      }
  const int width = right - left + 1, height = bottom - top + 1;
  const double uneven = std::max(1.0, kUneven * width);
  if (width < kLeast || width > kLargest || std::abs(width - height) > uneven) return false;
  for (int y = top; y <= bottom; ++y)
    for (int x = left; x <= right; ++x) {
      // How far the pixel lies outside the circle, negative within. Near the rim either colour
      // will do; farther in it must be black, farther out white. At a width of 20 the rim is 3
      // pixels: the corner of a filled square lies 13.4 - 10 = 3.4 outside, so the square is no
      // dot.
      const double off = std::hypot(x - (left + right) / 2.0, y - (top + bottom) / 2.0) - width / 2.0;
      if (std::fabs(off) > uneven && isBlack(x, y) != (off < 0)) return false;
    }
  return true;
}

istrview readBullet(const DKText* text, std::uint32_t code) {
  DKStream* letter = text->font->CharProc(code);
  if (!letter) return {};
  const auto content = dkContentFromStream(text->font->doc(), letter, text->font->resources(), {});
  const DKImage* picture = nullptr;
  for (const DKVisual* each = content->root; each; each = dkVisGetNextInTree(each, content->root)) {
    // Groups and marks paint nothing themselves. Anything else beside one image, a second image
    // too, means that this is no plain bullet.
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    if (picture || each->kind != DKVisualKind::Image) return {};
    picture = static_cast<const DKImage*>(each);
  }
  int width, height;
  if (!picture || !dkImageGetSize(picture->stream, width, height)) return {};
  const auto pixels = dkImageLoad(text->font->doc(), picture, width, height);
  // Only a picture that has coverage but no colours of its own can be a bullet.
  return pixels && pixels->rgb.empty() && !pixels->alpha.empty() && isDot(*pixels) ? u"\u2022" : istrview();
}

}  // namespace

bool dkDrawnLetterGetBox(const DKText* text, const DKPlacedChar& c, Rect& box) {
  const DKFont* font = text->font;
  if (font->kind() != DKFont::Kind::Type3) return false;
  const auto [known, fresh] = dkDocCache<KnownLetters>(font->doc()).boxes.try_emplace({font->dict(), c.code});
  // An entry without a box is no longer fresh, so a letter that can't be read isn't tried again.
  if (fresh) known->second = readBox(font, c.code);
  if (known->second) box = rectFromQuad(dkQuadTransform(quadFromRect(*known->second), c.matrix));
  return known->second.has_value();
}

Rect dkTextGetCellBox(const DKText* text, const DKPlacedChar& c) {
  Rect drawn;
  // A letter without width leaves the pen where it was, and its cell would have no breadth.
  // Without a box of its own it gets the cell all the same.
  return c.next.x == c.pen.x && dkDrawnLetterGetBox(text, c, drawn) ? drawn : rectFromQuad(dkTextCell(text, c));
}

istrview dkDrawnLetterGetBullet(const DKText* text) {
  const DKFont* font = text->font;
  if (font->kind() != DKFont::Kind::Type3 || text->pieceCount != 1 || text->pieces->length != 1) return {};
  // Without the cast to unsigned, bytes from 128 up could turn negative and become huge codes.
  const std::uint32_t code = static_cast<unsigned char>(text->pieces->bytes[0]);
  // What the font itself says of the letter goes before what its picture looks like.
  if (!font->Unicode(code, 1).empty()) return {};
  const auto [known, fresh] = dkDocCache<KnownLetters>(font->doc()).bullets.try_emplace({font->dict(), code});
  if (fresh) known->second = readBullet(text, code);
  return known->second;
}
