/*
 * Collects the size and page count of a new document, or closes and hands over to another command
 * that begins one. The sizes are written only in OnOK, so they stay 0 after a cancel.
 */
#include "sevo/shell/newdocumentdlg.h"

#include <QPushButton>

#include "commandnames.h"
#include "platform/command.h"

NewDocumentDialog::NewDocumentDialog(QWidget* parent) : CDialog("NewDocument", parent), size_(*this) {
  size_.HideCurrent();
  Bind("pages", pages);
  Bind("newWindow", newWindow, "newWindow");
  // What else a document can begin with.
  constexpr std::pair<const char*, int> kOthers[] = {{"scanner", Cmd::CreatePDFFromScanner},
                                                     {"portfolio", Cmd::NewPortfolio}};
  for (const auto& [name, command] : kOthers) {
    auto* button = Item<QPushButton>(name);
    button->setVisible(CommandRouter::IsBuilt(command) && CommandRouter::get().Action(command) &&
                       CommandRouter::get().IsEnabled(command));
    // The call is queued on the router and captures only the number, so it does not need the
    // dialog to exist any more when it runs.
    connect(button, &QPushButton::clicked, this, [this, id = command] {
      End(Rejected);
      QMetaObject::invokeMethod(
          &CommandRouter::get(), [id] { CommandRouter::get().Run(id); }, Qt::QueuedConnection);
    });
  }
}

void NewDocumentDialog::OnOK() {
  width = size_.GetSize().width();
  height = size_.GetSize().height();
  End(Accepted);
}
