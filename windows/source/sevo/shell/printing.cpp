/*
 * Asks how a document is to be printed and sends its pages to a printer or into a PDF file.
 * PrintDocument runs the dialog and hands the filled QPrinter with the extra choices to
 * printPages, which picks one of two ways. Documents that forbid good prints, and greyscale files,
 * are drawn as pictures through drawPages; all others are written as PDF pages by writePages,
 * straight into the chosen file or into a temporary one for the printer. Functions that print
 * return 0 or an error code, and the first error ends the job.
 */
#include "sevo/shell/printing.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPageRanges>
#include <QPainter>
#include <QPdfWriter>
#include <QPrintDialog>
#include <QPrinter>
#include <QPushButton>
#include <QRadioButton>
#include <QSaveFile>
#include <QTemporaryDir>
#include <QVBoxLayout>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/save/dkprint.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkhold.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/printjob.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

constexpr int kHighestResolution = 300;  // dots an inch; more costs memory and shows nothing
constexpr int kLowResolution = 150;      // for documents that forbid good prints

// Renders a page in horizontal bands and paints each where it belongs in `place`, so the whole
// picture needn't be in memory at once. A result other than 0 is an error.
int drawPage(DKPage* page, QPainter& painter, const QRectF& place, double resolution, const PrintChoices& choices,
             VNKProgress& progress) {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = resolution / 72;
  params.annotView.print = true;
  params.annotView.comments = choices.annotations;
  params.progress = &progress;
  // Device pixels for each rendered row. A page of 792 points has 3300 rows at 300 dots an inch;
  // on a device with 600 it is 6600 pixels high, so the unit is 2 and a band from row 256 starts
  // 512 pixels below the top.
  const double unit = place.height() / ripBoxToDraw(params).height();
  return ripRenderBands(params, [&](RipSurface& surface) {
    const RipBox& box = surface.box();
    // This image uses the surface's memory without copying it, so it must not be kept beyond this
    // call.
    QImage band(surface.at(box.left, box.top), box.width(), box.height(), QImage::Format_RGBA8888_Premultiplied);
    if (choices.greyscale) band = band.convertToFormat(QImage::Format_Grayscale8);
    painter.drawImage(QRectF(place.left(), place.top() + box.top * unit, place.width(), box.height() * unit), band);
    return 0;
  });
}

// The page in the device's pixels: at its own size, or as large as the paper takes it; turned when that fits better.
QRectF placeOnPaper(const DKPage* page, QSizeF paper, double resolution, bool fit, bool& turned) {
  QSizeF size = QSizeF(dkPageGetShownWidth(page), dkPageGetShownHeight(page)) * resolution / 72;
  turned = (size.width() > size.height()) != (paper.width() > paper.height());
  // From here on the paper is measured in the turned page's own directions. The caller has to
  // rotate the painter to match, which is what `turned` tells it.
  if (turned) paper.transpose();
  // Up to a tenth too large is let through at its own size, since `paper` is just the printable
  // area. A page 595 points wide on a printable 560 stays below the limit of 616 and isn't shrunk;
  // centring then gives it a left edge of -17.5.
  if (fit || size.width() > paper.width() * 1.1 || size.height() > paper.height() * 1.1)
    size.scale(paper, Qt::KeepAspectRatio);
  return {QPointF((paper.width() - size.width()) / 2, (paper.height() - size.height()) / 2), size};
}

// Gives page indexes from 0, while the ranges count from 1: "1, 3-5" in a document of four pages
// becomes 0, 2, 3. Empty ranges stand for all pages. A current page outside the document gives an
// empty result, which printPages reports as an error.
std::vector<int> chosenPages(const QPrinter& printer, int count, int currentPage) {
  const QPageRanges ranges = printer.printRange() == QPrinter::PageRange ? printer.pageRanges() : QPageRanges();
  std::vector<int> pages;
  for (int i = 0; i < count; ++i) {
    if (printer.printRange() == QPrinter::CurrentPage ? i == currentPage : ranges.isEmpty() || ranges.contains(i + 1))
      pages.push_back(i);
  }
  return pages;
}

