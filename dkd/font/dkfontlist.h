// The fonts that a document has, and where each is first used.
#pragma once

#include <string>
#include <vector>

#include "dkd/font/dkfont.h"

class VNKProgress;

struct DKFontListEntry {
  std::string name;  ///< as the file has it; "type3Font0", "type3Font1" ... for fonts without a name
  DKDict* dict = nullptr;
  int page = -1;  ///< the first that has it; -1 for resource pages and forms

  bool operator==(const DKFontListEntry&) const = default;
};

/// The fonts of all pages with what is drawn on them, by name. Made once for the document. Stops behind the page with
/// the 250th font, and on a cancel, after which the next call begins anew.
const std::vector<DKFontListEntry>& dkDocGetFontList(DKDoc* doc, VNKProgress* progress = nullptr);
/// A font that came into the document since.
void dkDocAddToFontList(DKDoc* doc, DKDict* font);

/// "Type 1", "Type 1 compact", "Type 3", "Truetype", "Truetype (CID)", "Type 1 (CID)" or "Unknown font type".
const char* dkFontListGetTypeText(const DKFontListEntry& entry);
bool dkFontListEntryIsEmbedded(const DKFontListEntry& entry);
bool dkFontListEntryHasToUnicode(const DKFontListEntry& entry);
