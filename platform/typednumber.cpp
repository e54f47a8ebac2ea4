/*
 * Reads and writes numbers by the rules of the default locale; TypedNumber() first lets
 * UseDecimalPoint() bring the decimal sign into line with it.
 */
#include "platform/typednumber.h"

#include <QLocale>
#include <QRegularExpression>
#include <cmath>

void UseDecimalPoint(QString& text) {
  static const QRegularExpression kThousands(QStringLiteral("^[1-9]\\d{0,2}[.,]\\d{3}$"));
  const QString point = QLocale().decimalPoint();
  const QChar other = point == u"," ? u'.' : u',';
  // Where the point is the decimal sign, "1,5" becomes "1.5", but "1,234" stays, as its comma may
  // part off thousands; "0,123" is changed, since no such group begins with 0.
  if (text.contains(point) || text.count(other) != 1 || kThousands.match(text).hasMatch()) return;
  text.replace(other, point);
}

QString WriteNumber(double number, int decimals) {
  QLocale locale;
  locale.setNumberOptions(QLocale::OmitGroupSeparator);
  return locale.toString(number, 'f', decimals);
}

std::optional<double> TypedNumber(QString text) {
  text = text.trimmed();
  UseDecimalPoint(text);
  bool isNumber = false;
  const double number = QLocale().toDouble(text, &isNumber);
  // Infinity and NaN count as no number.
  return isNumber && std::isfinite(number) ? std::optional(number) : std::nullopt;
}
