// What a short text says as a value: a number with its sign and unit, an amount, a percentage, a date. One reader for
// all who ask; what else stands in its column can tell more, see sheetnumbers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "global/ichar.h"

struct DKTLNumber {
  double value = 0;         ///< 0.25 for "25 %"; the days since 30 December 1899 for a date
  int decimals = 0;         ///< that show all of the value
  std::string format = {};  ///< by which spreadsheets show it as the text has it
  bool plain = true;        ///< digits say it all; else it is a date, or has a unit
};

struct DKTLFigure {
  DKTLNumber number;
  bool grouped = false;    ///< its thousands are parted
  bool money = false;      ///< it has a sign or a name of money
  bool bracketed = false;  ///< so accounts write what is less than nothing, others their remarks
  bool sure = false;       ///< nobody writes codes like this
  bool apart = false;      ///< its minus stands apart from it
  istr measure = {};       ///< "kg"
};
/// Without a sign for decimals there are none, and all signs part thousands.
std::optional<DKTLFigure> dkTLReadFigure(istrview text, ichar decimalSign);
/// The sign before the decimals of a number, as far as it tells by itself; else 0.
ichar dkTLFindDecimalSign(istrview text);

enum class DKTLDateOrder : std::uint8_t { Unknown, DayFirst, MonthFirst };
/// "3/4/2026" is a day in March or in April; "13/4/2026" tells.
DKTLDateOrder dkTLGetDateOrder(istrview text);
std::optional<DKTLNumber> dkTLReadDate(istrview text, DKTLDateOrder order);

/// "007", "B17", "4711/2", "0621 555": its first word has digits, but is no number.
bool dkTLIsCode(istrview text);
bool dkTLKeepsZeros(istrview text);
/// "1.35 - 1.42", as prices have it. Without decimals it may be a code, or years.
bool dkTLIsRange(istrview text, ichar decimalSign);
/// "412,413,414,417,421,423" are the numbers of several things.
bool dkTLIsNumberList(istrview text);
/// "0.25 6.08 -": several figures, or dashes that stand for nothing.
bool dkTLHasFigures(istrview text, ichar decimalSign);
