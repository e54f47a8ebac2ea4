#include "utils/fontlist.h"

#include <QAbstractItemView>
#include <QLineEdit>
#include <QListView>
#include <QPainter>
#include <QStyledItemDelegate>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "global/vnkutils.h"
#include "platform/form.h"
#include "utils/appservices.h"
#include "utils/barfield.h"

namespace {

constexpr int kNameRole = Qt::UserRole, kInstalledRole = Qt::UserRole + 1, kSampleRole = Qt::UserRole + 2;
constexpr int kFieldWidth = 170, kListWidth = 300;

// Fonts of symbols tell their names in usual letters, and then a few of their signs.
class FontDelegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;
  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    QStyledItemDelegate::paint(painter, option, index);
    const QString family = index.data(kSampleRole).toString();
    if (family.isEmpty()) return;
    const int width = option.fontMetrics.horizontalAdvance(index.data().toString() + QStringLiteral("MM"));
    painter->save();
    painter->setFont(QFont(family, option.font.pointSize()));
    painter->setPen(
        option.palette.color(option.state & QStyle::State_Selected ? QPalette::HighlightedText : QPalette::Text));
    painter->drawText(option.rect.adjusted(width, 0, 0, 0), Qt::AlignVCenter,
                      QStringLiteral(u"\u2701\u2708\u270E\u03B1\u222B"));
    painter->restore();
  }
};

bool isSymbolic(const DKInstalledFont& font) {
  return font.symbol || font.family == "D050000L" || stristr(font.family, "symbol") != std::string::npos ||
         stristr(font.family, "dingbats") != std::string::npos || stristr(font.family, "dings") != std::string::npos;
}

QString familyName(std::string_view fontName) {
  const auto& installed = dkInstalledFontsByFamily(dkFontFamilyKey(fontName));
  return QString::fromStdString(installed.empty() ? dkFontGetFamilyAndStyle(fontName).family
                                                  : installed.front()->family);
}

}  // namespace

CCustFontComboBox::CCustFontComboBox() {
  setLineEdit(new BarField);
  setInsertPolicy(NoInsert);
  setFixedWidth(kFieldWidth);
  setMaxVisibleItems(20);
  auto* list = new QListView;
  list->setUniformItemSizes(true);  // fonts are only loaded for what is seen
  list->setMinimumWidth(kListWidth);
  setView(list);
  setItemDelegate(new FontDelegate(this));
}

void CCustFontComboBox::showPopup() {
  fill();
  setCurrentIndex(findText(currentText(), Qt::MatchFixedString));
  QComboBox::showPopup();
}

// Each family once, by its usual font if it has one.
void CCustFontComboBox::fill() {
  DKDoc* doc = GetActiveDKDoc();
  const std::uint64_t serial = doc ? doc->serial : 0, changes = doc ? doc->changes : 0;
  if (serial == filledFor_ && changes == changes_ && count()) return;
  filledFor_ = serial;
  changes_ = changes;
  const QString shown = currentText();
  const QSignalBlocker quiet(this);
  clear();
  const auto add = [this](const QString& family, const std::string& name, bool installed) {
    addItem(family, QString::fromStdString(name));
    setItemData(count() - 1, installed, kInstalledRole);
  };
  for (const DKFontListEntry& entry : doc ? dkDocGetFontList(doc) : std::vector<DKFontListEntry>()) {
    const QString family = familyName(stripSubsetTag(entry.name));
    const int known = findText(family, Qt::MatchFixedString);
    if (known < 0)
      add(family, entry.name, false);
    else if (dkFontGetStyleCode(entry.name) == DKFontStyle::Regular &&
             dkFontGetStyleCode(itemData(known).toString().toStdString()) != DKFontStyle::Regular)
      setItemData(known, QString::fromStdString(entry.name));
  }
  model()->sort(0);
  if (!dkSettings().noSystemFonts) {
    if (count()) insertSeparator(count());
    const DKInstalledFont* last = nullptr;
    for (const DKInstalledFont& font : dkGetInstalledFontList()) {
      if (last && last->family == font.family) continue;
      last = &font;
      const QString family = QString::fromStdString(font.family);
      add(family, font.name, true);
      if (isSymbolic(font))
        setItemData(count() - 1, family, kSampleRole);
      else if (dkInstalledFontHasText(font, utf8toistr(font.family)))
        setItemData(count() - 1, QFont(family, QComboBox::font().pointSize() + 1), Qt::FontRole);
    }
  }
  setEditText(shown);
}

void CCustFontComboBox::SelectFont(std::string_view name) {
  const QString family = name.empty() ? QString() : familyName(stripSubsetTag(name));
  if (family != currentText()) setEditText(family);
}

CCustFontComboBox::Choice CCustFontComboBox::GetChoice() {
  fill();
  const bool chosen = itemText(currentIndex()) == currentText();
  const int index = chosen ? currentIndex() : findText(currentText().trimmed(), Qt::MatchFixedString);
  if (index < 0) return {};
  return {itemData(index, kNameRole).toString().toStdString(), itemData(index, kInstalledRole).toBool()};
}

DKFont* CCustFontComboBox::Load(DKDoc* doc, const Choice& choice) {
  const DKModifyLock lock(doc);  // it is no change until text has it
  return choice.name.empty() ? nullptr : dkDocGetFontByName(doc, choice.name, !choice.installed);
}

void CCustFontComboBox::Register() {
  Form::RegisterKind("fonts", [] { return new CCustFontComboBox; });
}
