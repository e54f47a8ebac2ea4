/*
 * Blocks whose lines have parts side by side become single paragraphs in which blanks fill the
 * gaps. First the blocks of the page are searched, tables in their place are dropped, and the box
 * and letter width of each are kept. Later the paragraphs whose centres lie in such a box are
 * taken out, sorted into rows and joined, with distances divided by the letter width to get
 * numbers of blanks. So the listings must be found before they can be joined.
 */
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
  // Without words to measure, a line of 10 points gives 6, and a block without lines gives 1.
  if (widths.empty()) return std::max(kUsual * (lines.empty() ? 0 : lines.front()->size), kLeast);
  // Distances are divided by it, so it must not be zero.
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
      // One pair on about the same baseline is enough, the one beginning behind the end of the
      // other.
      return page.lines[other].left > line.right && vnkIsInRow(page.lines[other].base, line.base, line.size);
    });
  });
}

// As programs print them: blanks make their columns.
bool isTypedTable(const VNKPage& page, const VNKBlock& block) {
  return block.kind == VNKBlockKind::Table &&
         std::ranges::all_of(block.lines, [&page](std::uint32_t line) { return page.lines[line].fixed; });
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
      // The tab itself is counted, hence the 1. In a part 10 letters wide, "a", tab, "b" are 3, so
      // 8 blanks make it 10 again. From then on the difference is 0 and each further tab becomes
      // one blank.
      const double white = letters - static_cast<double>(countLetters(para)) + 1;
      run.text.replace(at, 1, static_cast<std::size_t>(std::max(white, 1.0)), u' ');
    }
}

// Adds the parts of one line, from left to right, to a listing that begins at `left`.
void addLine(std::span<DItem> parts, double left, double pitch, ParaInfo& listing) {
  // Blanks are counted from what stands to the left, so the order matters.
  std::ranges::sort(parts, {}, [](const DItem& part) { return part.box.left; });
  vnkParaEndLine(listing);
  double letters = 0;
  for (DItem& part : parts) {
    ParaInfo& para = std::get<ParaInfo>(part.what);
    replaceTabs(para, std::round(part.box.width() / pitch));
    // With a pitch of 6, a part 60 points from the left belongs in column 10; behind 4 letters it
    // gets 6 blanks.
    const double white = std::round((part.box.left - left) / pitch) - letters;
    // Parts behind others get at least one blank, even if they overlap, or their words would run
    // together. There must be a first run, which the choice of parts ensures.
    para.runs.front().text.insert(0, static_cast<std::size_t>(std::max(white, letters > 0 ? 1.0 : 0.0)), u' ');
    // Counted with the new blanks, so that the next part starts from the true column.
    letters += static_cast<double>(countLetters(para));
    listing.runs.insert(listing.runs.end(), para.runs.begin(), para.runs.end());
  }
}

// One paragraph of all its parts.
DItem joinParts(std::vector<DItem>& parts, double pitch) {
  std::ranges::stable_sort(parts, std::greater(), [](const DItem& part) { return part.box.bottom; });
  // A copy of the highest part, whose leading and other properties hold for the whole; its runs
  // are cleared below because they come once more with its line.
  DItem listing = parts.front();
  for (const DItem& part : parts) listing.box = rectAddRect(listing.box, part.box);
  ParaInfo& para = std::get<ParaInfo>(listing.what);
  para.runs.clear();
  para.props.keepLines = true;
  para.props.align = DKTLAlign::Left;
  para.props.spaceAfter = std::get<ParaInfo>(parts.back().what).props.spaceAfter;
  for (auto line = parts.begin(); line != parts.end();) {
    const auto end = std::find_if(line, parts.end(), [&](const DItem& part) {
      // Measured from the first part of the row, not from the one before, so that small steps
      // can't add up and draw the next row in.
      return part.box.bottom < line->box.bottom - kVNKInRow * para.props.leading;
    });
    addLine({line, end}, listing.box.left, pitch, para);
    line = end;
  }
  return listing;
}

}  // namespace

void vnkItemsFindListings(VNKPageItems& items, const VNKPage& page) {
  const bool sheet = items.options.onlyTables;
  for (const VNKBlock& block : page.blocks) {
    // Where only tables are wanted, typed ones stay tables.
    if (!(block.kind == VNKBlockKind::Listing || (!sheet && isTypedTable(page, block))) || !hasParts(page, block))
      continue;
    const Rect box = items.GetShownBox(page, block.box);
    const auto isOfIt = [&box](const VNKTableArea& table) { return rectHasPoint(box, rectCentre(table.box)); };
    const auto isDrawn = [&](const VNKTableArea& table) { return isOfIt(table) && (table.annot || table.grid.ruled); };
    if (!sheet && std::ranges::any_of(items.tables, isDrawn)) continue;  // its lines part it
    // Runs after the check for drawn tables, so a block that is skipped keeps its tables.
    if (!sheet) std::erase_if(items.tables, isOfIt);
    items.listings.push_back({box, findPitch(page, linesOf(page, block))});
  }
}

void vnkItemsJoinListings(VNKPageItems& items) {
  DKMatrix toPage;
  // Places are kept in the space of the page, which can't be found without the inverse; then the
  // parts stay as they are.
  if (!calcInverseMatrix(toPage, items.shown)) return;
  for (const auto& [box, pitch] : items.listings) {
    auto [parts, place] = items.Take([&](std::size_t i) {
      const ParaInfo* para = items.GetPara(i);
      // Paragraphs without runs stay out, since joining needs a first run in each part.
      return para && !para->runs.empty() && rectHasPoint(box, rectCentre(items[i].box));
    });
    if (parts.empty()) continue;
    DItem listing = joinParts(parts, pitch);
    DKTLParaProps& props = std::get<ParaInfo>(listing.what).props;
    // Both are the same, so that the first line begins where the others do, and never left of the
    // column.
    props.start = props.first = std::max(listing.box.left - items.GetColumn(listing.box).left, 0.0);
    const Point start = dkPointTransform({listing.box.left, listing.box.top}, toPage);
    items.Insert(place, std::move(listing), start);
  }
}
