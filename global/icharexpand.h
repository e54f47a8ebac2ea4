// Texts spelled out and tidied: ligatures, HTML's named characters, spaces and controls.
#pragma once

#include "global/ichar.h"

/// What a ligature, fraction, raised digit or numeral stands for ("ffi", "3/4", "VIII"); empty for other characters.
istrview ligatureText(char32_t c);

/// The character of an HTML name ("eacute"), 0 for an unknown one. The four that markup itself needs are not known.
char32_t htmlEntityCode(std::string_view name);

/// Replaces the references to those names in UTF-8 text; "&amp;", "&#233;" and unknown names stay.
void htmlDecodeEntities(std::string& utf8);

void istrNormaliseNewlines(istr& text);  ///< each line ends with one CR
/// Without line ends and direction marks no name looks like another one, or like a message.
void istrRemoveControls(istr& text);
/// A text from a file in quotation marks, which it can't end itself; cut behind so many letters. Empty where nobody
/// would see anything of it.
istr istrQuoted(istr text, std::size_t most = 60);

bool vnkUTF8Valid(std::string_view text);
