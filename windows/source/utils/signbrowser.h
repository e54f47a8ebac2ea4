// Goes through the signs of fonts: the part that the Character Palette and the remapping of fonts have in common.
//
// The form has the controls `font`, `previous`, `next`, `count`, `search`, `signs`, `invert`, and the texts `glyph`,
// `character` and `kind` for the sign that is selected.
#pragma once

#include <QObject>

#include "utils/fontsample.h"
#include "utils/glyphgrid.h"

class Form;
class QComboBox;
class QLineEdit;

class SignBrowser : public QObject {
  Q_OBJECT

 public:
  /// `installed`: also shows fonts that the document doesn't have.
  SignBrowser(Form& form, QObject* parent, bool installed);

  /// Lists the fonts anew and shows one by its name, as files have it; the first one where none is called so.
  void Begin(const std::string& font);
  /// The fonts may be gone. `Begin` brings them back.
  void Forget();
  /// Shows a font of the list.
  void ShowFont(const std::string& name);
  /// Shows only some of the font's signs, by their places in its list, until another font is chosen.
  void ShowOnly(std::vector<std::size_t> places);
  /// What was typed into the search means its letters, each by itself, and no name.
  void ShowTyped();

  const DKFontSigns& GetSigns() const { return signs_; }
  const FontVariation& GetFont() const { return font_; }
  /// nullptr when none is selected.
  const DKFontSign* GetSign() const;
  GlyphGrid& GetGrid() const { return grid_; }
  QLineEdit& GetSearch() const { return search_; }
  /// Shows what is known of the selected sign again.
  void UpdateTexts();
  /// What a sign stands for, where others than the font tell that.
  std::function<istr(const DKFontSign& sign)> getText;

 Q_SIGNALS:
  void SignSelected();
  void FontShown();
  /// A character was looked for that the font lacks; 0 when nothing is missing.
  void Missing(char32_t character);

 private:
  void fill();
  void step(int by);
  void showChosen();
  void search();
  istr textOf(const DKFontSign& sign) const;

  Form& form_;
  QComboBox& fonts_;
  GlyphGrid& grid_;
  QLineEdit& search_;
  const bool installed_;
  FontVariation font_;
  DKFontSigns signs_;
  std::vector<std::size_t> all_;  ///< that are shown when nothing is looked for
};
