// Making and editing portfolios: their files come out as they went in, byte for byte.
//
// What a portfolio of another program says of its files, their columns and folders stays. Its order becomes the
// editor's own as soon as somebody adds or moves a file.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "dkd/document/dkdoccollection.h"

/// The MIME type of files that a portfolio takes, by their extension; empty for all others.
std::string_view collectionPathMimeType(std::string_view path);

/// The name itself, or with a number when it was taken. Case makes no difference.
std::string collectionFreeName(const std::string& name, std::set<std::string>& taken);

/// A portfolio of files, in this order; the first one is shown first. Of portfolios among them it gets the members.
/// Returns 0 or an error code.
int dkDocCreatePortfolio(const std::vector<std::string>& paths, VNKProgress* progress, std::unique_ptr<DKDoc>& doc);

/// Files of some kinds only go in, and no folders.
bool dkPortfolioTakes(const std::string& path);

/// Adds files behind the others; the second of two with one name gets a number. All or nothing: returns 0 or an error
/// code.
int dkDocAddToPortfolio(DKDoc* portfolio, const std::vector<std::string>& paths, VNKProgress* progress);

/// Takes a member out, also one that is open. The last one stays. Returns 0 or an error code.
int dkDocDeletePortfolio(DKDoc* portfolio, std::size_t index);

/// Puts a member before or behind another one. Returns 0 or an error code.
int dkDocMovePortfolioMember(DKDoc* portfolio, std::size_t index, std::size_t target, bool before);
