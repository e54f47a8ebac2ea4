// Each wish has a key of its own. Texts that are adjusted have limits of another kind, and others that are usual.

#include "dkd/layout/dkfitsettings.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "dkd/object/dknames.h"

namespace {

constexpr double kLeast = 0.05, kMost = 20;  // times a size or distance, whatever a file says
constexpr int kMostSpace = 1000;             // thousandths, and points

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
                 {dkNameCreate("DoWordSpace"), &Settings::wordSpace},
                 {dkNameCreate("DoCharSpace"), &Settings::charSpace},
                 {dkNameCreate("DoLeading"), &Settings::leading},
                 {dkNameCreate("DoParaSpace"), &Settings::paraSpace},
                 {dkNameCreate("DoFontSize"), &Settings::fontSize},
                 {dkNameCreate("OnlyFitIfOverSet"), &Settings::onlyIfOverset}};

using Limits = DKTLAutofitLimits;
const struct {
  DKName key;
  double Limits::*value;
} kSizes[] = {{dkNameCreate("MinFontSize"), &Limits::minFontSize}, {dkNameCreate("MaxFontSize"), &Limits::maxFontSize}},
  kFactors[] = {{dkNameCreate("MinLeading"), &Limits::minLeading}, {dkNameCreate("MaxLeading"), &Limits::maxLeading}},
  kDistances[] = {{dkNameCreate("MinParaSpace"), &Limits::minParaSpace},
                  {dkNameCreate("MaxParaSpace"), &Limits::maxParaSpace}};
const struct {
  DKName key;
  int Limits::*value;
} kSpaces[] = {{dkNameCreate("MinWordSpace"), &Limits::minWordSpace},
               {dkNameCreate("MaxWordSpace"), &Limits::maxWordSpace},
               {dkNameCreate("MinCharSpace"), &Limits::minCharSpace},
               {dkNameCreate("MaxCharSpace"), &Limits::maxCharSpace}};

}  // namespace

double dkTLFitReadFactor(const DKDict* dict, DKName key, double otherwise) {
  const double value = dkDictGetReal(dict, key, otherwise);
  return value >= kLeast && value <= kMost ? value : otherwise;
}

double dkTLFitReadPoints(const DKDict* dict, DKName key, double otherwise) {
  const double value = dkDictGetReal(dict, key, otherwise);
  return std::fabs(value) <= kMostSpace ? value : otherwise;
}

double dkTLFitReadSpace(const DKDict* dict, DKName key) {
  return std::clamp<double>(dkDictGetReal(dict, key), -kMostSpace, kMostSpace) / 1000;
}

DKTLAutofitSettings dkTLAutofitSettingsRead(const DKDict* dict, bool adjust) {
  const auto isOn = [dict](const auto& each) { return dkDictGetInt(dict, each.key) != 0; };
  Settings settings;
  settings.adjust = adjust && !isOn(kSwitches[0]) && !isOn(kSwitches[3]);
  for (const auto& each : kSwitches) settings.*each.value = dkDictGetInt(dict, each.key, settings.*each.value) != 0;
  Limits& limits = settings.limits;
  if (settings.adjust) limits = kDKTLAdjustLimits;
  for (const auto& each : kSizes)
    limits.*each.value = (settings.adjust ? dkTLFitReadPoints : dkTLFitReadFactor)(dict, each.key, limits.*each.value);
  for (const auto& each : kFactors) limits.*each.value = dkTLFitReadFactor(dict, each.key, limits.*each.value);
  for (const auto& each : kDistances) limits.*each.value = dkTLFitReadPoints(dict, each.key, limits.*each.value);
  for (const auto& each : kSpaces) {
    const std::int64_t value = dkDictGetInt(dict, each.key, limits.*each.value);
    limits.*each.value = static_cast<int>(std::clamp<std::int64_t>(value, -kMostSpace, kMostSpace));
  }
  return settings;
}

void dkTLAutofitSettingsWrite(DKDict* dict, const DKTLAutofitSettings& settings) {
  const Settings off;
  for (const auto& each : kSwitches)
    dkTLFitPutUnless(dict, each.key, settings.*each.value ? 1 : 0, off.*each.value ? 1 : 0);
  const Limits &limits = settings.limits, usual = settings.adjust ? kDKTLAdjustLimits : Limits();
  for (const auto& table : {std::span(kSizes), std::span(kFactors), std::span(kDistances)})
    for (const auto& each : table) dkTLFitPutUnless(dict, each.key, limits.*each.value, usual.*each.value);
  for (const auto& each : kSpaces) dkTLFitPutUnless(dict, each.key, limits.*each.value, usual.*each.value);
}
