/*
 * Ties each export format to the way pages are read for it and to the function that writes it, and
 * runs an export from reading to writing. Callers pick an entry from constant tables, by list or
 * by name, and pass it to exportWritePages or, for a marked table, to exportWriteTable. The first
 * settles the settings, reads the content, reads pages again as layout where they need it, counts
 * what the format can't take and then calls a writer. An error on the way ends the export and is
 * returned.
 */
#include "talvek3/writers/exportkinds.h"

#include <algorithm>
#include <numeric>

#include "corvan2/page/basics/annots.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "talvek3/writers/docx.h"
#include "talvek3/writers/epub.h"
#include "talvek3/writers/exportimages.h"
#include "talvek3/writers/exportpieces.h"
#include "talvek3/writers/exportplaced.h"
#include "talvek3/writers/exportrules.h"
#include "talvek3/writers/exportwords.h"
#include "talvek3/writers/palmdoc.h"
#include "talvek3/writers/pptx.h"
#include "talvek3/writers/sheetplaced.h"
#include "talvek3/writers/sheets.h"
#include "talvek3/writers/styledwriter.h"

namespace {

// Names of styles.
constexpr char kCSS[] = "html4css", kHTML4[] = "html4", kHTML3[] = "html3", kSimple[] = "html", kRTF[] = "rtf",
               kText[] = "text", kBook[] = "epub", kBookCSS[] = "epubcss";

// The order counts beyond lists: a search by suffix takes the first match, so "html" finds "HTML 4
// - CSS" and "epub" finds "Epub". The numbers are independent of the order and must stay with
// their entries.
const ExportKind kKinds[] = {
    {"Microsoft Word (.docx)", "docx", {.sides = true, .grounds = true}, exportWriteDocx},
    {"PowerPoint (.pptx)", "pptx", {.layout = true}, exportWritePptx},
    {"Rich Text (.rtf)", "rtf", {}, exportWriteStyle<kRTF>, 7, true},
    {"Microsoft Word 97 (.doc)", "doc", {}, exportWriteStyle<kRTF>, 8, true},
    {"HTML 4 - CSS", "html", {.shortLines = true}, exportWriteStyle<kCSS>, 4, true},
    {"HTML 4", "html", {.shortLines = true}, exportWriteStyle<kHTML4>, 3, true},
    {"HTML 3", "html", {.shortLines = true}, exportWriteStyle<kHTML3>, 2, true},
    {"Simple HTML", "html", {.shortLines = true}, exportWriteStyle<kSimple>, 1, true},
    {"Epub", "epub", {.shortLines = true}, exportWriteEpub<kBook>, 5},
    {"Epub - CSS", "epub", {.shortLines = true}, exportWriteEpub<kBookCSS>, 6},
    {"Microsoft Excel (.xlsx)", "xlsx", {.onlyTables = true}, exportWriteXlsx},
    {"Spreadsheet (.csv)", "csv", {.onlyTables = true}, exportWriteCsv},
    {"Plain Text", "txt", {.shortLines = true}, exportWriteStyle<kText>, 0, true},
    {"Images", "", {.layout = true}, exportWriteImages},
};
// What only old settings and table boxes ask for.
const ExportKind kOthers[] = {{"Quorvel", "qvd", {}, exportWriteStyle<kRTF>, 9, true},
                              {"Palm Doc", "pdb", {.shortLines = true}, exportWritePalmDoc, 10, true},
                              {"SYLK", "slk", {}, exportWriteSylk}};
// exportFindKind does not look here, so names may differ from those above, and the entries carry
// no number.
const ExportKind kTables[] = {
    {"Tabbed Text", "txt", {}, exportWriteStyle<kText>}, {"Simple HTML", "html", {}, exportWriteStyle<kSimple>},
    {"HTML 3.2", "html", {}, exportWriteStyle<kHTML3>},  {"HTML 4", "html", {}, exportWriteStyle<kHTML4>},
    {"Rich Text", "rtf", {}, exportWriteStyle<kRTF>},    {"Symbolic Link", "slk", {}, exportWriteSylk}};

}  // namespace

std::span<const ExportKind> exportGetKinds() {
  return kKinds;
}

const ExportKind* exportFindKind(std::string_view name) {
  // Without this an empty name would match the empty suffix of "Images".
  if (name.empty()) return nullptr;
  for (const std::span<const ExportKind> kinds : {std::span<const ExportKind>(kKinds), {kOthers}})
    for (const ExportKind& each : kinds)
      if (!vnkStricmp(each.name, name) || !vnkStricmp(each.suffix, name)) return &each;
  return nullptr;
}

