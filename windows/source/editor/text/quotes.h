// Quotation marks as languages have them, in place of the two that keyboards have.
#pragma once

#include <QString>

class QLocale;

/// What a straight `"` or `'` becomes that is typed behind a text. What stands there tells whether it opens, closes or
/// is an apostrophe. French marks keep a hard blank to their words.
QString CurlQuote(const QLocale& language, QChar typed, QStringView before);
