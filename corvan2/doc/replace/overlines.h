// Words that run over lines which are texts by themselves: the label of a row in a form, the sentence in a narrow card.
// Other texts are read between two such lines.
#pragma once

#include <vector>

#include "dkd/visual/dkpagetext.h"

/// The matches that no search of the text itself gives; each with its part of every line, from the first one on. For a
/// text without owners, which tells no places: all that may be some.
std::vector<std::vector<DKTextRange>> vnkPageFindOverLines(const DKPageText& text, const DKTextSearch& search);
/// What is to stand in each part when another text takes the place of them all. Words that stay keep their lines.
std::vector<istr> vnkPartOverLines(const std::vector<istr>& parts, istrview text);
