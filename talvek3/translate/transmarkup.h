// Runs of a paragraph as markup, for files and for services that take HTML.
#pragma once

#include "talvek3/translate/transtext.h"

struct ezxml;

/// Appends `<span class="N">` around what looks otherwise, and "<br>" where lines end. `keepCode`: translators leave
/// text alone that has a fixed pitch.
void transAppendHTML(std::string& out, const std::vector<TransRun>& runs, bool keepCode);
/// Reads that again; false when it isn't whole. Blanks at line ends are no more than blanks.
bool transReadHTML(std::string_view html, std::vector<TransRun>& runs);

/// Many paragraphs as one page of HTML, each with its number; and back, whatever else the reply holds. Those that it
/// lacks stay as they are.
void transAppendParagraph(std::string& page, std::size_t number, std::string_view html);
void transTakeParagraphs(std::string_view page, std::vector<std::string>& paragraphs);

/// As translation files call it: "left", "justifyAll".
std::string_view transAlignGetName(const TransAlign& align);

/// The text of an element with all that translators may write into it: strong, em, u, and span with a style.
void transReadElement(const ezxml& element, TransPara& para);
