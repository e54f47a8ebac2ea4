#include "editor/find/findformatdlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <algorithm>

#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/colourbutton.h"
#include "utils/progress.h"

namespace {

ColourValue valueOf(const DKRGB& colour) {
  return {ColourModel::RGB, {colour.r * 255, colour.g * 255, colour.b * 255, 0}};
}

DKRGB colourOf(const CColourButton& button) {
  const ColourChannels rgb = button.colour().Get(ColourModel::RGB);
  return {rgb[0] / 255, rgb[1] / 255, rgb[2] / 255};
}

}  // namespace

CFindRepFormatDialog::CFindRepFormatDialog(const DKTextFormat& format, QWidget* parent)
    : CDialog("FindFormat", parent), fill_(format.fill.has_value()), line_(format.line.has_value()) {
  auto* fonts = Item<QComboBox>("font");
  {
    CProgressDialog progress(translated("Find Format"), parent);
    for (const DKFontListEntry& each : dkDocGetFontList(GetActiveDKDoc(), &progress.progress())) {
      if (std::find(fonts_.begin(), fonts_.end(), each.nameKey) != fonts_.end()) continue;  // another subset of it
      fonts_.push_back(each.nameKey);
      const QString name = QString::fromStdString(each.name);
      fonts->addItem(name.size() > 7 && name[6] == u'+' ? name.mid(7) : name);
    }
  }
  const auto known = std::find(fonts_.begin(), fonts_.end(), format.fontKey);
  fonts->setCurrentIndex(known == fonts_.end() ? 0 : static_cast<int>(known - fonts_.begin()) + 1);
  if (format.size > 0) Item<QComboBox>("size")->setEditText(QString::number(format.size));
  Bind("fill", fill_);
  Bind("line", line_);
  if (format.fill) Item<CColourButton>("fillColour")->SetColour(valueOf(*format.fill));
  if (format.line) Item<CColourButton>("lineColour")->SetColour(valueOf(*format.line));
  for (const char* box : {"fill", "line"}) OnUser(box, [this] { enableColours(); });
  Enable({"fillColour"}, fill_);
  Enable({"lineColour"}, line_);
}

void CFindRepFormatDialog::enableColours() {
  Enable({"fillColour"}, Item<QCheckBox>("fill")->isChecked());
  Enable({"lineColour"}, Item<QCheckBox>("line")->isChecked());
}

DKTextFormat CFindRepFormatDialog::GetFormat() const {
  DKTextFormat format;
  const int font = Item<QComboBox>("font")->currentIndex();
  if (font > 0) format.fontKey = fonts_[static_cast<std::size_t>(font - 1)];
  format.size = Item<QComboBox>("size")->currentText().replace(u',', u'.').toDouble();  // 0 for "Any"
  if (fill_) format.fill = colourOf(*Item<CColourButton>("fillColour"));
  if (line_) format.line = colourOf(*Item<CColourButton>("lineColour"));
  return format;
}

QString CFindRepFormatDialog::GetText() const {
  QStringList parts;
  if (Item<QComboBox>("font")->currentIndex() > 0) parts << Item<QComboBox>("font")->currentText();
  const DKTextFormat format = GetFormat();
  if (format.size > 0) parts << QString::number(format.size) + QStringLiteral(" pt");
  if (format.fill) parts << Item<CColourButton>("fillColour")->text();
  if (format.line) parts << Item<CColourButton>("lineColour")->text();
  return parts.join(QStringLiteral(", "));
}
