/*
 * Names each page of a document and finds it again from typed text. PageNumberBox stands on both:
 * its number is the place of the page, textFromValue shows the name for it, and valueFromText
 * turns typing back into a place. Indexes count from 0 in the functions and from 1 in the box,
 * whose 0 means that the text fits no page; Check tells the user so.
 */
#include "utils/pagenumber.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagelabels.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

static constexpr int kNone = 0;  // the value of a box in which no page stands

static QString nameOf(istrview label, int page) {
  return QString::fromStdU16String(dkPageLabelAddPageNumber(label, page + 1)).trimmed();  // some pages have no label
}

QString GetPageName(DKDoc* doc, int page) {
  return nameOf(dkDocGetPageLabel(doc, page), page);
}

QString GetPageNames(DKDoc* doc, const std::vector<int>& pages) {
  constexpr std::size_t kMost = 10;
  QStringList names;
  for (std::size_t i = 0; i < std::min(pages.size(), kMost); ++i) names << GetPageName(doc, pages[i]);
  return names.join(QStringLiteral(", ")) + (pages.size() > kMost ? QStringLiteral(", ...") : QString());
}

int FindPage(DKDoc* doc, const QString& typed) {
  const QString text = typed.trimmed();
  const int count = dkDocGetPageCount(doc);
  // A full name wins at once, but a bare label is only remembered, since a later page may still
  // match in full. For a page "33 (39)", "33" finds it by its label and "39" by its place, if no
  // other page has that label or name: index 38 both times.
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
  setRange(doc ? kNone : 1, doc ? dkDocGetPageCount(doc) : 1);
  setValue(std::max(value(), 1.0));  // under its name there
}

void PageNumberBox::Register() {
  Form::RegisterKind("page", [] { return new PageNumberBox; });
}

QString PageNumberBox::textFromValue(double value) const {
  if (!doc_) return QDoubleSpinBox::textFromValue(value);
  return value == kNone ? missing_ : GetPageName(doc_, static_cast<int>(value) - 1);
}

double PageNumberBox::valueFromText(const QString& text) const {
  if (!doc_) return QDoubleSpinBox::valueFromText(text);
  const int page = FindPage(doc_, text);
  // Kept because the value 0 has no text of its own: textFromValue shows this again, and Check
  // quotes it.
  if (page < 0) missing_ = text.trimmed();
  return page < 0 ? kNone : page + 1;
}

// Any number can be typed: of "20" in a short document the first digit alone would be another page. Letters have to
// come from the name of a page, and not all of them while one takes some out.
QValidator::State PageNumberBox::validate(QString& text, int&) const {
  if (!doc_) return QValidator::Acceptable;
  QString letters = text.trimmed();
  if (letters.isEmpty()) return QValidator::Intermediate;
  letters.removeIf([](QChar c) { return c.isDigit(); });
  const auto hasLetters = [&](const QString& name) {
    auto rest = letters.begin();
    // Moves on only when the name has the same letter, so the letters must come in order but not
    // side by side: "xi" passes for "xxi".
    for (const QChar c : name) rest += rest != letters.end() && rest->toCaseFolded() == c.toCaseFolded();
    return rest == letters.end();
  };
  for (int i = 0; i < dkDocGetPageCount(doc_); ++i) {
    if (hasLetters(GetPageName(doc_, i))) return QValidator::Acceptable;
  }
  return QValidator::Invalid;
}

void PageNumberBox::stepBy(int steps) {
  // From 5, ten steps down become four and end at page 1; from 0, a step down leads to page 1 as
  // well.
  QDoubleSpinBox::stepBy(std::max(steps, 1 - static_cast<int>(value())));
}

bool PageNumberBox::Check() {
  if (!doc_ || value() != kNone) return true;
  showMessage(translated("There is no page %1.").arg(missing_));
  selectAll();
  return false;
}
