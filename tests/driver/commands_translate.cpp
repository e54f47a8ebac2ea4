// Commands that translate documents, and give their text to translators.
#include <cstdio>
#include <string>

#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/apertium.h"
#include "talvek3/translate/autotranslate.h"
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

const DriverCommand kTranslate("translate IN OUT LANGUAGE [FIRST [LAST]] [flip]", 3, 6, translate);

}  // namespace
