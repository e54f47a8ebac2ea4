#include "editor/find/findformatdlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <algorithm>
#include <cmath>

#include "corvan2/vnkpagetext.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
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

// What all marked letters have in common.
DKTextFormat formatOfMarked() {
  DKTextFormat common;
  bool first = true;
  for (const auto& [index, places] : GetMainFrame()->GetSevoView().GetMarkedText().places) {
    const DKPageText text = vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), index));
    for (const DKTextRange& range : dkPageTextFindInside(text, places)) {
      for (std::size_t i = range.first; i < range.first + range.length; ++i) {
        const DKText* owner = text.owners[i];
        if (!owner || !owner->font) continue;
        const std::string key = dkFontNameKey(owner->font->wish().name);
        const double size = std::round(dkTextGetSize(owner) * 10) / 10;
        common.fontKey = first || key == common.fontKey ? key : std::string();
        common.size = first || size == common.size ? size : 0;
        first = false;
      }
    }
  }
  return common;
}

}  // namespace

CFindRepFormatDialog::CFindRepFormatDialog(const DKTextFormat& format, QWidget* parent)
    : CDialog("FindFormat", parent), fill_(format.fill.has_value()), line_(format.line.has_value()) {
  const DKTextFormat shown = format.IsAny() ? formatOfMarked() : format;
  listFonts();
  const auto known = std::find(fonts_.begin(), fonts_.end(), shown.fontKey);
  auto* fonts = Item<QComboBox>("font");
  fonts->setCurrentIndex(known == fonts_.end() ? 0 : static_cast<int>(known - fonts_.begin()) + 1);
  if (known == fonts_.end() && !shown.fontKey.empty()) fonts->setEditText(QString::fromStdString(shown.fontKey));
  if (shown.size > 0) Item<QComboBox>("size")->setEditText(QString::number(shown.size));
  Bind("fill", fill_);
  Bind("line", line_);
  if (format.fill) Item<CColourButton>("fillColour")->SetColour(valueOf(*format.fill));
  if (format.line) Item<CColourButton>("lineColour")->SetColour(valueOf(*format.line));
  for (const char* box : {"fill", "line"}) OnUser(box, [this] { enableColours(); });
  Enable({"fillColour"}, fill_);
  Enable({"lineColour"}, line_);
}

// Those of the open document. Any other name can be typed, with * and ? for what may differ.
void CFindRepFormatDialog::listFonts() {
  auto* list = Item<QComboBox>("font");
  list->setCompleter(nullptr);  // it would choose "Arial Bold" for who types "Arial"
  if (!GetActiveDKDoc()) return;
  CProgressDialog progress(translated("Find Format"), parentWidget());
  for (const DKFontListEntry& each : dkDocGetFontList(GetActiveDKDoc(), &progress.progress())) {
    if (std::find(fonts_.begin(), fonts_.end(), each.nameKey) != fonts_.end()) continue;  // another subset of it
    fonts_.push_back(each.nameKey);
    const QString name = QString::fromStdString(each.name);
    list->addItem(name.size() > 7 && name[6] == u'+' ? name.mid(7) : name);
  }
  vnkErrorClear();  // the list may have been stopped
}

std::string CFindRepFormatDialog::fontKey() const {
  const auto* list = Item<QComboBox>("font");
  const QString name = list->currentText().trimmed();
  const int known = list->findText(name, Qt::MatchFixedString);
  if (name.isEmpty() || known == 0) return {};
  if (known > 0) return fonts_[static_cast<std::size_t>(known - 1)];
  if (!name.contains(u'*') && !name.contains(u'?')) return dkFontNameKey(name.toStdString());
  std::string pattern;
  for (const QChar c : name.toLower()) {
    if (c.isLetterOrNumber() || c == u'*' || c == u'?') pattern += QString(c).toStdString();
  }
  return pattern;
}

void CFindRepFormatDialog::enableColours() {
  Enable({"fillColour"}, Item<QCheckBox>("fill")->isChecked());
  Enable({"lineColour"}, Item<QCheckBox>("line")->isChecked());
}

DKTextFormat CFindRepFormatDialog::GetFormat() const {
  DKTextFormat format;
  format.fontKey = fontKey();
  format.size = Item<QComboBox>("size")->currentText().replace(u',', u'.').toDouble();  // 0 for "Any"
  if (fill_) format.fill = colourOf(*Item<CColourButton>("fillColour"));
  if (line_) format.line = colourOf(*Item<CColourButton>("lineColour"));
  return format;
}

QString CFindRepFormatDialog::GetText() const {
  QStringList parts;
  const DKTextFormat format = GetFormat();
  if (!format.fontKey.empty()) parts << Item<QComboBox>("font")->currentText().trimmed();
  if (format.size > 0) parts << QString::number(format.size) + QStringLiteral(" pt");
  if (format.fill) parts << Item<CColourButton>("fillColour")->text();
  if (format.line) parts << Item<CColourButton>("lineColour")->text();
  return parts.join(QStringLiteral(", "));
}
