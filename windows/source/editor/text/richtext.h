// Text that other programs put onto the clipboard as HTML.
#pragma once

#include <QString>
#include <vector>

#include "dkd/edit/dkselcopy.h"

/// Its paragraphs with the looks that can be taken over: fonts, sizes, bold and italic letters. Pictures are left out.
std::vector<DKTLRich> ReadRichText(const QString& html);
