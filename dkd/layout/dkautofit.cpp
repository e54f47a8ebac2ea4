// Shrinking and stretching are one number between 0, the text as it was written, and 1, as far as it may be changed;
// letters, lines and spacing go there together. Adjusting has such a number for each of them. It is found by halving,
// with a full layout for each try.
//
// How far a text was changed is stored with it, so it can always be taken back, also by somebody else.

#include "dkd/layout/dkautofit.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <span>
#include <unordered_set>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkfitsettings.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkparachange.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr int kSteps = 128, kFineSteps = 1024;  // of a fit; lines add up, so their distance needs the fine ones
constexpr double kLeastSize = 1;                // points that letters keep when some are taken off
constexpr double kFree = 0.2;                   // of a line's height: less white space than that is none

const DKName kWrittenSize = dkNameCreate("VelnoFontSize"), kValue = dkNameCreate("v");
const DKName kTextScale = dkNameCreate("TS"), kFontAdjust = dkNameCreate("FontAdjust"),
             kAbsMinFontSize = dkNameCreate("AbsMinFontSize"), kLeadingAdjust = dkNameCreate("LeadingAdjust"),
             kParaAdjust = dkNameCreate("ParaAdjust"), kCharSpaceAdjust = dkNameCreate("CharSpaceAdjust"),
             kWordSpaceAdjust = dkNameCreate("WordSpaceAdjust"), kFittedPara = dkNameCreate("FittedPara");

// A text that is adjusted says "Full", and the place of what doesn't fill its frame by a letter.
const DKName kVAlign = dkNameCreate("VAlign"), kFull = dkNameCreate("Full"), kAlignment = dkNameCreate("Alignment");
const struct {
  DKName name;
  int letter;
} kVAligns[] = {{dkNameCreate("Top"), 'T'}, {dkNameCreate("Middle"), 'M'}, {dkNameCreate("Bottom"), 'B'}};

bool isAdjusted(const DKTLGalley& galley) {
  return dkDictGetName(galley.dict, kVAlign) == kFull;
}
void putVAlign(DKTLGalley& galley, DKTLVAlign align, bool adjusted) {
  DKDict* dict = dkTLGalleyOwnDict(galley);
  const auto& wanted = kVAligns[static_cast<int>(align)];
  dkDictPut(dict, kVAlign, DKObj(adjusted ? kFull : wanted.name));
  if (adjusted)
    dkDictPut(dict, kAlignment, DKObj(wanted.letter));
  else
    dkDictRemove(dict, kAlignment);
}

double bottomOf(const DKTLLine& line) {
  return line.y + static_cast<double>(line.descent);
}

// ---- Fitting

// How far a text differs from how it was written.
struct Scale {
  double size = 1, points = 0;          ///< times its size, and points on top of that
  double leading = 1, paraSpace = 0;    ///< the leading beyond that of the size; points between paragraphs
  double charSpace = 0, wordSpace = 0;  ///< in parts of the size
};

class Fit {
 public:
  Fit(DKTLStory& story, std::uint32_t only, bool words)
      : story_(story), settings_(dkTLStoryGetAutofitSettings(story)), words_(words) {
    const DKDict* dict = story.galleys.front().dict;
    const std::int64_t fitted = dkDictGetInt(dict, kFittedPara);
    if (only == kDKTLAllParas && fitted > 0) only = static_cast<std::uint32_t>(fitted - 1);
    if (only < story.paras.size()) first_ = only, end_ = only + 1;
    now_.size = dkTLFitReadFactor(dict, kTextScale, 1);
    now_.points = dkTLFitReadPoints(dict, kFontAdjust);
    now_.leading = dkTLFitReadFactor(dict, kLeadingAdjust, 1);
    now_.paraSpace = dkTLFitReadPoints(dict, kParaAdjust);
    now_.charSpace = dkTLFitReadSpace(dict, kCharSpaceAdjust);
    now_.wordSpace = dkTLFitReadSpace(dict, kWordSpaceAdjust);
    // Somebody has made letters smaller than what was added to them.
    if (smallest() - now_.points < kLeastSize) now_.points = 0;
    if (now_.points < 0) findStopped();
  }

