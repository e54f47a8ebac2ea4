#include "corvan2/flow/frames/storysource.h"

#include "corvan2/flow/frames/whitebehind.h"
#include "corvan2/page/lines/boldcopies.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/tables/knowncells.h"
#include "dkd/layout/dkemptyframes.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlstore.h"
#include "dkd/layout/dkwordparts.h"
#include "global/ichartype.h"

namespace {

DKTLSourceLine sourceLine(const VNKPage& page, const VNKLine& line) {
  DKTLSourceLine source;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    bool bold = false;
    for (const VNKCopy& copy : vnkWordGetCopies(page, word)) {
      source.copies.push_back({copy.text, copy.first, copy.end});
      bold |= copy.bold;
    }
    DKTLSpan* last = source.spans.empty() ? nullptr : &source.spans.back();
    if (last && !word.gap && last->text == word.text && last->end == word.first && last->bold == bold)
      last->end = word.end;
    else
      source.spans.push_back({word.text, word.first, word.end, word.gap, bold});
  }
  return source;
}

// The line behind one of a frame; `next` is the frame where its text goes on.
istr lineBehind(const VNKStoryPart& part, std::uint32_t i, const VNKStoryPart* next) {
  if (++i < part.get().lines.size()) return vnkLineText(*part.page, part.page->lines[part.get().lines[i]]);
  return next ? vnkLineText(*next->page, next->page->lines[next->get().lines.front()]) : istr();
}

// What ends a line that doesn't end its paragraph. Only the line behind it tells it in the file.
DKTLLineEnd lineEnd(const VNKStoryPart& part, std::uint32_t i, const DKTLParaProps& props, const VNKStoryPart* next) {
  const VNKPage& page = *part.page;
  const VNKGalley& galley = part.get();
  const VNKLine& line = page.lines[galley.lines[i]];
  const bool last = i + 1 == galley.lines.size();
  if (galley.frame) {
    const auto end = last ? galley.frame->lastLine : page.lines[galley.lines[i + 1]].stored->lineBefore;
    return end.value_or(last && line.hyphen ? DKTLLineEnd::Hyphen : DKTLLineEnd::Wrap);
  }
  if (props.keepLines) return DKTLLineEnd::Break;
  const bool joins = line.hyphen && vnkHyphenJoin(page.vocabulary, vnkLineText(page, line), lineBehind(part, i, next));
  return joins ? DKTLLineEnd::Hyphen : DKTLLineEnd::Wrap;
}

// An address that is wider than its cell is parted at whatever letter fills the line, and nothing else stands beside
// either part.
bool isAddressInParts(const VNKGalley& galley, const VNKLine& line, istrview text, istrview behind) {
  constexpr double kLetter = 0.6;  // ems
  return galley.place.cell >= 0 && dkTLIsAddress(text) && text.find(u' ') == istr::npos &&
         galley.box.right - line.right < kLetter * line.size && behind.find(u' ') == istrview::npos &&
         !behind.empty() && vnkIsLower(char32_t{behind[0]});
}

// Of two lines of a paragraph: 0 for as many as its letters tell, -1 for none.
int blanksBetween(const VNKPage& page, const VNKGalley& galley, const VNKLine& line, istrview behind) {
  const istr text = vnkLineText(page, line);
  if (line.hyphen && vnkHyphenHasBlank(page.vocabulary, text, behind)) return 1;
  if (dkTLAddressGoesOn(text, behind) || isAddressInParts(galley, line, text, behind)) return -1;
  return text.empty() || behind.empty() || vnkHaveBlankBetween(text.back(), behind.front()) ? 0 : -1;
}

// Those at the end of a paragraph, which no line behind it tells.
int blanksBehind(const DKTLSourceLine& line) {
  if (line.end < DKTLLineEnd::Break || line.spans.empty()) return 0;
  const DKTextLayout* layout = line.spans.back().text->layout;
  return layout && layout->reading ? layout->reading->blanksBehind : 0;
}

void endPara(DKTLSourceGalley& source, const VNKPara& para) {
  source.paras.push_back(para.props);
  source.dicts.push_back(para.dict);
}
void addEmptyParas(DKTLSourceGalley& source, const VNKPara& like, int count) {
  const bool overset = !source.lines.empty() && source.lines.back().overset;  // nobody sees what is below it either
  for (; count > 0; --count) {
    source.lines.push_back({{}, DKTLLineEnd::Para});
    source.lines.back().overset = overset;
    endPara(source, like);
  }
}

