// Initials: a paragraph can begin with a large letter that reaches down beside its next lines. In its story it is the
// first character of the first line, like any other; only its style hangs below the baseline.
#pragma once

#include "dkd/layout/dktlstory.h"

/// How far the initial of a paragraph pushes the line that comes so many lines below its first one; 0 without one. The
/// line below the letter is pushed, too, where it is `shown` so.
double dkTLInitialGetPush(const DKTLStory& story, std::uint32_t para, std::size_t line, const DKTLLine* shown);
/// Notes that with the line below the letter, where the page has it set in as those beside the letter.
void dkTLInitialNotePush(const DKTLStory& story, DKTLLine& line, std::size_t number);

/// How far pictures and the paragraph's initial push a line from the edges of its frame.
DKTLPush dkTLLineFindPush(const DKTLStory& story, const DKTLLine& line, std::size_t number);

/// Notes the initial with its paragraph, or that there is none any more.
void dkTLInitialNote(DKTLStory& story, std::uint32_t para);
