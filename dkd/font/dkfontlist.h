// The fonts that a document has, and where each is first used.
#pragma once

#include <string>
#include <vector>

#include "dkd/font/dkfontcodes.h"

class VNKProgress;
struct DKPage;
struct DKText;
struct DKVisual;

struct DKFontListEntry {
  std::string name;  ///< no other font of the document has it, see dkFontGetName
  DKDict* dict = nullptr;
  int page = -1;                        ///< the first that has it; -1 for resource pages and forms
  std::string nameKey, familyKey;       ///< as dkFontNameKey gives them, for comparing
  std::vector<DKFontCharUse> charUses;  ///< by the objects that were recorded, each code once
};

/// The fonts of all pages with what is drawn on them, by name. Made anew when pages came or went. Stops behind the page
/// with the 250th font, and on a cancel, after which the next call begins anew.
const std::vector<DKFontListEntry>& dkDocGetFontList(DKDoc* doc, VNKProgress* progress = nullptr);
/// A font that came into the document since.
void dkDocAddToFontList(DKDoc* doc, DKDict* font);

/// For an earlier or later state of the same document: it has most of the fonts, and need not look for them.
void dkDocPassFontList(DKDoc* from, DKDoc* to);

/// The font's name as lists show it: the file's own, in readable characters, or "type3Font0", "type3Font1" ... Where
/// different fonts of a document have one name, all but one get another subset tag. The file keeps its names.
std::string dkFontGetName(const DKFont* font);

// ---- Fonts of page objects

/// Notes the characters of a text, each code once, in the order in which they are met.
void dkFontListEntryAddChars(DKFontListEntry& entry, const DKText* text);
/// The fonts of `first`, the objects behind it in its group and all that is in them, with the characters they show.
std::vector<DKFontListEntry> dkFontListRecordVisualFonts(const DKVisual* first);
/// Adds the fonts of objects that came into the document to its list.
void dkDocAddVisualFonts(DKPage* page, const DKVisual* first);
/// Sets the texts among these objects in the document's fonts of the same names, so that what comes from other
/// documents shares them: only where these show the same for all their codes. What lies in forms keeps its fonts.
void dkPageRebindFonts(DKPage* page, DKVisual* first);

// ---- What a font is

/// "Type 1", "Type 1 compact", "Type 3", "Truetype", "Truetype (CID)", "Type 1 (CID)" or "Unknown font type".
const char* dkFontListGetTypeText(const DKFontListEntry& entry);
bool dkFontListEntryIsEmbedded(const DKFontListEntry& entry);
bool dkFontListEntryHasToUnicode(const DKFontListEntry& entry);
