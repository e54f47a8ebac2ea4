/*
 * Builds a document of one page with words along its rising diagonal: it measures them at a trial
 * size, scales that to fit, and writes text and fonts into the page's dictionary.
 */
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

std::unique_ptr<DKDoc> dkWordMarkCreate(istrview words, double width, double height) {
  constexpr double kLength = 0.76, kHighest = 0.32;  // of the diagonal for the words, of the short side for a letter
  constexpr double kTry = 100, kLine = 2;            // a size; how high its box is in letters
  std::unique_ptr<DKDoc> doc = dkDocCreate(width, height);
  DKBoxText how;
  how.style = {"F", kTry, "0.86 g"};
  how.align = 1;
  how.font = dkDocGetFontByName(doc.get(), "Arial-BoldMT");
  if (!how.font) how.font = dkDocGetDefaultFont(doc.get());
  if (!how.font) return nullptr;
  if (dkFontIsFromFile(how.font)) dkFontEmbedCharacters(how.font, words);
  // Width grows with size, so one measurement is enough. On a page of 600 by 800 the diagonal is
  // 1000 and `room` 760; words 950 long at size 100 get size 80, below the limit of 0.32 * 600 =
  // 192.
  const double length = dkBoxTextGetWidth(doc.get(), words, how), room = kLength * std::hypot(width, height);
  how.style.size = kHighest * std::min(width, height);
  if (length > 0) how.style.size = std::min(how.style.size, kTry * room / length);

  DKLookContent look;
  const double angle = std::atan2(height, width), half = kLine * how.style.size / 2;
  look.Add({std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), width / 2, height / 2}, "cm");
  // The matrix has moved the origin to the middle of the page, so the box lies evenly around it,
  // twice `room` wide.
  dkBoxTextAdd(doc.get(), words, how, {half, -room, -half, room}, look);

  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKDict* resources = dkDictMakeDict(page->dict, DKN.Resources);
  for (const auto& [name, font] : look.fonts) {
    DKDict* dict = font->dict();
    dkDictPut(dkDictMakeDict(resources, DKN.Font), dkNameCreate(name),
              DKObj::Ref(dict->ref ? dict->ref : dkDocAddObj(doc.get(), DKObj(dict))));
  }
  DKStream* content = dkStreamCreate(doc.get(), doc->pool, dkDictCreate(doc.get(), doc->pool), look.content);
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(content))));
  // The page was fetched before its dictionary got Resources and Contents.
  dkPageReadAnew(page);
  return doc;
}
