// Font programs, read by FreeType from memory: glyphs by name, code or character, their outlines and advances.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

typedef struct FT_FaceRec_* FT_Face;

/// A glyph's outline in units of the font's size; cubic curves take three points.
struct DKGlyphOutline {
  enum Op : unsigned char { Move, Line, Curve, Close };
  std::vector<Op> ops;
  std::vector<Point> points;
  double advance = 0;
};

/// What a program says of the font as a whole, in units of the font's size.
struct DKFaceMetrics {
  double ascent = 0, descent = 0, capHeight = 0;
  double gap = 0;          ///< that its author wants between lines
  double italicAngle = 0;  ///< in degrees, negative when it leans to the right
  Rect box;                ///< around all glyphs
  bool fixed = false;
};

class DKFontFace {
 public:
  /// nullptr when FreeType cannot read the program.
  static std::shared_ptr<DKFontFace> FromMemory(std::string program, int index = 0);
  /// An installed font, read once for the calling thread: a face keeps state while it loads a glyph.
  static std::shared_ptr<DKFontFace> FromFile(const std::string& path, int index = 0);
  ~DKFontFace();
  DKFontFace(const DKFontFace&) = delete;
  DKFontFace& operator=(const DKFontFace&) = delete;

  bool isTrueType() const;  ///< glyf outlines, whose glyphs go by number and not by name
  bool isCidKeyed() const;
  std::string_view program() const { return program_; }
  int index() const { return index_; }  ///< of the face in its program
  std::string name() const;             ///< as files name the font
  std::string family() const;           ///< as users know it
  DKFaceMetrics metrics() const;
  unsigned glyphCount() const;
  unsigned GlyphByName(std::string_view name) const;  ///< 0 when there is none
  unsigned GlyphByUnicode(char32_t character) const;
  /// By the (platform, encoding) table of a TrueType font; 0 when it has no such table or no glyph.
  unsigned GlyphByTable(int platform, int encoding, std::uint32_t code) const;
  bool HasTable(int platform, int encoding) const;
  /// By the encoding that stands in a Type 1 or CFF program.
  unsigned GlyphByOwnCode(std::uint32_t code) const;
  unsigned GlyphByCid(std::uint32_t cid) const;
  std::uint32_t CidOfGlyph(unsigned glyph) const;
  std::string GlyphName(unsigned glyph) const;
  char32_t UnicodeOfGlyph(unsigned glyph) const;  ///< 0 when no character leads to it

  const DKGlyphOutline& Outline(unsigned glyph);
  /// Whether the instructions of a TrueType font leave a letter as it is, but for fractions of a pixel. Some programs
  /// follow them, and some don't.
  bool KeepsItsForm(unsigned glyph);
  bool HasInk(unsigned glyph) const;  ///< subsets of a font often keep the numbers of glyphs that they emptied
  double Advance(unsigned glyph);
  /// The glyphs that one is put together from, as an accented letter can be; mostly none.
  std::vector<unsigned> GetParts(unsigned glyph) const;

 private:
  DKFontFace() = default;
  int contourCount(unsigned glyph) const;
  static std::shared_ptr<DKFontFace> read(std::shared_ptr<const void> memory, std::string_view program, int index);

  FT_Face face_ = nullptr;
  std::shared_ptr<const void> memory_;  // that of the program
  std::string_view program_;
  int index_ = 0;
  std::unordered_map<unsigned, DKGlyphOutline> outlines_;
  mutable std::unordered_map<std::uint32_t, unsigned> cids_;
  mutable std::unordered_map<unsigned, char32_t> characters_;
  mutable std::vector<unsigned char> places_;  ///< where the glyphs of a TrueType font begin, as the file has it
  mutable std::size_t placeBytes_ = 4;
  mutable bool charactersRead_ = false, cidsRead_ = false, placesRead_ = false;
};