  int Run() {
    if (const int error = dkTLCheckEditable(story_)) return error;
    for (std::uint32_t i = first_; i < end_; ++i) dkTLParaTouch(story_, i);
    for (DKTLLine& line : story_.lines)
      if (changes(line)) dkTLLineTouch(story_, line);
    found_ = {story_.chars, story_.lines, story_.paras, story_.galleys, story_.styles.size()};
    lay({});
    if (settings_.adjust)
      adjust();
    else if (isOverset() && settings_.shrink)
      shrink();
    else if (!isOverset() && settings_.stretch && hasRoom())
      stretch();
    store();
    return 0;
  }

 private:
  Scale shrunk(int step, double space) const {
    const double part = static_cast<double>(step) / kSteps;
    return {.size = settings_.shrinkFonts ? 1 + part * (std::min(limits_.minFontSize, 1.0) - 1) : 1,
            .leading = settings_.shrinkLeading ? 1 + part * (std::min(limits_.minLeading, 1.0) - 1) : 1,
            .charSpace = space};
  }
  // Words part twice as far as letters do, or they would seem to run together.
  Scale stretched(int step, double space) const {
    const double part = static_cast<double>(step) / kSteps;
    return {.size = settings_.stretchFonts ? 1 + part * (std::max(limits_.maxFontSize, 1.0) - 1) : 1,
            .leading = settings_.stretchLeading ? 1 + part * (std::max(limits_.maxLeading, 1.0) - 1) : 1,
            .charSpace = space,
            .wordSpace = 2 * space};
  }

  void shrink() {
    const double tightest = settings_.charSpace ? std::min(limits_.minCharSpace, 0) / 1000.0 : 0;
    const int step = findStep(kSteps, [&](int each) {
      lay(shrunk(each, tightest));
      return !isOverset();
    });
    if (isOverset()) return;
    findStep(kSteps, [&](int each) {
      lay(shrunk(step, tightest * each / kSteps));
      return !isOverset();
    });
  }

  void stretch() {
    const double widest = settings_.charSpace ? std::max(limits_.maxCharSpace, 0) / 1000.0 : 0;
    const int step = findStep(kSteps, [&](int each) {
      lay(stretched(kSteps - each, 0));
      return !isOverset();
    });
    findStep(kSteps, [&](int each) {
      lay(stretched(kSteps - step, widest * (kSteps - each) / kSteps));
      return !isOverset();
    });
  }

  // What is seen least changes first. Each goes as far as it must, or as it may, and stays there for the next one.
  void adjust() {
    const bool overset = isOverset();
    if (!overset && settings_.onlyIfOverset) return;
    Scale wanted;
    const auto search = [&](bool may, double Scale::*value, double least, double most, int steps) {
      if (!may || (overset ? !isOverset() : !hasRoom())) return;
      const double from = wanted.*value, to = overset ? std::min(least, from) : std::max(most, from);
      findStep(steps, [&](int step) {
        wanted.*value = from + (to - from) * (overset ? step : steps - step) / steps;
        lay(wanted);
        return !isOverset();
      });
    };
    const DKTLAutofitSettings& may = settings_;
    search(may.wordSpace, &Scale::wordSpace, limits_.minWordSpace / 1000.0, limits_.maxWordSpace / 1000.0, kSteps);
    search(may.charSpace, &Scale::charSpace, limits_.minCharSpace / 1000.0, limits_.maxCharSpace / 1000.0, kSteps);
    search(may.leading, &Scale::leading, limits_.minLeading, limits_.maxLeading, kFineSteps);
    search(may.paraSpace, &Scale::paraSpace, limits_.minParaSpace, limits_.maxParaSpace, kFineSteps);
    // Whole points only, and no letter goes below the least size.
    const double least = std::ceil(std::max(limits_.minFontSize, std::min(floor() - smallest(), 0.0))),
                 most = std::floor(limits_.maxFontSize), points = overset ? -least : most;
    if (points >= 1) search(may.fontSize, &Scale::points, least, most, static_cast<int>(points));
  }

