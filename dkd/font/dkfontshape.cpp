/*
 * Sets a word with HarfBuzz and hands the word's letters to its glyphs, so that the glyphs in list
 * order give back the text. dkFontShape runs the whole path: shaping, places in ems, letters for
 * each cluster through shareOut, then widths. It keeps nothing between calls. The other public
 * functions stand apart from it: two test a character against ranges, one judges a glyph by its
 * outline.
 */
#include "dkd/font/dkfontshape.h"

#include <hb-ot.h>
#include <unicode/normalizer2.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <span>

#include "dkd/font/dkfontface.h"
#include "dkd/object/dkrelease.h"

namespace {

constexpr double kNoHeight = 0.005;  // nobody sees less
constexpr double kSameWidth = 0.002;

using Blob = std::unique_ptr<hb_blob_t, DKRelease<hb_blob_destroy>>;
using Face = std::unique_ptr<hb_face_t, DKRelease<hb_face_destroy>>;
using Font = std::unique_ptr<hb_font_t, DKRelease<hb_font_destroy>>;
using Buffer = std::unique_ptr<hb_buffer_t, DKRelease<hb_buffer_destroy>>;

// Two-part vowels as their parts, which stand on both sides of a consonant.
istr takeApart(istrview letters) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* parts = icu::Normalizer2::getNFDInstance(status);
  icu::UnicodeString text(letters.data(), static_cast<int>(letters.size()));
  if (U_SUCCESS(status)) text = parts->normalize(text, status);
  return U_SUCCESS(status) ? istr(text.getBuffer(), static_cast<std::size_t>(text.length())) : istr(letters);
}

std::size_t countCharacters(istrview text) {
  std::size_t count = 0;
  for (std::size_t at = 0; at < text.size(); ++count) istrNext(text, at);
  return count;
}

// The glyphs of a syllable stand for its letters one after the other, whatever they show: so every program reads them
// in their order.
void shareOut(istr letters, std::span<DKSetGlyph*> glyphs) {
  // Tamil U+0B95 U+0BCA can show as three glyphs but has two characters; taken apart it is U+0B95
  // U+0BC6 U+0BBE, one for each glyph.
  if (countCharacters(letters) < glyphs.size()) letters = takeApart(letters);
  std::size_t at = 0;
  for (std::size_t i = 0; i < glyphs.size() && at < letters.size(); ++i) {
    const std::size_t begin = at;
    istrNext(letters, at);
    // The last glyph takes what is left: of four letters on two glyphs, one and three. Spare
    // glyphs get no text.
    if (i + 1 == glyphs.size()) at = letters.size();
    glyphs[i]->glyph.text += letters.substr(begin, at - begin);
  }
}

}  // namespace

bool dkCharIsShaped(char32_t c) {
  constexpr char32_t kScripts[][2] = {{0x900, 0xDFF},     // of India and Sri Lanka
                                      {0xF00, 0x109F},    // Tibetan, Myanmar
                                      {0x1780, 0x17FF},   // Khmer
                                      {0x200C, 0x200D}};  // say what joins
  for (const auto& script : kScripts)
    if (c >= script[0] && c <= script[1]) return true;
  return false;
}

// The gaps leave out what doesn't join, such as the digits from 0x660 and the full stop 0x6D4.
bool dkCharIsJoined(char32_t c) {
  return (c >= 0x610 && c < 0x660) || (c >= 0x66E && c < 0x6D4) || (c >= 0x6D5 && c < 0x6F0) ||
         (c >= 0x750 && c < 0x780);
}

bool dkFontShowsStretch(DKFont* font, std::uint32_t code, int length) {
  constexpr double kThickest = 0.15, kNearest = 0.2, kShort = 0.02;  // ems
  const DKFontGlyph glyph = font->Glyph(code, length);
  if (!glyph.face) return false;
  const DKGlyphOutline& outline = glyph.face->Outline(glyph.glyph);
  // A blank has no points, and minmax must not be given an empty range.
  if (outline.points.empty()) return false;
  const auto [left, right] = std::ranges::minmax(outline.points, {}, &Point::x);
  const auto [bottom, top] = std::ranges::minmax(outline.points, {}, &Point::y);
  return left.x < kShort && right.x > outline.advance - kShort && top.y - bottom.y < kThickest && bottom.y < kNearest &&
         top.y > -kNearest;
}

