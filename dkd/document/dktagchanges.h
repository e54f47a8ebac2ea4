// Whether a later revision of a document says the same to people who have it read to them.
#pragma once

struct DKDoc;

/// Looks at all elements that the structure of `before` has: what they say in the place of their content, and their
/// order. `now` may have new ones for what comments and fields show.
bool dkDocSaysTheSame(DKDoc* before, DKDoc* now);
