/*
 * Gathers font families and draws text in their own letters. The document's families are collected
 * afresh on each call, the installed ones once. DrawInFont turns characters into glyphs, from an
 * installed file or a font of the document, and strings their outlines together in a Line.
 * FontDelegate uses this for the rows of a list: a name appears in its own font if that has all
 * the letters, otherwise in the ordinary one, and symbol fonts show a few signs beside their name.
 */
#include "utils/fontsample.h"

#include <QPainter>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "global/vnkutils.h"
#include "utils/appservices.h"

namespace {

constexpr double kBlank = 0.28;  // of the size

// Letters of a program, one after the other.
class Line {
 public:
  explicit Line(double size) : size_(size) {}
  // Advances are fractions of the size, while the pen stands in units of the finished path.
  void Add(DKFontFace& face, unsigned glyph, double advance, double stretch = 1) {
    AddGlyphTo(path_, face, glyph, {pen_, 0}, size_, stretch);
    pen_ += advance * size_;
  }
  void Skip(double width) { pen_ += width * size_; }
  // Winding fill keeps overlapping parts of a glyph solid. The path is moved out, so a Line serves
  // for one text.
  QPainterPath Take() {
    path_.setFillRule(Qt::WindingFill);
    return std::move(path_);
  }

 private:
  const double size_;
  double pen_ = 0;
  QPainterPath path_;
};

// Goes by the font's name alone, without a look at its glyphs.
bool hasSymbols(std::string_view name) {
  constexpr std::string_view kWords[] = {"symbol", "wingdings", "webdings", "dingbats", "D050000L"};
  return std::any_of(std::begin(kWords), std::end(kWords),
                     [name](std::string_view word) { return stristr(name, word) != std::string_view::npos; });
}

// The usual style comes first, however the font calls it.
void sortVariations(FontFamily& family) {
  // The sort is stable: variations with equal codes keep their order.
  std::stable_sort(family.variations.begin(), family.variations.end(), [](const auto& a, const auto& b) {
    const auto code = [](const FontVariation& each) {
      return each.installed ? each.installed->code : dkFontGetStyleCode(each.name);
    };
    return code(a) < code(b);
  });
}

}  // namespace

// Appends one glyph to the path. Font outlines have y upwards and Qt has it downwards, hence the
// minus sign. Each operation takes its points in turn: one for a move or a line, three for a
// curve, none for closing.
void AddGlyphTo(QPainterPath& path, DKFontFace& face, unsigned glyph, QPointF origin, double size, double stretch) {
  const DKGlyphOutline& outline = face.Outline(glyph);
  std::size_t at = 0;
  const auto next = [&] {
    const Point p = outline.points[at++];
    return origin + QPointF(p.x * stretch * size, -p.y * size);
  };
  for (const DKGlyphOutline::Op op : outline.ops) {
    if (op == DKGlyphOutline::Move) {
      path.moveTo(next());
    } else if (op == DKGlyphOutline::Line) {
      path.lineTo(next());
    } else if (op == DKGlyphOutline::Curve) {
      // The first two points are fetched beforehand because C++ does not fix the order in which
      // arguments are evaluated; three calls of next() inside cubicTo could swap them.
      const QPointF first = next(), second = next();
      path.cubicTo(first, second, next());
    } else {
      path.closeSubpath();
    }
  }
}

// Prefers the spelling of the installed family, so that a document's font and the installed one
// come under the same name and usualOf can match them.
QString GetFamilyName(std::string_view fontName) {
  const auto& installed = dkInstalledFontsByFamily(dkFontFamilyKey(fontName));
  return QString::fromStdString(installed.empty() ? dkFontGetFamilyAndStyle(fontName).family
                                                  : installed.front()->family);
}

std::vector<FontFamily> GetDocumentFamilies(DKDoc* doc) {
  std::vector<FontFamily> families;
  if (!doc) return families;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    const std::string name(stripSubsetTag(entry.name));
    const QString family = GetFamilyName(name), style = QString::fromStdString(dkFontGetFamilyAndStyle(name).style);
    auto known = std::find_if(families.begin(), families.end(), [&](const auto& each) { return each.name == family; });
    if (known == families.end()) known = families.insert(known, {family, {}});
    const bool twice = std::any_of(known->variations.begin(), known->variations.end(),
                                   [&](const FontVariation& each) { return each.style == style; });
    // The name is stored with its subset tag, though it was compared without it; the null pointer
    // marks a font of the document.
    if (!twice) known->variations.push_back({style, entry.name, nullptr});  // else another subset of the same font
  }
  std::for_each(families.begin(), families.end(), sortVariations);
  std::sort(families.begin(), families.end(),
            [](const auto& a, const auto& b) { return a.name.compare(b.name, Qt::CaseInsensitive) < 0; });
  return families;
}

