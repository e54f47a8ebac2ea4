// Letters that have come to lie on others, whatever has moved them there.
#pragma once

struct DKPage;

/// How many pairs of letters lie on each other on a page and on those behind it that its text may go on to. Those of
/// accents and formulas always did.
int vnkCountClashes(const DKPage* from);
