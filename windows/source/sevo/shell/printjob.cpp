#include "sevo/shell/printjob.h"

#include <cups/cups.h>

#include <QPageLayout>
#include <QPrintEngine>
#include <QPrinter>
#include <memory>

#include "global/vnkerror.h"

namespace {

// Under this number the print dialog leaves names and values of what only the print service knows: pages per sheet,
// banners, when the job is to begin, and what else the printer's own list offers.
constexpr auto kServiceOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00);

QByteArray sidesOf(const QPrinter& printer) {
  const bool wide = printer.pageLayout().orientation() == QPageLayout::Landscape;
  switch (printer.duplex()) {
    case QPrinter::DuplexNone:
      return "one-sided";
    case QPrinter::DuplexShortSide:
      return "two-sided-short-edge";
    case QPrinter::DuplexLongSide:
      return "two-sided-long-edge";
    default:
      return wide ? "two-sided-short-edge" : "two-sided-long-edge";
  }
}

}  // namespace

QMap<QByteArray, QByteArray> GetJobOptions(const QPrinter& printer, bool fit, bool greyscale) {
  QMap<QByteArray, QByteArray> options = {
      {"media", printer.pageLayout().pageSize().key().toUtf8()},
      {"sides", sidesOf(printer)},
      {"copies", QByteArray::number(printer.copyCount())},
      {"print-scaling", fit ? "fit" : "auto-fit"},
  };
  if (printer.copyCount() > 1) options["collate"] = printer.collateCopies() ? "true" : "false";
  if (greyscale || printer.colorMode() == QPrinter::GrayScale) options["print-color-mode"] = "monochrome";
  if (printer.pageOrder() == QPrinter::LastPageFirst) options["outputorder"] = "reverse";
  const QStringList more = printer.printEngine()->property(kServiceOptions).toStringList();
  for (qsizetype i = 0; i + 1 < more.size(); i += 2) {
    // The file has the chosen pages only.
    if (more[i] != QLatin1String("page-ranges")) options[more[i].toUtf8()] = more[i + 1].toUtf8();
  }
  return options;
}

int SendToPrinter(const QByteArray& file, const QByteArray& title, const QPrinter& printer, bool fit, bool greyscale) {
  struct Options {
    int count = 0;
    cups_option_t* list = nullptr;
    ~Options() { cupsFreeOptions(count, list); }
  } options;
  const QByteArray name = printer.printerName().section(u'/', 0, 0).toUtf8();
  const QByteArray instance = printer.printerName().section(u'/', 1).toUtf8();
  // What people have set for this printer outside the program holds, unless the dialog says otherwise.
  const std::unique_ptr<cups_dest_t, void (*)(cups_dest_t*)> printerItself(
      cupsGetNamedDest(CUPS_HTTP_DEFAULT, name.constData(), instance.isEmpty() ? nullptr : instance.constData()),
      [](cups_dest_t* each) { cupsFreeDests(1, each); });
  for (int i = 0; printerItself && i < printerItself->num_options; ++i) {
    const cups_option_t& each = printerItself->options[i];
    options.count = cupsAddOption(each.name, each.value, options.count, &options.list);
  }
  const QMap<QByteArray, QByteArray> chosen = GetJobOptions(printer, fit, greyscale);
  for (auto each = chosen.begin(); each != chosen.end(); ++each)
    options.count = cupsAddOption(each.key().constData(), each.value().constData(), options.count, &options.list);
  if (cupsPrintFile(name.constData(), file.constData(), title.constData(), options.count, options.list)) return 0;
  return vnkErrorSet(VNK_SYSTEM, "%s", cupsLastErrorString());
}
