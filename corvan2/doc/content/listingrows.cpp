#include "corvan2/doc/content/listingrows.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/doc/items/paratext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

bool hasParts(const VNKPage& page, const VNKBlock& block) {
  return std::ranges::any_of(block.lines, [&](std::uint32_t number) {
    const VNKLine& line = page.lines[number];
    return std::ranges::any_of(block.lines, [&](std::uint32_t other) {
      return page.lines[other].left > line.right && vnkIsInRow(page.lines[other].base, line.base, line.size);
    });
  });
}

std::size_t countLetters(const ParaInfo& para) {
  std::size_t count = 0;
  for (const TextRun& run : para.runs) count += run.text.size();
  return count;
}

// The width of a letter; all have the same.
double findPitch(const VNKPageItems& items, const std::vector<DItem>& parts) {
  constexpr double kUsual = 0.6;  // ems
  constexpr double kLeast = 1;    // points; a damaged font may say that its letters have no width
  double width = 0, letters = 0;
  for (const DItem& part : parts) {
    const ParaInfo& para = std::get<ParaInfo>(part.what);
    const bool tabs =
        std::ranges::any_of(para.runs, [](const TextRun& run) { return run.text.find(u'\t') != istr::npos; });
    if (tabs || !items.content.styles[static_cast<std::size_t>(para.runs.front().style)].fixed) continue;
    width += part.box.width();
    letters += static_cast<double>(countLetters(para));
  }
  return std::max(letters > 0 ? width / letters : kUsual * items.GetSize(std::get<ParaInfo>(parts.front().what)),
                  kLeast);
}

// Its first tab becomes as many blanks as there was room for, others one.
void replaceTabs(ParaInfo& para, double letters) {
  for (TextRun& run : para.runs)
    for (std::size_t at; (at = run.text.find(u'\t')) != istr::npos;) {
      const double white = letters - static_cast<double>(countLetters(para)) + 1;
      run.text.replace(at, 1, static_cast<std::size_t>(std::max(white, 1.0)), u' ');
    }
}

// Adds the parts of one line, from left to right, to a listing that begins at `left`.
void addLine(std::span<DItem> parts, double left, double pitch, ParaInfo& listing) {
  std::ranges::sort(parts, {}, [](const DItem& part) { return part.box.left; });
  vnkParaEndLine(listing);
  double letters = 0;
  for (DItem& part : parts) {
    ParaInfo& para = std::get<ParaInfo>(part.what);
    replaceTabs(para, std::round(part.box.width() / pitch));
    const double white = std::round((part.box.left - left) / pitch) - letters;
    para.runs.front().text.insert(0, static_cast<std::size_t>(std::max(white, letters > 0 ? 1.0 : 0.0)), u' ');
    letters += static_cast<double>(countLetters(para));
    listing.runs.insert(listing.runs.end(), para.runs.begin(), para.runs.end());
  }
}

// One paragraph of all its parts.
DItem joinParts(std::vector<DItem>& parts, double pitch) {
  std::ranges::stable_sort(parts, std::greater(), [](const DItem& part) { return part.box.bottom; });
  DItem listing = parts.front();
  for (const DItem& part : parts) listing.box = rectAddRect(listing.box, part.box);
  ParaInfo& para = std::get<ParaInfo>(listing.what);
  para.runs.clear();
  para.props.keepLines = true;
  para.props.align = DKTLAlign::Left;
  para.props.spaceAfter = std::get<ParaInfo>(parts.back().what).props.spaceAfter;
  for (auto line = parts.begin(); line != parts.end();) {
    const auto end = std::find_if(line, parts.end(), [&](const DItem& part) {
      return part.box.bottom < line->box.bottom - kVNKInRow * para.props.leading;
    });
    addLine({line, end}, listing.box.left, pitch, para);
    line = end;
  }
  return listing;
}

}  // namespace

void vnkItemsFindListings(VNKPageItems& items, const VNKPage& page) {
  for (const VNKBlock& block : page.blocks)
    if (block.kind == VNKBlockKind::Listing && hasParts(page, block))
      items.listings.push_back(items.GetShownBox(page, block.box));
}

void vnkItemsJoinListings(VNKPageItems& items) {
  DKMatrix toPage;
  if (!calcInverseMatrix(toPage, items.shown)) return;
  for (const Rect& box : items.listings) {
    auto [parts, place] = items.Take([&](std::size_t i) {
      const ParaInfo* para = items.GetPara(i);
      return para && !para->runs.empty() && rectHasPoint(box, rectCentre(items[i].box));
    });
    if (parts.empty()) continue;
    DItem listing = joinParts(parts, findPitch(items, parts));
    DKTLParaProps& props = std::get<ParaInfo>(listing.what).props;
    props.start = props.first = std::max(listing.box.left - items.GetColumn(listing.box).left, 0.0);
    const Point start = dkPointTransform({listing.box.left, listing.box.top}, toPage);
    items.Insert(place, std::move(listing), start);
  }
}
