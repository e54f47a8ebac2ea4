/*
 * Gives paragraphs an entity name by matching where they begin with where named lines of the page
 * begin. Names come from the tags of a line's first word and from the page's blocks, and are
 * gathered in one map by height before any paragraph is looked at. Paragraphs that begin at no
 * such place keep the entity they have.
 */
#include "corvan2/doc/content/contententities.h"

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"

namespace {

// Tags of the standard that say how a document is built, which its content shows by itself.
constexpr std::string_view kPlain[] = {
    "Annot", "Art",  "Div",   "Document", "Figure", "Form", "Formula", "H",    "H1",    "H2",       "H3",
    "H4",    "H5",   "H6",    "L",        "LBody",  "LI",   "Lbl",     "Link", "Part",  "P",        "Reference",
    "Sect",  "Span", "TBody", "TD",       "TFoot",  "TH",   "THead",   "TR",   "Table", "NonStruct"};

// Searches from the back, so the last telling name wins: of P, Aside, Span it skips Span and
// returns Aside. Empty when all are plain or nameless.
std::string tagOf(const std::vector<const DKDict*>& elements) {
  for (std::size_t i = elements.size(); i-- > 0;) {
    const DKName name = dkTagGetName(elements[i]);
    if (name && std::ranges::find(kPlain, name->view()) == std::end(kPlain)) return std::string(name->view());
  }
  return {};
}

}  // namespace

void vnkItemsNameEntities(VNKPageItems& items, const VNKPage& page) {
  // Equal heights keep the order of insertion, so for one line the tag, added first, is found
  // before the name of its block.
  std::multimap<double, std::pair<double, std::string>> named;  // places where lines begin, by their height
  const auto add = [&](const VNKLine& line, std::string entity) {
    const Point start = dkPointTransform({line.left, line.base}, page.turns[line.turn]);
    named.emplace(start.y, std::pair(start.x, std::move(entity)));
  };
  // What the author says comes first.
  if (const auto tags = vnkPageReadTags(items.page); !tags.empty())
    for (const VNKLine& line : page.lines)
      if (const auto found = tags.find(page.words[line.words.front()].text); found != tags.end())
        if (std::string tag = tagOf(found->second); !tag.empty()) add(line, std::move(tag));
  // Each line of a block is entered, as a paragraph may begin at any of them.
  for (const VNKBlock& block : page.blocks)
    if (block.entity != "Text")
      for (const std::uint32_t line : block.lines) add(page.lines[line], std::string(block.entity));
  if (named.empty()) return;
  for (std::size_t i = items.before; i < items.size(); ++i) {
    ParaInfo* para = items.GetPara(i);
    const Point start = items.starts[i];
    if (!para) continue;
    // Heights may differ by kVNKSamePlace either way; lines side by side share a height, so the
    // left edge decides between them.
    const auto end = named.upper_bound(start.y + kVNKSamePlace);
    const auto found = std::find_if(named.lower_bound(start.y - kVNKSamePlace), end,
                                    [&](const auto& each) { return vnkIsSamePlace(each.second.first, start.x); });
    if (found != end) para->entity = found->second.second;
  }
}