  // The first step that fits, or the last one; it is laid out then.
  template <class Fits>
  static int findStep(int steps, const Fits& fits) {
    if (fits(0)) return 0;
    if (!fits(steps)) return steps;  // nor does anything between, mostly while people type
    int tooLittle = 0, enough = steps;
    while (enough - tooLittle > 1) {
      const int middle = (tooLittle + enough) / 2;
      (fits(middle) ? enough : tooLittle) = middle;
    }
    fits(enough);
    return enough;
  }

  bool isOverset() const {
    return std::ranges::any_of(story_.galleys, &DKTLGalley::overset) || (words_ && dkTLStoryHasLongWord(story_));
  }
  // Also above text that stands in the middle or at the bottom.
  bool hasRoom() const {
    const auto number = static_cast<std::uint32_t>(story_.galleys.size() - 1);
    const DKTLGalley& galley = story_.galleys.back();
    const DKTLLine& last = story_.lines.back();
    if (last.galley != number) return true;  // nothing stands in it
    double room = bottomOf(last) - galley.box.bottom;
    if (dkTLGalleyGetVAlign(galley) != DKTLVAlign::Top)
      room += galley.box.top - dkTLLineGetBox(dkTLGalleyGetLines(story_, number).front()).top;
    return room > kFree * static_cast<double>(last.ascent);
  }

  bool isAll() const { return end_ - first_ == story_.paras.size(); }
  bool changes(const DKTLLine& line) const {
    const std::uint32_t para = dkTLParaOf(story_, line.first);
    return para >= first_ && para < end_;
  }

  // Of all sizes that its letters have now, in points.
  double smallest() const {
    double size = HUGE_VAL;
    std::vector<bool> seen(story_.styles.size());
    for (const DKTLChar& c : story_.chars) {
      if (!seen[c.style]) size = std::min(size, dkTLStyleGetSize(story_.styles[c.style]));
      seen[c.style] = true;
    }
    return size;
  }

  // That no letter goes below.
  double floor() const { return std::max(kLeastSize, dkTLFitReadPoints(story_.galleys.front().dict, kAbsMinFontSize)); }

