/*
 * Takes a document through the making of a PDF/A copy. An encrypted document is turned away first;
 * otherwise it is written into a string on which the dialog tries out the levels. Only when a
 * level and a path are chosen is the copy converted and saved, from the open document itself and
 * not from that string. Each step can end the command, so the order decides what the user is asked
 * before a failure shows.
 */
#include "editor/archive/archivecommands.h"

#include <QFileInfo>
#include <QPushButton>

#include "commandnames.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "editor/archive/archivedlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "rip/riparchive.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {}  // namespace

ArchiveCommands::ArchiveCommands(CMainFrame& frame) : frame_(frame) {
  Command(Cmd::SavePDFA, &ArchiveCommands::OnSavePDFA, &ArchiveCommands::OnUpdateSavePDFA);
}

void ArchiveCommands::OnUpdateSavePDFA(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().GetDKDoc() != nullptr);
}

void ArchiveCommands::OnSavePDFA() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // The callback may be unset, which counts as consent. When it answers false, the command ends
  // before anything is asked or written.
  if (document.leaveEditingState && !document.leaveEditingState()) return;
  if (dkDocGetEncryptionVersion(document.GetDKDoc()) != 0) {
    CMessageBox box(QMessageBox::Warning,
                    translated("This document is encrypted. Please remove the encryption using the Document->Security "
                               "dialog before saving as PDF/A."),
                    QMessageBox::Cancel, &frame_);
    box.setWindowTitle(translated("Save As PDF/A"));
    const QAbstractButton* security = box.addButton(translated("&Security..."), QMessageBox::AcceptRole);
    box.exec();
    if (box.clickedButton() == security) CommandRouter::get().Run(Cmd::DocumentSecurity);
    return;
  }
  std::string file;
  if (dkDocWriteForPDFA(document.GetDKDoc(), file, nullptr))
    return showErrorMessage(translated("The copy could not be saved."));
  ArchiveDialog dialog(dkDocGetPDFALevel(document.GetDKDoc()), std::move(file), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const QString path = document.AskCopyName(translated("Save As PDF/A"), QStringLiteral("-pdfa"));
  if (path.isEmpty()) return;
  std::vector<DKPDFAChange> changes;
  int error = 0;
  {
    // The inner block closes the progress window before an error or the notice appears.
    CProgressDialog progress(translated("Save As PDF/A"), &frame_);
    error = dkDocSavePDFA(document.GetDKDoc(), path.toStdString(), dialog.GetLevel(), changes, &progress.progress(),
                          ripArchiveDraw);
  }
  if (error) return showErrorMessage(translated("The copy could not be saved."));
  // The path is captured by value, since the button can be pressed after this method has returned.
  ShowNotice(translated("Saved as %1: %2")
                 .arg(QString::fromStdString(dkPDFALevelName(dialog.GetLevel())), QFileInfo(path).fileName()),
             {{translated("&Open"), [this, path] { frame_.OpenFile(path); }}});
}

void AddArchive(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<ArchiveCommands>(frame));
}
