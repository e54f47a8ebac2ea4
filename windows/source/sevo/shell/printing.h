// Printing: the system's dialog with this program's choices, and the pages as a PDF for a file or a printer.
#pragma once

class CTalvekSevoDoc;
class QPrinter;
class QWidget;

/// Asks for printer and pages, and prints.
void PrintDocument(const CTalvekSevoDoc& document, int currentPage, QWidget* parent);

struct PrintChoices {
  bool fitToPage = false, greyscale = false, annotations = true;
  int perSheet = 1;  ///< pages: 1, 2 or 4
};
/// Prints what the printer is set to. Text stays text, but for documents that allow coarse prints only and for files
/// without colours. Returns 0 or an error code; then there is no new file, and an old one is as it was.
int printPages(const CTalvekSevoDoc& document, int currentPage, QPrinter& printer, const PrintChoices& choices,
               QWidget* parent);
