/*
 * Cuts a paragraph into pieces that stay together and replays how a program fills lines with them,
 * to compare the result with the lines on the page. The constructor builds the pieces, and the
 * other methods work on their widths alone. FitWords changes these widths for good, so it has to
 * come before GetRoom and FitLetters where its factor is used.
 */
#include "talvek3/writers/exportlines.h"

#include <unicode/ubrk.h>

#include <algorithm>
#include <cmath>

namespace {

// By letter: whether a line may begin with it.
std::vector<bool> findBreaks(istr text) {
  constexpr ichar kSoftHyphen = 0xAD;
  // ICU offers a break behind a soft hyphen. One letter takes the place of another, so places in
  // the text stay the same.
  std::ranges::replace(text, kPartedWord, kSoftHyphen);
  // One more than there are letters, because ICU also reports the end of the text as a break.
  std::vector<bool> breaks(text.size() + 1);
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<UBreakIterator, decltype(&ubrk_close)> lines(
      ubrk_open(UBRK_LINE, "", text.data(), static_cast<std::int32_t>(text.size()), &status), ubrk_close);
  while (U_SUCCESS(status)) {
    const std::int32_t at = ubrk_next(lines.get());
    if (at == UBRK_DONE) break;
    breaks[static_cast<std::size_t>(at)] = true;
  }
  return breaks;
}

}  // namespace

// There has to be at least one indent; the last one also serves the lines behind it.
ExportLineBreaks::ExportLineBreaks(const ParaInfo& para, const ExportLetterWidths& widths, std::vector<double> indents)
    : indents_(std::move(indents)) {
  istr text;
  for (const TextRun& run : para.runs) text += run.text;
  const std::vector<bool> breaks = findBreaks(text);
  if (!para.runs.empty()) stretch_ = widths.looks()[static_cast<std::size_t>(para.runs[0].style)].stretch;
  std::size_t run = 0, start = 0, end = 0;
  for (const LinePlace& line : para.lines) {
    for (const WordPlace& word : line.words) {
      const std::vector<ExportWordPart> parts = exportGetWordParts(para, word, run, start);
      if (parts.empty()) continue;
      // Only a gap in the text makes a blank. It is also kept at the end of a line, as the next
      // word may move up behind it.
      if (word.first > end && !pieces_.empty()) pieces_.back().blank = widths.GetBlank(parts[0].look);
      const std::size_t first = pieces_.size();
      addWord(parts, word.right - word.left, breaks, word.first, widths);
      own_ += word.right - word.left;
      pieces_[first].begins = &word == line.words.data();
      end = word.end;
    }
  }
}

void ExportLineBreaks::addWord(const std::vector<ExportWordPart>& parts, double width, const std::vector<bool>& breaks,
                               std::size_t first, const ExportLetterWidths& widths) {
  const std::size_t before = pieces_.size();
  std::size_t at = first;
  for (const ExportWordPart& part : parts) {
    for (std::size_t begin = 0; begin < part.letters.size();) {
      // "well-known" becomes "well-" and "known". A change of look without a break starts no new
      // piece: its width is added to the last one.
      std::size_t end = begin + 1;
      while (end < part.letters.size() && !breaks[at + end]) ++end;
      istrview letters = part.letters.substr(begin, end - begin);
      // The sign of a parted word takes no room within a line, so its hyphen is kept apart from
      // the width.
      const bool parted = letters.back() == kPartedWord;
      if (parted) letters.remove_suffix(1);
      const double own = letters.empty() ? 0 : widths.Get(part.look, letters);
      if (own <= 0 && !letters.empty()) {  // nobody knows its letters, but they had room
        // Pieces that the word already has are dropped, and it becomes a single one with its width
        // on the page.
        pieces_.resize(before);
        pieces_.push_back({.width = width});
        return;
      }
      if (pieces_.size() == before || breaks[at + begin]) pieces_.emplace_back();
      pieces_.back().width += own;
      if (parted) pieces_.back().hyphen = widths.Get(part.look, u"-");
      begin = end;
    }
    at += part.letters.size();
  }
}

double ExportLineBreaks::FitWords() {
  constexpr double kSame = 0.03, kLeast = 0.6, kMost = 1.25;
  double width = 0;
  for (const Piece& piece : pieces_) width += piece.width;
  // Blanks are in neither sum. Words of 90 points on the page that measure 100 give 0.9.
  const double fit = width > 0 ? std::clamp(own_ / width, kLeast, kMost) : 1;
  if (std::fabs(fit - 1) < kSame) return 1;
  for (Piece& piece : pieces_) piece.width *= fit, piece.blank *= fit, piece.hyphen *= fit;
  stretch_ *= fit;
  return fit;
}

ExportLineBreaks::Room ExportLineBreaks::GetRoom() const {
  Room room{0, HUGE_VAL};
  double x = 0;
  std::size_t line = 0;
  for (std::size_t i = 0; i < pieces_.size(); ++i) {
    const Piece& piece = pieces_[i];
    if (i == 0 || piece.begins) {
      // Here x still ends behind the blank of the line before. With pieces of 40 and 50, blanks of
      // 3 and a next line that starts with 20, least is 93 and most 116: at that width the 20
      // would move up.
      if (i > 0) room.most = std::min(room.most, x + piece.width + piece.hyphen);
      if (i > 0) ++line;
      x = indentOf(line);
    }
    const bool last = i + 1 == pieces_.size() || pieces_[i + 1].begins;
    x += piece.width;
    room.least = std::max(room.least, x + (last ? piece.hyphen : 0));
    x += piece.blank;
  }
  return room;
}

ExportLineBreaks::Broken ExportLineBreaks::breakLines(double width, double stretch) const {
  Broken broken;
  double x = indentOf(0);
  for (std::size_t i = 0; i < pieces_.size(); ++i) {
    const Piece& piece = pieces_[i];
    // A piece only stays in the line if its hyphen has room too; the blank behind it may hang
    // over.
    const bool begins = i > 0 && x + (piece.width + piece.hyphen) * stretch > width;
    // The old count is the index of the new line, as lines are counted from 1 and indents from 0.
    if (begins) x = indentOf(broken.lines++);
    broken.same = broken.same && (i == 0 || begins == piece.begins);
    x += (piece.width + piece.blank) * stretch;
  }
  return broken;
}

double ExportLineBreaks::FitLetters(double width) const {
  constexpr int kWidest = 5, kNarrowest = 15;  // percent
  const double percent = std::round(stretch_ * 100);
  const auto lines = static_cast<std::size_t>(std::ranges::count(pieces_, true, &Piece::begins));
  // Steps are whole percents of the final stretch, as files tell it: from 110, two steps down are
  // 108 / 110.
  const auto stretchBy = [percent](int steps) { return (percent + steps) / percent; };
  // The smallest change wins, and narrower is tried before wider: 0, -1, 1, -2, 2 and so on,
  // beyond 5 only narrower.
  for (int steps = 0; steps <= kNarrowest; ++steps) {
    if (breakLines(width, stretchBy(-steps)).same) return stretchBy(-steps);
    if (steps <= kWidest && breakLines(width, stretchBy(steps)).same) return stretchBy(steps);
  }
  // No width keeps all the breaks, so only the number of lines counts now, and the search ends at
  // the narrowest step in any case.
  int steps = 0;
  while (steps < kNarrowest && breakLines(width, stretchBy(-steps)).lines > lines) ++steps;
  return stretchBy(-steps);
}
