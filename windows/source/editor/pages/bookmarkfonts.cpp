/*
 * Lets the user edit a list of font names. The public `fonts` is both the input and the answer and
 * keeps the names as files have them, while the list shows readable ones in the same order, so row
 * i belongs to fonts[i]. Each change is made in `fonts` first; then showFonts() fills the list
 * anew and showButtons() follows. The one row without a font is "All fonts", which stands there
 * while `fonts` is empty.
 */
#include "editor/pages/bookmarkfonts.h"

#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <algorithm>

#include "dkd/font/dkfontnames.h"
#include "platform/resource.h"

namespace {

// "Times New Roman Bold" for "ABCDEF+TimesNewRoman,Bold".
QString shownName(const QString& font) {
  const DKFontNames names = dkFontGetFamilyAndStyle(font.toStdString());
  QString text = QString::fromStdString(names.family);
  // A regular face is shown by its family alone.
  if (names.style != "Regular") text += ' ' + QString::fromStdString(names.style);
  return text;
}

// Compares the keys that automatic bookmarks also filter by, so two spellings with one key count
// as the same font.
bool isSame(const QString& a, const QString& b) {
  return dkFontFaceKey(a.toStdString()) == dkFontFaceKey(b.toStdString());
}

}  // namespace

BookmarkFontsDialog::BookmarkFontsDialog(const QStringList& fonts, const QString& current, QWidget* parent)
    : CDialog("BookmarkFonts", parent), fonts(fonts), current_(current) {
  Item<QLabel>("current")->setText(current.isEmpty() ? translated("<None>") : shownName(current));
  auto* list = Item<QListWidget>("fonts");
  list->setSelectionMode(QListWidget::ExtendedSelection);
  // The keys for deleting have to be seen before the list handles them itself.
  list->installEventFilter(this);
  connect(list, &QListWidget::itemSelectionChanged, this, [this] { showButtons(); });
  OnUser("add", [this] {
    // `this->` is needed: the constructor's parameter has the same name and hides the member.
    this->fonts << current_;
    showFonts(static_cast<int>(this->fonts.size()) - 1);
  });
  OnUser("delete", [this] { removeSelected(); });
}

bool BookmarkFontsDialog::eventFilter(QObject* object, QEvent* event) {
  // 0 for events that are no key press, so that they go on to the base class.
  const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
  if (key != Qt::Key_Delete && key != Qt::Key_Backspace) return CDialog::eventFilter(object, event);
  removeSelected();
  return true;
}

void BookmarkFontsDialog::showFonts(int row) {
  auto* list = Item<QListWidget>("fonts");
  list->clear();
  for (const QString& font : fonts) list->addItem(shownName(font));
  // This case has to be apart: std::clamp must not get an upper limit of -1, and the row added
  // here has no font behind it.
  if (fonts.isEmpty()) {
    list->addItem(translated("All fonts"));
  } else {
    // After the last of three rows is deleted, row 2 is asked for and 1 is taken.
    list->setCurrentRow(std::clamp(row, 0, static_cast<int>(fonts.size()) - 1));
    list->scrollToItem(list->currentItem());
  }
  showButtons();
}

void BookmarkFontsDialog::showButtons() {
  const bool known =
      std::any_of(fonts.begin(), fonts.end(), [this](const QString& font) { return isSame(font, current_); });
  Enable({"add"}, !current_.isEmpty() && !known);
  // The "All fonts" row can be selected too, but there is nothing to delete then.
  Enable({"delete"}, !fonts.isEmpty() && !Item<QListWidget>("fonts")->selectedItems().isEmpty());
}

void BookmarkFontsDialog::removeSelected() {
  const auto* list = Item<QListWidget>("fonts");
  int last = 0;
  // From the end, so that a removal doesn't shift the fonts still to be looked at; the list keeps
  // its old rows until showFonts(). `last` ends as the topmost removed row: without rows 1 and 3,
  // row 1 is selected next, which was row 2.
  for (int i = static_cast<int>(fonts.size()) - 1; i >= 0; --i) {
    if (!list->item(i)->isSelected()) continue;
    fonts.removeAt(i);
    last = i;
  }
  showFonts(last);
}