const std::vector<FontFamily>& GetInstalledFamilies() {
  static const std::vector<FontFamily> kNone;
  // Built on the first call and kept. The variations point into the engine's list of installed
  // fonts, so its entries must stay where they are.
  static const std::vector<FontFamily> families = [] {
    std::vector<FontFamily> list;
    for (const DKInstalledFont& font : dkGetInstalledFontList()) {
      const QString name = QString::fromStdString(font.family);
      // Compares with the last family only, which relies on fonts of one family standing together
      // in the engine's list.
      if (list.empty() || list.back().name != name) list.push_back({name, {}});
      list.back().variations.push_back({QString::fromStdString(font.style), font.name, &font});
    }
    return list;
  }();
  // The setting is asked on each call, so it can change after the list was built.
  return dkSettings().noSystemFonts ? kNone : families;
}

DKFont* LoadFont(DKDoc* doc, const FontVariation& variation) {
  const DKModifyLock lock(doc);
  return variation.name.empty() ? nullptr : dkDocGetFontByName(doc, variation.name, !variation.installed);
}

QPainterPath DrawInFont(DKDoc* doc, const FontVariation& variation, istrview text, double size, istr* missing) {
  // Either `face` or `font` is used, never both: an installed variation is read from its file,
  // another one is looked up in the document. If neither is there, each character but blanks
  // counts as missing.
  const auto face =
      variation.installed ? DKFontFace::FromFile(variation.installed->path, variation.installed->index) : nullptr;
  DKFont* font = variation.installed || !doc ? nullptr : dkDocGetFontByName(doc, variation.name);
  Line line(size);
  for (std::size_t at = 0; at < text.size();) {
    const char32_t character = istrNext(text, at);
    const std::optional<DKFontCode> code = font ? dkFontGetGlyphIndex(font, character) : std::nullopt;
    const DKFontGlyph glyph = code   ? font->Glyph(code->code, code->length)
                              : face ? DKFontGlyph{face.get(), face->GlyphByUnicode(character)}
                                     : DKFontGlyph{};
    // Glyph 0 is the font's sign for a missing character and is not drawn.
    if (glyph.face && glyph.glyph) {
      // The stretch applies to the advance as well as to the outline, or the letters would overlap
      // or drift apart.
      line.Add(*glyph.face, glyph.glyph, glyph.face->Advance(glyph.glyph) * glyph.stretch, glyph.stretch);
    } else if (vnkIsSpace(character)) {
      line.Skip(kBlank);  // many fonts of documents have none
    } else if (missing) {
      istrAppend(*missing, character);
    }
  }
  return line.Take();
}

// ---- In lists

QSize FontDelegate::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const {
  // QComboBox marks its separators with this text; they get a row 5 pixels high.
  const bool line = index.data(Qt::AccessibleDescriptionRole).toString() == u"separator";
  return {option.fontMetrics.averageCharWidth() * 30, line ? 5 : option.fontMetrics.height() * 3 / 2};
}

void FontDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const {
  if (index.data(Qt::AccessibleDescriptionRole).toString() == u"separator") {
    painter->setPen(option.palette.color(QPalette::Mid));
    return painter->drawLine(option.rect.left() + 4, option.rect.center().y(), option.rect.right() - 4,
                             option.rect.center().y());
  }
  const auto variation = index.data(Qt::UserRole).value<FontVariation>();
  const istr name = index.data().toString().toStdU16String();
  const double size = option.fontMetrics.height() * 0.95;
  const bool symbols = hasSymbols(variation.name);
  istr missing;
  const QPainterPath letters =
      DrawInFont(GetActiveDKDoc(), variation, symbols ? istrview(u"\"QWD\u03B1\u222B\u2022") : name, size,
                 symbols ? nullptr : &missing);
  // A single missing letter is enough to fall back to the ordinary font, so that a name is never
  // shown with gaps.
  const bool ownLetters = !symbols && missing.empty() && !letters.isEmpty();
  QStyleOptionViewItem row = option;
  initStyleOption(&row, index);
  // The style still draws the background and the selection, but no text, which would lie under the
  // letters. The row must have a widget, as its style is used next.
  if (ownLetters) row.text.clear();
  row.widget->style()->drawControl(QStyle::CE_ItemViewItem, &row, painter, row.widget);
  if (!ownLetters && !symbols) return;
  const bool chosen = option.state & QStyle::State_Selected;
  // Signs of symbol fonts start 16 pixels after the name, which the style has drawn.
  const int left =
      option.rect.left() + 4 + (symbols ? option.fontMetrics.horizontalAdvance(index.data().toString()) + 16 : 0);
  painter->save();
  painter->setClipRect(option.rect);
  painter->setRenderHint(QPainter::Antialiasing);
  // Puts the baseline below the middle of the row: by 7 pixels at size 20.
  painter->translate(left, option.rect.center().y() + size * 0.35);
  painter->fillPath(letters, option.palette.color(chosen ? QPalette::HighlightedText : QPalette::Text));
  painter->restore();
}
