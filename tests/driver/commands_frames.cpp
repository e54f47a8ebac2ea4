// Commands about what belongs to words, and about the frames that text flows through.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <set>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rebuildbox.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/driver/commands.h"

namespace {

// Page, kind and words of each link, highlight and note, in the order of the text.
int under(DKDoc* doc, const Options&, const Words& words) {
  std::set<const DKDict*> seen;  // a story can run over several pages
  return forEachPage(doc, words, 1, [&](DKPage* page, int index) {
    std::vector<DKTLStory*> stories;
    // Text is grouped into stories here; an error on one page ends the whole command.
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (DKTLStory* story : stories) {
      for (const DKTLUnder& each : dkTLGetUnder(*story)) {
        // The page is compared first, so a link whose words stand on another page is not put into
        // `seen` yet and is still printed when that page comes.
        if (each.page != page || !seen.insert(each.annot).second) continue;
        std::printf("%d\t%s\t%s\n", index + 1, std::string(dkDictGetName(each.annot, DKN.Subtype)->view()).c_str(),
                    istrtoUTF8(each.text).c_str());
      }
    }
    return 0;
  });
}

// A box of the page as it is shown: left, bottom, right and top in points, with commas.
bool readBox(const std::string& word, Rect& box) {
  // The order of the edges is the order of the numbers in the word, not that of the fields of
  // Rect.
  double* const edges[] = {&box.left, &box.bottom, &box.right, &box.top};
  const char *at = word.data(), *end = at + word.size();
  for (double* edge : edges) {
    const auto [behind, error] = std::from_chars(at, end, *edge);
    if (error != std::errc()) return false;
    // Steps over one separator, but never past the end: in "10,20,200,300" `at` moves from the
    // first comma to the 2 of "20". With a number too few, from_chars gets an empty range and
    // fails, so the box is refused.
    at = behind + (behind < end);
  }
  // Refuses boxes that are empty or turned round; as comparisons with NaN are false, "nan" is
  // refused as well.
  return box.left < box.right && box.bottom < box.top;
}

// Page, box, file and font are all checked before the page is touched. The box is then made with
// the first letter alone, and the rest is typed into the story that this yields.
int textBox(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  Rect box;
  std::string text;
  if (!page || !readBox(words[3], box)) return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no such place");
  if (const int error = vnkReadFile(words[6], text)) return error;
  DKFont* font = dkDocGetFontByName(doc, words[4]);
  if (!font) return vnkErrorSet(VNK_NOT_AVAILABLE, "Font %s not available", words[4].c_str());
  istr letters = utf8toistr(text);
  // For a text of blanks alone the search gives npos, and erasing up to there leaves nothing, so
  // the next check catches empty and blank files alike.
  letters.erase(0, letters.find_first_not_of(u" \t\r\n"));  // a box begins with a letter
  if (letters.empty()) return vnkErrorSet(VNK_INVALID_DATA, "There is no text");
  // istrNext moves `first` behind the first letter, which can be more than one unit of UTF-16.
  // Cutting there keeps such a letter whole.
  std::size_t first = 0;
  istrNext(letters, first);
  double size = 0;
  std::from_chars(words[5].data(), words[5].data() + words[5].size(), size);
  DKTLSelection at;
  if (const int error = vnkPageNewTextBox(page, box, font, size, letters.substr(0, first), at)) return error;
  // `at` was filled by vnkPageNewTextBox and tells story and place. The view is of `letters`,
  // which must live until vnkChangeStory has returned.
  const auto type = [&](DKTLStory&) { return dkTLInsertText(at, istrview(letters).substr(first)); };
  if (const int error = vnkChangeStory(*at.story, type)) return error;
  return dkDocSave(doc, words[1]);
}

int rebuildBox(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  Rect box;
  DKMatrix toPage;
  // The box is given as the page is shown, but the words lie in the page's own space, so the
  // matrix of the page is inverted. A matrix without an inverse counts as a wrong place.
  if (!page || !readBox(words[3], box) || !calcInverseMatrix(toPage, dkPageGetMatrix(page)))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no such place");
  // A quad keeps its four corners through any matrix, where a rectangle could only keep their
  // bounds.
  const Quad area = dkQuadTransform(quadFromRect(box), toPage);
  if (const int error = vnkPageRebuildBox(page, {&area, 1})) return error;
  return dkDocSave(doc, words[1]);
}

const DriverCommand kRebuildBox(
    "rebuild-box IN OUT PAGE LEFT,BOTTOM,RIGHT,TOP\n         one text box for all words that lie there", 4, 4,
    rebuildBox);
// Moves the first text box of each page, and looks whether it is the same one after saving.
int moveBoxes(DKDoc* doc, const Options&, const Words& words) {
  const DKMatrix move = dkMatrixTranslation(std::atof(words[2].c_str()), std::atof(words[3].c_str()));
  // Copies the box out, as the vector that holds it ends with the call. False for a page without
  // text boxes, which is then passed over.
  const auto firstBox = [](DKPage* page, VNKTextBox& box) {
    std::vector<VNKTextBox> boxes = vnkPageFindTextBoxes(page, dkPageGetPickable(page));
    if (boxes.empty()) return false;
    box = boxes[0];
    return true;
  };
  // What is needed to know a box again in the saved file: its page, its number of paragraphs, and
  // the frame where it should be by then.
  struct Moved {
    int page;
    std::size_t paras;
    Quad frame;
  };
  std::vector<Moved> moved;
  for (int i = 0; i < dkDocGetPageCount(doc) && i < 5; ++i) {
    VNKTextBox box;
    DKPage* page = dkDocGetPage(doc, i);
    // A page that can't be edited is no failure of the command, so its error is cleared and the
    // next page is tried.
    if (dkPageCheckEditable(page)) {
      vnkErrorClear();
      continue;
    }
    if (!firstBox(page, box)) continue;
    if (const int error = dkVisListTransform(page, box.objects, move, 1)) return error;
    // `box` was found before the move, so its frame goes through the same matrix as the objects
    // did.
    moved.push_back({i, box.paras, dkQuadTransform(box.frame, move)});
  }
  if (const int error = dkDocSave(doc, words[1])) return error;
  std::unique_ptr<DKDoc> saved;
  // Opens the file that was just written, so the comparison is with what was saved and not with
  // the pages in memory.
  if (const int error = dkDocOpen(words[1], {}, saved)) return error;
  int lost = 0;
  for (const Moved& each : moved) {
    DKPage* page = dkDocGetPage(saved.get(), each.page);
    const std::vector<VNKTextBox> boxes = vnkPageFindTextBoxes(page, dkPageGetPickable(page));
    // Any box of the page may be the one, since the order of the boxes can change with the move.
    // Paragraphs must be equal in number, and two corners may be off by 1 at most.
    const bool same = std::any_of(boxes.begin(), boxes.end(), [&](const VNKTextBox& box) {
      return box.paras == each.paras && pointsNear(box.frame.p[0], each.frame.p[0], 1) &&
             pointsNear(box.frame.p[2], each.frame.p[2], 1);
    });
    lost += !same;
  }
  // Lost boxes show in this line alone; the command still returns 0.
  std::printf("%zu moved, %d not found again\n", moved.size(), lost);
  return 0;
}

const DriverCommand kMoveBoxes("move-boxes IN OUT X Y                  the first text box of each page", 4, 4,
                               moveBoxes);
const DriverCommand kTextBox(
    "textbox IN OUT PAGE LEFT,BOTTOM,RIGHT,TOP FONT SIZE FILE\n         a new box with the text of a file", 7, 7,
    textBox);
const DriverCommand kUnder("under FILE [FIRST [LAST]]\n         the words under each link, highlight and note", 1, 3,
                           under);

}  // namespace