std::vector<DKSetGlyph> dkFontShape(const DKFont* font, istrview word, double& length) {
  const std::string_view program = font->face()->program();
  const Blob blob(
      hb_blob_create(program.data(), static_cast<unsigned>(program.size()), HB_MEMORY_MODE_READONLY, nullptr, nullptr));
  const Face face(hb_face_create(blob.get(), static_cast<unsigned>(font->face()->index())));
  const Font sized(hb_font_create(face.get()));
  const Buffer buffer(hb_buffer_create());
  // A new HarfBuzz font is scaled to its units per em, so dividing by this gives ems: 512 of 2048
  // is 0.25.
  const double em = hb_face_get_upem(face.get());
  // Clusters become indexes of UTF-16 units in the word, which the cutting by substr below relies
  // on.
  hb_buffer_add_utf16(buffer.get(), reinterpret_cast<const std::uint16_t*>(word.data()), static_cast<int>(word.size()),
                      0, -1);
  hb_buffer_set_flags(buffer.get(), HB_BUFFER_FLAG_REMOVE_DEFAULT_IGNORABLES);
  hb_buffer_guess_segment_properties(buffer.get());
  hb_shape(sized.get(), buffer.get(), nullptr, 0);

  const bool fromRight = HB_DIRECTION_IS_BACKWARD(hb_buffer_get_direction(buffer.get()));
  // HarfBuzz gives such text from left to right. Turned round, clusters rise again, as the loop
  // over them needs.
  if (fromRight) hb_buffer_reverse(buffer.get());
  unsigned count = 0;
  const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
  const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(buffer.get(), &count);
  std::vector<DKSetGlyph> glyphs;
  length = 0;
  for (unsigned i = 0; i < count; ++i) {
    // Glyph 0 means a missing letter. `length` then holds a partial sum, so look at the list
    // first.
    if (infos[i].codepoint == 0) return {};
    DKSetGlyph each;
    each.glyph.glyph = infos[i].codepoint;
    each.width = hb_font_get_glyph_h_advance(sized.get(), infos[i].codepoint) / em;
    // From the right, a glyph's place is that of its right edge.
    const double off = places[i].x_offset / em;
    // With the pen at 0.5, an advance and a width of 0.6 and an offset of 0.1, the right edge is
    // 0.4 from the beginning.
    each.x = length + (fromRight ? places[i].x_advance / em - off - each.width : off);
    each.y = places[i].y_offset / em;
    // Exactly 0 is what later marks a glyph as standing on the line.
    if (std::fabs(each.y) < kNoHeight) each.y = 0;
    length += places[i].x_advance / em;
    glyphs.push_back(std::move(each));
  }
  // What stands higher or lower reads as another line elsewhere, so it stands for nothing.
  std::vector<DKSetGlyph*> onLine;
  // One round for each cluster. The list of glyphs is complete by now, so pointers into it stay
  // good.
  for (unsigned first = 0; first < count;) {
    unsigned end = first + 1;
    while (end < count && infos[end].cluster == infos[first].cluster) ++end;
    std::vector<DKSetGlyph*> readers;
    for (unsigned i = first; i < end; ++i)
      if (glyphs[i].y == 0) readers.push_back(&glyphs[i]);
    onLine.insert(onLine.end(), readers.begin(), readers.end());
    // A cluster with nothing on the line leaves its letters to the last glyph there, or to its own
    // first glyph when there is none yet.
    if (readers.empty()) readers.push_back(onLine.empty() ? &glyphs[first] : onLine.back());
    const std::size_t behind = end < count ? infos[end].cluster : word.size();
    shareOut(istr(word.substr(infos[first].cluster, behind - infos[first].cluster)), readers);
    first = end;
  }
  // Each code reaches to the next one. Where the pen went back to set a mark, others would read a blank.
  for (std::size_t i = 0; i < onLine.size() && !fromRight; ++i) {
    // With places 0 and 0.45 and a width of 0.5, the first code gets 0.45. A negative reach can't
    // be a width and changes nothing.
    const double reach = (i + 1 < onLine.size() ? onLine[i + 1]->x : length) - onLine[i]->x;
    if (reach >= 0 && std::fabs(reach - onLine[i]->width) > kSameWidth)
      onLine[i]->glyph.width = onLine[i]->width = reach;
  }
  return glyphs;
}
