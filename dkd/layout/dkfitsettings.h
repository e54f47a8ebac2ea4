// How text is to be fitted, as it stands in a dictionary of the file: that of a text, or of the document itself.
#pragma once

#include "dkd/layout/dkautofit.h"

/// `adjust`: the text is adjusted. What else the dictionary holds says so, for each in its own way.
DKTLAutofitSettings dkTLAutofitSettingsRead(const DKDict* dict, bool adjust);
/// What is as usual isn't said.
void dkTLAutofitSettingsWrite(DKDict* dict, const DKTLAutofitSettings& settings);

/// Numbers that say how far a text was changed; others than any fit could have left count as none.
double dkTLFitReadFactor(const DKDict* dict, DKName key, double otherwise);
double dkTLFitReadPoints(const DKDict* dict, DKName key, double otherwise = 0);
/// In a dictionary they are thousandths.
double dkTLFitReadSpace(const DKDict* dict, DKName key);

template <class Number>
void dkTLFitPutUnless(DKDict* dict, DKName key, Number value, Number usual) {
  value == usual ? void(dkDictRemove(dict, key)) : dkDictPut(dict, key, DKObj(value));
}
