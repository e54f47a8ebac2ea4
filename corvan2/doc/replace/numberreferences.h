// Where texts refer to items and clauses by their numbers: "see clause 4.1", "go to question 12", "sections 3 and 4".
//
// Laws have sections, too: what names one, as "section 4 of the Housing Act" and "§ 4 BGB" do, is no reference to the
// document itself.
#pragma once

#include <vector>

#include "dkd/visual/dkpagetext.h"

/// The places of the numbers, ascending.
std::vector<DKTextRange> vnkFindNumberReferences(istrview text);
