// Numbers as they stand in files: always with a decimal point, never with an exponent, whatever the user's locale.
//
// PDF syntax knows no exponents, and the toolkit sets the user's locale, so neither printf nor strtod may be used.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// Appends the shortest text that reads back as the same value. Infinities and NaN, which no file can hold, become 0.
void vnkAppendReal(std::string& out, double value);

/// Appends `value` rounded to at most `decimals` places, without trailing zeros ("-0" becomes "0").
void vnkAppendFixed(std::string& out, double value, int decimals);

void vnkAppendInteger(std::string& out, std::int64_t value);

/// The nearest integer; 0 for infinities and NaN, as above.
std::int64_t vnkRound(double value);

/// Reads a number at the start of `text`: sign, digits, point, digits, and an exponent where `exponent` allows one.
/// Gives the number of characters read, 0 when there is no number.
std::size_t vnkReadReal(std::string_view text, double& value, bool exponent = false);
