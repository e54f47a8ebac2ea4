// Commands that translate documents, and give their text to translators.
#include <algorithm>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "corvan2/doc/pageflip.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "rip/rip.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/translate/apertium.h"
#include "talvek3/translate/autotranslate.h"
#include "talvek3/translate/transfile.h"
#include "tests/driver/commands.h"

namespace {

void tell(const TransDone& done) {
  std::printf("%d replaced, %d the same, %zu unknown, %d broken, %d fitted, %d without room\n", done.replaced,
              done.same, done.unknown.size(), done.broken, done.fitted, done.overset);
  for (const std::string& font : done.fonts) std::printf("font %s\n", font.c_str());
}

// The optional "flip" is taken off the end of a copy first, or findPages would read it as a page
// number. From IN OUT de 2 flip stay four words, so page 2 is both first and last.
int translate(DKDoc* doc, const Options&, const Words& given) {
  Words words = given;
  const bool flip = words.back() == "flip";
  if (flip) words.pop_back();
  PageNumbers pages{};
  if (const int error = findPages(doc, words, 3, pages)) return error;
  Apertium translator;
  VNKProgress progress;
  TransDone done;
  if (const int error = dkTranslatePages(doc, translator, {pages.first, pages.last, words[2], flip}, progress, done))
    return error;
  // The counts are told before saving, so they are seen even when the save fails.
  tell(done);
  return dkDocSave(doc, words[1]);
}

// Writes the paragraphs of the chosen pages to the second file and leaves the document itself
// unsaved. As in translate, the word at the end has to go before the page numbers are read.
int translateOut(DKDoc* doc, const Options&, const Words& given) {
  Words words = given;
  const bool marked = words.back() == "marked";
  if (marked) words.pop_back();
  PageNumbers pages{};
  if (const int error = findPages(doc, words, 2, pages)) return error;
  VNKProgress progress;
  int count = 0;
  // The ending of the output's name chooses the style: .txt gives the one for plain text, others
  // the one for XML.
  const std::string style = vnkStyleFind(words[1].ends_with(".txt") ? kTransText : kTransXML);
  const TransWhat what{.first = pages.first, .last = pages.last, .markedOnly = marked};
  if (const int error = dkTranslateWriteFile(doc, words[0], style, what, words[1], progress, count)) return error;
  std::printf("%d paragraphs\n", count);
  return 0;
}

int translateIn(DKDoc* doc, const Options&, const Words& words) {
  std::vector<TransStory> stories;
  if (const int error = dkTranslateReadFile(words[1], vnkStyleFind(kTransText), stories)) return error;
  VNKProgress progress;
  TransDone done;
  TransHow how;
  // The fourth word is not compared with anything: that it is there turns fitting on. Without it
  // the defaults of TransHow hold.
  if (words.size() > 3) how.fitting = kTransFitting;
  if (const int error = dkTranslateImport(doc, stories, how, progress, done)) return error;
  tell(done);
  return dkDocSave(doc, words[2]);
}

int flip(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return vnkErrorCode();
  // Stays empty when no side is given, which vnkPageFlip can tell from both right and left. Any
  // word but "right" counts as left.
  std::optional<bool> turned;
  if (words.size() > 3) turned = words[3] == "right";
  const int error = vnkPageFlip(page, turned);
  return error ? error : dkDocSave(doc, words[1]);
}

// ---- Undo

using Pictures = std::vector<std::unique_ptr<RipSurface>>;

// Adds one picture for each page, in page order, so that the same index in two lists means the
// same page. On an error the list can end in an empty pointer, and callers must not go on with it.
int draw(DKDoc* doc, const PageNumbers& pages, Pictures& pictures) {
  for (int i = pages.first; i <= pages.last; ++i) {
    RipParams params;
    params.page = dkDocGetPage(doc, i);
    if (!params.page) return vnkErrorCode();
    if (const int error = ripRender(params, pictures.emplace_back())) return error;
  }
  return 0;
}

// Counts the pages whose pictures are not equal byte for byte. Both lists must come from the same
// range of pages, as the second is read at the indexes of the first.
int countOthers(const Pictures& one, const Pictures& other) {
  int count = 0;
  for (std::size_t i = 0; i < one.size(); ++i) {
    const RipBox box = one[i]->box();
    // Three bytes for each pixel: a row of 200 pixels compares 600 bytes.
    const std::size_t width = static_cast<std::size_t>(box.width()) * 3;
    // Sizes come first: where they differ the loop over the rows does not start, so no row is read
    // beyond the smaller picture. The loop also ends at the first row that differs.
    bool same = box.width() == other[i]->box().width() && box.height() == other[i]->box().height();
    for (int y = box.top; same && y < box.bottom; ++y)
      same = std::equal(one[i]->at(box.left, y), one[i]->at(box.left, y) + width, other[i]->at(box.left, y));
    count += !same;
  }
  return count;
}

// Every paragraph gets other words, and more of them; then the pages are flipped, as for a language from the right.
int undoImport(DKDoc* doc, const Options&, const Words& words) {
  PageNumbers pages{};
  if (const int error = findPages(doc, words, 1, pages)) return error;
  Pictures before, between, after;
  if (const int error = draw(doc, pages, before)) return error;
  DKDocStates states(doc);
  // The state has to be kept before the first change, as it is what Take gives back below.
  if (const int error = states.Add(doc)) return error;
  VNKProgress progress;
  std::vector<TransStory> stories;
  if (const int error = dkTranslateExport(doc, {.first = pages.first, .last = pages.last}, progress, stories))
    return error;
  for (TransStory& story : stories)
    for (TransPara& para : story.paras)
      for (TransRun& run : para.runs) {
        // Both steps matter: other letters change the look even where the length would not, and
        // the added words make the text need more room, which calls on the fitting. "the" becomes
        // "tha and more".
        std::ranges::replace(run.text, u'e', u'a');
        run.text += u" and more";
      }
  TransDone done;
  if (const int error = dkTranslateImport(doc, stories, {.fitting = kTransFitting}, progress, done)) return error;
  for (int i = pages.first; i <= pages.last; ++i)
    if (const int error = vnkPageFlip(dkDocGetPage(doc, i))) return error;
  // Drawn after import and flip, to show that something did change. If no page differed here,
  // equal pictures after the undo would prove nothing.
  if (const int error = draw(doc, pages, between)) return error;
  // Undo yields a document of its own, which is drawn in place of the one that was changed. It has
  // to live until its pictures are made.
  const std::unique_ptr<DKDoc> undone = states.Take();
  if (!undone) return vnkErrorCode();
  if (const int error = draw(undone.get(), pages, after)) return error;
  // Pages that differ after the undo are told in the output but do not make the command fail;
  // whoever runs it has to read the last number.
  std::printf("%d paragraphs replaced, %d of %zu pages changed, %d differ after Undo\n", done.replaced,
              countOthers(before, between), before.size(), countOthers(before, after));
  return 0;
}

const DriverCommand kUndoImport(
    "undo-import FILE [FIRST [LAST]]\n"
    "         takes in other text, flips the pages, and tells how many look otherwise when that is undone",
    1, 3, undoImport);
const DriverCommand kFlip(
    "flip IN OUT PAGE [right|left]\n"
    "         with the side from which text is read that a translation has just turned",
    3, 4, flip);
const DriverCommand kTranslateOut("translate-out IN OUT.xml|.txt [FIRST [LAST]] [marked]", 2, 5, translateOut);
const DriverCommand kTranslateIn("translate-in IN DATA OUT [fit]", 3, 4, translateIn);
const DriverCommand kTranslate("translate IN OUT LANGUAGE [FIRST [LAST]] [flip]", 3, 6, translate);

}  // namespace
