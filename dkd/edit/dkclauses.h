// Clauses of contracts: paragraphs whose numbers have several parts, such as "1.2". They are text like any other, not
// labels of a list; but Return behind a clause begins the next one, and those behind it count on. Return behind the
// last of the sources of a paper, "[3]", begins another one, too.
#pragma once

#include <vector>

#include "dkd/edit/dksel.h"

/// Whether Return there begins another clause, or ends one that has only its number. Headings have such numbers, too;
/// but clauses are sentences.
bool dkTLIsAtClauseEnd(const DKTLSelection& at);
/// Whether it stands behind a number that has no text yet, or none any more: Backspace takes that away, as Return does.
bool dkTLIsEmptyClause(const DKTLSelection& at);
/// Does that. Returns 0 or an error code.
int dkTLEndClause(DKTLSelection& at);
/// The number of an item of a list was `old`: the clauses below it had that in theirs, as "5.1" below "5." has. `end`
/// is then behind the last of them, at least. Returns 0 or an error code.
int dkTLFollowNumber(DKTLSelection& range, std::uint32_t item, istrview old, std::uint32_t& end);
/// Where the text of a paragraph begins, behind the number of a clause or the label of an item.
std::uint32_t dkTLClauseBegin(const DKTLStory& story, std::uint32_t para);
/// The number or sign that somebody has typed behind the same one, which Return had made: "(3) (3)". Empty when nobody
/// did.
DKTLSelection dkTLFindLabelTwice(const DKTLSelection& at);
/// Deletes what is marked. A sentence goes with one of the blanks around it; when whole clauses go, those behind them
/// count on from the one before. Their numbers needn't be marked.
int dkTLDeleteWithClauses(DKTLSelection& at);

// Contracts go on over many pages, and each of them may be a text by itself.

/// The parts of a paragraph's number, {6, 2} of "6.2"; none where it has no such number.
std::vector<int> dkTLReadClause(const DKTLStory& story, std::uint32_t para);
/// Those of the last clause of a text, and its paragraph; of the section alone, {7}, whose heading stands behind that.
/// None where the last such number is that of a heading.
std::vector<int> dkTLFindLastClause(const DKTLStory& story, std::uint32_t& para);
/// The clause of a paragraph gets another number, and those that count on from it follow.
int dkTLCountClausesOn(DKTLSelection& at, std::uint32_t para, const std::vector<int>& number);
