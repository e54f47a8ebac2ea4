// Text that other programs put onto the clipboard as HTML.
#pragma once

#include <QString>

#include "dkd/edit/dkselcopy.h"

/// Its paragraphs with the looks that can be taken over: fonts, sizes, colours, bold, italic and underlined letters,
/// lists and alignments. Pictures are left out.
DKTLRichText ReadRichText(const QString& html);
