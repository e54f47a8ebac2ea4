// Whether what shows a later signature hides a part of a page that was signed before: a white box with another price.
#pragma once

#include <set>

#include "dkd/object/dkobj.h"

struct DKDoc;

/// The first page on which one of these widgets of `now` lies over letters or pictures that `before` has there; -1 when
/// there is none. Lines and empty boxes are where people sign.
int dkDocFindSignedOver(DKDoc* before, DKDoc* now, const std::set<DKRef>& widgets);
