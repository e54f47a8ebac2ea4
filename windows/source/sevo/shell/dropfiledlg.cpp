#include "sevo/shell/dropfiledlg.h"

DropFileDialog::DropFileDialog(bool mayInsert, QWidget* parent) : CDialog("DropFile", parent), mayInsert_(mayInsert) {
  Bind("action", action_, "lastAction");
  Enable({"action.insert"}, mayInsert);
}

void DropFileDialog::OnInitDialog() {
  if (action_ != Insert || mayInsert_) return;
  action_ = Open;
  Show();
}