// Pictures of the pages, for a printer or a file.
int drawPages(const CTalvekSevoDoc& document, const std::vector<int>& pages, QPagedPaintDevice& device,
              double resolution, const PrintChoices& choices, CProgressDialog& progress) {
  QPainter painter;
  if (!painter.begin(&device)) return vnkErrorSet(VNK_SYSTEM, "The printer does not respond");
  // The device's own dots, in which pages are placed. `resolution` is separate and sets how finely
  // they are rendered.
  const double dots = device.logicalDpiX();
  QSizeF paper = device.pageLayout().paintRect(QPageLayout::Point).size() * dots / 72;
  const int perSheet = choices.perSheet;
  // Two pages lie side by side on wide paper and one above the other on tall paper; four make two
  // columns. The next line turns `paper` into one cell: 600 by 800 becomes 600 by 400 for two
  // pages and 300 by 400 for four.
  const int columns = perSheet == 4 || (perSheet == 2 && paper.width() > paper.height()) ? 2 : 1;
  paper = {paper.width() / columns, paper.height() * columns / perSheet};
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const int cell = static_cast<int>(i) % perSheet;
    // The painter begins with a sheet ready, so a new one is asked for just when a later page
    // falls into the first cell again.
    if (i > 0 && cell == 0 && !device.newPage()) return vnkErrorSet(VNK_SYSTEM, "The printer accepts no more pages");
    DKPage* page = dkDocGetPage(document.GetDKDoc(), pages[i]);
    if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", pages[i] + 1);
    progress.SetStatusText(0, translated("Page %1 of %2").arg(i + 1).arg(pages.size()));
    bool turned = false;
    const QRectF place = placeOnPaper(page, paper, dots, choices.fitToPage || perSheet > 1, turned);
    painter.save();
    if (cell > 0) painter.translate(paper.width() * (cell % columns), paper.height() * (cell / columns));
    if (turned) {
      // Moves the origin to the cell's upper right corner before turning clockwise. The page's x
      // axis then runs down the cell and its y axis to the left; without the shift the page would
      // land outside.
      painter.translate(paper.width(), 0);
      painter.rotate(90);
    }
    const int error = drawPage(page, painter, place, resolution, choices, progress.progress());
    painter.restore();
    // Comes before the error is looked at, so a page that failed is released as well.
    GetMainFrame()->GetSevoView().ReleasePage(pages[i]);
    if (error) return error;
    if (progress.progress().Add(100.0 / static_cast<double>(pages.size()))) return VNK_CANCEL;
  }
  return painter.end() ? 0 : vnkErrorSet(VNK_SYSTEM, "The printer does not respond");
}

// Pages become as large as they are, unless they are to fit the chosen paper.
int drawFile(const CTalvekSevoDoc& document, const std::vector<int>& pages, const QPrinter& printer, double resolution,
             const PrintChoices& choices, CProgressDialog& progress) {
  // The target is replaced by commit alone. When drawing fails or is cancelled, the early return
  // leaves a file of that name as it was.
  QSaveFile file(printer.outputFileName());
  if (!file.open(QIODevice::WriteOnly))
    return vnkErrorSet(VNK_CREATE_FAILED, "Cannot create '%s'", qUtf8Printable(printer.outputFileName()));
  QPdfWriter writer(&file);
  writer.setTitle(printer.docName());
  // With the writer at the rendering resolution, a page at its own size gets about one device
  // pixel for each rendered one.
  writer.setResolution(static_cast<int>(resolution));
  writer.setPageLayout(printer.pageLayout());
  if (const int error = drawPages(document, pages, writer, resolution, choices, progress)) return error;
  return file.commit() ? 0 : vnkErrorSet(VNK_WRITE_FAILED, "%s", qUtf8Printable(file.errorString()));
}

