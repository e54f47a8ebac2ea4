#include "editor/text/richtext.h"

#include <QTextBlock>
#include <QTextDocument>
#include <QTextList>

namespace {

constexpr double kPixel = 0.75;  // points

DKTLRich runOf(const QTextFragment& fragment) {
  const QTextCharFormat format = fragment.charFormat();
  DKTLRich run;
  run.text = fragment.text().remove(QChar::ObjectReplacementCharacter).replace(QChar::Nbsp, u' ').toStdU16String();
  const QStringList families = format.fontFamilies().toStringList();
  if (!families.isEmpty()) run.family = families.front().toStdString();
  if (format.hasProperty(QTextFormat::FontPointSize))
    run.size = format.fontPointSize();
  else if (format.hasProperty(QTextFormat::FontPixelSize))
    run.size = format.property(QTextFormat::FontPixelSize).toDouble() * kPixel;
  run.bold = format.fontWeight() >= QFont::DemiBold;
  run.italic = format.fontItalic();
  return run;
}

}  // namespace

std::vector<DKTLRich> ReadRichText(const QString& html) {
  QTextDocument document;
  document.setHtml(html);
  std::vector<DKTLRich> runs;
  for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
    if (!runs.empty()) runs.back().text += u'\n';
    const QTextList* list = block.textList();
    const std::size_t first = runs.size();
    for (auto it = block.begin(); !it.atEnd(); ++it) runs.push_back(runOf(it.fragment()));
    if (runs.size() == first) runs.emplace_back();
    if (!list) continue;
    const bool counts = list->format().style() <= QTextListFormat::ListDecimal;  // or has letters
    const QString label = counts ? list->itemText(block) : QStringLiteral("\u2022");
    runs[first].text.insert(0, (label + u' ').toStdU16String());
  }
  return runs;
}
