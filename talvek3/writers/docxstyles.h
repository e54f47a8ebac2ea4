// The looks that Word's styles carry: those that most letters of a kind have. What differs is said where it does.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <set>
#include <string>

#include "corvan2/doc/items/ditem.h"

/// How a paragraph is set, in twentieths of a point.
struct DocxPara {
  std::string align = "left";
  int leading = 0, after = 0;
  bool operator==(const DocxPara&) const = default;
};

struct DocxStyle {
  CharStyle letters;
  DocxPara para;
  bool tight = false;  ///< see docxIsTight
  int before = 0;      ///< how far most of them stand from the text above
};

/// By kind of paragraph: 0 for normal text, 1 to 6 for headings, 7 for items of lists.
using DocxStyles = std::array<DocxStyle, 8>;

constexpr int twips(double points) {
  constexpr double kMost = 1e8;  // pages of absurd size
  if (!std::isfinite(points)) return 0;
  return static_cast<int>(std::clamp(points * 20 + (points < 0 ? -0.5 : 0.5), -kMost, kMost));
}

/// As office programs write colours: "224488".
std::string docxGetColour(const DKRGB& colour);
/// A border at one side of a paragraph or a cell: "top", "bottom"; empty for none.
std::string docxWriteRule(const char* side, const std::optional<ParaRule>& rule);
/// The name that Word has for it.
const char* docxGetAlign(DKTLAlign align);
int docxStyleOf(const ParaInfo& para);
DocxPara docxParaOf(const ParaInfo& para);
/// Whether lines of letters of this size stand nearer to each other than office programs set them: only an exact
/// distance keeps them there. Both in points.
bool docxIsTight(double leading, double size);
DocxStyles docxFindStyles(const VNKContent& content);

/// The distance from a paragraph to the next one, in twentieths of a point. Where nothing stands below it on its page,
/// it is the usual one, before headings that of these.
/// `inPart`: of a cell or a note, which ends with its last paragraph.
int docxGetAfter(const DocxStyles& styles, const std::vector<DItem>& items, std::size_t at, bool inPart = false);

/// Bold lines above other text, which stay on its page. Headings do so by their style.
std::set<const DItem*> docxFindTitles(const VNKContent& content);

/// Whether a text has letters that are written from right to left.
bool docxIsFromRight(istrview text);
/// What letters have that their style doesn't: properties of a run, in the standard's order. `stretch`: sideways.
std::string docxRunProperties(const CharStyle& letters, const CharStyle& style, bool fromRight = false,
                              double stretch = 1);
/// The part that names styles: word/styles.xml.
std::string docxWriteStyles(const DocxStyles& styles, const std::string& language, bool loneLines = false);
/// word/settings.xml, with these properties among its own.
std::string docxWriteSettings(const std::string& properties);
