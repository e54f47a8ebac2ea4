#include "editor/export/exportformatdlg.h"

#include <QComboBox>
#include <string_view>

#include "talvek3/writers/exportencodings.h"
#include "talvek3/writers/exportkinds.h"
#include "utils/prefs.h"

ExportFormatDialog::ExportFormatDialog(const ExportKind& kind, QWidget* parent) : CDialog("ExportFormat", parent) {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  hyperlinks_ = preferences.hyperlinks != 0;
  images_ = preferences.outputImages != 0;
  subfolder_ = preferences.imageSubfolder;
  pageBreaks_ = preferences.pageBreaks != 0;
  borders_ = preferences.imageBorders != 0;
  pageBreakText_ = QString::fromStdU16String(preferences.pageBreakText);
  colour_ = QString::fromStdString(preferences.backgroundColour);
  background_ = QString::fromStdString(preferences.backgroundImage);
  auto* encodings = Item<QComboBox>("encoding");
  for (const ExportEncoding& each : exportGetEncodings()) encodings->addItem(each.name);
  encoding_ = preferences.characterEncoding + 1;
  if (encoding_ < 0 || encoding_ >= encodings->count()) encoding_ = 0;
  Bind("hyperlinks", hyperlinks_);
  Bind("images", images_);
  Bind("subfolder", subfolder_);
  Bind("pageBreaks", pageBreaks_);
  Bind("pageBreakText", pageBreakText_);
  Bind("encoding", encoding_);
  Bind("colour", colour_);
  Bind("background", background_);
  Bind("borders", borders_);
  // Who writes a text wants it.
  OnUser("pageBreakText", [this] {
    Read();
    pageBreaks_ = !pageBreakText_.isEmpty();
    Show();
  });
  const std::string_view suffix = kind.suffix;
  const bool web = suffix == "html", text = suffix == "txt", rich = suffix == "rtf";
  Enable({"hyperlinks"}, !text);
  Enable({"images"}, web || rich);
  Enable({"pageBreaks", "pageBreakText"}, web || text || rich);
  Enable({"encodingLabel", "encoding"}, web || text);
  Enable({"subfolder", "colourLabel", "colour", "backgroundLabel", "background", "borders"}, web);
}

void ExportFormatDialog::OnOK() {
  Read();
  TalvekPreferences& preferences = GetTalvekPreferences();
  preferences.hyperlinks = hyperlinks_;
  preferences.outputImages = images_;
  preferences.imageSubfolder = subfolder_;
  preferences.pageBreaks = pageBreaks_;
  preferences.imageBorders = borders_;
  preferences.pageBreakText = pageBreakText_.toStdU16String();
  preferences.characterEncoding = encoding_ - 1;
  preferences.backgroundColour = colour_.toStdString();
  preferences.backgroundImage = background_.toStdString();
  CDialog::OnOK();
}