// A paragraph that begins in one frame and ends in another.
VNKPara joined(const VNKPara& begin, const VNKPara& rest) {
  VNKPara whole = begin;
  if (whole.dict) return whole;
  DKTLParaProps& props = whole.props;
  props.spaceAfter = rest.props.spaceAfter;
  if (rest.end - rest.first <= begin.end - begin.first) return whole;
  props.align = rest.props.align;  // more lines tell more
  props.start = rest.props.start;
  if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) props.first = 0;
  return whole;
}

// `goesOn`: its last paragraph ends in a frame behind it, which is `next` where the story has it. `before`: the
// beginning of the one that it goes on with.
DKTLSourceGalley sourceGalley(const VNKStoryPart& part, bool goesOn, const VNKStoryPart* next, const VNKPara* before) {
  const VNKPage& page = *part.page;
  const VNKGalley& galley = part.get();
  DKTLSourceGalley source;
  source.galley.page = page.page;
  source.galley.turn = page.turns[galley.turn];
  source.galley.box = galley.box;
  source.galley.lowest = galley.lowest;
  source.galley.around = galley.around;
  source.galley.boxesOver = galley.boxesOver;
  source.galley.running = galley.running;
  source.galley.cell = galley.cell;
  source.galley.ruled = galley.place.cell >= 0;
  if (galley.frame) {
    source.galley.id = galley.frame->id;
    source.galley.dict = galley.frame->others;
    source.galley.stored = galley.frame;
  }
  vnkGalleyNoteCell(page, galley, source.galley);
  for (const VNKPara& para : galley.paras) {
    const bool open = goesOn && &para == &galley.paras.back();
    addEmptyParas(source, para, para.emptyBefore);
    for (std::uint32_t i = para.first; i < para.end; ++i) {
      const VNKLine& line = page.lines[galley.lines[i]];
      source.lines.push_back(sourceLine(page, line));
      source.lines.back().overset = vnkLineIsOverset(page, line);
      if (galley.frame && i + 1 < galley.lines.size()) {
        const DKTextLayout& next = *page.lines[galley.lines[i + 1]].stored;
        source.lines.back().blanks = next.tabsBefore > 0 && next.blanksBefore == 0 ? -1 : next.blanksBefore;
      }
      source.lines.back().end = i + 1 == para.end && !open ? DKTLLineEnd::Para : lineEnd(part, i, para.props, next);
      if (!galley.frame && source.lines.back().end == DKTLLineEnd::Wrap)
        source.lines.back().blanks = blanksBetween(page, galley, line, lineBehind(part, i, next));
      if (const int blanks = blanksBehind(source.lines.back())) source.lines.back().blanks = blanks;
    }
    if (!open) endPara(source, before && &para == &galley.paras.front() ? joined(*before, para) : para);
  }
  if (galley.frame) addEmptyParas(source, galley.paras.back(), galley.frame->emptyBehind);
  return source;
}

}  // namespace

int vnkChainMakeStory(const VNKStoryChain& chain, const VNKStoryEnds& open, DKTLStory& story) {
  std::vector<DKTLSourceGalley> galleys;
  const VNKPara* before = nullptr;
  for (std::size_t i = 0; i < chain.size(); ++i) {
    const bool goesOn = i + 1 < chain.size() ? chain[i + 1].continues : open.para;
    const VNKStoryPart* next = i + 1 < chain.size() ? &chain[i + 1] : nullptr;
    galleys.push_back(sourceGalley(chain[i], goesOn, next, chain[i].continues ? before : nullptr));
    // A paragraph may fill whole frames.
    if (!chain[i].continues || chain[i].get().paras.size() > 1) before = &chain[i].get().paras.back();
    // A stored frame has given its neighbour a number.
    if (!chain[i].frame() && i > 0) galleys[i].galley.id = chain[i - 1].link(true);
    if (!chain[i].frame() && i + 1 < chain.size() && !galleys[i].galley.id)
      galleys[i].galley.id = chain[i + 1].link(false);
  }
  if (open.para) endPara(galleys.back(), chain.back().get().paras.back());
  if (double& white = galleys.back().paras.back().spaceAfter; white == 0 && !open.para && !chain.back().frame())
    white = vnkGalleyGetWhiteBehind(*chain.back().page, chain.back().get());
  if (const int error = dkTLCreateFromTexts(galleys, story)) return error;
  story.openBefore = open.before;
  story.openBehind = open.behind;
  story.paraOpen = open.para;
  story.patterns = vnkVocabularyGetPatterns(chain.front().page->vocabulary);
  dkTLReadEmptyFrames(story);
  dkTLStoreLayout(story, false);
  return 0;
}
