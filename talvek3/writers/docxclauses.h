// Clauses of contracts, such as "2.1" below "2. Fees": in office programs they are numbered, not typed.
#pragma once

#include <optional>

#include "corvan2/doc/items/ditem.h"

/// The content with the numbers of its clauses, and of the titles above these, as labels (ParaInfo::label) that
/// DocxNumbering counts; nothing where it has none.
std::optional<VNKContent> docxCountClauses(const VNKContent& content);
