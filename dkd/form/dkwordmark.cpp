#include "dkd/form/dkwordmark.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkformcreate.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/object/dknames.h"

std::unique_ptr<DKDoc> dkWordMarkCreate(istrview words) {
  constexpr double kWidth = 595, kHeight = 842;    // of an A4 page
  constexpr double kLength = 780, kHighest = 190;  // of the words along the diagonal, and of their letters
  constexpr double kTry = 100, kLine = 2;          // a size; how high its box is in letters
  std::unique_ptr<DKDoc> doc = dkDocCreate(kWidth, kHeight);
  DKBoxText how;
  how.style = {"F", kTry, "0.86 g"};
  how.align = 1;
  how.font = dkDocGetFontByName(doc.get(), "Arial-BoldMT");
  if (!how.font) how.font = dkDocGetDefaultFont(doc.get());
  if (!how.font) return nullptr;
  if (dkFontIsFromFile(how.font)) dkFontEmbedCharacters(how.font, words);
  const double length = dkBoxTextGetWidth(doc.get(), words, how);
  how.style.size = std::min(kHighest, length > 0 ? kTry * kLength / length : kHighest);

  DKLookContent look;
  const double angle = std::atan2(kHeight, kWidth), half = kLine * how.style.size / 2;
  look.Add({std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), kWidth / 2, kHeight / 2}, "cm");
  dkBoxTextAdd(doc.get(), words, how, {half, -kLength, -half, kLength}, look);

  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKDict* resources = dkDictMakeDict(page->dict, DKN.Resources);
  for (const auto& [name, font] : look.fonts) {
    DKDict* dict = font->dict();
    dkDictPut(dkDictMakeDict(resources, DKN.Font), dkNameCreate(name),
              DKObj::Ref(dict->ref ? dict->ref : dkDocAddObj(doc.get(), DKObj(dict))));
  }
  DKStream* content = dkStreamCreate(doc.get(), doc->pool, dkDictCreate(doc.get(), doc->pool), look.content);
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(content))));
  dkPageReadAnew(page);
  return doc;
}
