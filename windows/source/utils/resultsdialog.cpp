/*
 * Ties a table, a default button and double clicks to one action: both ways lead to goToRow, which
 * hands the selected row to the derived class. The button is enabled only while a row is selected.
 */
#include "utils/resultsdialog.h"

#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

CResultsBaseDlg::CResultsBaseDlg(const QString& form, QWidget* parent)
    : CDialog(form, parent), list_(Item<QTreeWidget>("results")) {
  list_->setRootIsDecorated(false);
  list_->setUniformRowHeights(true);
  auto* view = Item<QPushButton>("view");
  view->setAutoDefault(true);
  view->setDefault(true);
  view->setEnabled(false);
  connect(view, &QPushButton::clicked, this, &CResultsBaseDlg::goToRow);
  connect(list_, &QTreeWidget::itemDoubleClicked, this, &CResultsBaseDlg::goToRow);
  connect(list_, &QTreeWidget::itemSelectionChanged, view, [this, view] { view->setEnabled(GetRow() >= 0); });
}

int CResultsBaseDlg::GetRow() const {
  const QList<QTreeWidgetItem*> selected = list_->selectedItems();
  return selected.isEmpty() ? -1 : list_->indexOfTopLevelItem(selected.front());
}

void CResultsBaseDlg::SetRow(int row) {
  // With an empty table this asks for item -1, which Qt answers with nullptr, so no row becomes
  // current.
  list_->setCurrentItem(list_->topLevelItem(std::min(row, list_->topLevelItemCount() - 1)));
}

void CResultsBaseDlg::goToRow() {
  if (GetRow() >= 0) GoToResult(GetRow());
}

void CResultsBaseDlg::Open() {
  constexpr int kFromEdge = 24;  // pixels
  // A window that is open stays where it is. In a parent 1000 pixels wide, a hidden one of 300
  // starts at 676.
  if (!isVisible()) {
    adjustSize();
    const QWidget& window = *parentWidget();
    move(window.mapToGlobal(QPoint(window.width() - width() - kFromEdge, window.height() - height() - 2 * kFromEdge)));
  }
  show();
  activateWindow();
  list_->setFocus();
}
