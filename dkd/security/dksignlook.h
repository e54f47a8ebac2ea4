// What a signature shows. Templates are the first pages of PDF files, in which words in brackets stand for what is
// known when somebody signs: [Name], [Details], [Date], [Time] and [SignatureImage].
#pragma once

#include <string>

#include "dkd/form/dkannotlook.h"

struct DKSignLook {
  std::string path;          ///< of the template; empty: the details alone
  std::string picture;       ///< a PDF file whose first page is the signature picture; empty: none
  istr details, date, time;  ///< as the user reads them
};

/// Makes it the look of a signature by `name`, as large as `rect` allows and upright as the page is shown. Returns 0 or
/// an error code.
int dkSignMakeLook(DKPage* page, const Rect& rect, const istr& name, const DKSignLook& how, DKAnnotLook& look);
