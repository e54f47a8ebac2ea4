#include "editor/export/exportcommands.h"

#include <QFileInfo>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkvispaint.h"
#include "editor/export/exportdlg.h"
#include "editor/export/snapshotdlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/prefs.h"
#include "utils/progress.h"

ExportCommands::ExportCommands(CMainFrame& frame) : frame_(frame) {
  Command(4469, &ExportCommands::OnExportAs, &ExportCommands::OnUpdateExtract);
  frame.AddTool({{40124, CTalvekSevoView::SnapshotTool}},
                std::make_unique<AreaTool>(frame.GetSevoView(), "Drag around a part of a page to copy or export it", 0,
                                           [this](int page, const QRectF& area) { takeSnapshot(page, area); }));
  QObject::connect(&GetWishes(), &Wishes::ExportPicture, &frame,
                   [this](int page, const QRectF& part, DKDict* area) { takeSnapshot(page, part, area); });
}

void ExportCommands::OnUpdateExtract(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_COPY));
}

void ExportCommands::OnExportAs() {
  ExportDialog dialog(dkDocGetPageCount(GetActiveDKDoc()), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  if (const ExportKind* kind = dialog.GetKind()) return exportDocument(dialog.pages, *kind);
  const PageFileSettings settings = dialog.GetSettings();
  const bool several = !settings.OneFile() && dialog.pages.size() > 1;
  const QString stem = QFileInfo(frame_.GetActiveDocument().GetTitle()).completeBaseName();
  const auto nameOf = [&](int page) {
    return stem + QString::fromStdString(GetPageNumberSuffix(page) + '.' + settings.GetSuffix());
  };
  QStringList names;
  for (const int page : dialog.pages) names << nameOf(page);
  const QString target =
      several ? askFolder(&frame_, translated("Select folder into which content will be extracted."), names)
              : askSaveFile(&frame_, translated("Choose a filename for the output"),
                            GetDialogStartFolder() + u'/' + stem, settings.GetFilter(), settings.GetSuffix());
  if (target.isEmpty()) return;
  const auto pathOf = [&](int page) { return (several ? target + u'/' + nameOf(page) : target).toStdString(); };
  int error = 0;
  {
    CProgressDialog progress(translated("Exporting Document"), &frame_);
    error = ExportPages(GetActiveDKDoc(), dialog.pages, settings, pathOf, progress.progress());
  }
  if (error)
    showErrorMessage(translated("The pages could not be exported."));
  else
    SetStatusText((dialog.pages.size() == 1 ? translated("Exported 1 page to %2")
                                            : translated("Exported %1 pages to %2").arg(dialog.pages.size()))
                      .arg(QFileInfo(target).fileName()));
}

// The file is proposed beside the document, under its name.
void ExportCommands::exportDocument(const std::vector<int>& pages, const ExportKind& kind) {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const QString& own = document.GetPathName();
  const QString folder = own.isEmpty() ? GetDialogStartFolder() : QFileInfo(own).absolutePath();
  QString filter = translated(kind.name).replace("(.", "(*.");
  if (!filter.contains(u'(')) filter += QString(" (*.%1)").arg(kind.suffix);
  const QString target =
      askSaveFile(&frame_, translated("Choose a filename for the output"),
                  folder + u'/' + QFileInfo(document.GetTitle()).completeBaseName(), filter, kind.suffix);
  if (target.isEmpty()) return;
  ExportCount count;
  int error = 0;
  {
    CProgressDialog progress(translated("Exporting Document"), &frame_);
    error = exportWritePages(GetActiveDKDoc(), pages, kind, GetTalvekPreferences(), target.toStdString(),
                             progress.progress(), count);
  }
  if (error == VNK_NOT_AVAILABLE) {
    showMessage(QString::fromStdString(vnkErrorMessage()));
    vnkErrorClear();
    return;
  }
  if (error) return showErrorMessage(translated("The pages could not be exported."));
  QString text =
      (count.pages == 1 ? translated("Exported 1 page to %2") : translated("Exported %1 pages to %2").arg(count.pages))
          .arg(QFileInfo(target).fileName());
  if (count.scans > 0) text += translated("; pages without text: %1").arg(count.scans);
  SetStatusText(text);
}

void ExportCommands::takeSnapshot(int page, const QRectF& area, DKDict* marked) {
  if (!frame_.GetActiveDocument().CheckPermission(DK_PERM_COPY)) {
    showMessage(
        translated("This document does not allow export of its content.\nIf you know the master password for this "
                   "document, you can remove this restriction."));
    return;
  }
  SnapshotDlg dialog(dkDocGetPage(GetActiveDKDoc(), page), area, marked, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Who may not change the document can export all the same.
  if (marked && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) &&
      dkAnnotGetImageBoxSettings(marked) != dialog.GetSettings())
    frame_.GetActiveDocument().Edit("Change Marked Area", DK_PERM_MODIFY, {DocChange::Annots, page, page}, [&] {
      dkAnnotSetImageBoxSettings(marked, dialog.GetSettings());
      return 0;
    });
  if (dialog.obscures()) obscure(page, area);
}

// Covers a part of a page, given as it is shown.
void ExportCommands::obscure(int index, const QRectF& area) {
  const auto cover = [&] {
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
    DKMatrix toPage;
    calcInverseMatrix(toPage, dkPageGetMatrix(page));
    static constexpr double kWhite = 1;
    const DKColour white{dkColourDevice(DKColourSpace::Family::Gray), &kWhite, {}};
    const Rect covered = dkRectTransform(toRect(area), toPage);
    return dkPageDrawRect(page, covered, {&white}) ? 0 : vnkErrorOr(VNK_OUT_OF_RANGE);
  };
  frame_.GetActiveDocument().Edit("Obscure Area", DK_PERM_MODIFY, {DocChange::Look, index, index, area}, cover,
                                  "The objects could not be changed.");
}

void AddExport(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<ExportCommands>(frame));
}
