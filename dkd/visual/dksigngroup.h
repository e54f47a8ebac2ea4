// Signature groups: what a user drew or placed as a signature stays one group that knows whose it is.
//
// The group is one of the user's, whose mark in the file has the Type Signature and a SignatureID. It is found again by
// that, so that it can be put on other pages or taken away everywhere.
#pragma once

#include <string_view>

#include "dkd/visual/dkvisual.h"

struct DKPage;

void dkGroupMakeSignature(DKPage* page, DKGroup* group, std::string_view id);
bool dkGroupIsSignature(const DKVisual* visual);
std::string_view dkGroupGetSignatureID(const DKVisual* visual);  ///< empty for all others

/// The first signature with this ID, or with any for an empty one, in an object or among those in it; forms are not
/// searched. nullptr when there is none.
DKGroup* dkGroupFindSignature(DKVisual* visual, std::string_view id);
int dkPageCountSignatures(DKPage* page, std::string_view id);
/// Exactly one; a page with two can't tell which is meant.
bool dkPageHasSignature(DKPage* page, std::string_view id);
