// Commands that make links and articles.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "corvan2/page/basics/annots.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

// Left, bottom, right and top of the page as it is shown, from word `at` on, in the page's own space.
Rect findRect(const DKPage* page, const Words& words, std::size_t at) {
  // Four words must follow from `at` on; the callers' least number of words, or their own check,
  // sees to that.
  double edges[4];
  for (std::size_t i = 0; i < 4; ++i) edges[i] = std::atof(words[at + i].c_str());
  DKMatrix toPage;
  calcInverseMatrix(toPage, dkPageGetMatrix(page));
  // Rect takes top, left, bottom and right, so the edges are put into another order than they were
  // typed in.
  return dkRectTransform({edges[3], edges[0], edges[1], edges[2]}, toPage);
}

// A page number, the path of a file, or an address.
DKLink readTarget(const std::string& text) {
  DKLink link;
  // Only digits make a page number, and "12" becomes index 11. A path must begin with a slash or a
  // point: "./a.pdf" is a file, but "a.pdf" is taken as an address.
  if (text.find_first_not_of("0123456789") == text.npos) {
    link.kind = DKLink::Place;
    link.dest.page = std::atoi(text.c_str()) - 1;
  } else {
    link.kind = text.starts_with("/") || text.starts_with(".") ? DKLink::File : DKLink::URI;
    link.target = text;
  }
  return link;
}

int addLink(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  // findPage has told the error already, so its code is passed on.
  if (!page) return vnkErrorCode();
  VNKAnnotSetup setup;
  setup.link = readTarget(words[7]);
  // If vnkAnnotCreate fails without setting an error, the command still fails, with this one.
  if (!vnkAnnotCreate(page, findRect(page, words, 3), setup)) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  return dkDocSave(doc, words[1]);
}

// An area for exports.
int addMark(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return vnkErrorCode();
  static const std::pair<std::string, VNKAnnotKind> kKinds[] = {{"table", VNKAnnotKind::Table},
                                                                {"image", VNKAnnotKind::Image},
                                                                {"crop", VNKAnnotKind::Crop},
                                                                {"zone", VNKAnnotKind::Zone}};
  const auto kind = std::ranges::find(kKinds, words[7], [](const auto& each) { return each.first; });
  // An unknown kind is refused before anything is made on the page.
  if (kind == std::end(kKinds)) return usage();
  VNKAnnotSetup setup;
  setup.kind = kind->second;
  // PAGES is optional; without it the setup keeps its own default.
  if (words.size() > 8) setup.pages = std::atoi(words[8].c_str());
  if (!vnkAnnotCreate(page, findRect(page, words, 3), setup)) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  return dkDocSave(doc, words[1]);
}

int articles(DKDoc* doc, const Options&, const Words&) {
  for (const DKBeadPlace& each : dkDocGetBeads(doc)) {
    // The same space that findRect() reads from, so the printed numbers can be given back to the
    // commands of this file.
    const Rect rect = dkRectTransform(each.rect, dkPageGetMatrix(dkDocGetPage(doc, each.page)));
    const std::string title = oneLine(istrtoUTF8(dkThreadGetiInfo(each.thread, DKN.Title)));
    // Article and part count from 1, as changeArticle() expects them.
    std::printf("%d\t%d\t%d\t%s %s %s %s\t%s\n", each.threadIndex + 1, each.index + 1, each.page + 1,
                vnkFtoa(rect.left, 2).c_str(), vnkFtoa(rect.bottom, 2).c_str(), vnkFtoa(rect.right, 2).c_str(),
                vnkFtoa(rect.top, 2).c_str(), title.c_str());
  }
  return 0;
}

int changeArticle(DKDoc* doc, const Options&, const Words& words) {
  const int number = std::atoi(words[3].c_str());
  // Number 0 leaves the thread null, which stands for a new article. Any other number must belong
  // to an existing one, or the command ends here.
  DKDict* thread = number ? dkDocGetThread(doc, number - 1) : nullptr;
  if (number && !thread) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  // Exactly nine words, since findRect() reads the last four without checking that they are there.
  if (words[2] == "add" && words.size() == 9) {
    DKPage* page = findPage(doc, words[4]);
    if (!page) return vnkErrorCode();
    dkThreadInsertBead(thread, page, findRect(page, words, 5));
  } else if (words[2] == "delete" && thread && words.size() <= 6) {
    // The number of parts is needed as the default for LAST when neither FIRST nor LAST is given.
    const int count = static_cast<int>(dkThreadGetBeads(thread).size());
    const int first = words.size() > 4 ? std::atoi(words[4].c_str()) : 1;
    // Of an article with five parts, "delete 2" takes parts 1 to 5, "delete 2 3" only part 3, and
    // "delete 2 3 4" parts 3 and 4. The call below counts from 0. Without parts, `last` is still
    // 1, so that it doesn't lie before `first`.
    const int last = words.size() > 5 ? std::atoi(words[5].c_str()) : words.size() > 4 ? first : std::max(count, 1);
    if (const int error = dkThreadDeleteBeads(doc, thread, first - 1, last - 1)) return error;
  } else {
    return usage();
  }
  return dkDocSave(doc, words[1]);
}

const DriverCommand kLink("link IN OUT PAGE LEFT BOTTOM RIGHT TOP TARGET     an address, a file, or a page number", 8,
                          8, addLink);
const DriverCommand kMark("mark IN OUT PAGE LEFT BOTTOM RIGHT TOP table|image|crop|zone [PAGES]     for exports", 8, 9,
                          addMark);
const DriverCommand kArticles("articles FILE", 1, 1, articles);
// The limits cover both forms, from "delete" with four words to "add" with nine; changeArticle()
// checks the exact number for each.
const DriverCommand kArticle(
    "article IN OUT add NUMBER PAGE LEFT BOTTOM RIGHT TOP     0 begins a new one\n"
    "article IN OUT delete NUMBER [FIRST [LAST]]              all of it, or some parts",
    4, 9, changeArticle);

}  // namespace