int writePages(const CTalvekSevoDoc& document, const std::vector<int>& pages, const QString& path,
               const DKPrintOptions& options, CProgressDialog& progress) {
  std::vector<DKPage*> records;
  // All pages are fetched before anything is written, so a missing one ends the job without a
  // partial file.
  for (const int index : pages) {
    records.push_back(dkDocGetPage(document.GetDKDoc(), index));
    if (!records.back()) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Page %d", index + 1);
  }
  return dkPagesPrint(records, path.toStdString(), options, &progress.progress());
}

}  // namespace

int printPages(const CTalvekSevoDoc& document, int currentPage, QPrinter& printer, const PrintChoices& choices,
               QWidget* parent) {
  CProgressDialog progress(translated("Printing..."), parent);
  const bool good = document.CheckPermission(DK_PERM_PRINT_WELL);
  const bool toFile = printer.outputFormat() == QPrinter::PdfFormat;
  const double resolution = good ? kHighestResolution : kLowResolution;
  std::vector<int> pages = chosenPages(printer, dkDocGetPageCount(document.GetDKDoc()), currentPage);
  if (pages.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "The document has no such pages");
  // A printer is told to begin at the end: it knows which side of a sheet comes first.
  if (printer.pageOrder() == QPrinter::LastPageFirst && (toFile || !good)) std::reverse(pages.begin(), pages.end());

  if (toFile && (!good || choices.greyscale)) return drawFile(document, pages, printer, resolution, choices, progress);
  if (!good) {
    const int error = drawPages(document, pages, printer, resolution, choices, progress);
    // The pages drawn so far have gone to the printer's job, which is dropped rather than finished
    // halfway.
    if (error) printer.abort();
    return error;
  }
  DKPrintOptions options;
  options.comments = choices.annotations;
  options.title = printer.docName().toStdU16String();
  options.perSheet = choices.perSheet;
  const QSizeF paper = printer.pageLayout().pageSize().size(QPageSize::Point);
  // Several pages on a sheet need the sheet's size. For a single page it is set for a file that is
  // to fit the paper; for a printer, SendToPrinter gets that choice instead.
  if (choices.perSheet > 1) options.paperWidth = paper.width(), options.paperHeight = paper.height();
  if (toFile) {
    if (choices.fitToPage) options.paperWidth = paper.width(), options.paperHeight = paper.height();
    return writePages(document, pages, printer.outputFileName(), options, progress);
  }
  // Deletes itself with its contents when this function returns, so the file must have been handed
  // over by then.
  const QTemporaryDir folder;
  if (!folder.isValid()) return vnkErrorSet(VNK_CREATE_FAILED, "Can not generate a temporary file");
  const QString file = folder.filePath(QStringLiteral("print.pdf"));
  if (const int error = writePages(document, pages, file, options, progress)) return error;
  return SendToPrinter(QFile::encodeName(file), printer.docName().toUtf8(), printer, choices.fitToPage,
                       choices.greyscale);
}

// Pages are chosen here and not by the printer, so a list such as "1, 3-5" serves for files, too. The toolkit greys it
// out whenever one of them is chosen.
static QLineEdit* offerPageList(QPrintDialog& dialog) {
  auto* choice = dialog.findChild<QRadioButton*>(QStringLiteral("pagesRadioButton"));
  auto* printers = dialog.findChild<QComboBox*>(QStringLiteral("printers"));
  auto* list = dialog.findChild<QLineEdit*>(QStringLiteral("pagesLineEdit"));
  // The controls are looked up by the names they have inside the toolkit's dialog. Where one is
  // missing the caller gets null and relies on the dialog's own page choice.
  if (!choice || !printers || !list) return nullptr;
  choice->setEnabled(true);
  // Queued, so that it runs after the dialog has dealt with the new printer; enabled any earlier,
  // the button could be greyed out again.
  QObject::connect(
      printers, &QComboBox::currentIndexChanged, choice, [choice] { choice->setEnabled(true); }, Qt::QueuedConnection);
  return list;
}

