// Recognised text on pages that are pictures of text: invisible words, each exactly over the printed one.
#pragma once

#include <vector>

#include "dkd/edit/dkocrlines.h"

/// The texts of a page that nobody sees, also those in forms: shown without any ink, or covered by a picture. They are
/// what somebody has recognised there.
std::vector<DKText*> dkPageGetHiddenTexts(DKPage* page);

/// The resolution in which a page is worth recognising: that of its finest picture, within limits. 0 for a page that
/// shows nothing but text and ornaments. Text objects are never recognised again.
double dkPageGetRecognisingDpi(DKPage* page);

/// Puts words over a page that was drawn with this resolution, in the place of those that were hidden there before.
/// Returns 0 or an error code; then the page is as it was.
int dkPageSetRecognised(DKPage* page, const std::vector<VNKOCRLine>& lines, double dotsPerInch);

/// The same, but with letters that are seen and can be edited, in the place of the printed ones, which are wiped from
/// the page's pictures. `print` is the page as it was recognised, in colours. A word that may be wrong, or stands on
/// something else than paper, stays in the picture and gets invisible text.
int dkPageSetEditable(DKPage* page, const std::vector<VNKOCRLine>& lines, double dotsPerInch, const VNKImage& print,
                      const char*& mostly);

/// The same as dkPageSetEditable for the wanted lines of text that was recognised earlier. `shown` counts their words
/// that are seen now; without any the page stays as it is.
int dkPageShowHidden(DKPage* page, const std::vector<DKHiddenLine>& lines, double dotsPerInch, const VNKImage& print,
                     int& shown);

/// Hides the texts that lie visibly over a picture of themselves, as some programs leave them. Gives how many there
/// were.
int dkPageHideTextOverPictures(DKPage* page);
