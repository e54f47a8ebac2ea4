// Some programs draw white grounds on white paper, one under each part of a page. Nobody sees them, but they would cover
// what comes down onto them from the part above.
#pragma once

struct DKPage;

/// White grounds that hide nothing lie behind all else from now on.
void vnkPageSinkWhiteGrounds(DKPage* page);
