// Commands that tell what exports read, and write it for other programs.
#include <cstdio>
#include <numeric>
#include <string>

#include "corvan2/doc/readcontent.h"
#include "global/vnkprogress.h"
#include "tests/driver/commands.h"

namespace {

std::string textOf(const ParaInfo& para) {
  istr text;
  for (const TextRun& run : para.runs) text += run.text;
  return oneLine(istrtoUTF8(text));
}

void print(const std::vector<DItem>& items, const std::string& before);

void print(const DItem& item, const std::string& before) {
  std::printf("%d\t%s", item.page + 1, before.c_str());
  if (const ParaInfo* para = std::get_if<ParaInfo>(&item.what)) {
    const char* kind = para->heading ? "heading" : para->props.list != DKTLList::None ? "item" : "text";
    std::printf("%s\t%d\t%s\t%s\n", kind, para->heading ? para->heading : para->props.level,
                istrtoUTF8(para->label).c_str(), textOf(*para).c_str());
  } else if (const PictureInfo* picture = std::get_if<PictureInfo>(&item.what)) {
    std::printf("picture\t%d\n", picture->object);
    print(picture->captions, before + "caption ");
  } else {
    const VNKTable& table = std::get<VNKTable>(item.what);
    std::printf("table\t%zu\t%zu\n", table.rows.size(), table.columns.size());
    for (const auto& row : table.rows)
      for (const VNKTableCell& cell : row) print(cell.items, before + "cell ");
  }
}

void print(const std::vector<DItem>& items, const std::string& before) {
  for (const DItem& item : items) print(item, before);
}

int content(DKDoc* doc, const Options&, const Words& words) {
  PageNumbers range;
  if (const int error = findPages(doc, words, 1, range)) return error;
  std::vector<int> pages(static_cast<std::size_t>(range.last - range.first + 1));
  std::iota(pages.begin(), pages.end(), range.first);
  VNKProgress progress;
  VNKContent content;
  if (const int error = vnkDocReadContent(doc, pages, {}, progress, content)) return error;
  print(content.header, "header ");
  print(content.items, "");
  print(content.footer, "footer ");
  return 0;
}

const DriverCommand kContent("content FILE [FIRST [LAST]]     what exports read: kind, level, label, text", 1, 3,
                             content);

}  // namespace
