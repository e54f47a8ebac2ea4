// Commands that put the same on many pages, and take it off again.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <numeric>

#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/save/dkheaderfiles.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/driver/commands.h"

namespace {

int watermark(DKDoc* doc, const Options&, const Words& words) {
  std::unique_ptr<DKDoc> mark;
  if (const int error = dkDocOpen(words[1], {}, mark)) return error;
  std::vector<int> pages(static_cast<std::size_t>(dkDocGetPageCount(doc)));
  std::iota(pages.begin(), pages.end(), 0);
  DKWatermark watermark{dkDocGetPage(mark.get(), 0)};
  watermark.behind = words.size() < 4 || words[3] != "front";
  if (words.size() > 4) watermark.opacity = std::atof(words[4].c_str());
  if (const int error = dkPagesAddWatermark(doc, pages, watermark, nullptr)) return error;
  return dkDocSave(doc, words[2]);
}

int unmark(DKDoc* doc, const Options&, const Words& words) {
  int count = 0;
  if (const int error = dkDocRemovePlaced(doc, DKPlaced::Watermark, count)) return error;
  std::printf("%d\n", count);
  return dkDocSave(doc, words[1]);
}

// The command's own file is the first of those to be numbered.
int bates(DKDoc*, const Options&, const Words& words) {
  HeaderFooterRun run;
  run.items.resize(1);
  run.items[0].text = utf8toistr(words[1]);
  run.items[0].position = HeaderFooterItem::BottomRight;
  std::vector<HeaderFooterFile> files(words.size() - 2);
  for (std::size_t i = 0; i < files.size(); ++i) files[i].path = words[i ? i + 2 : 0];
  const int error = vnkAddHeaderFooterToFiles(files, words[2], run, nullptr);
  for (const HeaderFooterFile& file : files)
    std::printf("%s: %s\n", file.path.c_str(), file.error ? file.message.c_str() : file.saved.c_str());
  return error;
}

int portfolio(DKDoc*, const Options&, const Words& words) {
  std::vector<std::string> files{words[0]};
  files.insert(files.end(), words.begin() + 2, words.end());
  std::unique_ptr<DKDoc> made;
  const int error = dkDocCreatePortfolio(files, nullptr, made);
  return error ? error : dkDocSave(made.get(), words[1]);
}

// Turns the first page of a member.
int member(DKDoc* doc, const Options&, const Words& words) {
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(doc);
  const auto found = std::ranges::find(files, words[1], &DKCollectionFile::name);
  if (found == files.end()) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "%s", words[1].c_str());
  DKDoc* open = nullptr;
  if (const int error = dkDocOpenCollectionFile(doc, static_cast<std::size_t>(found - files.begin()), {}, open))
    return error;
  DKPage* page = dkDocGetPage(open, 0);
  dkPageSetRotation(page, page->rotation + 1);
  return dkDocSave(doc, words[2]);
}

int updateFields(DKDoc* doc, const Options&, const Words& words) {
  int count = 0;
  if (const int error = vnkFieldMacrosUpdate(doc, count)) return error;
  std::printf("%d\n", count);
  return dkDocSave(doc, words[1]);
}

const DriverCommand kBates("bates FILE TEXT FOLDER [FILE ...]         numbers go on from file to file", 3, 10000, bates,
                           false);
const DriverCommand kUpdate("update-fields IN OUT                      of headers, after pages were moved", 2, 2,
                            updateFields);
const DriverCommand kPortfolio("portfolio FILE OUT [FILE ...]", 2, 100000, portfolio, false);
const DriverCommand kMember("member IN NAME OUT                        turns the first page of a file in a portfolio",
                            3, 3, member);
const DriverCommand kWatermark("watermark IN MARK.pdf OUT [behind|front] [OPACITY]", 3, 5, watermark);
const DriverCommand kUnmark("unmark IN OUT                              takes all watermarks off", 2, 2, unmark);

}  // namespace
