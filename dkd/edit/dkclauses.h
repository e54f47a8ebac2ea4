// Clauses of contracts: paragraphs whose numbers have several parts, such as "1.2". They are text like any other, not
// labels of a list; but Return behind a clause begins the next one, and those behind it count on.
#pragma once

#include "dkd/edit/dksel.h"

/// Whether Return there begins another clause, or ends one that has only its number. Headings have such numbers, too;
/// but clauses are sentences.
bool dkTLIsAtClauseEnd(const DKTLSelection& at);
/// Does that. Returns 0 or an error code.
int dkTLEndClause(DKTLSelection& at);
/// Deletes what is marked. When whole clauses go, those behind them count on from the one before.
int dkTLDeleteWithClauses(DKTLSelection& at);
