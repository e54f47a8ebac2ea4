#include "sevo/shell/barbuttons.h"

#include <QComboBox>
#include <QListWidget>
#include <QPushButton>
#include <QToolBar>
#include <algorithm>

#include "platform/dialog.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"

namespace {

// What a row stands for, in the words of the frame.
QString itemOf(const QListWidgetItem* row) {
  return row ? row->data(Qt::UserRole).toString() : QString();
}

}  // namespace

BarButtons::BarButtons(CDialog& dialog, CMainFrame& frame, const QHash<int, QString>& names)
    : dialog_(dialog), frame_(frame), names_(names) {
  auto* bars = dialog.Item<QComboBox>("bar");
  for (const QToolBar* bar : frame.Bars()) {
    bars->addItem(bar->windowTitle(), bar->objectName());
    items_.insert(bar->objectName(), frame.GetBarItems(bar->objectName()));
  }
  bars->model()->sort(0);
  const auto onClick = [&](const char* button, auto action) {
    QObject::connect(dialog.Item<QPushButton>(button), &QPushButton::clicked, &dialog, action);
  };
  onClick("add", [this] { add(); });
  onClick("take", [this] { remove(); });
  onClick("up", [this] { move(-1); });
  onClick("down", [this] { move(1); });
  QObject::connect(bars, &QComboBox::currentIndexChanged, &dialog, [this] { chooseBar(); });
  for (const char* list : {"available", "items"})
    QObject::connect(dialog.Item<QListWidget>(list), &QListWidget::currentRowChanged, &dialog, [this] { update(); });
  bars->setCurrentIndex(bars->findData(QStringLiteral("StdBar")));
  chooseBar();
}

QString BarButtons::nameOf(const QString& item) const {
  if (item == u"-") return translated("Separator");
  if (const QWidget* control = frame_.GetBarControl(bar_, item)) return control->toolTip();
  return names_.value(item.toInt(), CommandRouter::get().Action(item.toInt())->toolTip());
}

void BarButtons::addRow(QListWidget& list, const QString& item) const {
  auto* row = new QListWidgetItem(nameOf(item), &list);
  row->setData(Qt::UserRole, item);
  const QAction* action = CommandRouter::get().Action(item.toInt());
  static const QPixmap blank = [] {
    QPixmap picture(64, 64);  // made as small as the icons, so that texts stand below one another
    picture.fill(Qt::transparent);
    return picture;
  }();
  row->setIcon(action ? action->icon() : blank);
}

// Its own controls come first, then all commands that have a picture to stand there with.
void BarButtons::chooseBar() {
  bar_ = dialog_.Item<QComboBox>("bar")->currentData().toString();
  auto* available = dialog_.Item<QListWidget>("available");
  available->clear();
  for (auto each = names_.cbegin(); each != names_.cend(); ++each) {
    if (!CommandRouter::get().Action(each.key())->icon().isNull()) addRow(*available, QString::number(each.key()));
  }
  available->sortItems();
  for (const QString& item : frame_.GetStandardBarItems(bar_)) {
    if (!frame_.GetBarControl(bar_, item)) continue;
    addRow(*available, item);
    available->insertItem(0, available->takeItem(available->count() - 1));
  }
  addRow(*available, QStringLiteral("-"));
  available->insertItem(0, available->takeItem(available->count() - 1));
  showItems(0);
}

void BarButtons::showItems(int row) {
  auto* list = dialog_.Item<QListWidget>("items");
  list->clear();
  for (const QString& item : items_[bar_]) addRow(*list, item);
  list->setCurrentRow(std::min(row, list->count() - 1));
  update();
}

// Behind the chosen one. Everything but separators stands there once.
void BarButtons::add() {
  const QString item = itemOf(dialog_.Item<QListWidget>("available")->currentItem());
  const int row = dialog_.Item<QListWidget>("items")->currentRow() + 1;
  items_[bar_].insert(row, item);
  showItems(row);
}

void BarButtons::remove() {
  const int row = dialog_.Item<QListWidget>("items")->currentRow();
  items_[bar_].removeAt(row);
  showItems(row);
}

void BarButtons::move(int by) {
  const int row = dialog_.Item<QListWidget>("items")->currentRow();
  items_[bar_].move(row, row + by);
  showItems(row + by);
}

void BarButtons::update() {
  const QString item = itemOf(dialog_.Item<QListWidget>("available")->currentItem());
  const int row = dialog_.Item<QListWidget>("items")->currentRow();
  const QStringList& items = items_[bar_];
  dialog_.Enable({"add"}, !item.isEmpty() && (item == u"-" || !items.contains(item)));
  dialog_.Enable({"take"}, row >= 0);
  dialog_.Enable({"up"}, row > 0);
  dialog_.Enable({"down"}, row >= 0 && row + 1 < items.size());
}

void BarButtons::Apply() {
  for (auto each = items_.cbegin(); each != items_.cend(); ++each) frame_.SetBarItems(each.key(), each.value());
}
