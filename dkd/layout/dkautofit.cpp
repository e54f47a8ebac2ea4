// A fit is one number between 0, the text as it was written, and 1, as far as it may be changed; letters, lines and
// spacing go there together. It is found by halving, with a full layout for each try, and letters get back as much of
// their spacing as there is room for in the end.

#include "dkd/layout/dkautofit.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kSteps = 128;                  // of a fit
constexpr double kLeast = 0.05, kMost = 20;  // times a size or distance, whatever a file says
constexpr int kMostSpace = 1000;
constexpr double kFree = 0.2;  // of a line's height: less white space than that is none

const DKName kTextScale = dkNameCreate("TS"), kLeadingAdjust = dkNameCreate("LeadingAdjust"),
             kSpaceAdjust = dkNameCreate("CharSpaceAdjust"), kVAlign = dkNameCreate("VAlign");

const DKName kVAligns[] = {dkNameCreate("Top"), dkNameCreate("Middle"), dkNameCreate("Bottom")};

// ---- Settings in dictionaries

using Settings = DKTLAutofitSettings;
const struct {
  DKName key;
  bool Settings::*value;
} kSwitches[] = {{dkNameCreate("DoShrink"), &Settings::shrink},
                 {dkNameCreate("ShrinkFonts"), &Settings::shrinkFonts},
                 {dkNameCreate("ShrinkLeading"), &Settings::shrinkLeading},
                 {dkNameCreate("DoStretch"), &Settings::stretch},
                 {dkNameCreate("StretchFonts"), &Settings::stretchFonts},
                 {dkNameCreate("StretchLeading"), &Settings::stretchLeading},
                 {dkNameCreate("DoCharSpace"), &Settings::charSpace}};
const struct {
  DKName key;
  double Settings::*value;
} kFactors[] = {{dkNameCreate("MinFontSize"), &Settings::minFontSize},
                {dkNameCreate("MaxFontSize"), &Settings::maxFontSize},
                {dkNameCreate("MinLeading"), &Settings::minLeading},
                {dkNameCreate("MaxLeading"), &Settings::maxLeading}};
const struct {
  DKName key;
  int Settings::*value;
} kSpaces[] = {{dkNameCreate("MinCharSpace"), &Settings::minCharSpace},
               {dkNameCreate("MaxCharSpace"), &Settings::maxCharSpace}};

double readFactor(const DKDict* dict, DKName key, double otherwise) {
  const double value = dkDictGetReal(dict, key, otherwise);
  return value >= kLeast && value <= kMost ? value : otherwise;
}

double bottomOf(const DKTLLine& line) {
  return line.y + static_cast<double>(line.descent);
}

// ---- Fitting

// How far a text differs from how it was written.
struct Scale {
  double size = 1, leading = 1;  ///< the leading beyond that of the size
  double space = 0;              ///< between letters, in parts of their size
};

class Fit {
 public:
  explicit Fit(DKTLStory& story) : story_(story), settings_(dkTLStoryGetAutofitSettings(story)) {
    const DKDict* dict = story.galleys.front().dict;
    now_.size = readFactor(dict, kTextScale, 1);
    now_.leading = readFactor(dict, kLeadingAdjust, 1);
    now_.space = std::clamp<double>(dkDictGetReal(dict, kSpaceAdjust), -kMostSpace, kMostSpace) / 1000;
  }

  int Run() {
    if (const int error = dkTLCheckEditable(story_)) return error;
    lay({});
    if (isOverset() && settings_.shrink)
      shrink();
    else if (!isOverset() && settings_.stretch && hasRoom())
      stretch();
    store();
    return 0;
  }

 private:
  Scale shrunk(int step, double space) const {
    const double part = static_cast<double>(step) / kSteps;
    return {settings_.shrinkFonts ? 1 + part * (std::min(settings_.minFontSize, 1.0) - 1) : 1,
            settings_.shrinkLeading ? 1 + part * (std::min(settings_.minLeading, 1.0) - 1) : 1, space};
  }
  Scale stretched(int step, double space) const {
    const double part = static_cast<double>(step) / kSteps;
    return {settings_.stretchFonts ? 1 + part * (std::max(settings_.maxFontSize, 1.0) - 1) : 1,
            settings_.stretchLeading ? 1 + part * (std::max(settings_.maxLeading, 1.0) - 1) : 1, space};
  }

  void shrink() {
    const double tightest = settings_.charSpace ? std::min(settings_.minCharSpace, 0) / 1000.0 : 0;
    const int step = findStep([&](int each) {
      lay(shrunk(each, tightest));
      return !isOverset();
    });
    findStep([&](int each) {
      lay(shrunk(step, tightest * each / kSteps));
      return !isOverset();
    });
  }

  void stretch() {
    const double widest = settings_.charSpace ? std::max(settings_.maxCharSpace, 0) / 1000.0 : 0;
    const int step = findStep([&](int each) {
      lay(stretched(kSteps - each, 0));
      return !isOverset();
    });
    findStep([&](int each) {
      lay(stretched(kSteps - step, widest * (kSteps - each) / kSteps));
      return !isOverset();
    });
  }

  // The first step that fits, or the last one; it is laid out then.
  template <class Fits>
  static int findStep(const Fits& fits) {
    if (fits(0)) return 0;
    int tooLittle = 0, enough = kSteps;
    while (enough - tooLittle > 1) {
      const int middle = (tooLittle + enough) / 2;
      (fits(middle) ? enough : tooLittle) = middle;
    }
    fits(enough);
    return enough;
  }

