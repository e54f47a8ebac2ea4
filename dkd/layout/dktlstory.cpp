#include "dkd/layout/dktlstory.h"

#include <algorithm>
#include <unordered_map>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/ichartype.h"

std::uint32_t dkTLCountFirm(const DKTLStory& story, const DKTLLine& line) {
  std::uint32_t at = line.end;
  while (at > line.first && !(story.chars[at - 1].flags & DKTL_TAB)) --at;
  return at - line.first;
}

bool dkTLMayEndBehind(char32_t c) {
  return c == U'-' || (c >= 0x2010 && c <= 0x2014 && c != 0x2011) || vnkIsIdeograph(c);
}

void dkTLNotePage(DKTLStory& story, DKPage* page) {
  const auto isIt = [page](const DKTLPageSeen& seen) { return seen.page == page; };
  if (std::none_of(story.pages.begin(), story.pages.end(), isIt))
    story.pages.push_back({page, page->changeCount, dkPageGetContent(page)->life});
}

bool dkTLStoryIsCurrent(const DKTLStory& story) {
  return std::all_of(story.pages.begin(), story.pages.end(), [](const DKTLPageSeen& seen) {
    return !seen.life.expired() && seen.page->changeCount == seen.changeCount;
  });
}

double dkTLParaGetWidth(const DKTLStory& story, std::uint32_t para) {
  const DKTLPara& own = story.paras[para];
  if (own.props.width > 0) return own.props.width - own.props.start;
  const std::uint32_t first = story.lines[dkTLLineOf(story, {dkTLParaStart(story, para), false})].galley,
                      last = std::max(first, story.lines[dkTLLineOf(story, {own.end - 1, false})].galley);
  double width = 0;
  for (std::uint32_t i = first; i <= last; ++i) width += story.galleys[i].box.width();
  return width / (last - first + 1) - own.props.start - own.props.end;
}

double dkTLParaGetRight(const DKTLGalley& galley, const DKTLParaProps& props) {
  return props.width > 0 ? galley.box.left + props.width : galley.box.right - props.end;
}

double dkTLParaGetSize(const DKTLStory& story, std::uint32_t para) {
  std::unordered_map<std::uint16_t, std::uint32_t> counts;
  for (std::uint32_t i = dkTLParaStart(story, para); i < story.paras[para].end; ++i) ++counts[story.chars[i].style];
  const auto most =
      std::max_element(counts.begin(), counts.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
  return most == counts.end() ? 0 : dkTLStyleGetSize(story.styles[most->first]);
}

double dkTLParaGetLeading(const DKTLStory& story, std::uint32_t para, const DKTLParaProps& props) {
  const bool grows = props.leadingMode == DKTLLeading::AtLeast && props.leading > 0;
  return grows ? std::max(props.leading, dkTLParaGetSize(story, para)) : props.leading;
}

double dkTLCharWidth(const DKTLStory& story, const DKTLChar& c) {
  const bool blank = c.flags & (DKTL_GAP | DKTL_BLANK);
  if (c.adjust == 0 && (!blank || story.styles.empty())) return c.advance;
  const DKTLStyle& style = story.styles[c.style];
  const double spaced = blank && style.size != 0 ? style.wordSpace / style.size : 0;
  return c.advance + (spaced - c.adjust / 1000) * dkTLStyleUnit(style);
}

double dkTLGetMoveBefore(const DKTLStory& story, const DKTLLine& line, std::uint32_t blank) {
  if (blank == line.first || story.chars[blank - 1].flags & (DKTL_GAP | DKTL_BLANK | DKTL_TAB)) return 0;
  const DKTLChar& c = story.chars[blank - 1];
  return dkTLCharWidth(story, c) - static_cast<double>(c.advance);
}
