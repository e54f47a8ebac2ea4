// Figures that belong together over the blanks in them: "1 250,00 €", "24 December 2026", "+49 30 123 45", "5 kg".
// Whoever reads half of one at the end of a line takes it for another. The three dots ". . ." of typesetters stay
// together, too.
#pragma once

#include "global/ichar.h"

/// Whether no line should end between `word` and `next`. The words beside them tell "de 2026" from others; these may be
/// empty. All are as they stand between blanks, with their signs.
bool dkTLIsWithinFigure(istrview before, istrview word, istrview next, istrview behind);

/// Whether a word names the month with this number, in one of the languages that people set text in.
bool dkTLIsMonth(istrview word, int month);
/// Signs and names of money: "€", "CHF", "kr".
bool dkTLIsCurrency(istrview word);
/// What stands behind figures: "%", "kg", "m²", "°C".
bool dkTLIsUnit(istrview word);
/// An amount of money, by its currency or its cents: "12.50", "€ 5", "1 250,00 EUR", "CHF 12.–", "£9.00 a month".
bool dkTLIsMoney(istrview text);
