// Numbers that people type and read. A comma and a point both part off the decimals, whatever the language has: people
// type what their keyboard offers, and refusing it would make 15 of "1,5".
#pragma once

#include <QString>
#include <optional>

/// Writes the sign of the user's language where somebody typed the other one.
void UseDecimalPoint(QString& text);

/// The number that stands there, or nothing where it is none.
std::optional<double> TypedNumber(QString text);

/// A number as the user's language has it, without signs between thousands.
QString WriteNumber(double number, int decimals);
