#include "corvan2/page/basics/straysigns.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>
#include <utility>

#include "corvan2/page/basics/signshapes.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlooks.h"
#include "global/ichartype.h"

namespace {

// One of those that look alike: people write "×" for a cross, and "µ" for both of its characters.
constexpr std::u16string_view kSigns =
    u"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz!#$%&()*+,-./:;<=>?@[]{}‘’“”–—…"
    u"µαβγδεζηθκλξπρστφχψωΓΔΘΛΞΠΣΦΨΩ±×÷≤≥≠≈∞√∂∫°•·●○■□▲▼►◄♦★☆✓✔✗☐☑☒←→↑↓↔⇒⬆⬇⬅§¶†‡©®™€£¥½¼¾";
constexpr std::u16string_view kSolid = u"●■▲▼►◄♦★✓✔✗☑☒←→↑↓⇒⬆⬇⬅";  // no letter looks so
constexpr const char* kFonts[] = {"Times-Roman",       "Times-Italic", "Helvetica",
                                  "Helvetica-Oblique", "Cambria",      "Cambria-Italic"};

// Whether the name of a font says that it has signs in place of letters.
bool hasSigns(std::string_view name) {
  constexpr std::string_view kNames[] = {"Dingbat", "Wingding", "Webding", "Ornament", "PiStd", "Signs", "Symbols"};
  return name.ends_with("Pi") ||
         std::ranges::any_of(kNames, [name](std::string_view each) { return name.find(each) != name.npos; });
}

// None without any ink.
std::optional<DKGlyphOutline> findOutline(DKFont* font, std::uint32_t code, int length) {
  if (font->kind() == DKFont::Kind::Type3) return dkFontReadDrawnLetter(*font, code, false);  // dots make pictures
  // The first glyph is the box for characters that the font lacks.
  const DKFontGlyph glyph = font->Glyph(code, length);
  if (!glyph.face || glyph.glyph == 0 || !glyph.face->HasInk(glyph.glyph)) return {};
  return glyph.face->Outline(glyph.glyph);
}

}  // namespace

VNKStraySigns::Cells VNKStraySigns::grow(const Cells& cells) {
  static const auto column = [](int x) {
    Cells all;
    for (int y = 0; y < kCells; ++y) all.set(static_cast<std::size_t>(y * kCells + x));
    return all;
  };
  static const Cells first = column(0), last = column(kCells - 1);
  const Cells sides = cells | (cells & ~last) << 1 | (cells & ~first) >> 1;
  return sides | sides << kCells | sides >> kCells;
}

VNKStraySigns::Shape VNKStraySigns::draw(const DKGlyphOutline& outline) {
  Shape shape;
  const std::vector<VNKEdge> edges = vnkOutlineGetEdges(outline);
  if (edges.empty()) return shape;
  Rect& box = shape.box;
  box = {edges[0].from.y, edges[0].from.x, edges[0].from.y, edges[0].from.x};
  for (const VNKEdge& edge : edges) {
    box.left = std::min(box.left, edge.to.x), box.right = std::max(box.right, edge.to.x);
    box.bottom = std::min(box.bottom, edge.to.y), box.top = std::max(box.top, edge.to.y);
  }
  for (int row = 0; row < kCells; ++row) {
    const auto crossings = vnkEdgesCross(edges, box.bottom + (row + 0.5) * box.height() / kCells);
    int winding = 0;
    std::size_t next = 0;
    for (int column = 0; column < kCells; ++column) {
      const double x = box.left + (column + 0.5) * box.width() / kCells;
      for (; next < crossings.size() && crossings[next].first <= x; ++next) winding += crossings[next].second;
      if (winding) shape.ink.set(static_cast<std::size_t>(row * kCells + column));
    }
  }
  shape.near = grow(grow(shape.ink));
  return shape;
}

