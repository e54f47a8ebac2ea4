#include "sevo/shell/printing.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkhold.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

constexpr int kHighestResolution = 300;  // dots an inch; more costs memory and shows nothing
constexpr int kLowResolution = 150;      // for documents that forbid good prints

int drawPage(DKPage* page, QPainter& painter, const QRectF& place, double resolution, const PrintChoices& choices,
             VNKProgress& progress) {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = resolution / 72;
  params.annotations = choices.annotations;
  params.annotView.print = true;
  params.progress = &progress;
  const double unit = place.height() / ripBoxToDraw(params).height();
  return ripRenderBands(params, [&](RipSurface& surface) {
    const RipBox& box = surface.box();
    QImage band(surface.at(box.left, box.top), box.width(), box.height(), QImage::Format_RGBA8888_Premultiplied);
    if (choices.greyscale) band = band.convertToFormat(QImage::Format_Grayscale8);
    painter.drawImage(QRectF(place.left(), place.top() + box.top * unit, place.width(), box.height() * unit), band);
    return 0;
  });
}

// The page in the printer's pixels: at its own size, or as large as the paper takes it; turned when that fits better.
QRectF placeOnPaper(const DKPage* page, const QPrinter& printer, bool fit, bool& turned) {
  QSizeF paper = printer.pageRect(QPrinter::DevicePixel).size();
  QSizeF size = QSizeF(dkPageGetShownWidth(page), dkPageGetShownHeight(page)) * printer.resolution() / 72;
  turned = (size.width() > size.height()) != (paper.width() > paper.height());
  if (turned) paper.transpose();
  if (fit || size.width() > paper.width() * 1.1 || size.height() > paper.height() * 1.1)
    size.scale(paper, Qt::KeepAspectRatio);
  return {QPointF((paper.width() - size.width()) / 2, (paper.height() - size.height()) / 2), size};
}

std::vector<int> chosenPages(const QPrinter& printer, int count, int currentPage) {
  int first = 0, last = count - 1;
  if (printer.printRange() == QPrinter::CurrentPage) first = last = currentPage;
  if (printer.printRange() == QPrinter::PageRange) {
    first = std::max(printer.fromPage() - 1, 0);
    last = std::min(printer.toPage() - 1, last);
  }
  std::vector<int> pages;
  for (int i = first; i <= last; ++i) pages.push_back(i);
  if (printer.pageOrder() == QPrinter::LastPageFirst) std::reverse(pages.begin(), pages.end());
  return pages;
}

}  // namespace

int printPages(const CTalvekSevoDoc& document, int currentPage, QPrinter& printer, const PrintChoices& choices,
               QWidget* parent) {
  CProgressDialog progress(translated("Printing..."), parent);
  const bool good = document.CheckPermission(DK_PERM_PRINT_WELL);
  const double resolution = std::min(printer.resolution(), good ? kHighestResolution : kLowResolution);
  const std::vector<int> pages = chosenPages(printer, dkDocGetPageCount(document.GetDKDoc()), currentPage);
  QPainter painter;
  if (!painter.begin(&printer)) return vnkErrorSet(VNK_SYSTEM, "The printer does not respond");
  int error = 0;
  for (std::size_t i = 0; i < pages.size() && !error; ++i) {
    if (i > 0 && !printer.newPage()) error = vnkErrorSet(VNK_SYSTEM, "The printer accepts no more pages");
    DKPage* page = dkDocGetPage(document.GetDKDoc(), pages[i]);
    if (error || !page) break;
    progress.SetStatusText(0, translated("Page %1 of %2").arg(i + 1).arg(pages.size()));
    bool turned = false;
    const QRectF place = placeOnPaper(page, printer, choices.fitToPage, turned);
    painter.save();
    if (turned) {
      painter.translate(printer.pageRect(QPrinter::DevicePixel).width(), 0);
      painter.rotate(90);
    }
    error = drawPage(page, painter, place, resolution, choices, progress.progress());
    painter.restore();
    GetMainFrame()->GetSevoView().ReleasePage(pages[i]);
    if (!error && progress.progress().Add(100.0 / static_cast<double>(pages.size()))) error = VNK_CANCEL;
  }
  if (error) printer.abort();
  return error;
}

void PrintDocument(const CTalvekSevoDoc& document, int currentPage, QWidget* parent) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setDocName(document.GetTitle());
  const QFileInfo file(document.GetPathName());
  const QString folder = file.filePath().isEmpty() ? GetDialogStartFolder() : file.absolutePath();
  const QString name = file.filePath().isEmpty() ? document.GetTitle() : file.completeBaseName();
  printer.setOutputFileName(folder + u'/' + translated("%1 (printed)").arg(name) + QStringLiteral(".pdf"));
  QPrintDialog dialog(&printer, parent);
  dialog.setOption(QAbstractPrintDialog::PrintCurrentPage);
  dialog.setMinMax(1, dkDocGetPageCount(document.GetDKDoc()));
  auto* choices = new QWidget;
  choices->setWindowTitle(GetApplicationTitle());
  auto* column = new QVBoxLayout(choices);
  const auto check = [&](const char* caption, const char* key, bool standard) {
    auto* box = new QCheckBox(translated(caption));
    box->setChecked(profile().value(QStringLiteral("CDovraPrintDialog/") + key, standard).toBool());
    column->addWidget(box);
    return box;
  };
  auto* fit = check("Fit to pag&e", "fitToPage", false);
  auto* grey = check("&Greyscale", "greyscale", false);
  auto* annotations = check("&Print annotations", "printannots", true);
  column->addStretch();
  dialog.setOptionTabs({choices});
  // A print into a file must not take the place of a document that people work on.
  for (;;) {
    if (dialog.exec() != QDialog::Accepted) return;
    if (printer.outputFormat() != QPrinter::PdfFormat || !vnkIsMarkedOpen(printer.outputFileName().toStdString()))
      break;
    showMessage(translated("This file is open. Choose another name for the print:\n%1").arg(printer.outputFileName()));
  }
  if (printer.outputFormat() != QPrinter::PdfFormat) printer.setOutputFileName({});
  profile().setValue("CDovraPrintDialog/fitToPage", fit->isChecked());
  profile().setValue("CDovraPrintDialog/greyscale", grey->isChecked());
  profile().setValue("CDovraPrintDialog/printannots", annotations->isChecked());
  if (printPages(document, currentPage, printer, {fit->isChecked(), grey->isChecked(), annotations->isChecked()},
                 parent))
    showErrorMessage(translated("The document could not be printed."));
}
