// Typing and deleting in a story. The lines are broken anew (dkTLReflow); dkTLShow brings them to the page.
#pragma once

#include "dkd/edit/dksel.h"

struct DKFontCharUse;

/// Appends a text for a place in the story, which looks like one of its characters. Returns 0, or an error code when no
/// font has a letter.
int dkTLMakeChars(DKTLStory& story, std::uint32_t place, const DKTLChar& model, istrview text,
                  std::vector<DKTLChar>& made);
/// Puts characters in the place of others within a paragraph. The selection goes with its characters. The lines are
/// broken anew afterwards, by dkTLReflow.
void dkTLReplaceChars(DKTLSelection& range, std::uint32_t first, std::uint32_t end, const std::vector<DKTLChar>& made);

/// Puts a text in the place of the selection, in the style of the letter before it; `at` is then behind it. "\n" makes
/// a paragraph, U+2028 a line, "\t" a tab. Letters that the font lacks come from another one; where none has them the
/// error is VNK_NOT_AVAILABLE and nothing has changed.
int dkTLInsertText(DKTLSelection& at, istrview text);
int dkTLInsertChar(DKTLSelection& at, char32_t character);
/// The same with characters that dkTLMakeChars has made, each in a style of its own.
int dkTLInsertChars(DKTLSelection& at, const std::vector<DKTLChar>& made);
/// The same for a sign that was chosen from a font. What is typed behind it looks like the text before it.
int dkTLInsertSign(DKTLSelection& at, const DKFontCharUse& sign);
/// Deletes what is selected, or the character before or behind the caret.
int dkTLSelectionDelete(DKTLSelection& range);
int dkTLDeleteChar(DKTLSelection& at, bool before);

/// The character that text typed at a place looks like: the one before it, else behind it; in an empty paragraph its
/// end. Text that stands `apart` from what is before it, as behind a blank, isn't part of a footnote's mark or a link.
std::uint32_t dkTLFindModel(const DKTLStory& story, std::uint32_t at, bool apart = false);
/// Whether text there can be changed, and replaced by this one: 0 or an error code.
int dkTLSelectionCheck(const DKTLSelection& range);

/// A line of the file is about to be made anew: its blanks keep their widths.
void dkTLLineKeepBlanks(DKTLStory& story, DKTLLine& line);
