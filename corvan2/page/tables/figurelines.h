// Lines of a table as their figures are seen: which texts stand beside each other, and which of them say a number.
#pragma once

#include <algorithm>
#include <vector>

#include "global/ichar.h"

struct VNKPage;
struct VNKWord;

/// Also "2013-" and "2013/14". Years name columns, and are no figures then.
bool vnkIsYear(istrview text);

/// Words that blanks keep together.
struct VNKLineText {
  double left = 0, right = 0;
  int words = 0, digits = 0, letters = 0;
  bool lower = false;  ///< it begins with a small letter, or in brackets
  bool note = false;   ///< "(2)", as it stands behind figures
  bool year = false;   ///< "2026", as it stands above them
  double base = 0;     ///< its own: texts of other columns may stand a little higher or lower

  /// Digits and signs alone, or a sign that stands for nothing.
  bool IsFigure() const { return letters == 0; }
  /// The same with its unit, such as "Rs 1939" or "1.5 kg".
  bool IsAmount() const { return digits > 0 && letters <= 3; }
  bool HasDigits() const { return digits > 0 && !note; }
  bool Crosses(double x, double over = 1) const { return left < x - over && right > x + over; }
};

struct VNKFigureLine {
  double base, top, bottom, size;
  std::vector<VNKLineText> texts;  ///< from left to right

  bool IsBeside(const VNKFigureLine& other) const;
  bool IsFigure() const { return texts.size() == 1 && texts.front().IsFigure(); }
  bool Crosses(double x) const {
    return std::ranges::any_of(texts, [x](const VNKLineText& each) { return each.Crosses(x); });
  }
};

/// What parts texts that are no farther from each other than words.
struct VNKTextEdges {
  std::vector<double> figures = {};  ///< edges between columns of figures
  std::vector<double> names = {};    ///< where a column of figures ends, and so does its name in the head
};
/// From top to bottom.
std::vector<VNKFigureLine> vnkFindFigureLines(const VNKPage& page, std::vector<const VNKWord*> words,
                                              const VNKTextEdges& edges = {});
