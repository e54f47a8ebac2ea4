#include "sevo/shell/dropfiledlg.h"

#include "platform/command.h"

DropFileDialog::DropFileDialog(bool mayInsert, QWidget* parent) : CDialog("DropFile", parent), mayInsert_(mayInsert) {
  Bind("action", action_, "lastAction");
  Enable({"action.insert"}, mayInsert);
}

void DropFileDialog::OnInitDialog() {
  if (action_ != Insert || mayInsert_) return;
  action_ = Open;
  Show();
}

DropFileMultiDialog::DropFileMultiDialog(QWidget* parent)
    : CDialog("DropFiles", parent),
      mayJoin_(CommandRouter::get().IsEnabled(4480)),
      mayCreate_(CommandRouter::get().IsEnabled(40005)) {
  Bind("action", action_, "lastAction");
  Enable({"action.join"}, mayJoin_);
  Enable({"action.portfolio"}, mayCreate_);
}

void DropFileMultiDialog::OnInitDialog() {
  if (action_ == Join ? mayJoin_ : mayCreate_) return;
  action_ = mayJoin_ ? Join : Portfolio;
  Show();
}
