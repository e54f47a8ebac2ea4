#include "corvan2/doc/content/designedpages.h"

#include <algorithm>
#include <ranges>

#include "corvan2/doc/content/contentbackdrops.h"
#include "corvan2/doc/items/contentlooks.h"
#include "corvan2/doc/items/ditem.h"
#include "corvan2/doc/items/pageitems.h"

namespace {

// The letters of a page, and what they lose when its text flows.
struct Letters {
  std::size_t all = 0;
  std::size_t light = 0;  ///< that lose the dark ground behind them
  std::size_t boxed =
      0;                 ///< on drawings that lie behind them, and which other fonts leave; in boxes with round corners
  std::size_t bled = 0;  ///< on colours from one edge of the paper to the other, where no text that flows reaches
  std::size_t framed = 0;  ///< within lines around them that no item shows
  double up = 0;           ///< of the page: how much higher items stood than the end of those before them
};

using Grounds = std::span<const VNKTextGround>;

// Word has no round corners.
bool isRound(const Grounds& grounds, int page, const VNKTableCell& cell) {
  return cell.ground && std::ranges::any_of(grounds, [&](const VNKTextGround& ground) {
           return ground.round && ground.page == page && rectInsideTol(cell.box, ground.box, 1);
         });
}

// `grounded`: in a cell that keeps its ground. `inTable`: whose badges stay where they are.
void countLetters(const VNKContent& content, const DItem& item, bool grounded, bool inTable, const Grounds& grounds,
                  Letters& letters) {
  if (const auto* table = std::get_if<VNKTable>(&item.what))
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row) {
        const std::size_t before = letters.all;
        const bool round = isRound(grounds, item.page, cell);
        for (const DItem& each : cell.items)
          countLetters(content, each, grounded || (cell.ground && !round), inTable || !table->placed, grounds, letters);
        if (round) letters.boxed += letters.all - before;
      }
  const auto* para = std::get_if<ParaInfo>(&item.what);
  for (std::size_t i = 0; para && i < para->runs.size(); ++i) {
    const TextRun& run = para->runs[i];
    letters.all += run.text.size();
    const CharStyle& look = content.styles[static_cast<std::size_t>(run.style)];
    if (!grounded && vnkIsLight(look.colour)) letters.light += run.text.size();
    if (look.ground && !inTable) letters.boxed += run.text.size();  // badges and buttons
  }
}

bool hasGround(const DItem& item) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  return table && std::ranges::any_of(table->rows, [](const auto& row) {
           return std::ranges::any_of(row, [](const VNKTableCell& cell) { return cell.ground.has_value(); });
         });
}

// Of paragraphs that have several lines, also where they stand beside each other. Centred ones belong to a design.
std::size_t countRunning(const DItem& item) {
  constexpr double kLines = 2.5;
  std::size_t count = 0;
  if (const auto* table = std::get_if<VNKTable>(&item.what); table && table->placed)
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& each : cell.items) count += countRunning(each);
  const auto* para = std::get_if<ParaInfo>(&item.what);
  if (!para || item.turn != 0 || para->props.align == DKTLAlign::Centre ||
      item.box.height() < kLines * std::max(para->props.leading, 1.0))
    return count;
  for (const TextRun& run : para->runs) count += run.text.size();
  return count;
}

// Placed texts can't have notes in Word: the marks would lose theirs, and those of later pages would count anew.
bool hasNotes(const DItem& item) {
  const auto* para = std::get_if<ParaInfo>(&item.what);
  return para && std::ranges::any_of(para->runs, [](const TextRun& run) { return run.note >= 0; });
}

// On a band that runs to the edge of the paper. It stays where it is, and each text that follows another one there goes
// a little farther down in other fonts.
std::size_t countOnBands(const VNKContent& content, const VNKPageLook& page) {
  constexpr double kHighest = 0.4;  // of the page; the ground of all of it keeps its texts
  constexpr int kMost = 2;          // items: a name, and what stands below it
  std::size_t count = 0;
  for (const DItem& band : std::ranges::equal_range(content.backdrops, page.page, {}, &DItem::page)) {
    if (!vnkIsAtPageEdge(content, band) || band.box.height() > kHighest * page.height) continue;
    Letters letters;
    int items = 0;
    for (const DItem& item : std::ranges::equal_range(content.items, page.page, {}, &DItem::page)) {
      if (!rectHasPoint(band.box, rectCentre(item.box))) continue;
      countLetters(content, item, true, false, {}, letters);
      ++items;
    }
    if (items > kMost) count += letters.all;
  }
  return count;
}

// They stay tables without the box around them.
bool isTable(const DItem& item) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  return table && !table->placed;
}

// Tables show the lines around their cells, pictures all that is in them. Other fonts leave a drawing behind texts.
bool showsFrame(const DItem& item, const Rect& frame) {
  constexpr double kSame = 3;  // points
  const auto isShown = [&frame](const Rect& box) { return rectInsideTol(frame, box, kSame); };
  const auto* table = std::get_if<VNKTable>(&item.what);
  if (!table) return std::holds_alternative<PictureInfo>(item.what) && isShown(item.box);
  if (table->ruled && !table->onlyAcross && isShown(item.box)) return true;
  return std::ranges::any_of(table->rows, [&](const auto& row) {
    return std::ranges::any_of(row, [&](const VNKTableCell& cell) {
      return (cell.ground && isShown(cell.box)) ||
             std::ranges::any_of(cell.items, [&frame](const DItem& each) { return showsFrame(each, frame); });
    });
  });
}

