/*
 * Picks the curly mark for a straight one from the character before it and from the quotation
 * style of the language, with single marks doubling as apostrophes.
 */
#include "editor/text/quotes.h"

#include <QLocale>

namespace {

struct Marks {
  QChar opens, closes;
};

// Some languages have double marks within double ones: there a single one stays single.
Marks marksOf(const QLocale& language, bool single) {
  const QString quoted =
      language.quoteString(QStringLiteral("x"), single ? QLocale::AlternateQuotation : QLocale::StandardQuotation);
  const bool isSingle = QStringView(u"\u2018\u2019\u201A").contains(quoted.front());
  if (isSingle == single) return {quoted.front(), quoted.back()};
  return single ? Marks{u'\u2018', u'\u2019'} : Marks{u'\u201C', u'\u201D'};
}

}  // namespace

QString CurlQuote(const QLocale& language, QChar typed, QStringView before) {
  constexpr QChar kHardBlank(0xA0), kApostrophe(0x2019);
  const bool single = typed == u'\'';
  const Marks marks = marksOf(language, single);
  const QChar last = before.isEmpty() ? QChar(u' ') : before.back();
  const bool opens = last.isSpace() || QStringView(u"([{\u2018\u201A\u201C\u201E\u00AB").contains(last);
  const bool apart = !single && language.language() == QLocale::French && language.territory() != QLocale::Switzerland;
  if (opens) return apart ? QString(marks.opens) + kHardBlank : QString(marks.opens);
  // A single mark closes only while more have been opened than closed: after one opening mark and
  // a word it is 1 to 0, so it closes; after "don" it is 0 to 0, so it is an apostrophe.
  if (single && before.count(marks.opens) <= before.count(marks.closes)) return kApostrophe;
  return apart ? kHardBlank + QString(marks.closes) : QString(marks.closes);
}
