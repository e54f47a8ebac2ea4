// Where pages end, as their author's program would cut them anew.
#include <cstdio>

#include "corvan2/flow/tree/cuthabits.h"
#include "corvan2/flow/tree/striplearn.h"
#include "corvan2/page/tree/nodeslike.h"
#include "tests/driver/commands.h"

namespace {

// Things and items of a strip run side by side, so one index serves both. Only lines have letters
// to show; they are cut to 40 bytes to keep the row short.
std::string textOf(const VNKReadStrip& strip, std::size_t i) {
  if (strip.things[i].kind != VNKStripKind::Line) return "(drawn)";
  return oneLine(istrtoUTF8(vnkTextGetLetters(*strip.items[i].node))).substr(0, 40);
}

// The last thing of the first page, or the first one of the next.
std::size_t findEnd(const VNKReadStrip& strip, int page) {
  // The size of the list stands for "nothing found", which callers have to check before they use
  // the result as an index.
  std::size_t end = strip.things.size();
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const VNKStripThing& each = strip.things[i];
    // Asks the item for its page, not the thing, because items keep the page on which something
    // really stands even after the strip was cut anew.
    if (each.kind == VNKStripKind::Ground || strip.items[i].page != page) continue;
    // Positions grow down the strip. For page 0 the greatest end wins, so of things ending at 700
    // and 720 the second is taken; for the next page it is the smallest beginning.
    if (end == strip.things.size() || (page == 0 ? each.to > strip.things[end].to : each.from < strip.things[end].from))
      end = i;
  }
  return end;
}

// Whether the next page would begin there again, or with something above or below that.
const char* compare(const VNKReadStrip& strip) {
  // Only means something after vnkStripCut, which gives things their new pages. The first one that
  // differs decides: if it stood on page 0 and is now on page 1, the page would end earlier than
  // it does.
  for (std::size_t i = 0; i < strip.things.size(); ++i)
    if (strip.things[i].kind != VNKStripKind::Ground && strip.things[i].page != strip.items[i].page)
      return strip.things[i].page > strip.items[i].page ? "earlier" : "later";
  return "same";
}

// Prints at most one row for each page, about the break between it and the next one. Pages without
// such a break are passed over and the command goes on.
int breaks(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* page, int index) {
    const VNKPageTree tree = vnkPageMakeTree(page);
    const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*tree.root);
    const DKVisual* text = texts.empty() ? nullptr : texts[texts.size() / 2]->visuals.front();  // no head or foot
    // Two strips, because one is cut anew below while the other is handed to vnkStripLearn, which
    // should not see the result of that cut.
    VNKReadStrip strip{{page, 1, text, {}}}, explained{{page, 2, text, {}}};
    if (strip.pages.all.size() < 2) return 0;
    const std::optional<VNKCutHabits> known = vnkStripFindCutHabits(strip.pages);
    // The comma throws away the count that printf returns, as anything but 0 would be taken for an
    // error and end the run.
    if (!vnkStripRead(strip, known)) return std::printf("%d\tno strip\n", index + 1), 0;
    // Both ends are looked up before vnkStripCut gets the things, so they are those of the break
    // as it stands in the document.
    const std::size_t last = findEnd(strip, 0), next = findEnd(strip, 1);
    if (last == strip.things.size() || next == strip.things.size()) return 0;
    // What is left above the foot is compared with what the next thing would take, gap included.
    // With a foot at 700, the last end at 690 and the next at 704, there is room for 10 but 14
    // were needed.
    const double foot = strip.pages.HeightOf(0);
    vnkStripCut(strip.things, strip.pages.GetHeights(), strip.habits);
    const bool isKnown = vnkStripLearn(explained, known);
    // Moves the beginning of the second page to a distance from the top of the first: a beginning
    // of 5 with tops at 760 and 60 gives 705.
    const double begin = explained.pages[1].begin + explained.pages.TopOf(1) - explained.pages.TopOf(0);
    std::printf("%d\t%s\t%s\troom %.2f\tneeded %.2f\thead %.2f\tfoot %.2f\tbegin %.2f\t%s | %s\n", index + 1,
                compare(strip), isKnown ? "known" : "unknown", foot - strip.things[last].to,
                strip.things[next].to - strip.things[last].to, strip.items[next].at, strip.pages.FootOf(0), begin,
                textOf(strip, last).c_str(), textOf(strip, next).c_str());
    return 0;
  });
}

const DriverCommand kBreaks(
    "breaks FILE [FIRST [LAST]]\n"
    "         whether each page ends where its program would end it again or farther up or down (earlier, later), or\n"
    "         at least for a reason that is known, how much room is left there, what the next thing needed, how far\n"
    "         below the next head that stands, where text has to end, and how far below the head of this page the "
    "next\n"
    "         one began before they were cut",
    1, 3, breaks);

}  // namespace
