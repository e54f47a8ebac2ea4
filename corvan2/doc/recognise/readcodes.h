// Finds out what the codes of fonts stand for, as people do: by reading the pages that show them.
//
// Pages are drawn and recognised as text. A word that has as many letters as glyphs lie in its box is a vote for each
// of them, so a code is what most of its places say, and one misread word does no harm. Ligatures are what is left of a
// word whose other glyphs are known. Signs are told by their shape, and where the same font is
// installed, so are letters.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "corvan2/page/basics/signshapes.h"
#include "dkd/font/dkfontencoding.h"

class VNKProgress;
struct DKPage;
struct VNKOCRLine;

class VNKCodeReader {
 public:
  /// Only codes of these fonts are looked for. `languages` are the recognising program's, such as "deu+eng".
  VNKCodeReader(DKDoc* doc, const std::vector<DKFont*>& fonts, std::string languages);

  /// Reads pages, those first that show most codes nobody knows yet, until no page has any more to say. `each` is
  /// called after some pages, when there is more to show. What was found so far stays when the progress object stops
  /// it. Returns 0, VNK_CANCEL or another error code.
  int Run(VNKProgress* progress, const std::function<void()>& each = {});

  /// What is known of a font. Codes that pages show and nobody could read are not in it; see `GetUnknown`.
  DKCodeTexts GetTexts(const DKFont* font) const;
  /// Codes that pages show, and that have a glyph which could not be read.
  std::vector<std::uint32_t> GetUnknown(const DKFont* font) const;

 private:
  struct Code {
    std::map<istr, int> votes;
    int tried = 0;  ///< pages that were read, and show it
    bool blank = false;
    istr drawn, sign;          ///< what it looks like: something that is no letter, and something that may be one
    VNKSignShapes::Same same;  ///< characters of the installed font that have its outline
  };
  using Codes = std::unordered_map<std::uint64_t, Code>;  ///< by font and code
  struct Glyph {
    std::uint64_t key;
    double x, y;  ///< the middle of its letter, in pixels from the lower left corner of the shown page
  };
  struct Word {
    std::vector<std::uint64_t> glyphs;
    std::vector<istr> letters;
  };

  void readShape(DKFont* font, const DKFontGlyph& glyph, Code& code);
  std::uint64_t keyOf(const DKFont* font, std::uint32_t code) const;
  int listCodes(VNKProgress* progress);
  std::vector<Glyph> findGlyphs(DKPage* page);
  int choosePage();
  void vote(const std::vector<Glyph>& glyphs, const std::vector<VNKOCRLine>& lines);
  void voteForJoined();
  static istr winnerOf(const Code& code);
  static bool isKnown(const Code& code);

  DKDoc* doc_;
  std::unordered_map<const DKFont*, std::uint32_t> numbers_;
  const std::string languages_;
  Codes codes_;
  std::vector<std::vector<std::uint64_t>> pages_;  ///< the codes that each page shows and that was not read yet
  std::vector<Word> joined_;                       ///< words with fewer glyphs than letters
  VNKSignShapes shapes_;
  std::unordered_map<const DKFont*, bool> versions_;  ///< whether another version of the font is installed
};

/// The fonts of a document that don't say what their codes stand for, though pages show text in them.
std::vector<DKFont*> vnkDocFindUnreadableFonts(DKDoc* doc);
