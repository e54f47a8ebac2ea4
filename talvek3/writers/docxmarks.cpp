/*
 * Prepares what headers and footers need beyond their text: it turns a written page total into a
 * sign in place, and returns the XML of a watermark and of a section's page numbering. The
 * functions share no state. The total is only found behind kPageNumber, so that sign has to stand
 * in the runs before.
 */
#include "talvek3/writers/docxmarks.h"

#include <algorithm>
#include <cmath>

#include "corvan2/doc/items/itemtexts.h"
#include "global/icharencode.h"
#include "global/ichartype.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/exportsections.h"
#include "talvek3/writers/xmltext.h"

namespace {

// Text must stay easy to read over it: what was transparent has lost that on its way here.
DKRGB paleOf(DKRGB colour) {
  // Each channel moves towards white by what the darkest one lacks to 0.88. Black becomes a grey
  // of 0.88; a colour whose darkest channel is 0.9 stays as it is.
  constexpr float kDarkest = 0.88F;
  const float darkest = std::min({colour.r, colour.g, colour.b}), more = std::max(kDarkest - darkest, 0.F);
  const auto mix = [more](float part) { return part + (1 - part) * more; };
  return {mix(colour.r), mix(colour.g), mix(colour.b)};
}

}  // namespace

void docxMarkPageCount(ParaInfo& para, std::size_t pages) {
  constexpr std::size_t kLongest = 5;  // " von "
  bool behind = false;                 // the number of the page
  istr between;
  for (TextRun& run : para.runs) {
    for (std::size_t at = 0; at < run.text.size(); ++at) {
      const ichar c = run.text[at];
      if (behind && vnkIsDigit(c)) {
        const std::size_t end = std::min(run.text.find_first_not_of(u"0123456789", at), run.text.size());
        // A slash or a letter has to join the two numbers: " of " does, a mere blank or dash
        // doesn't.
        const bool joins = between.size() <= kLongest && std::ranges::any_of(between, [](ichar letter) {
                             return letter == u'/' || vnkIsAlpha(char32_t{letter});
                           });
        if (joins && istrtoUTF8(run.text.substr(at, end - at)) == std::to_string(pages))
          run.text.replace(at, end - at, 1, kPageCount);
        // Only the first number behind the sign is tried, whether it was the total or not.
        return;
      }
      // Collected across runs, as the two numbers may differ in looks. `behind` is set after this,
      // which keeps the first sign itself out.
      if (behind) between += c;
      behind |= c == kPageNumber;
    }
  }
}

std::string docxWriteWatermark(const DItem& mark, const CharStyle& letters, int id) {
  constexpr double kCircle = 360;
  // The box of a slanted text is as wide and high together as its line and its letters are.
  const double turn = degToRad(mark.turn), height = letters.size;
  // At 45 degrees, a box of 311 by 311 gives 622 / 1.414 = 440 for line and letters together; less
  // letters of 40, the line is 400 long. It is at least as long as the letters are high.
  const double width = std::max(
      (mark.box.width() + mark.box.height()) / (std::fabs(std::cos(turn)) + std::fabs(std::sin(turn))) - height,
      height);
  const std::string number = std::to_string(id);
  const auto points = [](double value) { return std::to_string(vnkRound(value)) + "pt"; };
  return "<w:p><w:pPr><w:spacing w:before=\"0\" w:after=\"0\" w:line=\"20\" w:lineRule=\"exact\"/></w:pPr><w:r><w:pict "
         "xmlns:v=\"urn:schemas-microsoft-com:vml\" xmlns:o=\"urn:schemas-microsoft-com:office:office\">"
         "<v:shapetype id=\"_x0000_t136\" coordsize=\"21600,21600\" o:spt=\"136\" adj=\"10800\" "
         "path=\"m0,0l21600,0m0,21600l21600,21600e\"><v:path textpathok=\"t\"/><v:textpath on=\"t\" fitshape=\"t\"/>"
         "</v:shapetype><v:shape id=\"Watermark" +
         number +
         "\" type=\"#_x0000_t136\" style=\"position:absolute;margin-left:0;margin-top:0;width:" + points(width) +
         ";height:" + points(height) +
         ";rotation:" + std::to_string(std::lround(std::fmod(2 * kCircle - mark.turn, kCircle))) +
         ";z-index:-251658752;mso-position-horizontal:center;mso-position-horizontal-relative:page;"
         "mso-position-vertical:center;mso-position-vertical-relative:page\" fillcolor=\"#" +
         docxGetColour(paleOf(letters.colour)) + "\" stroked=\"f\"><v:textpath style=\"font-family:&quot;" +
         xmlText(letters.family) + "&quot;;font-size:1pt\" string=\"" + xmlText(istrtoUTF8(vnkItemGetText(mark))) +
         "\"/></v:shape></w:pict></w:r></w:p>";
}

std::string docxWriteNumbers(const ExportSection& section) {
  const char* form = section.numbers == 'r'   ? " w:fmt=\"lowerRoman\""
                     : section.numbers == 'R' ? " w:fmt=\"upperRoman\""
                                              : "";
  // Without a start Word goes on counting from the section before, so one is written only for a
  // section that counts anew from above 0.
  const std::string start =
      section.countsAnew && section.number > 0 ? " w:start=\"" + std::to_string(section.number) + "\"" : "";
  return *form || !start.empty() ? "<w:pgNumType" + (form + start) + "/>" : "";
}