// How alike two are, from 0 to 1. Half of it counts ink that both have, which tells solid signs; the other half ink
// that is near the other's, which tells thin ones. Dots, bullets and discs differ by their size only.
double VNKStraySigns::compare(const Shape& one, const Shape& other) {
  constexpr double kSize = 0.1;
  const auto count = [](const Cells& cells) { return static_cast<double>(cells.count()); };
  const double all = count(one.ink) + count(other.ink), both = count(one.ink & other.ink);
  if (all == 0) return 0;
  const double beside = count(one.ink & other.near) + count(other.ink & one.near);
  const double apart = std::fabs(one.box.height() - other.box.height()) +
                       std::fabs(one.box.width() - other.box.width()) + std::fabs(one.box.bottom - other.box.bottom);
  return (both / (all - both) + beside / all) / 2 - kSize * apart;
}

std::vector<VNKStraySigns::Sign> VNKStraySigns::listSigns() {
  std::vector<Sign> signs;
  for (const char* name : kFonts) {
    DKFontWish wish;
    wish.name = name;
    const std::shared_ptr<DKFontFace> usual = dkFontFindInstalled(wish);
    for (const char16_t character : kSigns) {
      std::shared_ptr<DKFontFace> face = usual;
      if (!face || !face->GlyphByUnicode(character)) face = dkFontFindForCharacter(character, wish);
      const unsigned glyph = face ? face->GlyphByUnicode(character) : 0;
      if (glyph) signs.push_back({character, draw(face->Outline(glyph))});
    }
  }
  return signs;
}

istr VNKStraySigns::find(const Shape& shape) {
  constexpr double kLeast = 0.6, kSure = 0.8, kClear = 0.05;
  thread_local const std::vector<Sign> signs = listSigns();
  std::map<char16_t, double> scores;
  for (const Sign& sign : signs) {
    double& score = scores[sign.character];
    score = std::max(score, compare(shape, sign.shape));
  }
  char16_t best = 0;
  double most = 0, next = 0;
  for (const auto& [character, score] : scores) {
    if (score > most)
      next = std::exchange(most, score), best = character;
    else
      next = std::max(next, score);
  }
  return most > kSure || (most > kLeast && most - next > kClear) ? istr(1, best) : istr();
}

bool VNKStraySigns::hasFew(const DKFont* font) {
  constexpr int kMost = 24;
  constexpr std::size_t kMostTexts = 1000;
  constexpr ichar kFirstJoined = 0x0590, kLastJoined = 0x1CFF;
  const auto [few, fresh] = few_.try_emplace(font, false);
  if (!fresh) return few->second;
  // Where letters join, a glyph without a text is a part of one.
  bool joined = false;
  font->toUnicode().ForEachText(kMostTexts, [&](std::uint32_t, const istr& text) {
    joined |= !text.empty() && text[0] >= kFirstJoined && text[0] <= kLastJoined;
  });
  if (joined) return false;
  int count = 0;
  if (font->kind() == DKFont::Kind::Type3) {
    constexpr std::uint32_t kCodes = 256;
    for (std::uint32_t code = 0; code < kCodes; ++code) count += font->CharProc(code) != nullptr;
    return few->second = count <= kMost;
  }
  const DKFontFace* face = font->face();
  for (unsigned glyph = 1; glyph < face->glyphCount() && count <= kMost; ++glyph) count += face->HasInk(glyph);
  return few->second = count <= kMost;
}

const istr& VNKStraySigns::Read(DKFont* font, std::uint32_t code, int length) {
  static const istr kNone;
  if (!font || (font->kind() != DKFont::Kind::Type3 && !(font->embedded() && font->face()))) return kNone;
  const auto [read, fresh] = read_.try_emplace({font, code});
  if (!fresh) return read->second;
  const istr told = font->Unicode(code, length);
  const bool isTold = !told.empty() && told[0] >= u' ' && !(told[0] >= 0x7F && told[0] < 0xA0) && told[0] != 0xFFFD;
  // Fonts of signs call these by the letters of their keys: an arrow is a "G".
  const bool isKey = told.size() == 1 && vnkIsAlpha(char32_t{told[0]}) && hasSigns(font->wish().name);
  if ((isTold && !isKey) || !hasFew(font)) return read->second;
  if (const std::optional<DKGlyphOutline> outline = findOutline(font, code, length))
    read->second = find(draw(*outline));
  if (isKey && kSolid.find(read->second.empty() ? u'\0' : read->second[0]) == istr::npos) read->second.clear();
  return read->second;
}
