/*
 * Draws pages of a document one after another and writes them as picture files. ExportPages turns
 * down an empty list, then exportImages opens an output, lets ripRenderImage draw into it and
 * finishes it with End. The output is shared between turns of the loop: a multipage TIFF keeps it
 * open up to the last page, while the other formats open and finish one for each page. An error
 * ends the run at once.
 */
#include "editor/export/pageexport.h"

#include <QString>
#include <set>

#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "rip/ripfile.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

struct FormatEntry {
  VNKImageFormat file;
  const char *suffix, *filter;
};
// Indexed by the value of ExportFormat, so the rows must keep the order of that enum. JPEG and
// TIFF stand here twice for that reason: MultipageTIFF is 3 and finds the second TIFF row.
constexpr FormatEntry kFormats[] = {{VNKImageFormat::JPEG, "jpg", "JPEG (*.jpg *.jpeg)"},
                                    {VNKImageFormat::JPEG, "jpg", "JPEG (*.jpg *.jpeg)"},
                                    {VNKImageFormat::TIFF, "tif", "TIFF (*.tif *.tiff)"},
                                    {VNKImageFormat::TIFF, "tif", "TIFF (*.tif *.tiff)"},
                                    {VNKImageFormat::PNG, "png", "PNG (*.png)"}};

const FormatEntry& entryOf(ExportFormat format) {
  return kFormats[static_cast<std::size_t>(format)];
}

int openOutput(const PageFileSettings& settings, const std::string& path, std::unique_ptr<VNKImageOutput>& output) {
  if (const int error = VNKImageOutput::Create(entryOf(settings.format).file, path, output)) return error;
  output->jpegQuality = settings.jpegQuality;
  output->jpegProgressive = settings.format == ExportFormat::ProgressiveJPEG;
  return 0;
}

// Icons of notes and frames around links help those who work with the document. A picture has nothing to click.
std::set<DKRef> findAids(const DKPage* page) {
  std::set<DKRef> aids;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    const DKName kind = dkDictGetName(annot, DKN.Subtype);
    if (kind == DKN.Link || kind == DKN.Text) aids.insert(annot->ref);
  }
  // Reference 0 never stays in the set, even when a link or a note carries it.
  aids.erase(0);
  return aids;
}

int exportImages(DKDoc* doc, const std::vector<int>& pages, const PageFileSettings& settings,
                 const std::function<std::string(int page)>& pathOf, VNKProgress& progress) {
  std::unique_ptr<VNKImageOutput> output;
  for (const int index : pages) {
    RipParams params;
    params.page = dkDocGetPage(doc, index);
    if (!params.page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
    const std::set<DKRef> aids = findAids(params.page);
    // Only a pointer is kept here, so the set has to live until the page is drawn.
    params.annotView.without = &aids;
    params.device = settings.device;
    params.scaleX = params.scaleY = settings.dotsPerInch / 72.0;
    params.progress = &progress;
    // Pages get equal shares of the progress: with a total of 100 and 4 pages, each may use 25.
    params.progressSpan = progress.total() / static_cast<double>(pages.size());
    const std::string path = output ? std::string() : pathOf(index);
    if (!output) {
      if (const int error = openOutput(settings, path, output)) return error;
    }
    const RipImageFile file{path, entryOf(settings.format).file, static_cast<double>(settings.dotsPerInch), {}, {}};
    const int drawn = ripRenderImage(params, file, *output);
    // Comes before the error is looked at, so a page that failed to draw is released too.
    GetMainFrame()->GetSevoView().ReleasePage(index);
    if (drawn) return drawn;
    // For pages 0, 1 and 2 in one file, End runs once, after index 2.
    if (settings.OneFile() && index != pages.back()) continue;
    if (const int error = output->End()) return error;
    output.reset();
  }
  return 0;
}

}  // namespace

const char* PageFileSettings::GetSuffix() const {
  return entryOf(format).suffix;
}

const char* PageFileSettings::GetFilter() const {
  return entryOf(format).filter;
}

int ExportPages(DKDoc* doc, const std::vector<int>& pages, const PageFileSettings& settings,
                const std::function<std::string(int page)>& pathOf, VNKProgress& progress) {
  if (pages.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "The page range is empty");
  return exportImages(doc, pages, settings, pathOf, progress);
}
