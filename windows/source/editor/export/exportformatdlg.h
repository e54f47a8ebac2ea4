// Asks for what one of the formats of exports can have. The answers go into the preferences.
#pragma once

#include <QString>
#include <array>
#include <initializer_list>

#include "platform/dialog.h"
#include "talvek3/writers/exportrules.h"

/// Formats of pictures, in the order of lists, with the numbers that preferences have for them.
struct ExportImageFormat {
  int number;
  const char* name;
};
constexpr ExportImageFormat kExportImageFormats[] = {
    {0, "JPEG"}, {1, "JPEG (progressive)"}, {2, "TIFF"}, {3, "TIFF (multipage)"}, {5, "PNG"}};

/// What is set for a format, in a line: "HTML 4, hyperlinks, bookmarks + PNG, resampled to 150 dpi."
QString GetExportSummary(const ExportKind& kind, const ExportSettings& settings, bool articles = false);

class ExportFormatDialog : public CDialog {
 public:
  /// `articles`: the export goes by them, so pages don't keep their layout.
  ExportFormatDialog(const ExportKind& kind, bool articles, QWidget* parent);

 protected:
  void OnOK() override;

 private:
  void bindTexts();
  void show(std::initializer_list<const char*> controls, bool on);
  void showWhatItKnows();
  void showPages(const std::array<bool, 4>& known);
  void allowWhatFits();
  void chooseFile(const char* title, QString& file, const char* check);
  bool& flag(const char* control);
  ExportSettings settings() const;

  const ExportKind& kind_;
  const bool articles_;
  ExportSettings stored_;
  std::array<bool, 21> flags_{};  ///< in the order of the table of check boxes
  bool scaling_ = false;
  int scale_ = 0, mode_ = 0, width_ = 0, height_ = 0, imageFormat_ = 0, resolution_ = 0, depth_ = 0;
  int encoding_ = 0;  ///< 0 for UTF-8, then as exportGetEncodings has them
  QString pageBreakText_, colour_, background_, headerFile_, footerFile_, previous_, first_, next_;
};
