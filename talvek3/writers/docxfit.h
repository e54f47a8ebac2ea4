// Whether the pages of a copy hold what theirs held.
//
// Other fonts, borders and the distances in cells take more room than a page has, and a line that goes over costs a
// page. So the copy's texts are set here as office programs will do it, and where they are too high, the white between
// them gives way.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <vector>

#include "corvan2/doc/items/ditem.h"

class ExportLetterWidths;
struct ExportSection;

/// How much of itself a page keeps so that all has room: 1 for all.
struct DocxFit {
  double white = 1;    ///< between its texts, and above and below them
  double leading = 1;  ///< of its lines, where that isn't enough
};

/// By the numbers of pages, without those that have room. `white`: above and below an item of VNKContent::items, in
/// points. `begins`: items that begin a page in any case. Full pages of `sections` may reach further down.
std::map<int, DocxFit> docxFitPages(const VNKContent& content, const ExportLetterWidths& widths,
                                    const std::function<double(std::size_t)>& white,
                                    const std::set<const DItem*>& begins, std::vector<ExportSection>& sections);

/// Whether a page begins or ends with a single line of a paragraph. Office programs would take another one along, and
/// the next pages would end elsewhere. Pages in columns would lose their notes to the next one then.
bool docxHasLoneLines(const VNKContent& content);

/// How much wider letters have to be for a paragraph to have as many lines as it had: other fonts, and words that
/// aren't parted, would move all that follows, and take another page in the end.
double docxFitToLines(const VNKContent& content, const ParaInfo& para, const ExportLetterWidths& widths, double column);

/// How much narrower the letters of titles and lines of program text have to be to stay whole in a column, in fonts
/// that are wider than theirs.
double docxFitToLine(const ParaInfo& para, const ExportLetterWidths& widths, double column);