  // Other programs take points off all letters and stop some at the least size. Before those they say in which one they
  // were written.
  void findStopped() {
    const std::unordered_set<const DKVisual*> own(story_.homes.begin(), story_.homes.end());
    for (const DKTLPageSeen& seen : story_.pages) {
      const DKGroup* root = dkPageGetContent(seen.page)->root;
      double written = 0;
      for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
        const auto* mark = each->kind == DKVisualKind::Mark ? static_cast<const DKMark*>(each) : nullptr;
        if (mark && mark->tag == kWrittenSize)
          written = dkDictGetReal(mark->properties.asDict(), kValue);
        else if (written > floor() && written + now_.points < floor() && own.contains(each))
          stopped_ = written;
      }
    }
  }

  // ---- One try

  // Lines that flow on into another frame may stay there, so each one begins with the same lines.
  void lay(const Scale& wanted) {
    story_.chars = found_.chars;
    story_.lines = found_.lines;
    story_.paras = found_.paras;
    story_.galleys = found_.galleys;
    story_.styles.resize(found_.styles);  // nobody needs those of the last try
    if (isAll()) keepTops(wanted);
    setParas(wanted);
    setLetters(wanted);
    for (DKTLGalley& galley : story_.galleys) galley.box.bottom = galley.foot = galley.lowest;
    laid_ = wanted;
    dkTLReflow(story_, dkTLParaStart(story_, first_), end_);  // all others keep their author's lines
  }

  // Times what letters of this size have now.
  double growthOf(double size, const Scale& wanted) const {
    constexpr double kSame = 0.01;
    const bool stopped = stopped_ > 0 && std::fabs(size - floor()) < kSame;
    const double written = stopped ? stopped_ : (size - now_.points) / now_.size;
    return written > 0 ? (written * wanted.size + wanted.points) / size : wanted.size / now_.size;
  }

  // The letters of first lines stay below the upper edge; their baselines move.
  void keepTops(const Scale& wanted) {
    const DKTLLine* before = nullptr;
    for (const DKTLLine& line : story_.lines) {
      if (!before || before->galley != line.galley) {
        const double growth = growthOf(static_cast<double>(line.size), wanted);
        story_.galleys[line.galley].top += static_cast<double>(line.ascent) * (1 - growth);
        story_.galleys[line.galley].topSize *= growth;
      }
      before = &line;
    }
  }

  void setLetters(const Scale& wanted) {
    std::map<std::uint16_t, std::uint16_t> scaled;
    const std::uint32_t first = dkTLParaStart(story_, first_), end = story_.paras[end_ - 1].end;
    for (DKTLChar& c : std::span(story_.chars).subspan(first, end - first)) {
      const auto [known, fresh] = scaled.try_emplace(c.style, c.style);
      if (fresh) {
        DKTLStyle style = story_.styles[c.style];
        style.charSpace -= now_.charSpace * style.size;
        style.wordSpace -= now_.wordSpace * style.size;
        dkTLStyleResize(style, growthOf(dkTLStyleGetSize(style), wanted));
        style.charSpace += wanted.charSpace * style.size;
        style.wordSpace += wanted.wordSpace * style.size;
        known->second = dkTLStyleAdd(story_, style, c.style);
      }
      c.style = known->second;
      if (c.code != kNoCode) c.advance = dkTLStyleGetAdvance(story_.styles[c.style], {c.code, c.length});
    }
  }

  void setParas(const Scale& wanted) {
    for (std::uint32_t i = first_; i < end_; ++i) {
      DKTLParaProps props = story_.paras[i].props;
      const double growth = growthOf(dkTLParaGetSize(story_, i), wanted);
      const double times = isAll() ? growth * wanted.leading / now_.leading : 1;  // others keep their places
      props.leading *= props.leadingMode == DKTLLeading::Exactly ? times / growth : times;
      props.spaceAfter = (props.spaceAfter - now_.paraSpace) * times + wanted.paraSpace;
      dkTLParaSetProps(story_, i, props);
      story_.paras[i].width = 0;  // its lines are broken anew
    }
  }

  void store() {
    DKDict* dict = dkTLGalleyOwnDict(story_.galleys.front());
    dkTLFitPutUnless(dict, kTextScale, laid_.size, 1.0);
    dkTLFitPutUnless(dict, kFontAdjust, laid_.points, 0.0);
    dkTLFitPutUnless(dict, kLeadingAdjust, laid_.leading, 1.0);
    dkTLFitPutUnless(dict, kParaAdjust, laid_.paraSpace, 0.0);
    dkTLFitPutUnless(dict, kCharSpaceAdjust, laid_.charSpace * 1000, 0.0);
    dkTLFitPutUnless(dict, kWordSpaceAdjust, laid_.wordSpace * 1000, 0.0);
    dkTLFitPutUnless(dict, kFittedPara, isAll() || !settings_.shrink ? 0 : static_cast<int>(end_), 0);
    story_.edited = true;
  }

  DKTLStory& story_;
  const DKTLAutofitSettings settings_;
  const bool words_;
  std::uint32_t first_ = 0, end_ = static_cast<std::uint32_t>(story_.paras.size());  // paragraphs that change
  const DKTLAutofitLimits& limits_ = settings_.limits;
  double stopped_ = 0;  ///< the size in which letters were written that have the least one now
  struct {
    std::vector<DKTLChar> chars;
    std::vector<DKTLLine> lines;
    std::vector<DKTLPara> paras;
    std::vector<DKTLGalley> galleys;
    std::size_t styles;
  } found_;           ///< the text before the fit
  Scale now_, laid_;  ///< of that, and of the last try
};

}  // namespace

