// Hands a PDF to a printer, through the print service.
#pragma once

#include <QByteArray>
#include <QMap>

class QPrinter;

/// What the user has chosen for a printer, as the service calls it: "copies" "2", "sides" "two-sided-long-edge", ...
/// Pages that are larger than the paper are made smaller; with `fit` each fills the paper.
QMap<QByteArray, QByteArray> GetJobOptions(const QPrinter& printer, bool fit, bool greyscale);

/// Returns 0 or an error code with what the service says. The file can be removed afterwards.
int SendToPrinter(const QByteArray& file, const QByteArray& title, const QPrinter& printer, bool fit, bool greyscale);
