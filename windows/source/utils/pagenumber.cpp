#include "utils/pagenumber.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagelabels.h"
#include "platform/form.h"
#include "utils/appservices.h"

static QString nameOf(istrview label, int page) {
  return QString::fromStdU16String(dkPageLabelAddPageNumber(label, page + 1)).trimmed();  // some pages have no label
}

QString GetPageName(DKDoc* doc, int page) {
  return nameOf(dkDocGetPageLabel(doc, page), page);
}

int FindPage(DKDoc* doc, const QString& typed) {
  const QString text = typed.trimmed();
  const int count = dkDocGetPageCount(doc);
  int printed = -1;
  for (int i = 0; i < count; ++i) {
    const istr label = dkDocGetPageLabel(doc, i);
    if (text.compare(nameOf(label, i), Qt::CaseInsensitive) == 0) return i;
    if (printed < 0 && text.compare(QString::fromStdU16String(label), Qt::CaseInsensitive) == 0) printed = i;
  }
  const int place = text.toInt();
  return printed >= 0 || text.isEmpty() ? printed : place >= 1 && place <= count ? place - 1 : -1;
}

// ---- The control

PageNumberBox::PageNumberBox() {
  setDecimals(0);
  setAlignment(Qt::AlignRight);
  setMinimumWidth(fontMetrics().horizontalAdvance(QStringLiteral("xxxviii (9999)")) + 30);
  SetDocument(GetActiveDKDoc());
}

void PageNumberBox::SetDocument(DKDoc* doc) {
  doc_ = doc;
  setRange(1, doc ? dkDocGetPageCount(doc) : 1);
  setValue(value());  // under its name there
}

void PageNumberBox::Register() {
  Form::RegisterKind("page", [] { return new PageNumberBox; });
}

QString PageNumberBox::textFromValue(double value) const {
  return doc_ ? GetPageName(doc_, static_cast<int>(value) - 1) : QDoubleSpinBox::textFromValue(value);
}

double PageNumberBox::valueFromText(const QString& text) const {
  return doc_ ? FindPage(doc_, text) + 1 : QDoubleSpinBox::valueFromText(text);
}

static bool isNumber(const QString& text) {
  return !text.isEmpty() && std::all_of(text.begin(), text.end(), [](QChar c) { return c.isDigit(); });
}

// Any number may be typed: "99" means the end of short documents, too. Other texts also arise when one takes letters
// out of a name.
QValidator::State PageNumberBox::validate(QString& text, int&) const {
  const QString typed = text.trimmed();
  if (!doc_ || FindPage(doc_, typed) >= 0) return QValidator::Acceptable;
  if (isNumber(typed)) return QValidator::Intermediate;
  const auto mayBecome = [&](const QString& name) {
    auto rest = typed.begin();
    for (const QChar c : name) rest += rest != typed.end() && rest->toCaseFolded() == c.toCaseFolded();
    return rest == typed.end();
  };
  for (int i = 0; i < dkDocGetPageCount(doc_); ++i) {
    if (mayBecome(GetPageName(doc_, i))) return QValidator::Intermediate;
  }
  return QValidator::Invalid;
}

void PageNumberBox::fixup(QString& text) const {
  const QString typed = text.trimmed();
  if (!doc_ || !isNumber(typed)) return;
  missing_ = typed;
  text = GetPageName(doc_, typed.count(u'0') == typed.size() ? 0 : dkDocGetPageCount(doc_) - 1);
}
