#include "sevo/shell/customisedlg.h"

#include <QHeaderView>
#include <QKeySequenceEdit>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMenuBar>
#include <QPushButton>
#include <QToolBar>
#include <QTreeWidget>
#include <algorithm>

#include "platform/accesskeys.h"
#include "platform/command.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/msgbox.h"

namespace {

QString plainCaption(QString text) {
  return PlainCaption(std::move(text)).remove(QStringLiteral("..."));
}

// "Pages > Crop > Exact", so that commands of one name can be told apart.
void collectPlaces(const QWidget& menu, const QString& path, QHash<int, QString>& places) {
  for (const QAction* action : menu.actions()) {
    if (action->isSeparator()) continue;
    const QString place = path + plainCaption(action->text());
    if (action->menu())
      collectPlaces(*action->menu(), place + QStringLiteral(" \u203a "), places);
    else if (const int id = action->data().toInt(); id && !places.contains(id))
      places.insert(id, place);
  }
}

int idOf(const QTreeWidgetItem* row) {
  return row->data(0, Qt::UserRole).toInt();
}

}  // namespace

void CustomiseDialog::Register() {
  Form::RegisterKind("keys", [] { return new QKeySequenceEdit; });
}

CustomiseDialog::CustomiseDialog(CMainFrame& frame)
    : CDialog("Customise", &frame),
      frame_(frame),
      bars_(Item<QListWidget>("bars")),
      commands_(Item<QTreeWidget>("commands")) {
  listBars();
  listCommands();
  connect(commands_, &QTreeWidget::currentItemChanged, this, [this] { chooseCommand(); });
  connect(Item<QKeySequenceEdit>("key"), &QKeySequenceEdit::keySequenceChanged, this, [this] { typeKey(); });
  connect(Item<QPushButton>("assign"), &QPushButton::clicked, this,
          [this] { assign(Item<QKeySequenceEdit>("key")->keySequence()); });
  connect(Item<QPushButton>("remove"), &QPushButton::clicked, this, [this] { assign({}); });
  connect(Item<QPushButton>("reset"), &QPushButton::clicked, this, [this] { reset(); });
  connect(Item<QLineEdit>("filter"), &QLineEdit::textChanged, this, [this](const QString& text) {
    QTreeWidgetItem* shown = nullptr;
    for (int i = 0; i < commands_->topLevelItemCount(); ++i) {
      QTreeWidgetItem* row = commands_->topLevelItem(i);
      row->setHidden(!row->text(0).contains(text, Qt::CaseInsensitive) &&
                     !row->text(1).contains(text, Qt::CaseInsensitive));
      if (!shown && !row->isHidden()) shown = row;
    }
    if (!commands_->currentItem() || commands_->currentItem()->isHidden()) commands_->setCurrentItem(shown);
  });
  commands_->setCurrentItem(commands_->topLevelItem(0));
}

void CustomiseDialog::listBars() {
  toolbars_ = frame_.Bars();
  toolbars_.removeIf([](const QToolBar* each) { return !each->toggleViewAction()->isVisible(); });
  std::sort(toolbars_.begin(), toolbars_.end(),
            [](auto* a, auto* b) { return a->windowTitle().localeAwareCompare(b->windowTitle()) < 0; });
  for (const QToolBar* bar : std::as_const(toolbars_)) {
    auto* row = new QListWidgetItem(bar->windowTitle(), bars_);
    row->setCheckState(bar->isHidden() ? Qt::Unchecked : Qt::Checked);
  }
}

// What the product configuration hides is not offered.
void CustomiseDialog::listCommands() {
  const CommandRouter& router = CommandRouter::get();
  QHash<int, QString> places;
  collectPlaces(*frame_.menuBar(), {}, places);
  QPixmap blank(16, 16);  // texts stand below one another
  blank.fill(Qt::transparent);
  QHash<int, QString> names;
  for (const int id : router.Ids()) {
    const QAction* action = router.Action(id);
    keys_.insert(id, action->shortcuts());
    if (!action->isVisible() || (!places.contains(id) && action->icon().isNull())) continue;
    names.insert(id, places.value(id, action->iconText()));
    auto* row = new QTreeWidgetItem(commands_, {names[id]});
    row->setData(0, Qt::UserRole, id);
    row->setIcon(0, action->icon().isNull() ? blank : action->icon());
    showKeys(*row);
  }
  buttons_ = std::make_unique<BarButtons>(*this, frame_, names);
  commands_->sortItems(0, Qt::AscendingOrder);
  commands_->header()->setStretchLastSection(false);
  commands_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  commands_->header()->setSectionResizeMode(1, QHeaderView::ResizeToContents);
}

void CustomiseDialog::showKeys(QTreeWidgetItem& row) {
  row.setText(1, QKeySequence::listToString(keys_.value(idOf(&row)), QKeySequence::NativeText));
}

void CustomiseDialog::chooseCommand() {
  Item<QKeySequenceEdit>("key")->clear();
  typeKey();
}

QTreeWidgetItem* CustomiseDialog::ownerOf(const QKeySequence& key) const {
  for (int i = 0; i < commands_->topLevelItemCount(); ++i) {
    if (keys_.value(idOf(commands_->topLevelItem(i))).contains(key)) return commands_->topLevelItem(i);
  }
  return nullptr;
}

// Says whose key it is before it is taken from that command.
void CustomiseDialog::typeKey() {
  const QKeySequence key = Item<QKeySequenceEdit>("key")->keySequence();
  const QTreeWidgetItem *row = commands_->currentItem(), *owner = key.isEmpty() ? nullptr : ownerOf(key);
  Item<QLabel>("owner")->setText(owner && owner != row ? translated("Now: %1").arg(owner->text(0)) : QString());
  Enable({"assign"}, row && !key.isEmpty() && key.count() == 1 && owner != row);
  Enable({"remove"}, row && !row->text(1).isEmpty());
}

void CustomiseDialog::assign(const QKeySequence& key) {
  QTreeWidgetItem* row = commands_->currentItem();
  if (!row) return;
  QTreeWidgetItem* owner = ownerOf(key);
  for (QList<QKeySequence>& keys : keys_) keys.removeAll(key);  // commands that are not listed have keys too
  if (owner) showKeys(*owner);
  keys_[idOf(row)] = key.isEmpty() ? QList<QKeySequence>() : QList<QKeySequence>{key};
  showKeys(*row);
  chooseCommand();
}

void CustomiseDialog::reset() {
  if (!showMessage(translated("Put all bars and keys back to how they were at first?"), true)) return;
  frame_.ResetBars();
  CommandRouter::get().ResetKeys();
  End(Accepted);
}

void CustomiseDialog::OnOK() {
  buttons_->Apply();
  for (int i = 0; i < bars_->count(); ++i) toolbars_[i]->setVisible(bars_->item(i)->checkState() == Qt::Checked);
  for (auto each = keys_.cbegin(); each != keys_.cend(); ++each) CommandRouter::get().SetKeys(each.key(), each.value());
  End(Accepted);
}