  bool isOverset() const {
    return std::any_of(story_.galleys.begin(), story_.galleys.end(),
                       [](const DKTLGalley& each) { return each.overset; });
  }
  bool hasRoom() const {
    const DKTLLine& last = story_.lines.back();
    return bottomOf(last) - story_.galleys.back().box.bottom > kFree * static_cast<double>(last.ascent);
  }

  // ---- One try

  void lay(const Scale& wanted) {
    for (std::uint32_t i = 0; i < story_.paras.size(); ++i) dkTLParaTouch(story_, i);
    for (DKTLLine& line : story_.lines) dkTLLineTouch(story_, line);
    keepTops(wanted.size / now_.size);
    setLetters(wanted);
    setParas(wanted.size * wanted.leading / (now_.size * now_.leading));
    for (DKTLGalley& galley : story_.galleys) galley.box.bottom = galley.lowest;
    now_ = wanted;
    dkTLReflow(story_, 0, static_cast<std::uint32_t>(story_.paras.size()));
  }

  // The letters of first lines stay below the upper edge; their baselines move.
  void keepTops(double factor) {
    const DKTLLine* before = nullptr;
    for (const DKTLLine& line : story_.lines) {
      if (!before || before->galley != line.galley)
        story_.galleys[line.galley].top += static_cast<double>(line.ascent) * (1 - factor);
      before = &line;
    }
  }

  void setLetters(const Scale& wanted) {
    std::map<std::uint16_t, std::uint16_t> scaled;
    for (DKTLChar& c : story_.chars) {
      const auto [known, fresh] = scaled.try_emplace(c.style, c.style);
      if (fresh) {
        DKTLStyle style = story_.styles[c.style];
        style.charSpace -= now_.space * style.size;
        dkTLStyleResize(style, wanted.size / now_.size);
        style.charSpace += wanted.space * style.size;
        known->second = dkTLStyleAdd(story_, style, c.style);
      }
      c.style = known->second;
      if (c.code != kNoCode) c.advance = dkTLStyleGetAdvance(story_.styles[c.style], {c.code, c.length});
    }
  }

  void setParas(double factor) {
    for (std::uint32_t i = 0; i < story_.paras.size(); ++i) {
      DKTLParaProps props = story_.paras[i].props;
      props.leading *= factor;
      props.spaceAfter *= factor;
      dkTLParaSetProps(story_, i, props);
      story_.paras[i].width = 0;  // its lines are broken anew
    }
  }

  void store() {
    DKDict* dict = dkTLGalleyOwnDict(story_.galleys.front());
    const auto put = [dict](DKName key, double value, double usual) {
      value == usual ? void(dkDictRemove(dict, key)) : dkDictPut(dict, key, DKObj(value));
    };
    put(kTextScale, now_.size, 1);
    put(kLeadingAdjust, now_.leading, 1);
    put(kSpaceAdjust, now_.space * 1000, 0);
    story_.edited = true;
  }

  DKTLStory& story_;
  const DKTLAutofitSettings settings_;
  Scale now_;
};

}  // namespace

DKTLAutofitSettings dkTLStoryGetAutofitSettings(const DKTLStory& story) {
  DKTLAutofitSettings settings;
  const DKDict* dict = story.galleys.front().dict;
  for (const auto& each : kSwitches) settings.*each.value = dkDictGetInt(dict, each.key, settings.*each.value) != 0;
  for (const auto& each : kFactors) settings.*each.value = readFactor(dict, each.key, settings.*each.value);
  for (const auto& each : kSpaces) {
    const std::int64_t value = dkDictGetInt(dict, each.key, settings.*each.value);
    settings.*each.value = static_cast<int>(std::clamp<std::int64_t>(value, -kMostSpace, kMostSpace));
  }
  return settings;
}

int dkTLStorySetAutofitSettings(DKTLStory& story, const DKTLAutofitSettings& settings) {
  if (const int error = dkTLCheckEditable(story)) return error;
  DKDict* dict = dkTLGalleyOwnDict(story.galleys.front());
  for (const auto& each : kSwitches) dkDictPut(dict, each.key, DKObj(settings.*each.value ? 1 : 0));
  for (const auto& each : kFactors) dkDictPut(dict, each.key, DKObj(settings.*each.value));
  for (const auto& each : kSpaces) dkDictPut(dict, each.key, DKObj(settings.*each.value));
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) dkTLGalleyKeepHeight(story, i);
  story.edited = true;
  return 0;
}

DKTLVAlign dkTLGalleyGetVAlign(const DKTLGalley& galley) {
  const DKName name = dkDictGetName(galley.dict, kVAlign);
  const auto found = std::find(std::begin(kVAligns), std::end(kVAligns), name);
  return found == std::end(kVAligns) ? DKTLVAlign::Top : static_cast<DKTLVAlign>(found - std::begin(kVAligns));
}

int dkTLStorySetVAlign(DKTLStory& story, DKTLVAlign align) {
  if (const int error = dkTLCheckEditable(story)) return error;
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    dkDictPut(dkTLGalleyOwnDict(story.galleys[i]), kVAlign, DKObj(kVAligns[static_cast<int>(align)]));
    dkTLGalleyKeepHeight(story, i);
  }
  story.edited = true;
  return dkTLReflow(story, 0);
}

bool dkTLStoryIsFitted(const DKTLStory& story) {
  const DKTLAutofitSettings settings = dkTLStoryGetAutofitSettings(story);
  return settings.shrink || settings.stretch;
}

int dkTLAutofit(DKTLStory& story) {
  return story.lines.empty() ? 0 : Fit(story).Run();
}

double dkTLStoryGetTextScale(const DKTLStory& story) {
  return readFactor(story.galleys.front().dict, kTextScale, 1);
}
