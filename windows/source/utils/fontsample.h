// The fonts that text can be set in, family by family, and words drawn in their letters.
#pragma once

#include <QPainterPath>
#include <QStyledItemDelegate>
#include <string>
#include <vector>

#include "global/ichar.h"

class DKFont;
class DKFontFace;
struct DKDoc;
struct DKInstalledFont;

struct FontVariation {
  QString style;                               ///< "Bold"
  std::string name;                            ///< as dkDocGetFontByName takes it
  const DKInstalledFont* installed = nullptr;  ///< nullptr for a font of the document
};
struct FontFamily {
  QString name;
  std::vector<FontVariation> variations;  ///< the usual one first
};

/// Those of the document, then the installed ones, each by name. Documents can forbid the latter.
std::vector<FontFamily> GetDocumentFamilies(DKDoc* doc);
const std::vector<FontFamily>& GetInstalledFamilies();
/// How people know the family of a font with this name.
QString GetFamilyName(std::string_view fontName);

/// The font itself, which an installed one becomes by it; nullptr when it can't be read. That is no change of the
/// document until text has the font.
DKFont* LoadFont(DKDoc* doc, const FontVariation& variation);

/// A text in a font, with the baseline at 0 and the size in pixels. Letters that the font lacks are left out and added
/// to `missing`.
QPainterPath DrawInFont(DKDoc* doc, const FontVariation& variation, istrview text, double size,
                        istr* missing = nullptr);

/// Adds a glyph to a path, with the baseline at `at.y()` and the size in pixels.
void AddGlyphTo(QPainterPath& path, DKFontFace& face, unsigned glyph, QPointF at, double size, double stretch = 1);

/// Draws the names of families in their own letters; those of symbols tell their names first. An item's data is the
/// FontVariation to draw with.
class FontDelegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;
  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
};
Q_DECLARE_METATYPE(FontVariation)
