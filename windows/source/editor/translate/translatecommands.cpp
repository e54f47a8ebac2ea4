#include "editor/translate/translatecommands.h"

#include "dkd/security/dksecurity.h"
#include "editor/translate/autotranslatedlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "talvek3/translate/apertium.h"
#include "talvek3/translate/autotranslate.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

constexpr int kRecogniseText = 4726;

// What the status bar says of a translation that is done.
QString doneText(const TransDone& done) {
  QString text = translated("%1 paragraphs translated").arg(QLocale().toString(done.replaced));
  if (done.broken) text += ", " + translated("%1 left as they were").arg(QLocale().toString(done.broken));
  if (done.overset) text += ", " + translated("%1 texts without room").arg(QLocale().toString(done.overset));
  return text;
}

}  // namespace

TranslateCommands::TranslateCommands(CMainFrame& frame) : frame_(frame) {
  using Me = TranslateCommands;
  Command(40358, &Me::OnAutoTranslate, &Me::OnUpdateChange);
}

void TranslateCommands::OnUpdateChange(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
}

void TranslateCommands::OnAutoTranslate() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const int page = frame_.GetSevoView().GetCurrentPage();
  if (!document.MayEdit(DK_PERM_MODIFY) || !document.MayEditPage(page)) return;
  if (!dkPageHasWords(dkDocGetPage(document.GetDKDoc(), page))) {
    const bool canRecognise = CommandRouter::get().IsEnabled(kRecogniseText);
    const QString none = translated(
        "There is no editable text on this page. \nIf you can see text it may be a scanned image\nor text outlines "
        "(drawings).");
    if (!canRecognise)
      showMessage(none);
    else if (showMessage(none + "\n\n" + translated("Would you like to convert to editable text (OCR)?"), true))
      CommandRouter::get().Run(kRecogniseText);
    return;
  }
  Apertium translator;
  AutoTranslateDialog dialog(translator, translated("Apertium, on this computer"), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  TransDone done;
  const auto change = [&](VNKProgress* progress) {
    return dkTranslatePages(document.GetDKDoc(), translator, {page, page, dialog.language.code}, *progress, done);
  };
  const bool finished = document.EditSlowly("Translate Page", DK_PERM_MODIFY,
                                            {DocChange::Look | DocChange::Text | DocChange::Annots, page, page}, change,
                                            "The page could not be translated.");
  if (finished)
    SetStatusText(doneText(done));
  else if (done.replaced > 0)
    document.ForgetUndoStep();
}

void AddTranslate(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<TranslateCommands>(frame));
}
