// Lists of places in the document that stay open beside the work. Who derives from this fills the table `results` of
// the form and knows what a row stands for; a double click, Return and the button `view` go there.
#pragma once

#include "platform/dialog.h"

class QTreeWidget;

class CResultsBaseDlg : public CDialog {
 public:
  CResultsBaseDlg(const QString& form, QWidget* parent);

 protected:
  virtual void GoToResult(int row) = 0;

  QTreeWidget& GetList() const { return *list_; }
  /// -1 when none is selected.
  int GetRow() const;
  /// Selects a row, the last one when there are fewer.
  void SetRow(int row);

  /// Shows the window where it last was, at first in the lower right corner of its parent.
  void Open();

 private:
  void goToRow();

  QTreeWidget* list_;
};
