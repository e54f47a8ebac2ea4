// What the cells of a grid say, to tell tables from other text that white parts into rows and columns: lists, contents,
// columns of running text, forms, program text and the labels of drawings.
#pragma once

#include <cmath>
#include <functional>
#include <map>
#include <utility>
#include <vector>

#include "corvan2/page/basics/grids.h"
#include "global/ichar.h"

struct VNKPage;

class VNKGridTexts {
 public:
  VNKGridTexts(const VNKPage& page, const VNKGrid& grid);

  /// Most rows and columns have several cells with text, and `leastFilled` of all cells have some: drawings have labels
  /// anywhere.
  bool IsTable(double leastFilled = 0.4) const;
  /// Whether the first row names all columns.
  bool HasHeading() const;
  /// Whether amounts stand below the last of these names: then it needs no more rows.
  bool HasNamedColumns() const;
  /// Whether it begins as a table of its own: a title alone in the first row, and names of all columns in the next one.
  bool HasTitle() const;
  /// Whether few rows have names only: the figures stand elsewhere.
  bool IsHead() const;
  /// In how many columns behind the first one many rows have numbers.
  std::size_t CountFigures() const;
  /// Whether words stand before the figures of many rows.
  bool HasNamedFigures() const;
  /// Whether one row says how much money something is: no drawing does.
  bool HasNamedMoney() const;
  /// Whether it is so regular that nothing else has to say it: each column has an edge, or a middle, and one has
  /// values.
  bool StandsAlone() const;
  /// The same where cells may have several lines.
  bool StandsAloneWithLines() const;
  /// Whether each column goes on by itself, as addresses do, and no row is meant.
  bool AreListsBeside() const;
  /// Whether it is something else than a table: items, or lists beside each other.
  bool IsList() const;
  /// The columns from the first up to the second one whose texts stand in rows: beside a table there may be other text,
  /// as on the left half of a folded card.
  std::pair<std::size_t, std::size_t> FindInRows() const;

 private:
  struct Text {
    std::size_t words = 0, fixed = 0, dots = 0, lines = 0;
    double left = HUGE_VAL, right = -HUGE_VAL, size = 0;
    double top = -HUGE_VAL, firstWord = 0;  ///< the baseline of its first line, and how wide its first word is
    double base = HUGE_VAL, lastRight = 0;  ///< that of its last line, and where that ends
    double inexact = 0;                     ///< how far recognised words may reach beyond the printed ones
    bool number = true;                     ///< digits and signs alone
    bool bold = true;
    bool whole = false;  ///< it runs over several columns
    istr word = {};      ///< that it consists of
    istr all = {};       ///< its words
    int value = -1;      ///< of a whole number with which it begins; the word is that number alone
    bool IsEmpty() const { return words == 0; }
  };
  using Column = std::vector<const Text*>;  // those that have text in this column only

  const Text& at(std::size_t column, std::size_t row) const { return texts_[column * rows_ + row]; }
  bool isNextLine(std::size_t row) const;
  bool namesColumns(std::size_t row) const;
  bool areAddresses() const;
  Column columnOf(std::size_t column) const;
  bool isAllFigures() const;
  bool goesOnBeside() const;
  bool areItems() const;
  bool isNumbered() const;
  bool isContents() const;
  bool hasPages(const Column& column) const;
  static bool isAligned(const Column& column);
  static double findEnd(const Column& column);
  static bool hasValues(const Column& column);
  static bool hasPrices(const Column& column);
  bool hasAmounts() const;
  bool standsInRows(std::size_t column) const;
  bool isRegular(std::size_t& values, bool& last) const;
  static bool hasBoldHead(const Column& column);
  bool hasBoldHeads() const;
  bool hasPairs() const;
  bool isWordy() const;
  bool runsOn(bool headed) const;
  bool isRunningText(std::size_t column) const;
  bool partAtOtherHeights() const;
  bool areLevel(std::size_t column, std::size_t other, std::size_t row) const;
  std::size_t findOtherRows() const;

  std::size_t rows_, columns_;
  std::vector<Text> texts_;  ///< column by column
  /// For each column the baselines of its lines, from top to bottom, with the size of their letters.
  std::vector<std::map<double, double, std::greater<>>> lines_;
};
