/*
 * Plugs signing into a main frame and gives the signing windows a common way to write times.
 * AddSigning is the single entry: it hands the frame its pane, tool, commands and status field,
 * and ties the start of the signature check to the frame's idle signal.
 */
#include "editor/signing/signingcommands.h"

#include <QDateTime>
#include <QLocale>

#include "commandnames.h"
#include "editor/signing/signaturepane.h"
#include "editor/signing/signaturepictures.h"
#include "editor/signing/signaturetool.h"
#include "editor/signing/trustman.h"
#include "sevo/document/docsignatures.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/statusbar.h"

QString dateText(std::int64_t seconds) {
  return seconds ? QLocale().toString(QDateTime::fromSecsSinceEpoch(seconds), QLocale::ShortFormat) : QString();
}

SigningCommands::SigningCommands(CMainFrame& frame) : frame_(frame) {
  Command(Cmd::ManageTrustedCertificates, &SigningCommands::OnManageTrust);
}

void SigningCommands::OnManageTrust() {
  CDigitalSigTrustMan(frame_.GetActiveDocument().GetSignatures(), &frame_).DoModal();
}

// The idle handler looks up the active document each time it runs, so it holds no document that
// could be closed meanwhile. With the frame as context object, Qt drops the connection when the
// frame goes.
void AddSigning(CMainFrame& frame) {
  constexpr int kTool = 30;
  frame.AddPane(new CSignatureView(frame), CSignatureView::kCommand);
  frame.AddTool({{Cmd::DigitallySign, kTool}}, std::make_unique<SignatureTool>(frame));
  frame.AddCommands(std::make_unique<SigningCommands>(frame));
  frame.AddCommands(std::make_unique<SignaturePictures>(frame));
  frame.GetStatusBar().insertWidget(1, new SignatureField(frame));
  // The check waits for the first page.
  QObject::connect(&frame, &CMainFrame::Idle, &frame, [&frame] { frame.GetActiveDocument().GetSignatures().Start(); });
}
