// All signs that a font has, for people who choose one from it: those of an installed font's program, also where no
// character leads to them, or the codes of a document's fonts.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dkd/font/dkfontcodes.h"

struct DKInstalledFont;

struct DKFontSign {
  char32_t character = 0;  ///< of an installed font; 0 where none leads to the glyph
  unsigned glyph = 0;      ///< of an installed font
  DKFont* font = nullptr;  ///< of the document; nullptr for an installed font
  DKFontCode code{};
};

class DKFontSigns {
 public:
  DKFontSigns() = default;
  /// First the characters in their order, then the other glyphs.
  explicit DKFontSigns(const DKInstalledFont& font);
  /// Of all fonts that a document has under a name, such as several subsets of one.
  DKFontSigns(DKDoc* doc, std::string_view name);

  const std::vector<DKFontSign>& list() const { return list_; }
  const DKInstalledFont* installed() const { return installed_; }

  /// What the sign stands for. A glyph without a character is called by its name, else by the letter of which the font
  /// makes it; U+FFFD when nothing tells.
  istr GetText(const DKFontSign& sign) const;
  std::string GetGlyphName(const DKFontSign& sign) const;
  /// What to draw. Glyphs of Type 3 fonts are little pages and have none.
  DKFontGlyph GetGlyph(const DKFontSign& sign) const;

  /// The font and the code that show a sign in a document, which gets the installed font by that. None when it can't be
  /// embedded.
  std::optional<DKFontCharUse> Take(DKDoc* doc, const DKFontSign& sign, bool vertical) const;

 private:
  std::vector<DKFontSign> list_;
  const DKInstalledFont* installed_ = nullptr;
  std::shared_ptr<DKFontFace> face_;
  mutable std::unordered_map<unsigned, char32_t> sources_;  ///< of which letters the font makes other glyphs
  mutable bool sourcesRead_ = false;
};
