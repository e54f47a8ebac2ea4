// What a page and the next ones are before they are cut.
#include <cstdio>
#include <cstdlib>

#include "corvan2/flow/tree/cuthabits.h"
#include "corvan2/flow/tree/striplearn.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "tests/driver/commands.h"

namespace {

std::string textOf(const VNKReadStrip& strip, std::size_t i) {
  if (strip.things[i].kind != VNKStripKind::Line) return "";
  return oneLine(istrtoUTF8(vnkTextGetLetters(*strip.items[i].node))).substr(0, 40);
}

std::string tagsOf(const DKDict* element) {
  std::string said;
  for (; element && dkDictGetDict(element, DKN.P); element = dkDictGetDict(element, DKN.P))
    if (const DKName tag = dkTagGetName(element)) said = std::string(tag->view()) + " " + said;
  return said;
}

int strip(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* page, int) {
    const VNKPageTree tree = vnkPageMakeTree(page);
    const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*tree.root);
    const DKVisual* text = texts.empty() ? nullptr : texts[texts.size() / 2]->visuals.front();  // no head or foot
    VNKReadStrip strip{{page, 1, text, {}}};
    const bool known = vnkStripLearn(strip, vnkStripFindCutHabits(strip.pages));
    std::printf("%s", known ? "" : "nobody knows why it ends there\n");
    for (std::size_t i = 0; i < strip.things.size(); ++i) {
      const VNKStripThing& each = strip.things[i];
      const char* kind = each.kind == VNKStripKind::Line ? "line" : each.kind == VNKStripKind::Whole ? "whole" : "ground";
      std::printf("%d>%d\t%s\t%.1f to %.1f\tx %.1f to %.1f\tat %.1f\tpara %d\t", strip.items[i].page, each.page, kind,
                  each.from, each.to, each.left, each.right, strip.items[i].at, each.para);
      for (const auto& [name, value] :
           {std::pair("inset", each.inset), {"needs", each.needs}, {"keeps", each.keeps}, {"blank", each.blank}})
        if (value != 0) std::printf("%s %.1f ", name, value);
      std::printf("%s%s%s%s%s\t%s\t%s\n", each.parts ? "parts " : "", each.begins ? "begins " : "",
                  each.footless ? "footless " : "", each.empty ? "empty " : "", each.fits < HUGE_VAL ? "fits" : "",
                  tagsOf(strip.items[i].begins).c_str(), textOf(strip, i).c_str());
    }
    return 0;
  });
}

const DriverCommand kStrip("strip FILE [FIRST [LAST]]\n"
                           "         what each page and the next one were before they were cut: all things with their "
                           "places, and what is\n"
                           "         known about them",
                           1, 3, strip);

}  // namespace
