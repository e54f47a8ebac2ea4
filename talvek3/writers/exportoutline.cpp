/*
 * Gives a text its list of bookmarks. Headings become outline entries with fresh targets where the
 * document has no outline, then the outline becomes a headline and bulleted paragraphs that link
 * to those targets. Both steps share the target counter and lists of `content`, so the headings
 * have to be dealt with first.
 */
#include "talvek3/writers/exportoutline.h"

#include <algorithm>

#include "talvek3/writers/docxstyles.h"

void exportLeadToHeadings(VNKContent& content) {
  if (!content.outline.empty()) return;
  for (DItem& item : content.items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para || para->heading == 0) continue;
    istr title;
    for (const TextRun& run : para->runs) title += run.text;
    std::ranges::replace(title, u'\u2028', u' ');
    item.targets.push_back(content.targets);
    // Headings count from 1 and outline levels from 0. The counter moves on so that the next
    // heading gets another target.
    content.outline.push_back({title, para->heading - 1, content.targets++});
  }
}

static int addStyle(VNKContent& content, const CharStyle& style) {
  const auto found = std::ranges::find(content.styles, style);
  const auto place = static_cast<int>(found - content.styles.begin());
  if (found == content.styles.end()) content.styles.push_back(style);
  return place;
}

std::vector<DItem> exportListOutline(VNKContent& content) {
  constexpr double kIndent = 18;
  constexpr int kDeepest = 9;
  const DocxStyles usual = docxFindStyles(content);
  const int letters = addStyle(content, usual[0].letters);
  std::vector<DItem> list;
  std::vector<int> open;  // levels of the entries around one: those without a place leave none
  for (const VNKOutline& entry : content.outline) {
    if (entry.target < 0 || entry.title.find_first_not_of(u" \u00A0") == istr::npos) continue;
    while (!open.empty() && open.back() >= entry.level) open.pop_back();
    // The depth is the size of this stack, not the stored level: levels 0, 2, 2, 1 give depths 1,
    // 2, 2, 2.
    open.push_back(entry.level);
    ParaInfo para;
    // The link is added further down, at the place that this number names.
    para.runs = {{.text = entry.title, .style = letters, .link = static_cast<int>(content.links.size())}};
    para.label = u"•";
    para.entity = "Bookmark";
    para.firstItem = list.empty();
    para.props.list = DKTLList::Bullets;
    para.props.level = static_cast<std::uint8_t>(std::min<int>(static_cast<int>(open.size()), kDeepest));
    para.props.start = kIndent * para.props.level;
    content.links.push_back({{}, entry.target});
    list.push_back({.what = para});
  }
  // One entry alone gives no list.
  if (list.size() < 2) return {};
  ParaInfo title;
  constexpr int kLevel = 2;
  title.heading = kLevel;
  title.runs = {{u"Bookmarks", addStyle(content, usual[kLevel].letters)}};
  list.insert(list.begin(), {.what = title});
  return list;
}
