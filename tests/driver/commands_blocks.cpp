// What belongs together on pages: columns, blocks and their kinds.
#include <cstdio>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/pagestories.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "tests/driver/commands.h"

namespace {

// Looked up by the number of VNKBlockKind's value in block.kind, so the order has to follow that
// enum.
constexpr const char* kKinds[] = {"text",    "heading", "listing", "formula", "table",
                                  "picture", "box",     "note",    "running"};

// A block holds only numbers of lines in page.lines, so the page it was found on has to come
// along. Lines are joined by one space, with none before the first, and a block without lines
// gives an empty text.
std::string textOf(const VNKPage& page, const VNKBlock& block) {
  std::string text;
  for (const std::uint32_t line : block.lines)
    text += (text.empty() ? "" : " ") + istrtoUTF8(vnkLineText(page, page.lines[line]));
  return oneLine(text);
}

// The 1 is the place in the words where page numbers may begin, right after FILE.
int blocks(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* dkPage, int i) {
    VNKPage page = vnkPageAnalyse(dkPage);
    // Blocks are found with the help of up to kPagesAround pages nearby, and the analysis of the
    // page itself has to come first.
    vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
    for (std::size_t b = 0; b < page.blocks.size(); ++b) {
      const VNKBlock& block = page.blocks[b];
      const Rect& box = block.box;
      std::string kind = kKinds[static_cast<int>(block.kind)];
      // A level of 0 adds nothing, while a heading of level 2 is told as "heading2".
      if (block.heading) kind += std::to_string(block.heading);
      if (block.placed) kind += " placed";
      for (const std::uint32_t caption : block.captions) kind += " caption=" + std::to_string(caption);
      // Pages count from 1 here but blocks from 0, as in page.blocks, so that a number can be used
      // to find the block again in a debugger.
      std::printf("%d\t%zu\t%d\t%s\t%s\t%.0f %.0f %.0f %.0f\t%zu drawn\t%s\n", i + 1, b, block.column, kind.c_str(),
                  std::string(block.entity).c_str(), box.left, box.bottom, box.right, box.top, block.drawn.size(),
                  textOf(page, block).c_str());
    }
    return 0;
  });
}

// Articles, each with its blocks in one line.
int stories(DKDoc* doc, const Options&, const Words& words) {
  // Goes the way of blocks() first, then gathers the found blocks to stories; each of these
  // becomes one row.
  return forEachPage(doc, words, 1, [](DKPage* dkPage, int i) {
    VNKPage page = vnkPageAnalyse(dkPage);
    const VNKSurroundings around = vnkPageLookAround(page, kPagesAround);
    vnkPageFindBlocks(page, around);
    // Has to come after vnkPageFindBlocks, as stories refer to blocks by their number. The size
    // measured around the page is handed on, and an error here ends the command.
    if (const int error = vnkPageFindStories(page, around.size)) return error;
    for (const VNKStory& story : page.stories) {
      std::string text;
      // Printed by role, not by place on the page: headlines come before bylines, then what breaks
      // out, the body and the pictures. The lists hold numbers of page.blocks, and the entity in
      // brackets tells where each block starts.
      for (const auto* list : {&story.headlines, &story.bylines, &story.breakOuts, &story.body, &story.pictures})
        for (const std::uint32_t block : *list)
          text += "[" + std::string(page.blocks[block].entity) + "] " + textOf(page, page.blocks[block]) + " ";
      std::printf("%d\t%s\n", i + 1, text.c_str());
    }
    return 0;
  });
}

// What is read one after the other.
int frames(DKDoc* doc, const Options&, const Words& words) {
  // Needs no blocks: galleys are there as soon as the page is analysed, and are printed in the
  // order in which the page keeps them.
  return forEachPage(doc, words, 1, [](DKPage* dkPage, int i) {
    const VNKPage page = vnkPageAnalyse(dkPage);
    for (const VNKGalley& galley : page.galleys) {
      std::string text;
      for (const std::uint32_t line : galley.lines) text += " " + istrtoUTF8(vnkLineText(page, page.lines[line]));
      // A galley's box is kept in the space of its own turn. The matrix of that turn and the one
      // of the page are joined, so that boxes of turned text are printed in the same space as all
      // others.
      const Rect box = dkRectTransform(galley.box, dkMatrixConcat(page.turns[galley.turn], dkPageGetMatrix(dkPage)));
      std::printf("%d\t%.0f %.0f %.0f %.0f\t%zu lines%s%s\t%s\n", i + 1, box.left, box.bottom, box.right, box.top,
                  galley.lines.size(), galley.running ? " running" : "", galley.cell ? " cell" : "",
                  oneLine(text).c_str());
    }
    return 0;
  });
}

const DriverCommand kFrames(
    "frames FILE [FIRST [LAST]]\n"
    "         page, box and text of all frames, in reading order",
    1, 3, frames);
const DriverCommand kStories("stories FILE [FIRST [LAST]]", 1, 3, stories);
const DriverCommand kBlocks(
    "blocks FILE [FIRST [LAST]]\n"
    "         page, number, column, kind, entity, box and text of what belongs together",
    1, 3, blocks);

}  // namespace