std::span<const ExportKind> exportGetTableKinds() {
  return kTables;
}

// Works on content that has been read already. `placed` stays 0 here; exportWritePages fills it
// in.
ExportCount exportCount(const std::vector<int>& pages, const VNKContent& content, const ExportKind& kind) {
  const bool keeps = kind.read.grounds;
  const bool leaves = std::string_view(kind.suffix) == "csv";  // Excel has a sheet for what is in no table
  SheetLeft left = leaves ? sheetFindLeft(content) : SheetLeft();
  return {static_cast<int>(pages.size()), content.scans, keeps ? 0 : static_cast<int>(content.backdrops.size()),
          std::move(left.figures), std::move(left.names)};
}

int exportWritePages(DKDoc* doc, const std::vector<int>& pages, const ExportKind& kind, const ExportSettings& chosen,
                     const std::string& path, VNKProgress& progress, ExportCount& count) {
  // From here on the effective settings count, not the chosen ones.
  ExportSettings settings = exportGetEffective(kind, chosen);
  VNKReadOptions options = exportGetReadOptions(kind, settings);
  // Pages as pictures need no content, so only their number is known.
  if (settings.renderPage) {
    count = {static_cast<int>(pages.size())};
    return exportWritePagePictures(doc, pages, settings, path, progress);
  }
  VNKContent content;
  if (const int error = exportReadContent(doc, pages, options, settings, progress, content)) return error;
  // Only for kinds that read grounds, and not where the layout is kept anyway, as all pages are
  // then read that way.
  const std::vector<int> placed =
      kind.read.grounds && !settings.retainLayout ? exportFindPlaced(content) : std::vector<int>();
  if (!placed.empty()) {
    ExportSettings layout = settings;
    layout.retainLayout = 1;
    options = exportGetReadOptions(kind, layout);
    // With 3 of 10 pages to place, those 3 are read into `some` and put into the content, and the
    // settings stay as they were. With 10 of 10 the content itself is read anew, and the writer
    // too must get the layout settings.
    const bool all = placed.size() == content.pages.size();
    VNKContent some;
    if (const int error = exportReadContent(doc, placed, options, layout, progress, all ? content : some)) return error;
    if (all)
      settings = std::move(layout);
    else
      exportPlacePages(std::move(some), content);
  }
  // Counted after pages have been placed, so that it tells of what the writer gets, and before the
  // error below, so that the caller has the count even then.
  count = exportCount(pages, content, kind);
  count.placed = static_cast<int>(placed.size());
  // Empty content alone is no error here: there must be scans too. Layouts and folders go on,
  // since pictures are enough for them.
  if (content.items.empty() && count.scans > 0 && !options.layout && !kind.IsFolder())
    return vnkErrorSet(VNK_NOT_AVAILABLE,
                       "These pages are pictures without text, so there is nothing to export. Document > Recognise "
                       "Text (OCR) reads them.");
  // Goes by the suffix, so it holds for all HTML kinds in the list. Without text output only the
  // pictures are written, whatever the kind.
  if (settings.outputText && settings.bookmarks && std::string_view(kind.suffix) == "html")
    return exportWriteWeb(doc, content, kind, settings, path, progress);
  return settings.outputText ? kind.write(doc, content, settings, path, progress)
                             : exportWritePicturesOnly(doc, content, settings, path, progress);
}

int exportWriteTable(DKDoc* doc, const DKDict* box, const ExportKind& kind, const ExportSettings& settings,
                     const std::string& path, VNKProgress& progress) {
  const std::vector<VNKAnnot> areas = vnkDocReadAnnots(doc);
  // Found by its address, so `box` must be the very dictionary that the document's annotations
  // hold, not an equal one.
  const auto area = std::ranges::find(areas, box, &VNKAnnot::annot);
  if (area == areas.end()) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "No table box");
  // Both ends belong to it: a box from page 3 to page 5 gives 3, 4 and 5.
  std::vector<int> pages(static_cast<std::size_t>(area->last - area->first + 1));
  std::iota(pages.begin(), pages.end(), area->first);
  // The kind's own options are taken as they stand, and so are the settings; neither goes through
  // the rules that whole pages follow. The box then narrows the reading to its table.
  VNKReadOptions options = kind.read;
  options.table = box;
  VNKContent content;
  if (const int error = exportReadContent(doc, pages, options, settings, progress, content)) return error;
  if (content.items.empty())
    return vnkErrorSet(VNK_NOT_AVAILABLE, "There is no text in this box, so there is nothing to export.");
  return kind.write(doc, content, settings, path, progress);
}
