// Letters of documents in texts with markup, where they never mean more than themselves.
#pragma once

#include <string>
#include <string_view>

#include "global/ichar.h"

enum class MarkupForm { Plain, HTML, RTF };

/// By the name that a style gives: "HTML", "RTF"; anything else is plain text.
MarkupForm markupFindForm(std::string_view name);

/// Appends a text: as UTF-8, for Rich Text in ASCII. Control characters are left out; tabs are white space in HTML.
void markupAppendText(std::string& out, istrview text, MarkupForm form);
std::string markupText(istrview text, MarkupForm form);
