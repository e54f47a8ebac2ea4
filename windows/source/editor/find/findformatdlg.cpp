/*
 * Lets the user choose font, size and colours to search for or to apply, and turns the choice into
 * a DKTextFormat and a short description. Without a given format the fields start from the marked
 * text or the letter at the caret. The fonts of the open document fill the list, and fontKey later
 * turns the chosen or typed name back into a key. GetFormat is the one place where the fields are
 * read together; GetText builds on it.
 */
#include "editor/find/findformatdlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <algorithm>
#include <cmath>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/find/textfinder.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/colourbutton.h"
#include "utils/progress.h"

namespace {

// The document counts colour channels from 0 to 1, the button from 0 to 255: 0.2 becomes 51, and
// colourOf divides it back. The fourth channel is not used for RGB.
ColourValue valueOf(const DKRGB& colour) {
  return {ColourModel::RGB, {colour.r * 255, colour.g * 255, colour.b * 255, 0}};
}

DKRGB colourOf(const CColourButton& button) {
  const ColourChannels rgb = button.colour().Get(ColourModel::RGB);
  return {rgb[0] / 255, rgb[1] / 255, rgb[2] / 255};
}

// Those that are marked, or the letter at the caret.
std::vector<const DKText*> chosenTexts() {
  std::map<int, std::vector<Quad>> marked = GetMainFrame()->GetSevoView().GetMarkedText().places;
  const DocSelection caret = GetActiveDocument().getSelection();
  // An empty list of places stands for the caret; the loop below then takes the single letter
  // nearest to it.
  if (marked.empty() && caret.typing) marked[caret.page] = {};
  std::vector<const DKText*> texts;
  for (const auto& [index, places] : marked) {
    const DKPageText text = vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), index));
    std::vector<DKTextRange> ranges = dkPageTextFindInside(text, places);
    if (places.empty() && !text.text.empty()) ranges = {{FindNearestLetter(text, caret.caret), 1}};
    for (const DKTextRange& range : ranges) {
      for (std::size_t i = range.first; i < range.first + range.length; ++i) {
        // Letters may have no owner, and neighbours mostly share one, so a text is added only when
        // it differs from the last one added.
        if (text.owners[i] && (texts.empty() || texts.back() != text.owners[i])) texts.push_back(text.owners[i]);
      }
    }
  }
  return texts;
}

// What they have in common; the colours are those of the first one.
DKTextFormat formatOf(const std::vector<const DKText*>& texts) {
  DKTextFormat common;
  for (const DKText* text : texts) {
    const std::string key = text->font ? dkFontNameKey(text->font->wish().name) : std::string();
    // Rounded to tenths, so that 11.96 and 12.04 both count as 12.
    const double size = std::round(dkTextGetSize(text) * 10) / 10;
    const bool first = text == texts.front();
    if (first || key != common.fontKey) common.fontKey = first ? key : std::string();
    if (first || size != common.size) common.size = first ? size : 0;
  }
  // The lines below use the first text, which must exist.
  if (texts.empty()) return common;
  const DKGState& state = *texts.front()->gstate;
  // A pattern has no single colour that the button could show, so the colour stays unset.
  if (dkVisIsFilled(texts.front()) && !state.fill.isPattern()) common.fill = state.fill.rgb();
  if (dkVisIsStroked(texts.front()) && !state.stroke.isPattern()) common.line = state.stroke.rgb();
  return common;
}

}  // namespace

CFindRepFormatDialog::CFindRepFormatDialog(const DKTextFormat& format, QWidget* parent)
    : CDialog("FindFormat", parent), fill_(format.fill.has_value()), line_(format.line.has_value()) {
  // Only the fields are filled from the marked text. The colour boxes follow `format`, so its
  // colours are offered but not required until a box is ticked.
  const DKTextFormat shown = format.IsAny() ? formatOf(chosenTexts()) : format;
  // Must come first, as the font is looked up in what it collects.
  listFonts();
  const auto known = std::find(fonts_.begin(), fonts_.end(), shown.fontKey);
  auto* fonts = Item<QComboBox>("font");
  // Entry 0 of the box means any font, so fonts_[2] is entry 3. A key that is not in the list,
  // such as a pattern, is put in as typed text.
  fonts->setCurrentIndex(known == fonts_.end() ? 0 : static_cast<int>(known - fonts_.begin()) + 1);
  if (known == fonts_.end() && !shown.fontKey.empty()) fonts->setEditText(QString::fromStdString(shown.fontKey));
  if (shown.size > 0) Item<QComboBox>("size")->setEditText(QString::number(shown.size));
  Bind("fill", fill_);
  Bind("line", line_);
  if (shown.fill) Item<CColourButton>("fillColour")->SetColour(valueOf(*shown.fill));
  if (shown.line) Item<CColourButton>("lineColour")->SetColour(valueOf(*shown.line));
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
    // Both lists grow together; fontKey relies on each name standing one place after its key.
    fonts_.push_back(each.nameKey);
    list->addItem(QString::fromStdString(std::string(stripSubsetTag(each.name))));
  }
  vnkErrorClear();  // the list may have been stopped
}

std::string CFindRepFormatDialog::fontKey() const {
  const auto* list = Item<QComboBox>("font");
  const QString name = list->currentText().trimmed();
  // Ignores case, so "arial" finds the entry "Arial" and gets its stored key.
  const int known = list->findText(name, Qt::MatchFixedString);
  if (name.isEmpty() || known == 0) return {};
  if (known > 0) return fonts_[static_cast<std::size_t>(known - 1)];
  if (!name.contains(u'*') && !name.contains(u'?')) return dkFontNameKey(name.toStdString());
  std::string pattern;
  for (const QChar c : name.toLower()) {
    // Keeps letters, digits and the two wildcards: "Times New*" becomes "timesnew*".
    if (c.isLetterOrNumber() || c == u'*' || c == u'?') pattern += QString(c).toStdString();
  }
  return pattern;
}

void CFindRepFormatDialog::enableColours() {
  // Asks the boxes themselves, since a click has not yet been read into fill_ and line_.
  Enable({"fillColour"}, Item<QCheckBox>("fill")->isChecked());
  Enable({"lineColour"}, Item<QCheckBox>("line")->isChecked());
}

DKTextFormat CFindRepFormatDialog::GetFormat() const {
  DKTextFormat format;
  format.fontKey = fontKey();
  format.size = TypedNumber(Item<QComboBox>("size")->currentText()).value_or(0);  // 0 for "Any"
  if (fill_) format.fill = colourOf(*Item<CColourButton>("fillColour"));
  if (line_) format.line = colourOf(*Item<CColourButton>("lineColour"));
  return format;
}

// Names only what is set, for example "Arial, 12 pt", and is empty if nothing is. The font appears
// as chosen or typed, not as its key.
QString CFindRepFormatDialog::GetText() const {
  QStringList parts;
  const DKTextFormat format = GetFormat();
  if (!format.fontKey.empty()) parts << Item<QComboBox>("font")->currentText().trimmed();
  if (format.size > 0) parts << QString::number(format.size) + QStringLiteral(" pt");
  if (format.fill) parts << Item<CColourButton>("fillColour")->text();
  if (format.line) parts << Item<CColourButton>("lineColour")->text();
  return parts.join(QStringLiteral(", "));
}
