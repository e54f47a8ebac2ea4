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
#include "global/vnkmiddle.h"

namespace {

// The width of a letter, of which most words are multiples.
double findPitch(const VNKPage& page, const std::vector<const VNKLine*>& lines) {
  constexpr double kUsual = 0.6;  // ems
  constexpr double kLeast = 1;    // points; a damaged font may say that its letters have no width
  std::vector<double> widths;
  for (const VNKLine* line : lines)
    for (const std::uint32_t number : line->words)
      if (const VNKWord& word = page.words[number]; line->fixed && !word.blank && word.length > 0)
        widths.push_back((word.right - word.left) / word.length);
  if (widths.empty()) return std::max(kUsual * (lines.empty() ? 0 : lines.front()->size), kLeast);
  return std::max(vnkGetMiddle(std::move(widths)), kLeast);
}

std::vector<const VNKLine*> linesOf(const VNKPage& page, const VNKBlock& block) {
  std::vector<const VNKLine*> lines;
  for (const std::uint32_t line : block.lines) lines.push_back(&page.lines[line]);
  return lines;
}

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

namespace {

// Lines at one height, from left to right.
struct Row {
  Rect box;
  int parts = 0;  ///< that more than two blanks part
};

std::vector<Row> findRows(const VNKPage& page, const std::vector<const VNKLine*>& lines, double pitch) {
  constexpr double kBlanks = 2.5;
  std::vector<const VNKWord*> words;
  for (const VNKLine* line : lines)
    for (const std::uint32_t word : line->words)
      if (!page.words[word].blank) words.push_back(&page.words[word]);
  std::ranges::sort(words, std::greater(), &VNKWord::base);
  std::vector<Row> rows;
  for (auto first = words.begin(); first != words.end();) {
    const auto end = std::find_if(first, words.end(), [&](const VNKWord* word) {
      return !vnkIsInRow(word->base, (*first)->base, (*first)->size);
    });
    std::sort(first, end, [](const VNKWord* a, const VNKWord* b) { return a->left < b->left; });
    Row row{{(*first)->base + (*first)->size, (*first)->left, (*first)->base, (*first)->right}, 1};
    for (; first != end; ++first) {
      row.parts += (*first)->left - row.box.right > kBlanks * pitch;
      row.box.right = std::max(row.box.right, (*first)->right);
    }
    rows.push_back(row);
  }
  return rows;
}

// What line printers and old programs have written: all letters are as wide as each other, and blanks make the columns.
// Nothing else keeps these as well. Empty for other pages.
std::vector<Row> findTypedRows(const VNKPage& page, double& pitch) {
  constexpr double kMost = 0.95, kSame = 0.05;  // of its letters; of their size
  constexpr int kParts = 3;                     // of a line: two are a label with its text
  constexpr std::size_t kEach = 4;              // one line of so many has them
  std::vector<const VNKLine*> typed;
  double all = 0, fixed = 0;
  for (const VNKLine& line : page.lines) {
    all += line.right - line.left;
    if (!line.fixed || line.turn != page.mainTurn || std::fabs(line.size / page.mainSize - 1) > kSame) continue;
    fixed += line.right - line.left;
    typed.push_back(&line);
  }
  if (typed.empty() || fixed < kMost * all) return {};
  pitch = findPitch(page, typed);
  std::vector<Row> rows = findRows(page, typed, pitch);
  const auto parted = std::ranges::count_if(rows, [](const Row& row) { return row.parts >= kParts; });
  if (kEach * static_cast<std::size_t>(parted) < rows.size()) return {};
  return rows;
}

// Whole paragraphs of such lines, between two that are empty. Where lines part a table, that keeps its columns.
void findTyped(VNKPageItems& items, const VNKPage& page) {
  constexpr double kWhite = 1.5;  // lines
  const auto isDrawn = [](const VNKTableArea& table) { return table.annot || table.grid.ruled; };
  if (std::ranges::any_of(items.tables, isDrawn)) return;
  double pitch = 0;
  const std::vector<Row> rows = findTypedRows(page, pitch);
  if (rows.empty()) return;
  double leading = HUGE_VAL;
  for (std::size_t i = 1; i < rows.size(); ++i)
    leading = std::min(leading, rows[i - 1].box.bottom - rows[i].box.bottom);
  std::vector<Rect> boxes;
  for (std::size_t i = 0; i < rows.size(); ++i)
    if (i == 0 || rows[i - 1].box.bottom - rows[i].box.bottom > kWhite * leading)
      boxes.push_back(rows[i].box);
    else
      boxes.back() = rectUnion(boxes.back(), rows[i].box);
  for (const Rect& box : boxes) items.listings.push_back({items.GetShownBox(page, box), pitch});
  items.columns = {items.text};
  items.tables.clear();
}

}  // namespace

void vnkItemsFindListings(VNKPageItems& items, const VNKPage& page) {
  if (!items.options.onlyTables) findTyped(items, page);
  if (!items.listings.empty()) return;
  for (const VNKBlock& block : page.blocks)
    if (block.kind == VNKBlockKind::Listing && hasParts(page, block))
      items.listings.push_back({items.GetShownBox(page, block.box), findPitch(page, linesOf(page, block))});
}

void vnkItemsJoinListings(VNKPageItems& items) {
  DKMatrix toPage;
  if (!calcInverseMatrix(toPage, items.shown)) return;
  for (const auto& [box, pitch] : items.listings) {
    auto [parts, place] = items.Take([&](std::size_t i) {
      const ParaInfo* para = items.GetPara(i);
      return para && !para->runs.empty() && rectHasPoint(box, rectCentre(items[i].box));
    });
    if (parts.empty()) continue;
    DItem listing = joinParts(parts, pitch);
    DKTLParaProps& props = std::get<ParaInfo>(listing.what).props;
    props.start = props.first = std::max(listing.box.left - items.GetColumn(listing.box).left, 0.0);
    const Point start = dkPointTransform({listing.box.left, listing.box.top}, toPage);
    items.Insert(place, std::move(listing), start);
  }
}
