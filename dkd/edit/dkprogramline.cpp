/*
 * Reads a line's indent back from its laid-out place, if its paragraph is left-aligned.
 */
#include "dkd/edit/dkprogramline.h"

#include "dkd/layout/dktlplace.h"

std::optional<double> dkTLProgramIndent(const DKTLStory& story, std::uint32_t para, std::uint32_t line) {
  const DKTLParaProps& props = story.paras[para].props;
  const auto lineOf = [&story](std::uint32_t at) { return dkTLLineOf(story, {at, false}); };
  if (!props.keepLines || props.align != DKTLAlign::Left ||
      lineOf(dkTLParaStart(story, para)) == lineOf(story.paras[para].end - 1))
    return {};
  const DKTLLine& above = story.lines[line];
  // The push is this line's own and no part of the indent: x 120, push 30, box 72 give 18.
  return above.x - above.push.left - story.galleys[above.galley].box.left;
}