void PrintDocument(const CTalvekSevoDoc& document, int currentPage, QWidget* parent) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setDocName(document.GetTitle());
  const QFileInfo file(document.GetPathName());
  const QString folder = file.filePath().isEmpty() ? GetDialogStartFolder() : file.absolutePath();
  // "report.v2.pdf" suggests "report.v2 (printed).pdf" in the same folder in English. A document
  // without a file goes by its title, in the folder where dialogs start.
  const QString name = file.filePath().isEmpty() ? document.GetTitle() : file.completeBaseName();
  printer.setOutputFileName(folder + u'/' + translated("%1 (printed)").arg(name) + QStringLiteral(".pdf"));
  QPrintDialog dialog(&printer, parent);
  dialog.setOption(QAbstractPrintDialog::PrintCurrentPage);
  dialog.setMinMax(1, dkDocGetPageCount(document.GetDKDoc()));
  printer.setFromTo(1, dkDocGetPageCount(document.GetDKDoc()));
  printer.setPrintRange(QPrinter::AllPages);
  // All choices are seen at once: they are remembered, and a print costs paper.
  for (QPushButton* button : dialog.findChildren<QPushButton*>()) {
    if (button->text().endsWith(QLatin1String(">>"))) button->click();
  }
  const QLineEdit* list = offerPageList(dialog);
  auto* choices = new QHBoxLayout;
  // Adds a box that begins as it was left at the last print, or with `standard` when nothing is
  // stored. The keys have to match those written after the dialog.
  const auto check = [&](const char* caption, const char* key, bool standard) {
    auto* box = new QCheckBox(translated(caption));
    box->setChecked(profile().value(QStringLiteral("CDovraPrintDialog/") + key, standard).toBool());
    choices->addWidget(box);
    return box;
  };
  auto* fit = check("Fit to pag&e", "fitToPage", false);
  auto* grey = check("&Greyscale", "greyscale", false);
  auto* annotations = check("&Print annotations", "printannots", true);
  auto* perSheet = new QComboBox;
  for (const int count : {1, 2, 4}) perSheet->addItem(QString::number(count), count);
  auto* caption = new QLabel(translated("Pages per shee&t:"));
  caption->setBuddy(perSheet);
  choices->addWidget(caption);
  choices->addWidget(perSheet);
  choices->addStretch();
  // Goes in front of the layout's last row.
  if (auto* rows = qobject_cast<QVBoxLayout*>(dialog.layout())) rows->insertLayout(rows->count() - 1, choices);
  // A print into a file must not take the place of a document that people work on.
  for (;;) {
    if (dialog.exec() != QDialog::Accepted) return;
    // Asked again after each round, as the name can be changed to that of another open file. The
    // same dialog is shown again, so the other choices stay.
    if (printer.outputFormat() != QPrinter::PdfFormat || !vnkIsMarkedOpen(printer.outputFileName().toStdString()))
      break;
    showMessage(translated("This file is open. Choose another name for the print:\n%1").arg(printer.outputFileName()));
  }
  // Clears the file name suggested above. The message at the end takes an empty name as the sign
  // that the print went to a printer.
  if (printer.outputFormat() != QPrinter::PdfFormat) printer.setOutputFileName({});
  // The list is enabled while the choice of pages is checked; otherwise the range set by the
  // dialog holds.
  if (list && list->isEnabled()) {
    printer.setPrintRange(QPrinter::PageRange);
    printer.setPageRanges(QPageRanges::fromString(list->text()));
  }
  // Stored once the dialog is accepted, even if printing then fails. The number of pages per sheet
  // isn't kept and begins at 1 each time.
  profile().setValue("CDovraPrintDialog/fitToPage", fit->isChecked());
  profile().setValue("CDovraPrintDialog/greyscale", grey->isChecked());
  profile().setValue("CDovraPrintDialog/printannots", annotations->isChecked());
  if (printPages(document, currentPage, printer,
                 {fit->isChecked(), grey->isChecked(), annotations->isChecked(), perSheet->currentData().toInt()},
                 parent))
    showErrorMessage(translated("The document could not be printed."));
  else if (printer.outputFileName().isEmpty())
    SetStatusText(translated("Sent to %1").arg(printer.printerName()));
  else
    SetStatusText(translated("Printed into %1").arg(printer.outputFileName()));
}
