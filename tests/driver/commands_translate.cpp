// Commands that translate documents, and give their text to translators.
#include <cstdio>
#include <optional>
#include <string>

#include "corvan2/doc/pageflip.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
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
  tell(done);
  return dkDocSave(doc, words[1]);
}

int translateOut(DKDoc* doc, const Options&, const Words& given) {
  Words words = given;
  const bool marked = words.back() == "marked";
  if (marked) words.pop_back();
  PageNumbers pages{};
  if (const int error = findPages(doc, words, 2, pages)) return error;
  VNKProgress progress;
  int count = 0;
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
  if (words.size() > 3) how.fitting = kTransFitting;
  if (const int error = dkTranslateImport(doc, stories, how, progress, done)) return error;
  tell(done);
  return dkDocSave(doc, words[2]);
}

int flip(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return vnkErrorCode();
  std::optional<bool> turned;
  if (words.size() > 3) turned = words[3] == "right";
  const int error = vnkPageFlip(page, turned);
  return error ? error : dkDocSave(doc, words[1]);
}

const DriverCommand kFlip(
    "flip IN OUT PAGE [right|left]\n"
    "         with the side from which text is read that a translation has just turned",
    3, 4, flip);
const DriverCommand kTranslateOut("translate-out IN OUT.xml|.txt [FIRST [LAST]] [marked]", 2, 5, translateOut);
const DriverCommand kTranslateIn("translate-in IN DATA OUT [fit]", 3, 4, translateIn);
const DriverCommand kTranslate("translate IN OUT LANGUAGE [FIRST [LAST]] [flip]", 3, 6, translate);

}  // namespace
