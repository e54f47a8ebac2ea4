// Whether a later revision of a document says the same to people who have it read to them.
#pragma once

#include <functional>

#include "dkd/object/dkobj.h"

/// Looks at all elements that the structure of `before` has: what they say in the place of their content, and their
/// order. `now` may have new ones for what comments and fields show. `isSame` compares values of both, with all that
/// they lead to.
bool dkDocSaysTheSame(DKDoc* before, DKDoc* now,
                      const std::function<bool(const DKObj& before, const DKObj& now)>& isSame);
