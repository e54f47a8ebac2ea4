// Writes the content stream of a page anew from its objects.
#pragma once

struct DKPage;

/// Replaces the page's Contents and resources by what its objects say. Returns 0 or an error code; then the page keeps
/// its old content.
int dkPageStreamModify(DKPage* page);
