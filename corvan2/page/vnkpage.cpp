#include "corvan2/page/vnkpage.h"

#include "corvan2/page/surroundings.h"
#include "dkd/edit/dkpageredact.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"

VNKPage vnkPageAnalyse(DKPage* page, bool alone) {
  VNKPage result;
  result.page = page;
  if (dkPageGetContent(page)->cut) return result;  // nobody would wait for its end
  dkPageCheckFrames(page);
  result.redacted = dkPageGetRedactBoxes(page);
  vnkPageFindWords(result);
  if (!alone) vnkPageDropCopies(result);
  vnkPageFindLines(result);
  if (vnkPageDropTornFrames(result)) vnkPageFindLines(result);
  const VNKSurroundings around = vnkPageLookAround(result, alone ? 0 : kPagesAround);
  vnkPageFindGalleys(result, around);
  vnkPageFindParas(result, around);
  vnkPageFindRoom(result, around);
  vnkPageFindCells(result);
  if (!alone) vnkPageAddFromRight(result);
  vnkPageSortGalleys(result);
  return result;
}

istr vnkLineText(const VNKPage& page, const VNKLine& line) {
  istr text;
  bool white = false;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    if ((white || word.gap) && !word.blank && !text.empty()) text += word.tab ? u'\t' : u' ';
    white = word.blankBehind || (white && word.blank);
    text += vnkWordText(page, word);
  }
  return text;
}
