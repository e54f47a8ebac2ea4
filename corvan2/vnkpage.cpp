#include "corvan2/vnkpage.h"

#include <algorithm>

#include "corvan2/vnkdoc.h"

VNKPage vnkPageAnalyse(DKPage* page) {
  VNKPage result;
  result.page = page;
  vnkPageFindWords(result);
  vnkPageFindLines(result);
  const VNKSurroundings around = vnkPageLookAround(result);
  vnkPageFindGalleys(result, around);
  vnkPageFindParas(result, around);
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

istr vnkParaText(const VNKPage& page, const VNKGalley& galley, const VNKPara& para) {
  istr text;
  for (std::uint32_t i = para.first; i < para.end; ++i) {
    const VNKLine& line = page.lines[galley.lines[i]];
    text += vnkLineText(page, line);
    if (i + 1 == para.end) break;
    if (line.hyphen && !para.props.keepLines)
      text.pop_back();
    else
      text += u' ';
  }
  return text;
}

Rect vnkParaBox(const VNKPage& page, const VNKGalley& galley, const VNKPara& para) {
  const VNKLine& first = page.lines[galley.lines[para.first]];
  Rect box{first.top, first.left, first.bottom, first.right};
  for (std::uint32_t i = para.first; i < para.end; ++i) {
    const VNKLine& line = page.lines[galley.lines[i]];
    box = {std::max(box.top, line.top), std::min(box.left, line.left), std::min(box.bottom, line.bottom),
           std::max(box.right, line.right)};
  }
  return box;
}
