// The installed fonts that text can be set in.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "dkd/font/dkfontnames.h"
#include "global/ichar.h"

struct DKInstalledFont {
  std::string name;    ///< as files name it: "DejaVuSans-Bold"
  std::string family;  ///< as menus show it: "DejaVu Sans"
  std::string style;   ///< "Bold"
  std::string path;
  int index = 0;  ///< of the face in a collection; above its 16 bits, the number of a variable font's named instance
  DKFontStyle code = DKFontStyle::Regular;
  bool fixed = false, symbol = false, serif = false, narrow = false;
  std::string nameKey, familyKey;       ///< as dkFontNameKey gives them, for comparing
  std::vector<std::string> familyKeys;  ///< of all names that the family has, such as those in other scripts
  int oddness = 0;                      ///< how far its weight and width are from the usual ones of its style
  unsigned characterCount = 0;
  std::shared_ptr<const void> characters;  ///< see dkInstalledFontHasText
};

/// Reads a file of names under which documents know the installed fonts. Each line has two texts with a tab between:
/// the first becomes the second wherever it stands in the name of a font or a family. To be called before the list is
/// first asked for. Returns 0 or an error code.
int dkLoadFontNameMap(const std::string& path);

/// All installed fonts with outlines that PDF can embed, by family and style, the usual weight
/// and width first. Read once for the process.
const std::vector<DKInstalledFont>& dkGetInstalledFontList();

/// Those whose name, or one of whose family's names, has this key; in the same order.
const std::vector<const DKInstalledFont*>& dkInstalledFontsByName(const std::string& nameKey);
const std::vector<const DKInstalledFont*>& dkInstalledFontsByFamily(const std::string& familyKey);

/// Is it one of the weights that a single file has?
bool dkInstalledFontIsVariable(const DKInstalledFont& font);

/// Does the font have every character? Answered without opening the font.
bool dkInstalledFontHasText(const DKInstalledFont& font, istrview text);
/// All its characters, in their order.
std::vector<char32_t> dkInstalledFontGetCharacters(const DKInstalledFont& font);
