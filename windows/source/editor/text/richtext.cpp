#include "editor/text/richtext.h"

#include <QRegularExpression>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextList>
#include <algorithm>

namespace {

constexpr double kPixel = 0.75;                   // points
constexpr double kSmallest = 1, kLargest = 1000;  // points, of letters
// Of HTML's sizes 1 to 7, of which titles have the upper ones and text that tells no size has 3.
constexpr double kSizes[] = {7.5, 10, 12, 13.5, 18, 24, 36};
constexpr int kUsualSize = 2;

// Some word processors write lists as plain paragraphs, whose labels are marked as what others may leave out. In their
// place comes a sign that nobody types: the kind of list and its level.
constexpr char16_t kFirstLabel = 0xF700;
constexpr int kMostLevels = 9;

QString withLabelSigns(const QString& html) {
  static const QString label = QStringLiteral("<![if !supportLists]>"), labelEnd = QStringLiteral("<![endif]>");
  static const QRegularExpression tag(QStringLiteral("<[^>]*>|&[^;]*;")), letter(QStringLiteral("[0-9A-Za-z][.)]"));
  static const QRegularExpression level(QStringLiteral("mso-list:[^;'\"]*level([1-9])"));
  constexpr qsizetype kLongest = 2000;  // that tells of one label: patterns take long for more that is made for it
  QString changed;
  qsizetype at = 0, begin = 0, end = 0;
  while ((begin = html.indexOf(label, at)) >= 0 && (end = html.indexOf(labelEnd, begin)) >= 0) {
    const QString before = html.mid(at, begin - at);
    QRegularExpressionMatch own;
    const bool tells = before.right(kLongest).lastIndexOf(level, -1, &own) >= 0;
    const bool counts = html.mid(begin, std::min(end - begin, kLongest)).remove(tag).contains(letter);
    const int sign = 2 * (tells ? own.captured(1).toInt() : 1) + counts;
    changed += before + QChar(static_cast<char16_t>(kFirstLabel + sign));
    at = end + labelEnd.size();
  }
  return changed + html.mid(at);
}

// Takes such a sign off the beginning of a paragraph.
void takeLabelSign(istr& text, DKTLParaFormat& format) {
  const int sign = text.empty() ? 0 : text[0] - kFirstLabel;
  if (sign < 2 || sign > 2 * kMostLevels + 1) return;
  text.erase(0, 1);
  format.list = sign % 2 ? DKTLList::Numbers : DKTLList::Bullets;
  format.level = sign / 2;
}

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
    format.level = std::clamp(list->format().indent(), 1, kMostLevels);
  }
  return format;
}

}  // namespace

DKTLRichText ReadRichText(const QString& html) {
  QTextDocument document;
  document.setHtml(withLabelSigns(html));
  DKTLRichText text;
  for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
    if (!text.runs.empty()) text.runs.back().text += u'\n';
    const std::size_t first = text.runs.size();
    for (auto it = block.begin(); !it.atEnd(); ++it) text.runs.push_back(runOf(it.fragment()));
    if (text.runs.size() == first) text.runs.emplace_back();
    text.paras.push_back(formatOf(block));
    takeLabelSign(text.runs[first].text, text.paras.back());
  }
  // Sizes keep their proportions: who tells some means the usual one by telling none.
  const bool any = std::ranges::any_of(text.runs, [](const DKTLRich& run) { return run.size > 0; });
  for (DKTLRich& run : text.runs) {
    if (any) run.size = run.size > 0 ? std::clamp(run.size, kSmallest, kLargest) : kSizes[kUsualSize];
  }
  return text;
}
