// Says what the glyphs of fonts stand for, so that text that only looks right can be found, copied and translated. Each
// is typed, or "Auto Correct" reads the pages.
#pragma once

#include <map>

#include "dkd/font/dkfontencoding.h"
#include "platform/dialog.h"
#include "utils/signbrowser.h"

class CMainFrame;
class VNKCodeReader;

class FontEncodingDlg : public CDialog {
 public:
  /// `font`: the first to be shown, or an empty name. With `marked` only these codes are shown.
  FontEncodingDlg(CMainFrame& frame, const std::string& font, std::vector<DKFontCharUse> marked = {});

  /// What was changed, by font.
  using Changes = std::map<DKFont*, DKCodeTexts>;
  const Changes& GetChanges() const { return changes_; }

 protected:
  void OnInitDialog() override;

 private:
  istr textOf(const DKFontSign& sign) const;
  GlyphGrid::Note noteOf(std::size_t place) const;
  void setText(const istr& text);
  void readCode(const char* field, int base);
  void showCode();
  void reset(bool all);
  void autoCorrect();
  void take(const VNKCodeReader& reader, const std::vector<DKFont*>& fonts);
  bool isMarked(const DKFont* font, std::uint32_t code) const;
  void updateLanguage();
  void changed();

  CMainFrame& frame_;
  const std::string first_;
  const std::vector<DKFontCharUse> marked_;
  SignBrowser browser_;
  Changes changes_;
  std::map<const DKFont*, std::vector<std::uint32_t>> unknown_;  ///< codes that nobody could read
};

/// Writes the changes into the document's fonts, as one step for Undo. Where the file may not be changed they hold
/// until it is closed.
void WriteIntoFonts(CMainFrame& frame, const FontEncodingDlg::Changes& changes);
