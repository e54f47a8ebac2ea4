// PDF/A, the form of PDF files for archives: what a document says about itself there, and making it such a file.
//
// A copy is converted, never the open document. The pages keep their content; what the standard asks for comes into
// their resources and fonts.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

struct DKDoc;
struct DKPage;
class VNKOutput;
class VNKProgress;
struct DKSaveOptions;

enum class DKPDFALevel : std::uint8_t { None, A1b, A2b, A2u, A3b, A3u };

/// "PDF/A-2b"
std::string dkPDFALevelName(DKPDFALevel level);
/// By such a name or its end, "2b"; `None` for any other text.
DKPDFALevel dkPDFALevelByName(std::string_view name);

/// Something that the converted file has otherwise, or the reason why there is none.
struct DKPDFAChange {
  enum Kind { Unseen, Recoloured, FontReplaced, Pictured, LeftOut, Impossible } kind;
  int page;   ///< from 0; -1: of the document
  istr what;  ///< for people: "attachment", a font's name
};

/// The document says that it is a PDF/A file.
bool dkDocIsPDFA(DKDoc* doc);
/// What it says of itself. Levels that also promise tags count as those that promise all but these.
DKPDFALevel dkDocGetPDFALevel(DKDoc* doc);

/// Takes that back, in its output intents and in its metadata. Part of the save of an edited document, of which nobody
/// knows any more whether it is true.
void dkDocDropPDFAIntent(DKDoc* doc);

/// The document as it would be saved now, for a copy that another thread can open. A protected one is refused.
int dkDocWriteForPDFA(DKDoc* doc, std::string& file, VNKProgress* progress);

/// Pixels of a page as it is shown.
struct DKPDFAPicture {
  Rect place;  ///< in points from the lower left corner of the shown page
  int width = 0, height = 0;
  std::string rgb;
};
/// Draws a part of a page, with so many pixels a point, without its comments. Returns 0 or an error code. Files with
/// transparent objects become PDF/A-1b by it; see rip/riparchive.h.
using DKPDFADraw =
    std::function<int(DKPage* page, const Rect& place, double scale, VNKProgress* progress, DKPDFAPicture& picture)>;

/// Tells what a converted copy would have otherwise, and changes nothing.
int dkDocLookPDFA(DKDoc* doc, DKPDFALevel level, std::vector<DKPDFAChange>& changes, VNKProgress* progress,
                  const DKPDFADraw& draw);

/// For a copy. With `edited`, the pages of a document that had the level before, it changes only what nobody sees, and
/// ends with `Impossible` where that isn't enough. Returns 0 or an error code.
int dkDocConvertToPDFA(DKDoc* copy, DKPDFALevel level, const std::set<int>* edited, std::vector<DKPDFAChange>& changes,
                       VNKProgress* progress, const DKPDFADraw& draw);

/// Writes a converted copy into a file; the document stays as it is. Returns 0 or an error code, and then there is no
/// new file.
int dkDocSavePDFA(DKDoc* doc, const std::string& path, DKPDFALevel level, std::vector<DKPDFAChange>& changes,
                  VNKProgress* progress, const DKPDFADraw& draw);

/// Writes a document that says it is PDF/A such that it stays so, though it was edited: only what nobody sees changes.
/// Where that isn't enough it no longer says so. Part of `dkDocSave`.
int dkDocWriteKeepingPDFA(DKDoc* doc, VNKOutput& out, VNKProgress* progress, const DKSaveOptions& options);
/// The same for additions to a file, whose bytes stay as they are. Part of `dkDocSaveAddition`.
int dkDocAppendKeepingPDFA(DKDoc* doc, VNKOutput& out, VNKProgress* progress);
/// Why the document lost its level with the last save: a change with the level that it had. `None` when it didn't.
struct DKPDFALoss {
  DKPDFALevel level = DKPDFALevel::None;
  DKPDFAChange reason = {};
};
const DKPDFALoss& dkDocGetPDFALoss(DKDoc* doc);
