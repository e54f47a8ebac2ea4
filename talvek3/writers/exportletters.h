// How wide letters have to be in files that keep the layout.
//
// Office programs set text in the fonts that they have, and these are wider or narrower than those of the document:
// lines would break elsewhere, and grow into the next text. So letters are stretched until words are as wide as before.
#pragma once

#include <memory>
#include <vector>

#include "corvan2/doc/items/ditem.h"

struct ExportLetters {
  double stretch = 1;    ///< sideways
  double advance = 0.5;  ///< of a usual letter before that, in sizes
  double blank = 0.25;   ///< likewise
};

/// How exactly a file can say what letters look like.
struct ExportSteps {
  double size = 0.5;      ///< between sizes, in points
  double stretch = 0.01;  ///< between widths, of the usual one
};

class ExportLetterWidths {
 public:
  /// Only contents that were read with VNKReadOptions::layout tell more than GetOwn.
  ExportLetterWidths(const VNKContent& content, const ExportSteps& steps);
  ~ExportLetterWidths();

  /// By the numbers of VNKContent::styles. Fonts that no installed one is as wide as stay as they are.
  const std::vector<ExportLetters>& looks() const { return looks_; }
  /// Of letters of a look when they are stretched, in points; 0 where no installed font tells it.
  double Get(int look, istrview letters) const;
  /// The same before they are stretched.
  double GetOwn(int look, istrview letters) const;
  double GetBlank(int look) const;

 private:
  class Measure;
  std::vector<std::unique_ptr<Measure>> measures_;
  std::vector<ExportLetters> looks_;
  std::vector<double> sizes_;
};

/// A part of a word that has one look.
struct ExportWordPart {
  int look;
  istrview letters;
};
/// The parts of a word. `run` and `start` are the run that it begins in or behind, and the letters before that; they
/// are kept up to date for the next word.
std::vector<ExportWordPart> exportGetWordParts(const ParaInfo& para, const WordPlace& word, std::size_t& run,
                                               std::size_t& start);