std::size_t countFramed(const DItem& item, const Rect& frame) {
  std::size_t count = 0;
  if (const auto* table = std::get_if<VNKTable>(&item.what); table && !isTable(item))
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& each : cell.items) count += countFramed(each, frame);
  const auto* para = std::get_if<ParaInfo>(&item.what);
  for (std::size_t i = 0; para && rectHasPoint(frame, rectCentre(item.box)) && i < para->runs.size(); ++i)
    count += para->runs[i].text.size();
  return count;
}

// Columns of running text go on at the top of the page, and turned texts become upright.
Letters countLetters(const VNKContent& content, const VNKPageLook& page, const Grounds& grounds) {
  constexpr double kSame = 3;  // points
  Letters letters;
  const auto boxes = std::ranges::equal_range(content.backdrops, page.page, {}, &DItem::page);
  double bottom = page.height;
  VNKTextColumn column;
  Rect last;
  for (const DItem& item : std::ranges::equal_range(content.items, page.page, {}, &DItem::page)) {
    const std::size_t before = letters.all;
    countLetters(content, item, false, false, grounds, letters);
    const bool across = item.box.left < kSame && item.box.right > page.width - kSame,
               down = item.box.bottom < kSame && item.box.top > page.height - kSame;
    if ((across || down) && hasGround(item)) letters.bled += letters.all - before;
    const auto box = std::ranges::find_if(
        boxes, [&item](const DItem& each) { return rectHasPoint(each.box, rectCentre(item.box)); });
    if (box != boxes.end() && !isTable(item) && !vnkIsAtPageEdge(content, *box)) letters.boxed += letters.all - before;
    const bool beside = std::holds_alternative<PictureInfo>(item.what) && rectOverlapY(item.box, last);
    if (item.turn != 0 || beside) continue;
    last = item.box;
    if (item.column.count != column.count || item.column.number != column.number) bottom = page.height;
    column = item.column;
    if (item.box.top > bottom + kSame) letters.up += (item.box.top - bottom) / page.height;
    bottom = std::min(bottom, item.box.bottom);
  }
  return letters;
}

// Letters of a head or foot whose ground runs on to the edge of the paper: cells keep a part of it only.
std::size_t countOnBand(const VNKContent& content, const VNKPageLook& page, const DItem& item) {
  const auto isBand = [&](const DItem& backdrop) {
    return rectHasPoint(backdrop.box, rectCentre(item.box)) && vnkIsAtPageEdge(content, backdrop);
  };
  if (!hasGround(item) ||
      std::ranges::none_of(std::ranges::equal_range(content.backdrops, page.page, {}, &DItem::page), isBand))
    return 0;
  Letters letters;
  countLetters(content, item, false, false, {}, letters);
  return letters.all;
}

}  // namespace

void vnkContentFindDesigned(VNKContent& content, const std::map<int, int>& lost, std::span<const VNKTextGround> grounds,
                            std::span<const std::pair<int, Rect>> frames) {
  constexpr std::size_t kMost = 2500;  // letters: more are there to be read
  constexpr double kDark = 0.5;        // of them are light on a page that is dark throughout
  constexpr double kLight = 0.01, kBoxed = 0.08, kBled = 0.15, kFramed = 0.15;
  constexpr double kUp = 0.15, kTorn = 0.4;  // of the page; nobody can read such text when it flows, however much it is
  constexpr int kSigns = 5;
  constexpr double kLarge = 0.6;      // of the page: a frame around all of it
  constexpr std::size_t kFew = 1000;  // letters of an invitation or a menu; else the frame adorns what flows in it
  Letters heads;
  for (const std::vector<DItem>* items : {&content.header, &content.footer})
    for (const DItem& item : *items) countLetters(content, item, false, false, {}, heads);
  for (VNKPageLook& page : content.pages) {
    Letters letters = countLetters(content, page, grounds);
    letters.light += heads.light;
    for (const std::vector<DItem>* items : {&content.header, &content.footer})
      for (const DItem& item : *items) letters.bled += countOnBand(content, page, item);
    letters.boxed += countOnBands(content, page);
    for (const auto& [number, frame] : frames) {
      const auto items = std::ranges::equal_range(content.items, page.page, {}, &DItem::page);
      const auto isShown = [&frame](const DItem& item) { return showsFrame(item, frame); };
      const bool isLarge = rectArea(frame) > kLarge * page.width * page.height;
      if (number != page.page || (isLarge && letters.all > kFew) || std::ranges::any_of(items, isShown)) continue;
      for (const DItem& item : items) letters.framed += countFramed(item, frame);
    }
    std::size_t running = 0;
    for (const DItem& item : std::ranges::equal_range(content.items, page.page, {}, &DItem::page))
      running += countRunning(item);
    const bool torn =
        letters.up > kTorn &&
        std::ranges::none_of(std::ranges::equal_range(content.items, page.page, {}, &DItem::page), hasNotes);
    page.runs |= !torn && 2 * running > letters.all;
    const auto signs = lost.find(page.page);
    const auto areMore = [&letters](std::size_t count, double part) {
      return static_cast<double>(count) > part * static_cast<double>(letters.all);
    };
    page.designed =
        letters.all > 0 && (letters.all < kMost || torn || areMore(letters.light, kDark)) &&
        (areMore(letters.light, kLight) || areMore(letters.boxed, kBoxed) || areMore(letters.bled, kBled) ||
         areMore(letters.framed, kFramed) || letters.up > kUp || (signs != lost.end() && signs->second >= kSigns));
  }
}
