// Where a line stands that is a paragraph by itself: this shows how it was set.
#pragma once

struct VNKLine;
struct VNKParaFacts;

/// Whether it ends where other text of the pages around does, but begins later.
bool vnkLineIsAtEnd(const VNKParaFacts& facts, const VNKLine& each);
/// Likewise at the margin of its page, or so near to it that it could hardly go on.
bool vnkLineIsAtMargin(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsBeforeBadge(const VNKParaFacts& facts, const VNKLine& each);

bool vnkLineIsInMiddleOfSheet(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsInMiddleOfColumn(const VNKParaFacts& facts, const VNKLine& each);
/// Of a line to sign on.
bool vnkLineIsInMiddleOfRule(const VNKParaFacts& facts, const VNKLine& each);
bool vnkLineIsInMiddleOfShape(const VNKParaFacts& facts, const VNKLine& each);
