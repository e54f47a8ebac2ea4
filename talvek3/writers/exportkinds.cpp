#include "talvek3/writers/exportkinds.h"

#include <algorithm>

#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "talvek3/writers/docx.h"
#include "talvek3/writers/pptx.h"

namespace {

constexpr ExportKind kKinds[] = {
    {"Microsoft Word (.docx)", "docx", {}, exportWriteDocx},
    {"PowerPoint (.pptx)", "pptx", {.layout = true}, exportWritePptx},
};

}  // namespace

std::span<const ExportKind> exportGetKinds() {
  return kKinds;
}

const ExportKind* exportFindKind(std::string_view name) {
  const auto found = std::ranges::find_if(
      kKinds, [&](const ExportKind& each) { return !vnkStricmp(each.name, name) || !vnkStricmp(each.suffix, name); });
  return found == std::end(kKinds) ? nullptr : found;
}

int exportWritePages(DKDoc* doc, const std::vector<int>& pages, const ExportKind& kind, const ExportSettings& settings,
                     const std::string& path, VNKProgress& progress, ExportCount& count) {
  VNKContent content;
  if (const int error = vnkDocReadContent(doc, pages, kind.read, progress, content)) return error;
  count = {static_cast<int>(pages.size()), content.scans};
  if (content.items.empty() && count.scans > 0 && !kind.read.layout)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "The pages are pictures without text");
  return kind.write(doc, content, settings, path, progress);
}
