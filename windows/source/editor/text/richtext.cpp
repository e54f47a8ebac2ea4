#include "editor/text/richtext.h"

#include <QTextBlock>
#include <QTextDocument>
#include <QTextList>
#include <algorithm>

namespace {

constexpr double kPixel = 0.75;  // points
// Of HTML's sizes 1 to 7, of which titles have the upper ones and text that tells no size has 3.
constexpr double kSizes[] = {7.5, 10, 12, 13.5, 18, 24, 36};
constexpr int kUsualSize = 2;

double sizeOf(const QTextCharFormat& format) {
  if (format.hasProperty(QTextFormat::FontPointSize)) return format.fontPointSize();
  if (format.hasProperty(QTextFormat::FontPixelSize))
    return format.property(QTextFormat::FontPixelSize).toDouble() * kPixel;
  if (!format.hasProperty(QTextFormat::FontSizeAdjustment)) return 0;
  const int step = kUsualSize + format.property(QTextFormat::FontSizeAdjustment).toInt();
  return kSizes[std::clamp(step, 0, static_cast<int>(std::size(kSizes)) - 1)];
}

DKTLRich runOf(const QTextFragment& fragment) {
  const QTextCharFormat format = fragment.charFormat();
  DKTLRich run;
  run.text = fragment.text().remove(QChar::ObjectReplacementCharacter).replace(QChar::Nbsp, u' ').toStdU16String();
  const QStringList families = format.fontFamilies().toStringList();
  if (!families.isEmpty()) run.family = families.front().toStdString();
  run.size = sizeOf(format);
  run.bold = format.fontWeight() >= QFont::DemiBold;
  run.italic = format.fontItalic();
  run.strike = format.fontStrikeOut();
  if (format.isAnchor()) return run;  // it comes without its link
  run.underline = format.fontUnderline();
  if (const QBrush brush = format.foreground(); brush.style() == Qt::SolidPattern)
    run.colour = DKRGB{brush.color().redF(), brush.color().greenF(), brush.color().blueF()};
  return run;
}

DKTLParaFormat formatOf(const QTextBlock& block) {
  DKTLParaFormat format;
  if (block.blockFormat().hasProperty(QTextFormat::BlockAlignment)) {
    const Qt::Alignment align = block.blockFormat().alignment();
    format.align = align & Qt::AlignHCenter   ? DKTLAlign::Centre
                   : align & Qt::AlignRight   ? DKTLAlign::Right
                   : align & Qt::AlignJustify ? DKTLAlign::Justify
                                              : DKTLAlign::Left;
  }
  if (const QTextList* list = block.textList()) {
    const bool counts = list->format().style() <= QTextListFormat::ListDecimal;  // or has letters
    format.list = counts ? DKTLList::Numbers : DKTLList::Bullets;
    format.level = std::max(list->format().indent(), 1);
  }
  return format;
}

}  // namespace

DKTLRichText ReadRichText(const QString& html) {
  QTextDocument document;
  document.setHtml(html);
  DKTLRichText text;
  for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
    if (!text.runs.empty()) text.runs.back().text += u'\n';
    const std::size_t first = text.runs.size();
    for (auto it = block.begin(); !it.atEnd(); ++it) text.runs.push_back(runOf(it.fragment()));
    if (text.runs.size() == first) text.runs.emplace_back();
    text.paras.push_back(formatOf(block));
  }
  // Sizes keep their proportions: who tells some means the usual one by telling none.
  const bool any = std::ranges::any_of(text.runs, [](const DKTLRich& run) { return run.size > 0; });
  for (DKTLRich& run : text.runs) {
    if (any && !(run.size > 0)) run.size = kSizes[kUsualSize];
  }
  return text;
}
