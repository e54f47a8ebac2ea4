// Footnotes of Word files, which Word numbers itself.
#pragma once

#include <string>

struct VNKContent;

/// For the settings of a file: from which number they count, and whether they do so anew on each page. Empty where they
/// begin with 1 and go on.
std::string docxWriteNoteNumbers(const VNKContent& content);
