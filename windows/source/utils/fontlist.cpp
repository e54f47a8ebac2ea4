/*
 * Fills a font box with the families of the active document and the installed ones, and tells
 * which font the text in its field means. The list is built late, on focus, on opening or when the
 * choice is asked for, and fill() rebuilds it only when the document or its count of changes
 * differs. Each entry carries the FontVariation that usualOf picks, and GetChoice hands that out.
 */
#include "utils/fontlist.h"

#include <QAbstractItemView>
#include <QLineEdit>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfontnames.h"
#include "global/vnkutils.h"
#include "platform/form.h"
#include "utils/appservices.h"
#include "utils/barfield.h"

namespace {
constexpr int kFieldWidth = 170, kListWidth = 300;

// Who chooses a family of which the document has only a bold title means its usual letters.
const FontVariation& usualOf(const FontFamily& family) {
  // Needs at least one variation; the lists are sorted so that the usual style stands first.
  const FontVariation& own = family.variations.front();
  if (own.installed || dkFontGetStyleCode(own.name) == DKFontStyle::Regular) return own;
  const std::vector<FontFamily>& installed = GetInstalledFamilies();
  const auto same = std::ranges::find(installed, family.name, &FontFamily::name);
  return same == installed.end() ? own : same->variations.front();
}
}  // namespace

CCustFontComboBox::CCustFontComboBox() {
  setLineEdit(new BarField);
  setInsertPolicy(NoInsert);
  setFixedWidth(kFieldWidth);
  setMaxVisibleItems(20);
  view()->setMinimumWidth(kListWidth);
  view()->setItemDelegate(new FontDelegate(this));
}

// The first letters of a name are enough, as soon as the list is there.
void CCustFontComboBox::focusInEvent(QFocusEvent* event) {
  fill();
  QComboBox::focusInEvent(event);
}

void CCustFontComboBox::showPopup() {
  fill();
  // Finds typed text whatever its case, so the list opens at it.
  setCurrentIndex(findText(currentText(), Qt::MatchFixedString));
  QComboBox::showPopup();
}

// The text is set last, because changing the index overwrites the field, and an index of -1
// empties it.
void ShowChoice(QComboBox* list, const QString& text) {
  list->setCurrentIndex(list->findText(text));
  list->setEditText(text);
}

void CCustFontComboBox::fill() {
  DKDoc* doc = GetActiveDKDoc();
  const std::uint64_t serial = doc ? doc->serial : 0, changes = doc ? doc->changes : 0;
  if (serial == document_ && changes == changes_ && count()) return;
  document_ = serial;
  changes_ = changes;
  // clear() would lose the text in the field, so it is kept here and put back at the end, with
  // signals blocked so that nobody takes this for a choice.
  const QString shown = currentText();
  const QSignalBlocker quiet(this);
  clear();
  const auto add = [this](const FontFamily& family) { addItem(family.name, QVariant::fromValue(usualOf(family))); };
  for (const FontFamily& family : GetDocumentFamilies(doc)) add(family);
  if (count() && !GetInstalledFamilies().empty()) insertSeparator(count());
  for (const FontFamily& family : GetInstalledFamilies()) add(family);
  ShowChoice(this, shown);
}

void CCustFontComboBox::SelectFont(std::string_view name) {
  const QString family = name.empty() ? QString() : GetFamilyName(stripSubsetTag(name));
  if (family != currentText()) ShowChoice(this, family);
}

FontVariation CCustFontComboBox::GetChoice() {
  fill();
  // The index can lag behind what was typed; then the text is looked up without regard to case or
  // outer blanks.
  const bool chosen = itemText(currentIndex()) == currentText();
  const int index = chosen ? currentIndex() : findText(currentText().trimmed(), Qt::MatchFixedString);
  return index < 0 ? FontVariation() : itemData(index).value<FontVariation>();
}

void CCustFontComboBox::Register() {
  Form::RegisterKind("fonts", [] {
    auto* fonts = new CCustFontComboBox;  // as wide as its form wants
    fonts->setMaximumWidth(QWIDGETSIZE_MAX);
    return fonts;
  });
}
