// Which font stands in for which when letters are missing, as the user has chosen. The document remembers it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class DKFont;
struct DKDoc;

struct DKFontReplacement {
  std::string font, by;
  bool operator==(const DKFontReplacement&) const = default;
};

/// What stands for a font whose missing letters are to be left alone.
inline constexpr std::string_view kDKReplaceIgnore = "(ignore)";

/// All pairs, by the names of the replaced fonts.
std::vector<DKFontReplacement> dkReplaceDictGet(DKDoc* doc);
/// Puts others in their place. Returns whether anything is different now.
bool dkReplaceDictSet(DKDoc* doc, const std::vector<DKFontReplacement>& pairs);
/// Adds a pair, or changes the one of this font. A font never replaces itself.
void dkReplaceDictAdd(DKDoc* doc, std::string_view font, std::string_view by);

/// The replacement of a font, whose name may be spelt in any way; empty when it has none. One step only: where A is
/// replaced by B and B by C, A becomes B.
std::string dkReplaceDictLookup(DKDoc* doc, std::string_view font);
/// Whether translated text takes the replacement for all of its letters, not only where the font lacks one.
bool dkReplaceDictSubstituteAllChars(DKDoc* doc);

/// The font that was chosen for another one, bold and italic where that is; nullptr when none was, or when it is not
/// there any more.
DKFont* dkReplaceDictGetFont(DKDoc* doc, const DKFont* font);

// ---- Text files that take the pairs to other documents: "old -> new", and comments that begin with "%"

int dkReplaceDictWriteFile(const std::string& path, std::string_view documentName,
                           const std::vector<DKFontReplacement>& pairs);
/// Adds the pairs of a file to others, whose replacements change where both have a font.
int dkReplaceDictReadFile(const std::string& path, std::vector<DKFontReplacement>& pairs);
