/*
 * Takes glyphs out of a copy of a font program and hands the copy back only when the remaining
 * glyphs still look as before. dkFontProgramEmpty first narrows the set, then change tries the
 * formats in turn: TrueType, compact font, Type 1. The result is read again as a face of its own,
 * and looksSame compares the kept outlines point by point.
 */
#include "dkd/font/dkfontempty.h"

#include <algorithm>

#include "dkd/font/dkcff.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dktruetype.h"
#include "dkd/font/dktype1.h"

// All that stays has to look as before, also in programs that bend the rules.
static bool looksSame(DKFontFace& before, const std::string& program, const std::set<unsigned>& gone) {
  const std::shared_ptr<DKFontFace> after = DKFontFace::FromMemory(program);
  if (!after) return false;
  // Without its last glyph a program by CIDs counts fewer, and the others keep their numbers.
  const bool byName = !before.isCidKeyed() && after->glyphCount() != before.glyphCount();
  for (unsigned glyph = 0; glyph < before.glyphCount(); ++glyph) {
    if (gone.contains(glyph)) continue;
    // After a change of the glyph count, glyph 7 may have become glyph 6, so its name has to find
    // it.
    const DKGlyphOutline& old = before.Outline(glyph);
    const DKGlyphOutline& now = after->Outline(byName ? after->GlyphByName(before.GlyphName(glyph)) : glyph);
    const auto same = [](Point a, Point b) { return a.x == b.x && a.y == b.y; };
    if (old.ops != now.ops ||
        !std::equal(old.points.begin(), old.points.end(), now.points.begin(), now.points.end(), same))
      return false;
  }
  return true;
}

static bool change(const DKFontFace& face, std::string& program, const std::set<unsigned>& glyphs) {
  if (DKTrueType font; font.Read(program)) {
    if (!font.Empty(glyphs)) return false;
    program = font.Write();
    return true;
  }
  if (DKCompactFont font; font.Read(program)) {
    font.Empty(glyphs);
    program = font.Write();
    return true;
  }
  std::set<std::string> names;
  for (const unsigned glyph : glyphs) names.insert(face.GlyphName(glyph));
  // Glyphs without a name all give the empty one, which names nothing that could be taken out.
  names.erase(std::string());
  return dkType1Empty(program, names);
}

bool dkFontProgramEmpty(DKFontFace& face, std::string& program, std::set<unsigned> glyphs) {
  // Glyph 0 is what a font shows for characters that it lacks, so it stays.
  glyphs.erase(0);
  for (unsigned glyph = 0; glyph < face.glyphCount(); ++glyph) {
    if (glyphs.contains(glyph)) continue;
    for (const unsigned part : face.GetParts(glyph)) glyphs.erase(part);
  }
  std::string changed = program;
  if (glyphs.empty() || !change(face, changed, glyphs) || !looksSame(face, changed, glyphs)) return false;
  program = std::move(changed);
  return true;
}
