// Numbers in form fields: how a field shows them, and what it lets people type.
//
// Forms say both with scripts that call one function which every reader has: AFNumber_Format, AFNumber_Keystroke, and
// the same for percent and for dates and the numbers that people and places have (AFSpecial). These calls are
// understood; other scripts are not run. The field's value stays as it was typed.
#pragma once

#include <optional>
#include <vector>

#include "dkd/document/dkpage.h"

/// A value as the field shows it: "12,000.00" for "12000". What is no number stays as it is.
istr dkFieldFormatValue(const DKDict* widget, istrview value);

/// Whether all programs show its value alike, if it has one: some run the format of a field when they open a file.
bool dkFieldHasKnownFormat(const DKDict* widget);

/// What a field makes of letters that somebody types or pastes into `text` in place of those from `from` to `to`: the
/// same, or without the marks between thousands. Nothing where the field takes numbers and this can't become one.
std::optional<istr> dkFieldTakeTyped(const DKDict* widget, istrview text, std::size_t from, std::size_t to,
                                     istrview typed);

/// The numbers, or the words, of a text, in their order.
std::vector<istr> dkTextGetParts(istrview text, bool (*isPart)(char32_t));
