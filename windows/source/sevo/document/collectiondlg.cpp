/*
 * Lists files of a portfolio with a check mark each, and on OK copies the marks into the files'
 * `selected` flags. Rows keep the index of their file, because a list for saving leaves out files
 * without changes. The box for all rows and the single marks follow each other through update. The
 * portfolio's file list must keep its order while the dialog is open.
 */
#include "sevo/document/collectiondlg.h"

#include <QCheckBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

#include "dkd/document/dkdoccollection.h"
#include "platform/resource.h"

namespace {
constexpr int kIndex = Qt::UserRole;
}

CollectionDlg::CollectionDlg(DKDoc* portfolio, Purpose purpose, QWidget* parent)
    : CDialog("SavePortfolio", parent), portfolio_(portfolio), list_(Item<QListWidget>("files")) {
  if (purpose == Export) {
    setWindowTitle(translated("Export from Portfolio"));
    Item<QLabel>("question")->setText(translated("Select the items to be exported"));
  }
  Item<QPushButton>("ok")->setText(translated(purpose == Export ? "&Export" : "&Save"));
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio);
  for (std::size_t i = 0; i < files.size(); ++i) {
    // With files 0 to 3, of which 1 and 3 are modified, rows 0 and 1 carry the indexes 1 and 3.
    if (purpose == Save && !dkCollectionFileIsModified(files[i])) continue;
    auto* row = new QListWidgetItem(QString::fromStdString(files[i].name), list_);
    row->setData(kIndex, static_cast<int>(i));
    row->setCheckState(Qt::Checked);
  }
  auto* all = Item<QCheckBox>("all");
  // Connected after the rows are filled, so filling doesn't trigger a recount for each; the call
  // at the end does it once.
  connect(list_, &QListWidget::itemChanged, this, [this] { update(); });
  connect(all, &QCheckBox::clicked, this, [this, all] {
    // A click on an empty box with three states leads to the partial one first, which is taken as
    // checked here.
    const Qt::CheckState state = all->checkState() == Qt::Unchecked ? Qt::Unchecked : Qt::Checked;
    for (int i = 0; i < list_->count(); ++i) list_->item(i)->setCheckState(state);
  });
  update();
}

void CollectionDlg::update() {
  int checked = 0;
  for (int i = 0; i < list_->count(); ++i) checked += list_->item(i)->checkState() == Qt::Checked;
  // Two of five give the partial state. An empty list counts as unchecked, since zero is tested
  // first. Setting the state emits no `clicked`, so the rows aren't changed in turn.
  Item<QCheckBox>("all")->setCheckState(checked == 0               ? Qt::Unchecked
                                        : checked < list_->count() ? Qt::PartiallyChecked
                                                                   : Qt::Checked);
}

void CollectionDlg::OnOK() {
  std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio_);
  // Files that have no row would otherwise keep a mark from before.
  for (DKCollectionFile& file : files) file.selected = false;
  for (int i = 0; i < list_->count(); ++i) {
    const QListWidgetItem* row = list_->item(i);
    files[row->data(kIndex).toUInt()].selected = row->checkState() == Qt::Checked;
  }
  End(Accepted);
}