DKTLAutofitSettings dkTLStoryGetAutofitSettings(const DKTLStory& story) {
  return dkTLAutofitSettingsRead(story.galleys.front().dict, isAdjusted(story.galleys.front()));
}

int dkTLStorySetAutofitSettings(DKTLStory& story, const DKTLAutofitSettings& settings) {
  if (const int error = dkTLCheckEditable(story)) return error;
  const DKTLVAlign align = dkTLGalleyGetVAlign(story.galleys.front());
  DKDict* dict = dkTLGalleyOwnDict(story.galleys.front());
  dkTLAutofitSettingsWrite(dict, settings);
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    DKTLGalley& galley = story.galleys[i];
    if (settings.adjust != isAdjusted(galley)) putVAlign(galley, align, settings.adjust);
    dkTLGalleyKeepHeight(story, i);
  }
  story.edited = true;
  return 0;
}

DKTLVAlign dkTLGalleyGetVAlign(const DKTLGalley& galley) {
  const DKName name = dkDictGetName(galley.dict, kVAlign);
  const std::int64_t letter = name == kFull ? dkDictGetInt(galley.dict, kAlignment) : 0;
  const auto found = std::find_if(std::begin(kVAligns), std::end(kVAligns),
                                  [&](const auto& each) { return each.name == name || each.letter == letter; });
  return found == std::end(kVAligns) ? DKTLVAlign::Top : static_cast<DKTLVAlign>(found - std::begin(kVAligns));
}

int dkTLStorySetVAlign(DKTLStory& story, DKTLVAlign align) {
  if (const int error = dkTLCheckEditable(story)) return error;
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    DKTLGalley& galley = story.galleys[i];
    if (dkTLGalleyGetVAlign(galley) == align) continue;
    putVAlign(galley, align, isAdjusted(galley));
    // Text that begins at the top goes on below, as usual; all other needs to know where its box ends.
    if (align == DKTLVAlign::Top)
      dkTLGalleyLetGrow(galley);
    else
      dkTLGalleyKeepHeight(story, i);
  }
  story.edited = true;
  return dkTLReflow(story, 0);
}

bool dkTLStoryIsFitted(const DKTLStory& story) {
  const DKTLAutofitSettings settings = dkTLStoryGetAutofitSettings(story);
  return settings.shrink || settings.stretch || settings.adjust;
}

int dkTLAutofit(DKTLStory& story, std::uint32_t only, bool words) {
  return story.lines.empty() ? 0 : Fit(story, only, words).Run();
}

bool dkTLStoryHasLongWord(const DKTLStory& story) {
  constexpr double kBeyond = 0.5;  // points
  return std::ranges::any_of(story.lines, [&story](const DKTLLine& line) {
    return !(line.flags & DKTL_LINE_OVERSET) && line.width > story.galleys[line.galley].box.width() + kBeyond;
  });
}

int dkTLStoryEndAutofit(DKTLStory& story) {
  if (const int error = dkTLStorySetAutofitSettings(story, {})) return error;
  if (const int error = dkTLAutofit(story)) return error;
  dkDictRemove(dkTLGalleyOwnDict(story.galleys.front()), kVAlign);
  dkTLGalleyLetGrow(story.galleys.front());
  return 0;
}

double dkTLStoryGetTextScale(const DKTLStory& story) {
  const DKDict* dict = story.galleys.front().dict;
  const double size = dkTLParaGetSize(story, 0), points = dkTLFitReadPoints(dict, kFontAdjust);
  return dkTLFitReadFactor(dict, kTextScale, 1) * (size > points + kLeastSize ? size / (size - points) : 1);
}
