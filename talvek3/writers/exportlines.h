// Where office programs break the lines of a paragraph, in the fonts that they take for it.
#pragma once

#include <algorithm>
#include <vector>

#include "talvek3/writers/exportletters.h"

class ExportLineBreaks {
 public:
  /// `indents`: of its lines, from the left edge of the widest one.
  ExportLineBreaks(const ParaInfo& para, const ExportLetterWidths& widths, std::vector<double> indents);

  /// By how much letters have to be narrower or wider so that words are as wide as they were, which others of the same
  /// look aren't: forms press single lines into their boxes. The lines are counted with such letters from then on.
  double FitWords();

  /// How wide the lines have to be so that each holds the words that it held, and no more; nothing fits that when
  /// `most` isn't the larger one.
  struct Room {
    double least = 0, most = 0;
  };
  Room GetRoom() const;

  /// By how much letters have to be narrower or wider so that lines of this width do the same; 1 when they needn't.
  /// Where nothing helps, there are at least no more lines than before.
  double FitLetters(double width) const;

 private:
  // What is never parted: a word, as a rule.
  struct Piece {
    double width = 0;
    double blank = 0;     ///< behind it
    double hyphen = 0;    ///< that it gets at the end of a line
    bool begins = false;  ///< a line, on the page
  };
  struct Broken {
    std::size_t lines = 1;
    bool same = true;
  };
  void addWord(const std::vector<ExportWordPart>& parts, double width, const std::vector<bool>& breaks,
               std::size_t first, const ExportLetterWidths& widths);
  Broken breakLines(double width, double stretch) const;
  double indentOf(std::size_t line) const { return indents_[std::min(line, indents_.size() - 1)]; }

  std::vector<double> indents_;
  std::vector<Piece> pieces_;
  double own_ = 0;      ///< the width of all words on the page
  double stretch_ = 1;  ///< of the first letters: files tell it in percent
};
