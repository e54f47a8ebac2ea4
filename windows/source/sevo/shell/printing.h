// Printing: the system's dialog with this program's choices, and the pages drawn for the printer.
#pragma once

class CTalvekSevoDoc;
class QPrinter;
class QWidget;

/// Asks for printer and pages, and prints.
void PrintDocument(const CTalvekSevoDoc& document, int currentPage, QWidget* parent);

struct PrintChoices {
  bool fitToPage = false, greyscale = false, annotations = true;
};
/// Prints what the printer is set to. Returns 0 or an error code.
int printPages(const CTalvekSevoDoc& document, int currentPage, QPrinter& printer, const PrintChoices& choices,
               QWidget* parent);
