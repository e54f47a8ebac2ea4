#include "talvek3/writers/raiseddigits.h"

#include <algorithm>

void exportRaiseDigits(std::vector<TextRun>& runs, const std::vector<CharStyle>& styles) {
  // The blank behind them may be raised, too.
  constexpr istrview kUsual = u"0123456789+-\u2212 ",
                     kRaised = u"\u2070\u00B9\u00B2\u00B3\u2074\u2075\u2076\u2077\u2078\u2079\u207A\u207B\u207B ";
  const auto isRaised = [&](const TextRun& run) { return styles[static_cast<std::size_t>(run.style)].script > 0; };
  const auto isFigure = [=](const TextRun& run) { return run.text.find_first_not_of(kUsual) == istr::npos; };
  for (auto first = runs.begin(); (first = std::find_if(first, runs.end(), isRaised)) != runs.end();) {
    const auto end = std::find_if_not(first, runs.end(), isRaised);
    const bool figures = std::all_of(first, end, isFigure);
    for (; first != end; ++first)
      if (figures)
        std::ranges::transform(first->text, first->text.begin(), [=](ichar c) { return kRaised[kUsual.find(c)]; });
  }
}
