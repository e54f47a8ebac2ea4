#include "dkd/layout/dkreflow.h"

#include <utility>
#include <vector>

#include "dkd/layout/dkframelines.h"
#include "dkd/layout/dkparalines.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"

// Paragraphs that have come into a frame of another width may leave it again.
static void settle(DKTLStory& story, std::set<std::size_t> narrowed = {}) {
  constexpr int kMostPasses = 8;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    narrowed.merge(dkTLDealOutLines(story));
    if (narrowed.empty()) return;
    const std::vector<std::size_t> paras(narrowed.begin(), narrowed.end());
    narrowed.clear();
    dkTLBreakParas(story, paras, true, narrowed);
  }
  dkTLDealOutLines(story);
}

int dkTLReflow(DKTLStory& story, std::uint32_t from, std::uint32_t endPara) {
  if (story.lines.empty() || story.paras.empty()) return 0;
  std::set<std::size_t> narrowed;
  dkTLBreakParasFrom(story, dkTLParaOf(story, from), endPara, narrowed);
  settle(story, std::move(narrowed));
  return 0;
}

int dkTLReflowEdited(DKTLStory& story) {
  for (std::uint32_t i = 0; i < story.paras.size(); ++i) {
    if (!story.paras[i].edited) continue;
    story.paras[i].width = 0;
    if (const int error = dkTLReflow(story, dkTLParaStart(story, i))) return error;
  }
  return 0;
}

int dkTLReflowFrames(DKTLStory& story) {
  if (!story.lines.empty() && !story.paras.empty()) settle(story);
  return 0;
}

std::vector<DKTLDamage> dkTLTakeDamage(DKTLStory& story) {
  return std::exchange(story.damage, {});
}
