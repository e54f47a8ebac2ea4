#include "sevo/shell/newdocumentdlg.h"

NewDocumentDialog::NewDocumentDialog(QWidget* parent) : CDialog("NewDocument", parent), size_(*this) {
  size_.HideCurrent();
  Bind("pages", pages);
  Bind("newWindow", newWindow, "newWindow");
}

void NewDocumentDialog::OnOK() {
  width = size_.GetSize().width();
  height = size_.GetSize().height();
  End(Accepted);
}
