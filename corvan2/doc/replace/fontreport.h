// The Font Report: which fonts of a document will do for a text, as a web page; and the letters that they lack, put
// into the document.
#pragma once

#include <string>
#include <vector>

#include "dkd/font/dkfontaudit.h"

class VNKProgress;

/// Text that was asked for, and its fonts.
struct VNKReportedText {
  istr text;
  std::vector<std::string> fonts;
};

struct VNKFontReport {
  std::vector<DKFontAudit> fonts;
  std::vector<VNKReportedText> texts;  ///< when only some text was looked at
  std::vector<std::string> colourSpaces;
  bool styles = false;  ///< tell which bold and italic fonts there are
};

/// Texts between two tokens, or those of the text fields where both are empty. Returns 0 or an error code.
int vnkDocFindReportedTexts(DKDoc* doc, istrview start, istrview end, VNKProgress* progress,
                            std::vector<VNKReportedText>& texts);
/// The kinds of colours that pages use.
std::vector<std::string> vnkDocListColourSpaces(DKDoc* doc, VNKProgress* progress);

/// The report as HTML; `title` is the name of the document.
std::string vnkFontReportWrite(const VNKFontReport& report, const std::string& title);

/// Whether letters of a font are here only because it is installed. Some may lack in the document, or it has none.
bool vnkFontNeedsLetters(const DKFontAudit& font);

/// Puts the letters that only installed fonts have into the document, on a hidden page, so that text can be written in
/// these fonts elsewhere too. Fonts that the document has none of get all that are `wanted`. `fixed` counts the fonts.
/// Returns 0 or an error code.
int vnkDocEmbedMissingLetters(DKDoc* doc, const std::vector<DKFontAudit>& fonts, istrview wanted, int& fixed);
